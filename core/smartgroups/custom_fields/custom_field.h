// The editable model of a custom field: an inventory field that administrators define themselves.
//
// All that is stored lies in the definition, under the keys that the services use, so keys that
// nobody here knows are saved again. A setter that changes nothing emits nothing. A null text and
// an empty one differ: no default is not an empty default. The object belongs to one thread.
#pragma once

#include "inventory/ZTICustomFieldDefinition.h"
#include "inventory/field_types.h"

#include <QObject>

#include <bitset>
#include <memory>

// Of these a custom field can be String, Int, DateTime or Bool. An unknown name reads as Relation.
using CustomFieldDataType = ZTIFieldType;
enum class ScriptPlatform { MacOS, Linux, Windows };
using ScriptEnvironment = QMap<QString, QString>;
using LdapObjectClass = int;

enum class CustomFieldValueStatus {
    Success = 0,
    Failure = 1,
    ConversionError = 2,
    ValueNotAcceptable = 3,
    AttributeNotInLdapSchema = 5,
    LdapUserNotFound = 6,
    LdapComputerNotFound = 7,
};

class CustomField : public QObject {
    Q_OBJECT
public:
    using Provider = ZTICustomFieldDefinition::Provider;
    using Ptr = std::shared_ptr<CustomField>;
    using Fields = std::vector<Ptr>;

    CustomField();

    // Null for a data type that a custom field can't have.
    static Ptr fromVariantMap(const QVariantMap& map);
    // All or none.
    static Fields fromVariantList(const QVariantList& list, bool* ok = nullptr);
    // Without the usage flags and the wish to remove associations.
    Ptr clone() const;
    QVariantMap toVariantMap() const;
    // The same for each, with what the service needs to know about the edit.
    static QVariantList toVariantList(const Fields& fields);
    void setOmitLoadedName(bool omit) { m_omitLoadedName = omit; }
    void setRemoveExistingAssociations(bool remove) { m_removeExistingAssociations = remove; }

    // Drops what doesn't go with the provider, the data type and the choices.
    void normalize();
    static void normalizeAll(const Fields& fields);
    static bool lessThanByFieldName(const Ptr& a, const Ptr& b);
    // Empty where the value's type doesn't convert, or the number doesn't fit; a text that holds no
    // number gives 0.
    static QVariant convertToDataType(CustomFieldDataType type, const QVariant& value);

    QString displayName() const { return m_definition.displayName(); }
    void setDisplayName(const QString& name);
    QString fieldName() const { return m_definition.fieldName(); }
    void setFieldName(const QString& name);
    void setNames(const QString& displayName, const QString& fieldName); // an empty one stays
    QString description() const { return m_definition.description(); }
    void setDescription(const QString& description);
    Provider provider() const { return m_definition.provider(); }
    void setProvider(Provider provider);
    bool isGlobal() const { return m_definition.isGlobal(); }
    void setIsGlobal(bool isGlobal) { m_definition.setIsGlobal(isGlobal); }
    void demoteFromGlobal() { setIsGlobal(false); }
    bool toBeDeleted() const { return m_definition.toBeDeleted(); }
    void setToBeDeleted(bool toBeDeleted) { m_definition.setToBeDeleted(toBeDeleted); }

    CustomFieldDataType dataType() const { return fieldTypeFromName(m_definition.dataType()); }
    void setDataType(CustomFieldDataType type); // converts the default value and the choices
    bool isNotBoolean() const { return dataType() != ZTIFieldType::Bool; }
    bool allowsChoices() const { return isNotBoolean(); }
    bool possibleValuesRestricted() const { return m_isRestricted; }
    void setPossibleValuesRestricted(bool restricted);
    QVariantList choices() const { return m_definition.choices(); }
    void setChoices(const QVariantList& values, bool compare = true);
    bool useDefaultValue() const { return m_useDefaultValue; }
    void setUseDefaultValue(bool use);
    QVariant defaultValue() const;
    QVariant effectiveDefaultValue() const; // empty unless it is to be used
    void setDefaultValue(const QVariant& value);
    QVariant normalizeDefaultValue();
    QVariantList normalizeChoices();

    // A null text, an empty list and an empty environment remove their key.
    QString scriptExtension(ScriptPlatform platform) const;
    void setScriptExtension(const QString& extension, ScriptPlatform platform);
    QString scriptSource(ScriptPlatform platform) const;
    void setScriptSource(const QString& source, ScriptPlatform platform);
    QStringList scriptArguments(ScriptPlatform platform) const;
    void setScriptArguments(const QStringList& arguments, ScriptPlatform platform);
    ScriptEnvironment scriptEnvironment(ScriptPlatform platform) const;
    void setScriptEnvironment(const ScriptEnvironment& environment, ScriptPlatform platform);
    bool mustExitZero(ScriptPlatform platform) const;
    void setMustExitZero(bool must, ScriptPlatform platform);
    bool replaceLineFeed(ScriptPlatform platform) const;
    void setReplaceLineFeed(bool replace, ScriptPlatform platform);
    bool win64b() const;
    void setWin64b(bool is64Bit);

