/*
 * Loads, edits and saves one custom field. What is saved lies in m_definition; whether choices
 * limit the value and whether a default is used are flags beside it, derived again on load from
 * what the definition holds. A typical setter compares, writes the definition, then emits. Some
 * setters also ask for validation, but none runs it: the listener has to call validate(). Script,
 * LDAP and idp settings share one nested metadata map. Turning a flag off only hides its data
 * until normalize() drops it, and saving doesn't call normalize().
 */
#include "smartgroups/custom_fields/custom_field.h"

#include "runtime/values.h"

namespace {

constexpr ScriptPlatform kPlatforms[] = {ScriptPlatform::MacOS, ScriptPlatform::Linux,
                                         ScriptPlatform::Windows};
// The order is that of the Usage enum: fromVariantMap() stores the flag of key n in bit n of
// m_usage. A new key needs its enumerator at the same place, or the flags shift and the bitset may
// be indexed past its end.
constexpr const char* kUsageKeys[] = {
    "used_in_inventory_queries",   "used_in_smart_groups", "used_in_filesets",
    "used_in_license_definitions", "used_in_dep_profiles", "used_in_dep_rules",
    "used_in_workflows",
};
constexpr char kLdap[] = "LDAP";
constexpr char kIdp[] = "idp";

const char* sectionOf(ScriptPlatform platform)
{
    return platform == ScriptPlatform::MacOS   ? "macos"
           : platform == ScriptPlatform::Linux ? "linux"
                                               : "windows";
}

bool isSameText(const QString& a, const QString& b)
{
    // For QString's == a null text equals an empty one, so null is compared apart. Without that, a
    // setter would ignore the step from no text to an empty text.
    return a == b && a.isNull() == b.isNull();
}

// A variant that holds a null text would be saved as an empty text.
QVariant unlessNull(const QString& text)
{
    return text.isNull() ? QVariant() : QVariant(text);
}

} // namespace

bool isEmptyOrEqual(const QString& text, const QVariant& value)
{
    return isNullOrEmpty(value) || value == QVariant(text);
}

CustomField::CustomField()
{
    // Registered by name so that signals with these types can pass through queued connections too.
    qRegisterMetaType<CustomFieldDataType>("CustomFieldDataType");
    qRegisterMetaType<ScriptPlatform>("ScriptPlatform");
    qRegisterMetaType<ScriptEnvironment>("ScriptEnvironment");
    qRegisterMetaType<LdapObjectClass>("LdapObjectClass");

    // Nobody can be connected to the object yet, so what these setters emit reaches no one.
    setDisplayName(tr("Field"));
    setProvider(Provider::Administrator);
    setDataType(ZTIFieldType::String);
    for (const ScriptPlatform platform : kPlatforms)
        setScriptExtension(platform == ScriptPlatform::Windows ? "ps1" : "sh", platform);
    // Called here because setProvider() does so only for ClientScript, and a new field starts as
    // Administrator.
    applyScriptDefaults();
    setWin64b(true);
    setDescription({});
    setIsGlobal(false);
    setToBeDeleted(false);
}

CustomField::Ptr CustomField::fromVariantMap(const QVariantMap& map)
{
    const auto field = std::make_shared<CustomField>();
    for (size_t usage = 0; usage < std::size(kUsageKeys); ++usage)
        field->m_usage[usage] = map.value(kUsageKeys[usage]).toBool();
    field->m_definition.assign(map);
    field->m_loadedFieldName = field->fieldName();
    if (!isSupportedDataType(field->dataType()))
        return nullptr;
    // Both flags start as false and must be set before normalize(), which would otherwise drop the
    // loaded choices and default value. A Bool field stays unrestricted, so its choices are
    // dropped. An empty default that isn't null counts as one in use.
    field->m_isRestricted = field->allowsChoices() && !field->choices().isEmpty();
    field->m_useDefaultValue = !field->m_definition.defaultValue().isNull();
    field->normalize();
    return field;
}

CustomField::Fields CustomField::fromVariantList(const QVariantList& list, bool* ok)
{
    Fields fields;
    for (const QVariant& element : list)
        fields.push_back(fromVariantMap(element.toMap()));
    // One element that fails to load empties the whole result. An empty list also gives an empty
    // result, but with ok set to true, so only ok tells the two apart.
    const bool areAllLoaded = std::ranges::count(fields, Ptr()) == 0;
    if (ok)
        *ok = areAllLoaded;
    return areAllLoaded ? fields : Fields();
}

