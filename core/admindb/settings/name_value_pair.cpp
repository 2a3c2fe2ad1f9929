#include "admindb/settings/name_value_pair.h"

#include "admindb/settings/stored_secret.h"
#include "proto/messages.h"
#include "runtime/db/query.h"
#include "runtime/names/setting_keys.h"
#include "runtime/paths.h"
#include "transport/crypto/database_key.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <google/protobuf/unknown_field_set.h>

#include <QFile>

#include <algorithm>
#include <optional>
#include <stdexcept>

namespace {

constexpr QLatin1StringView kEncryptedNames[] = {setting_keys::kMdmServerConfiguration,
                                                 setting_keys::kInventoryServerConfiguration,
                                                 setting_keys::kImagingServerConfiguration};

bool isEncryptedName(const QString& name)
{
    return std::find(std::begin(kEncryptedNames), std::end(kEncryptedNames), name) !=
           std::end(kEncryptedNames);
}

// Random bytes sometimes parse as a message, but hardly ever as one that is mostly known fields.
// Some unknown ones are no surprise: other versions of the system have written these values too.
template <typename Message>
bool isMostly(const QByteArray& bytes)
{
    Message message;
    if (!readProtobufFromByteArray(message, bytes))
        return false;
    message.DiscardUnknownFields();
    return 2 * message.ByteSizeLong() >= size_t(bytes.size());
}

// Whether the bytes are the readable value of that name. Every 256th value that is decrypted with a
// wrong key seems to decrypt, so a key that fits isn't proof enough where a value is written anew.
bool isPlainValue(const QString& name, const QByteArray& bytes)
{
    if (name == setting_keys::kMdmServerConfiguration)
        return isMostly<gpb_server::MdmServerConfiguration>(bytes);
    return isMostly<gpb_server::DjangoServerData>(bytes) ||
           isMostly<gpb_server::DjangoServerDataList>(bytes);
}

std::optional<QByteArray> tryDecrypt(const QString& keyFile, const QString& name,
                                     const QByteArray& value)
{
    try {
        const QByteArray plain = decryptUsingDBEncryptionKeyFile(keyFile, value);
        if (isPlainValue(name, plain))
            return plain;
    } catch (const std::runtime_error&) {
        // encrypted under another key, or not at all
    }
    return {};
}

// Whether the key opens the value, whichever version of the system has written it.
bool isOpenedBy(const QString& keyFile, const QByteArray& value)
{
    try {
        const QByteArray plain = decryptUsingDBEncryptionKeyFile(keyFile, value);
        return google::protobuf::UnknownFieldSet().ParseFromArray(plain.constData(),
                                                                  int(plain.size()));
    } catch (const std::runtime_error&) {
        return false;
    }
}

} // namespace

QByteArray DB_NameValuePair::decryptedValue() const
{
    return isEncryptedName(name) ? decryptStoredSecret(value) : value;
}

bool DB_NameValuePair::parseValueInto(google::protobuf::MessageLite& message) const
{
    return readProtobufFromByteArray(message, decryptedValue());
}

void DB_NameValuePair::setValue(const QByteArray& plain)
{
    if (!isEncryptedName(name)) {
        value = plain;
        return;
    }
    const QByteArray encrypted = encryptUsingDBEncryptionKey(plain);
    if (encrypted.isEmpty() && !plain.isEmpty())
        throw ZT::DatabaseTextException(QStringLiteral("%1 can't be encrypted").arg(name));
    value = encrypted;
}

void DB_NameValuePair::setValue(const google::protobuf::MessageLite& message)
{
    setValue(serializeToByteArray(message));
}

bool DB_NameValuePair::getFromDB(const ZT::DatabaseConnectionPtr& connection, const QString& wanted,
                                 const QString& schema)
{
    return ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(connection,
                                    QStringLiteral("SELECT id, name, value FROM %1.name_value_pair "
                                                   "WHERE name = ?")
                                        .arg(schema));
            query.addBindValue(wanted);
            if (!query.next())
                return false;
            id = query.valueInt(0);
            name = query.valueString(1);
            value = query.valueByteArray(2);
            return true;
        },
        "nameExists: exception when finding name_value_pair with name of %1, reason = %2", wanted);
}

bool DB_NameValuePair::upsert(const ZT::DatabaseConnectionPtr& connection, const QString& schema)
{
    if (name.isEmpty())
        return false;
    if (id == -1)
        insertIntoDB(connection, schema);
    else
        modifyDB(connection, schema);
    return true;
}

