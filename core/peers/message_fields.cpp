#include "peers/message_fields.h"

#include "runtime/text/text_forms.h"

#include "zephtor/zt_gpb/ZTGPBModelMessages.pb.h"

#include <google/protobuf/descriptor.h>
#include <google/protobuf/message.h>

#include <QCoreApplication>
#include <QDateTime>

using google::protobuf::Descriptor;
using google::protobuf::FieldDescriptor;
using google::protobuf::Message;
using google::protobuf::Reflection;

namespace {

template <typename Integer>
QVariant integerToVariant(const FieldDescriptor* field, Integer value)
{
    if (field->lowercase_name().find("date") != std::string::npos) {
        if (value == 0)
            return QStringLiteral("-");
        return QDateTime::fromSecsSinceEpoch(value);
    }
    if (field->name().find("technology") != std::string::npos) {
        static constexpr const char* kTechnologies[] = {"None", "GSM", "CDMA"};
        if (quint64(value) < std::size(kTechnologies))
            return QString::fromLatin1(kTechnologies[value]);
    }
    return QVariant::fromValue(value);
}

// The context under which translators find the captions of a message: package and message.
QByteArray translationContext(const Descriptor& type)
{
    const QByteArray package = QByteArray::fromStdString(type.file()->package());
    QByteArray name = QByteArray::fromStdString(type.full_name());
    if (!package.isEmpty())
        name.remove(0, package.size() + 1);
    const QByteArray lastOfPackage = package.mid(package.lastIndexOf('.') + 1);
    return "GPB_" + (package.isEmpty() ? "UNKNOWN" : lastOfPackage.toUpper()) + '_' +
           name.replace('.', '_').toUpper();
}

} // namespace

QVariant protobufFieldToVariant(const Message& message, const FieldDescriptor* field)
{
    if (!field || field->is_repeated())
        return {};
    const Reflection& get = *message.GetReflection();
    if (!field->is_required() && !field->is_extension() && !get.HasField(message, field))
        return {};

    switch (field->cpp_type()) {
    case FieldDescriptor::CPPTYPE_INT32:
        return integerToVariant<qint32>(field, get.GetInt32(message, field));
    case FieldDescriptor::CPPTYPE_UINT32:
        return integerToVariant<quint32>(field, get.GetUInt32(message, field));
    case FieldDescriptor::CPPTYPE_INT64:
        return integerToVariant<qint64>(field, get.GetInt64(message, field));
    case FieldDescriptor::CPPTYPE_UINT64:
        return quint64(get.GetUInt64(message, field));
    case FieldDescriptor::CPPTYPE_DOUBLE:
        return get.GetDouble(message, field);
    case FieldDescriptor::CPPTYPE_FLOAT:
        return get.GetFloat(message, field);
    case FieldDescriptor::CPPTYPE_BOOL:
        return get.GetBool(message, field);
    case FieldDescriptor::CPPTYPE_ENUM: {
        const int number = get.GetEnumValue(message, field);
        const auto* value = field->enum_type()->FindValueByNumber(number);
        return value ? QString::fromStdString(value->name()) : QString::number(number);
    }
    case FieldDescriptor::CPPTYPE_STRING: {
        const std::string text = get.GetString(message, field);
        if (field->type() == FieldDescriptor::TYPE_BYTES)
            return QByteArray::fromStdString(text).toBase64();
        return QString::fromStdString(text);
    }
    case FieldDescriptor::CPPTYPE_MESSAGE:
        break;
    }
    return {};
}

QVariantMap messageToVariantMap(const Message& message)
{
    std::vector<const FieldDescriptor*> fields;
    message.GetReflection()->ListFields(message, &fields);
    QVariantMap map;
    for (const FieldDescriptor* field : fields) {
        const QVariant value = protobufFieldToVariant(message, field);
        if (value.isValid())
            map.insert(QString::fromStdString(field->name()), value);
    }
    return map;
}

void setProtobufFieldFromVariant(Message& message, const FieldDescriptor* field,
                                 const QVariant& value)
{
    if (!field)
        return;
    if (value.typeId() == QMetaType::QDateTime)
        return setProtobufFieldFromVariant(message, field, value.toDateTime().toSecsSinceEpoch());

    const Reflection& set = *message.GetReflection();
    if (field->is_repeated()) {
        if (field->cpp_type() != FieldDescriptor::CPPTYPE_UINT32)
            return;
        set.ClearField(&message, field);
        for (const QVariant& element : value.toList())
            set.AddUInt32(&message, field, element.toUInt());
        return;
    }
    switch (field->cpp_type()) {
    case FieldDescriptor::CPPTYPE_INT32:
        return set.SetInt32(&message, field, value.toInt());
    case FieldDescriptor::CPPTYPE_UINT32:
        return set.SetUInt32(&message, field, value.toUInt());
    case FieldDescriptor::CPPTYPE_INT64:
        return set.SetInt64(&message, field, value.toLongLong());
    case FieldDescriptor::CPPTYPE_UINT64:
        return set.SetUInt64(&message, field, value.toULongLong());
    case FieldDescriptor::CPPTYPE_DOUBLE:
        return set.SetDouble(&message, field, value.toDouble());
    case FieldDescriptor::CPPTYPE_FLOAT:
        return set.SetFloat(&message, field, value.toFloat());
    case FieldDescriptor::CPPTYPE_BOOL:
        return set.SetBool(&message, field, value.toBool());
    case FieldDescriptor::CPPTYPE_STRING:
        return set.SetString(&message, field, value.toString().toStdString());
    case FieldDescriptor::CPPTYPE_ENUM:
    case FieldDescriptor::CPPTYPE_MESSAGE:
        return;
    }
}

QString fieldDisplayName(const FieldDescriptor* field)
{
    if (!field)
        return {};
    if (!field->options().HasExtension(model::header_name))
        return capitalizeWords(underscoresToBlanks(QString::fromStdString(field->name())));
    const std::string& caption = field->options().GetExtension(model::header_name);
    return QCoreApplication::translate(translationContext(*field->containing_type()),
                                       caption.c_str());
}

QString fieldDisplayNameByName(const Message& message, const QString& fieldName)
{
    return fieldDisplayName(message.GetDescriptor()->FindFieldByName(fieldName.toStdString()));
}

QList<std::pair<QString, QString>> fieldHeaderPairs(const Descriptor& type, bool includeRepeated)
{
    QList<std::pair<QString, QString>> pairs;
    for (int i = 0; i < type.field_count(); ++i) {
        const FieldDescriptor* field = type.field(i);
        if (includeRepeated || !field->is_repeated())
            pairs.emplaceBack(QString::fromStdString(field->name()), fieldDisplayName(field));
    }
    return pairs;
}