CustomField::Ptr CustomField::clone() const
{
    const auto copy = std::make_shared<CustomField>();
    // Members are assigned directly, past the setters, so copying emits nothing for them.
    // Connections to this object's signals don't come along.
    copy->m_definition = m_definition;
    copy->m_omitLoadedName = m_omitLoadedName;
    copy->m_isRestricted = m_isRestricted;
    copy->m_useDefaultValue = m_useDefaultValue;
    copy->m_loadedFieldName = m_loadedFieldName;
    copy->m_errors = m_errors;
    return copy;
}

QVariantMap CustomField::toVariantMap() const
{
    // Only this copy is filtered: the field being edited keeps its blank choices. Choices are
    // written back only if some were removed, otherwise the definition goes out as it is.
    ZTICustomFieldDefinition saved = m_definition;
    QVariantList values = choices();
    if (isNotBoolean() &&
        values.removeIf([](const QVariant& value) { return isEmptyOrEqual("", value); }) > 0)
        saved.setChoices(values);
    return saved.properties();
}

QVariantList CustomField::toVariantList(const Fields& fields)
{
    QVariantList list;
    for (const Ptr& field : fields) {
        QVariantMap saved = field->toVariantMap();
        if (field->m_removeExistingAssociations)
            saved.insert("remove_existing_associations", true);
        // A field loaded as "a" and renamed to "b" is saved with original_field_name "a"; renamed
        // back to "a", it is saved without the key.
        if (!field->m_omitLoadedName && field->m_loadedFieldName != field->fieldName())
            saved.insert("original_field_name", field->m_loadedFieldName);
        list.append(saved);
    }
    return list;
}

void CustomField::normalize()
{
    const bool hasSettings = provider() == Provider::ClientScript || provider() == Provider::IDP ||
                             provider() == Provider::LDAP;
    // The constructor puts script settings into the metadata, so a field of another provider would
    // carry them along if they weren't dropped here.
    if (!hasSettings && !m_definition.metadata().isEmpty())
        m_definition.setMetadata({});
    // The default value comes first, as the choices are then searched for it in its converted
    // form. For an Int field with the default "5" and the choices "5" and "7", 5 is looked up in
    // 5, 7 and stays; a default of "6" is removed, though m_useDefaultValue remains set.
    const QVariant value = normalizeDefaultValue();
    if (!isLimitedToChoices())
        setChoices({});
    else if (!normalizeChoices().contains(value))
        m_definition.setDefaultValue({});
}

void CustomField::normalizeAll(const Fields& fields)
{
    for (const Ptr& field : fields)
        field->normalize();
}

bool CustomField::lessThanByFieldName(const Ptr& a, const Ptr& b)
{
    return a->fieldName() < b->fieldName();
}

void CustomField::setDisplayName(const QString& name)
{
    if (name == displayName())
        return;
    m_definition.setDisplayName(name);
    emit displayNameChanged(name);
    emit requiresValidation();
}

void CustomField::setFieldName(const QString& name)
{
    if (name == fieldName())
        return;
    m_definition.setFieldName(name);
    emit fieldNameChanged(name);
    emit requiresValidation();
}

void CustomField::setNames(const QString& displayName, const QString& fieldName)
{
    setDisplayName(displayName);
    if (!fieldName.isEmpty())
        setFieldName(fieldName);
}

void CustomField::setDescription(const QString& text)
{
    // An absent key is written even if the text reads the same, so that the definition always
    // holds a description after this call.
    if (m_definition.contains("description") && isSameText(text, description()))
        return;
    m_definition.setDescription(text);
    emit descriptionChanged(text);
}

void CustomField::setProvider(Provider value)
{
    if (m_definition.contains("provider") && value == provider())
        return;
    m_definition.setProvider(value);
    emit providerChanged(value);
    // Settings of a former provider may have been dropped by normalize(). Choosing ClientScript
    // therefore turns both flags on again for each platform, also where they had been turned off.
    if (value == Provider::ClientScript)
        applyScriptDefaults();
}

void CustomField::applyScriptDefaults()
{
    for (const ScriptPlatform platform : kPlatforms) {
        setMustExitZero(true, platform);
        setReplaceLineFeed(true, platform);
    }
}

void CustomField::setDataType(CustomFieldDataType type)
{
    if (type == dataType())
        return;
    // The new type must be stored first, because both normalizing calls convert to dataType(). The
    // second also emits requiresValidation, which this method doesn't do itself. A default that is
    // no longer among the choices stays until normalize().
    m_definition.setDataType(fieldTypeName(type));
    emit dataTypeChanged(type);
    normalizeDefaultValue();
    normalizeChoices();
}