    LdapObjectClass ldapObjectClass() const;
    void setLdapObjectClass(LdapObjectClass objectClass);
    QString ldapAttributeName() const;
    void setLdapAttributeName(const QString& name);
    void clearLdapMetadata();
    QString idpAttributePath() const;
    void setIdpAttributePath(const QString& path);
    void clearIdpMetadata();

    // As they were when the field was loaded.
    bool usedInInventoryQueries() const { return m_usage[InventoryQueries]; }
    bool usedInSmartGroups() const { return m_usage[SmartGroups]; }
    bool usedInFilesets() const { return m_usage[Filesets]; }
    bool usedInLicenseDefinitions() const { return m_usage[LicenseDefinitions]; }
    bool usedInDepProfiles() const { return m_usage[DepProfiles]; }
    bool usedInDepRules() const { return m_usage[DepRules]; }
    bool usedInWorkflows() const { return m_usage[Workflows]; }

    // What is acceptable: custom_field_checks.cpp.

    enum ValidationError {
        DisplayNameEmpty,
        FieldNameEmpty,
        FieldNameNotUnique, // within the edit, whatever the case
        FieldNameTaken,     // outside it, exactly
        FieldNameEndsWithUnderscore,
        ChoicesEmpty,
        ChoicesNotUnique,
        LdapAttributeNameEmpty,
        IdpAttributePathEmpty,
    };
    // The errors stay until the next call.
    void validate(const Fields& edited, const Fields& others);
    bool hasError(ValidationError error) const { return m_errors[error]; }
    int errorCount() const { return int(m_errors.count()); }
    static bool isSupportedDataType(CustomFieldDataType type);
    static bool choicesHaveDuplicates(CustomFieldDataType type, const QVariantList& choices);

    // Converts the value to the data type; one that is refused is emptied.
    [[nodiscard]] CustomFieldValueStatus validateValue(QVariant& value) const;
    static QString statusText(CustomFieldValueStatus status, const QString& argument = {});
    QVariant previewValue() const;
    static QVariant sampleValue(CustomFieldDataType type);

    struct IdpAttribute {
        QString label;
        QString key;
    };
    static const QList<IdpAttribute>& idpAttributes();
    static int idpAttributeIndex(const QString& key); // -1 for an unknown one
    // A user's values in the order of the attributes.
    static QVariant idpAttributeRow(const QVariantMap& user);
    static QVariantList idpAttributeRows(const std::vector<QVariantMap>& users);

signals:
    void errorCountChanged(int count);
    void displayNameChanged(const QString& displayName);
    void fieldNameChanged(const QString& name);
    void descriptionChanged(const QString& description);
    void providerChanged(ZTICustomFieldDefinition::Provider provider);
    void dataTypeChanged(CustomFieldDataType type);
    void possibleValuesRestrictedChanged(bool restricted);
    void choicesChanged(const QVariantList& values);
    void useDefaultValueChanged(bool use);
    void defaultValueChanged(const QVariant& value);
    void scriptSourceChanged(const QString& source, ScriptPlatform platform);
    void mustExitZeroChanged(bool must, ScriptPlatform platform);
    void replaceLineFeedChanged(bool replace, ScriptPlatform platform);
    void scriptEnvironmentChanged(const ScriptEnvironment& env, ScriptPlatform platform);
    void scriptArgumentsChanged(const QStringList& args, ScriptPlatform platform);
    void ldapObjectClassChanged(LdapObjectClass objectClass);
    void ldapAttributeNameChanged(const QString& attributeName);
    void idpAttributePathChanged(const QString& attributePath);
    void requiresValidation();
    void win64bChanged(bool is64Bit);

private:
    enum Usage {
        InventoryQueries,
        SmartGroups,
        Filesets,
        LicenseDefinitions,
        DepProfiles,
        DepRules,
        Workflows
    };

    bool isLimitedToChoices() const { return allowsChoices() && m_isRestricted; }
    void applyScriptDefaults();
    // One key of one of the maps inside the metadata; an empty variant removes it.
    QVariant setting(const char* section, const char* key) const;
    void storeSetting(const char* section, const char* key, const QVariant& value);
    void removeSection(const char* section);
    void setAttribute(const char* section, const char* key, const QString& text,
                      void (CustomField::*changed)(const QString&));

    ZTICustomFieldDefinition m_definition;
    bool m_isRestricted = false;
    bool m_useDefaultValue = false;
    QString m_loadedFieldName;
    bool m_omitLoadedName = false;
    bool m_removeExistingAssociations = false;
    std::bitset<Workflows + 1> m_usage;
    std::bitset<IdpAttributePathEmpty + 1> m_errors;
};

bool isEmptyOrEqual(const QString& text, const QVariant& value);