void DB_NameValuePair::insertIntoDB(const ZT::DatabaseConnectionPtr& connection,
                                    const QString& schema)
{
    ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(
                connection,
                QStringLiteral(
                    "INSERT INTO %1.name_value_pair (name, value) VALUES (?, ?) "
                    "ON CONFLICT (name) DO UPDATE SET value = EXCLUDED.value RETURNING id")
                    .arg(schema));
            query.bindValues(name, value);
            id = query.scalarInt();
        },
        "insertIntoDB: exception when inserting name_value_pair with name of %1, reason = %2",
        name);
}

void DB_NameValuePair::modifyDB(const ZT::DatabaseConnectionPtr& connection, const QString& schema)
{
    ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(
                connection,
                QStringLiteral("UPDATE %1.name_value_pair SET name = ?, value = ? WHERE id = ?")
                    .arg(schema));
            query.bindValues(name, value, id);
            query.exec();
        },
        "modifyDB: exception when modifying name_value_pair with id %1, name of %2, reason = %3",
        id, name);
}

bool DB_NameValuePair::nameExists(const ZT::DatabaseConnectionPtr& connection, const QString& name)
{
    return DB_NameValuePair().getFromDB(connection, name);
}

bool DB_NameValuePair::deleteFromDB(const ZT::DatabaseConnectionPtr& connection,
                                    const QString& name)
{
    return ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(connection, "DELETE FROM admin.name_value_pair WHERE name = ?");
            query.addBindValue(name);
            query.exec();
            return query.numRowsAffected() > 0;
        },
        "nameExists: exception when finding name_value_pair with name of %1, reason = %2", name);
}

quint32 DB_NameValuePair::rowCount(const ZT::DatabaseConnectionPtr& connection)
{
    return ZT::logFailure(
        [&] {
            return ZT::DatabaseQuery(connection, "SELECT count(*) FROM admin.name_value_pair")
                .scalarUInt();
        },
        "rowCount: exception when counting rows in name_value_pair, reason = %1");
}

bool DB_NameValuePair::upgradeEncryptedRows(const ZT::DatabaseConnectionPtr& connection,
                                            const QString& oldKeyFile)
{
    // A key file that can't be read must not look like values that can't be decrypted.
    openDBEncryptionKeyFile(symmetricKeyFilePath());
    if (!oldKeyFile.isEmpty())
        openDBEncryptionKeyFile(oldKeyFile);
    bool areAllReadable = true;
    for (const QLatin1StringView name : kEncryptedNames) {
        DB_NameValuePair pair;
        if (!pair.getFromDB(connection, name) ||
            tryDecrypt(symmetricKeyFilePath(), name, pair.value))
            continue;
        if (oldKeyFile.isEmpty()) {
            if (isOpenedBy(symmetricKeyFilePath(), pair.value))
                continue;
            logMessage(kLogFatal,
                       "DB_NameValuePair::upgradeEncryptedRows was unable to read value for key "
                       "%1. Clearing it.",
                       name);
            deleteFromDB(connection, name);
        } else if (const auto plain = tryDecrypt(oldKeyFile, name, pair.value)) {
            pair.setValue(*plain);
            pair.upsert(connection);
        } else {
            areAllReadable = false; // perhaps the old key file is the wrong one
            logMessage(
                kLogFatal,
                "DB_NameValuePair::upgradeEncryptedRows was unable to read value for key %1. "
                "Leaving it as it is.",
                name);
        }
    }
    return areAllReadable;
}

void DB_NameValuePair::encryptUnencryptedRows(const ZT::DatabaseConnectionPtr& connection)
{
    ZT::DatabaseQuery schemas(connection, "SELECT schema_name FROM information_schema.schemata "
                                          "WHERE schema_name ~ '^(admin|committed_[0-9]+)$'");
    while (schemas.next()) {
        const QString schema = schemas.valueString(0);
        const QString suffix = schema.mid(int(qstrlen("committed"))); // each copy has its own key
        const QString keyFile = symmetricKeyFilePath(suffix);
        if (!QFile::exists(keyFile))
            continue;
        for (const QLatin1StringView name : kEncryptedNames) {
            DB_NameValuePair pair;
            // What is neither readable nor decrypts may belong to a key that comes back: keep it.
            if (!pair.getFromDB(connection, name, schema) || pair.value.isEmpty() ||
                tryDecrypt(keyFile, name, pair.value) || !isPlainValue(name, pair.value))
                continue;
            const QByteArray encrypted = encryptUsingDBEncryptionKeyFile(keyFile, pair.value);
            if (encrypted.isEmpty())
                continue;
            pair.value = encrypted;
            pair.upsert(connection, schema);
        }
    }
}