void CustomField::setPossibleValuesRestricted(bool restricted)
{
    // exchange() stores the new flag and returns the old one. The choices aren't touched, so
    // turning the restriction off and on again before normalize() keeps them.
    if (std::exchange(m_isRestricted, restricted) == restricted)
        return;
    emit possibleValuesRestrictedChanged(restricted);
    emit requiresValidation();
}

void CustomField::setChoices(const QVariantList& values, bool compare)
{
    if (compare && values == choices())
        return;
    m_definition.setChoices(values);
    emit choicesChanged(values);
    emit requiresValidation();
}

QVariantList CustomField::normalizeChoices()
{
    QVariantList values;
    for (const QVariant& choice : choices()) {
        if (const QVariant value = convertToDataType(dataType(), choice); !isNullOrEmpty(value))
            values.append(value);
    }
    // Passing false skips the comparison: the converted list is stored and announced even if
    // nothing changed.
    setChoices(values, false);
    return values;
}

void CustomField::setUseDefaultValue(bool use)
{
    if (std::exchange(m_useDefaultValue, use) != use)
        emit useDefaultValueChanged(use);
}

QVariant CustomField::defaultValue() const
{
    // The definition holds the default as text. Without unlessNull() a missing default would be
    // converted like any other text, and an Int field would read it as 0.
    return convertToDataType(dataType(), unlessNull(m_definition.defaultValue()));
}

QVariant CustomField::effectiveDefaultValue() const
{
    return m_useDefaultValue ? defaultValue() : QVariant();
}

void CustomField::setDefaultValue(const QVariant& value)
{
    const QVariant converted = convertToDataType(dataType(), value), current = defaultValue();
    if (converted == current && isNullOrEmpty(converted) == isNullOrEmpty(current))
        return;
    // The text of the value as given is stored, while the signal carries the converted value. An
    // empty variant gives a null text, which means no default.
    m_definition.setDefaultValue(value.toString());
    emit defaultValueChanged(converted);
}

QVariant CustomField::normalizeDefaultValue()
{
    // Returns the typed value but stores its text. A Bool is written as a number, so "true"
    // becomes "1" rather than the "true" that toString() would give. A default in use that is
    // blank is left as stored. These writes bypass setDefaultValue(), so defaultValueChanged isn't
    // emitted.
    const QVariant value = effectiveDefaultValue();
    if (!m_useDefaultValue)
        m_definition.setDefaultValue({});
    else if (!isNullOrEmpty(value))
        m_definition.setDefaultValue(isNotBoolean() ? value.toString()
                                                    : QString::number(value.toBool()));
    return value;
}

QVariant CustomField::setting(const char* section, const char* key) const
{
    // A missing section or key ends in an invalid variant, which the getters turn into an empty
    // text, an empty list or false.
    return m_definition.metadata().value(section).toMap().value(key);
}

void CustomField::storeSetting(const char* section, const char* key, const QVariant& value)
{
    // The maps are values, so the section is copied out, changed and put back; changing the copy
    // alone would have no effect. A section that loses its last key stays as an empty map.
    // Emitting is left to the caller.
    QVariantMap metadata = m_definition.metadata();
    QVariantMap settings = metadata.value(section).toMap();
    if (value.isValid())
        settings.insert(key, value);
    else
        settings.remove(key);
    metadata.insert(section, settings);
    m_definition.setMetadata(metadata);
}

void CustomField::removeSection(const char* section)
{
    QVariantMap metadata = m_definition.metadata();
    metadata.remove(section);
    m_definition.setMetadata(metadata);
}

QString CustomField::scriptExtension(ScriptPlatform platform) const
{
    return setting(sectionOf(platform), "extension").toString();
}

void CustomField::setScriptExtension(const QString& extension, ScriptPlatform platform)
{
    if (!isSameText(extension, scriptExtension(platform)))
        storeSetting(sectionOf(platform), "extension", unlessNull(extension));
}

QString CustomField::scriptSource(ScriptPlatform platform) const
{
    return setting(sectionOf(platform), "source").toString();
}

void CustomField::setScriptSource(const QString& source, ScriptPlatform platform)
{
    if (isSameText(source, scriptSource(platform)))
        return;
    storeSetting(sectionOf(platform), "source", unlessNull(source));
    emit scriptSourceChanged(source, platform);
}

QStringList CustomField::scriptArguments(ScriptPlatform platform) const
{
    return setting(sectionOf(platform), "arguments").toStringList();
}

void CustomField::setScriptArguments(const QStringList& arguments, ScriptPlatform platform)
{
    // An absent key reads as an empty list, so clearing arguments that were never set stores and
    // emits nothing.
    if (arguments == scriptArguments(platform))
        return;
    storeSetting(sectionOf(platform), "arguments", arguments.isEmpty() ? QVariant() : arguments);
    emit scriptArgumentsChanged(arguments, platform);
}

ScriptEnvironment CustomField::scriptEnvironment(ScriptPlatform platform) const
{
    ScriptEnvironment environment;
    const QVariantMap stored = setting(sectionOf(platform), "environment").toMap();
    for (const auto& [name, value] : stored.asKeyValueRange())
        environment.insert(name, value.toString());
    return environment;
}

void CustomField::setScriptEnvironment(const ScriptEnvironment& environment,
                                       ScriptPlatform platform)
{
    if (environment == scriptEnvironment(platform))
        return;
    QVariantMap stored;
    for (const auto& [name, value] : environment.asKeyValueRange())
        stored.insert(name, value);
    storeSetting(sectionOf(platform), "environment", stored.isEmpty() ? QVariant() : stored);
    emit scriptEnvironmentChanged(environment, platform);
}

bool CustomField::mustExitZero(ScriptPlatform platform) const
{
    return setting(sectionOf(platform), "must_exit_zero").toBool();
}

void CustomField::setMustExitZero(bool must, ScriptPlatform platform)
{
    // An absent key reads as false, so setting false on it leaves it absent.
    if (must == mustExitZero(platform))
        return;
    storeSetting(sectionOf(platform), "must_exit_zero", must);
    emit mustExitZeroChanged(must, platform);
}

bool CustomField::replaceLineFeed(ScriptPlatform platform) const
{
    return setting(sectionOf(platform), "replace_line_feed").toBool();
}

void CustomField::setReplaceLineFeed(bool replace, ScriptPlatform platform)
{
    if (replace == replaceLineFeed(platform))
        return;
    storeSetting(sectionOf(platform), "replace_line_feed", replace);
    emit replaceLineFeedChanged(replace, platform);
}

bool CustomField::win64b() const
{
    return setting(sectionOf(ScriptPlatform::Windows), "win_64b").toBool();
}

void CustomField::setWin64b(bool is64Bit)
{
    storeSetting(sectionOf(ScriptPlatform::Windows), "win_64b", is64Bit);
    emit win64bChanged(is64Bit);
}

LdapObjectClass CustomField::ldapObjectClass() const
{
    bool isNumber = false;
    const int objectClass = setting(kLdap, "objectclass").toInt(&isNumber);
    // 1 stands in for a class that is absent or isn't a number.
    return isNumber ? objectClass : 1;
}

void CustomField::setLdapObjectClass(LdapObjectClass objectClass)
{
    // As an absent class reads as 1, the second test lets an explicit choice of 1 be stored the
    // first time.
    if (objectClass == ldapObjectClass() && setting(kLdap, "objectclass").isValid())
        return;
    storeSetting(kLdap, "objectclass", objectClass);
    emit ldapObjectClassChanged(objectClass);
}

// An empty one is an error, so it is checked again even when it was empty before.
void CustomField::setAttribute(const char* section, const char* key, const QString& text,
                               void (CustomField::*changed)(const QString&))
{
    // An absent key reads as an empty text, so setting an empty one there stores nothing and only
    // asks for validation.
    const bool differs = text != setting(section, key).toString();
    if (differs) {
        storeSetting(section, key, text);
        emit(this->*changed)(text);
    }
    if (differs || text.isEmpty())
        emit requiresValidation();
}

QString CustomField::ldapAttributeName() const
{
    return setting(kLdap, "attributename").toString();
}

void CustomField::setLdapAttributeName(const QString& name)
{
    setAttribute(kLdap, "attributename", name, &CustomField::ldapAttributeNameChanged);
}

void CustomField::clearLdapMetadata()
{
    // Emits nothing. Afterwards the object class reads as 1 and the attribute name as empty, which
    // validate() reports while the provider is LDAP.
    removeSection(kLdap);
}

QString CustomField::idpAttributePath() const
{
    return setting(kIdp, "field_path").toString();
}

void CustomField::setIdpAttributePath(const QString& path)
{
    setAttribute(kIdp, "field_path", path, &CustomField::idpAttributePathChanged);
}

void CustomField::clearIdpMetadata()
{
    removeSection(kIdp);
}
