/*
 * Checks a custom field on its way from JSON to an object, through its setters and back to JSON,
 * and then what it says of names, choices and values. Fields are loaded from short JSON texts and
 * printed as text again, so one comparison covers keys, types and values. Setters are observed
 * through the signals they send, and validation through its error codes and the signal for their
 * count.
 */
#include "smartgroups/custom_fields/custom_field.h"

#include "rest/json.h"

#include <gtest/gtest.h>

namespace {

using Provider = CustomField::Provider;
using Status = CustomFieldValueStatus;
using enum ScriptPlatform;

// JSON here has apostrophes for quotes.
QVariant parsed(QByteArray json)
{
    // The replacement spares nothing, so no value in these tests can hold an apostrophe itself.
    return variantFromJson(json.replace('\'', '"'));
}
std::string printed(const QVariant& value)
{
    // Keys are printed in alphabetical order, capitals first, and the expected texts have to
    // follow it.
    return toJsonBody(value).replace('"', '\'').toStdString();
}
CustomField::Ptr load(const QByteArray& json)
{
    return CustomField::fromVariantMap(parsed(json).toMap());
}
// Qt finds "5" equal to 5.
std::string typed(const QVariant& value)
{
    // The type is printed with the value, for a comparison of variants would let a text pass for a
    // number.
    return value.isValid() ? value.typeName() + (" " + value.toString().toStdString()) : "empty";
}

} // namespace

TEST(CustomField, ANewOneHoldsItsDefaults)
{
    // A field made here writes out its defaults, while a loaded one, as the next test shows,
    // writes little more than what it came with or what was changed.
    EXPECT_EQ(printed(CustomField().toVariantMap()),
              "{'choices':[],'data_type':'string','default_value':null,'description':null,"
              "'display_name':'Field','is_global':false,'metadata':{"
              "'linux':{'extension':'sh','must_exit_zero':true,'replace_line_feed':true},"
              "'macos':{'extension':'sh','must_exit_zero':true,'replace_line_feed':true},"
              "'windows':{'extension':'ps1','must_exit_zero':true,'replace_line_feed':true,"
              "'win_64b':true}},'provider':0,'to_be_deleted':false}");
}

TEST(CustomField, IsLoadedChangedSavedAndLoadedAgain)
{
    // Each row is loaded, changed by one or two setters and saved. Keys that the class doesn't
    // know, such as 'future', have to survive. Choices that are empty or don't fit the type are
    // dropped: of '1', 2 and 4294967297 the last is beyond 32 bits, which leaves 1 and 2.
    const struct {
        // The default value is brought into its type but kept as text: '02' becomes '2' for a
        // number and 'true' becomes '1' for a bool. One that isn't among the choices, like 'b'
        // beside 'a' and '2', is lost and saved as null.
        const char* loaded;
        // A change of type converts the choices instead of dropping them: '7' and 'x' become 7 and
        // 0.
        std::function<void(CustomField&)> change;
        const char* saved;
    } cases[] = {
        {"{'data_type':'string','provider':0,'metadata':{'linux':{}},'future':[1]}",
         [](CustomField& f) { f.setUseDefaultValue(true), f.setDefaultValue(""); },
         "{'data_type':'string','default_value':'','future':[1],'metadata':{},'provider':0}"},
        {"{'data_type':'string','provider':0,'choices':['a','',null,2],'default_value':'b'}",
         [](CustomField& f) { f.setProvider(Provider::ClientCommandLine); },
         "{'choices':['a','2'],'data_type':'string','default_value':null,'provider':2}"},
        {"{'data_type':'int','provider':3,'choices':['1',2,4294967297],'default_value':'02'}",
         [](CustomField& f) { f.setLdapAttributeName("room"), f.setLdapObjectClass(1); },
         "{'choices':[1,2],'data_type':'int','default_value':'2',"
         "'metadata':{'LDAP':{'attributename':'room','objectclass':1}},'provider':3}"},
        {"{'data_type':'string','provider':3,'metadata':{'LDAP':{'attributename':'room'}}}",
         [](CustomField& f) { f.setLdapAttributeName({}); },
         "{'data_type':'string','default_value':null,"
         "'metadata':{'LDAP':{'attributename':''}},'provider':3}"},
        {"{'data_type':'string','provider':0,'choices':['7','x'],'default_value':'7'}",
         [](CustomField& f) { f.setDataType(ZTIFieldType::Int); },
         "{'choices':[7,0],'data_type':'int','default_value':'7','provider':0}"},
        {"{'data_type':'bool','provider':4,'choices':[true],'default_value':'true',"
         "'metadata':{'LDAP':{'objectclass':2}}}",
         [](CustomField& f) { f.clearLdapMetadata(), f.setIdpAttributePath("email"); },
         "{'choices':[],'data_type':'bool','default_value':'1',"
         "'metadata':{'idp':{'field_path':'email'}},'provider':4}"},
        {"{'data_type':'datetime','provider':1,'choices':['2030-01-02T03:04:05Z','never'],"
         "'default_value':'2030-01-02T03:04:05Z','metadata':{'linux':{'source':'date',"
         "'arguments':['-u']},'macos':{'environment':{'A':'1'}}}}",
         [](CustomField& f) {
             // A null text takes the key away, and so does an empty list of arguments, which
             // leaves nothing for Linux.
             f.setScriptSource({}, Linux), f.setScriptArguments({}, Linux);
             // An empty text that isn't null is kept as a source. The new environment replaces the
             // old one, so A is gone.
             f.setScriptSource("", Windows), f.setScriptEnvironment({{"B", "2"}}, MacOS);
         },
         "{'choices':['2030-01-02T03:04:05.000Z'],'data_type':'datetime',"
         "'default_value':'2030-01-02T03:04:05.000Z','metadata':{'linux':{},"
         "'macos':{'environment':{'B':'2'}},'windows':{'source':''}},'provider':1}"},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.loaded);
        const CustomField::Ptr field = load(one.loaded);
        ASSERT_TRUE(field);
        one.change(*field);
        EXPECT_EQ(printed(field->toVariantMap()), one.saved);
        // What was saved must load and save to the same text, or fields would drift with each
        // round.
        EXPECT_EQ(printed(load(one.saved)->toVariantMap()), one.saved);
    }
    // The type is required, and its name is matched with regard to case.
    for (const char* unsupported : {"{}", "{'data_type':'float'}", "{'data_type':'String'}"})
        EXPECT_FALSE(load(unsupported)) << unsupported;
}

TEST(CustomField, ListsAreLoadedWholeAndSavedWithWhatWasEdited)
{
    bool ok = true;
    // One entry that is no object spoils the whole list: the caller gets nothing instead of a part
    // that it might save over the rest.
    EXPECT_TRUE(
        CustomField::fromVariantList(parsed("[{'data_type':'int'},5]").toList(), &ok).empty());
    EXPECT_FALSE(ok);

    CustomField::Fields fields = CustomField::fromVariantList(
        parsed("[{'data_type':'int','field_name':'b','used_in_dep_rules':true},"
               "{'data_type':'int','field_name':'c'}]")
            .toList(),
        &ok);
    // ok is still false from the call before, so this also shows that success sets it.
    ASSERT_TRUE(ok && fields.size() == 2);
    EXPECT_TRUE(fields[0]->usedInDepRules() && !fields[0]->usedInDepProfiles());
    fields[0]->setNames("", "a");
    fields[0]->setRemoveExistingAssociations(true);
    // A clone remembers the name its model was loaded with, but not where it is used nor the wish
    // to remove associations.
    fields.push_back(fields[0]->clone());
    EXPECT_FALSE(fields[2]->usedInDepRules());
    fields.push_back(fields[0]->clone());
    // Without the loaded name the clone is saved as a field of its own.
    fields[3]->setOmitLoadedName(true);

    QStringList extras;
    for (const QVariant& saved : CustomField::toVariantList(fields))
        extras.append(saved.toMap()["original_field_name"].toString() + "/" +
                      saved.toMap()["remove_existing_associations"].toString());
    // In order: the renamed field with its old name b and the flag, the untouched one with
    // neither, the clone with the old name only, and the clone that omits it.
    EXPECT_EQ(extras, (QStringList{"b/true", "/", "b/", "/"}));

    const CustomField::Ptr named = load("{'data_type':'int'}");
    named->setFieldName("a");
    // A field that was loaded without a name says so with an empty original name. The texts above
    // can't tell this from a missing key, so the whole is printed.
    EXPECT_EQ(printed(CustomField::toVariantList({named})),
              "[{'data_type':'int','default_value':null,'field_name':'a',"
              "'original_field_name':''}]");
}

TEST(CustomField, EachSetterSignalsInOrderAndOnlyAChange)
{
    CustomField field;
    std::string heard;
    // Each signal adds its word as it arrives, so the text shows both which signals came and in
    // what order.
    const auto listen = [&](auto signal, const char* word) {
        QObject::connect(&field, signal, [&heard, word] {
            heard += heard.empty() ? word : std::string(" ") + word;
        });
    };
    listen(&CustomField::displayNameChanged, "display");
    listen(&CustomField::fieldNameChanged, "name");
    listen(&CustomField::descriptionChanged, "description");
    listen(&CustomField::providerChanged, "provider");
    listen(&CustomField::dataTypeChanged, "type");
    listen(&CustomField::possibleValuesRestrictedChanged, "restricted");
    listen(&CustomField::choicesChanged, "choices");
    listen(&CustomField::useDefaultValueChanged, "use");
    listen(&CustomField::defaultValueChanged, "default");
    listen(&CustomField::scriptSourceChanged, "source");
    listen(&CustomField::mustExitZeroChanged, "zero");
    listen(&CustomField::replaceLineFeedChanged, "feed");
    listen(&CustomField::scriptEnvironmentChanged, "environment");
    listen(&CustomField::scriptArgumentsChanged, "arguments");
    listen(&CustomField::ldapObjectClassChanged, "class");
    listen(&CustomField::ldapAttributeNameChanged, "attribute");
    listen(&CustomField::idpAttributePathChanged, "path");
    listen(&CustomField::requiresValidation, "check");
    listen(&CustomField::win64bChanged, "64");

    const struct {
        // Each setter is called twice with the same value. The first call must give the words in
        // first, the second those in again, which for most setters are none.
        std::function<void()> set;
        const char* first;
        // Two rows differ: setWin64b() signals each time, and an empty attribute path asks for
        // validation again although it hasn't changed.
        const char* again = "";
    } steps[] = {
        {[&] { field.setNames("Room", "room"); }, "display check name check"},
        {[&] { field.setDescription(""); }, "description"},
        {[&] { field.setMustExitZero(false, Windows); }, "zero"},
        {[&] { field.setReplaceLineFeed(false, MacOS); }, "feed"},
        {[&] { field.setProvider(Provider::ClientScript); }, "provider feed zero"},
        {[&] { field.setDataType(ZTIFieldType::Int); }, "type choices check"},
        {[&] { field.setPossibleValuesRestricted(true); }, "restricted check"},
        {[&] {
             // New choices have to be validated, as do a new type, names and attribute names.
             // Descriptions and script settings don't ask for it.
             field.setChoices({1, 2});
         },
         "choices check"},
        {[&] { field.setUseDefaultValue(true); }, "use"},
        {[&] { field.setDefaultValue("0"); }, "default"},
        {[&] { field.setDefaultValue({}); }, "default"},
        {[&] { field.setScriptExtension("py", Linux); }, ""},
        {[&] { field.setScriptSource("", Linux); }, "source"},
        {[&] { field.setScriptSource({}, Linux); }, "source"},
        {[&] { field.setScriptArguments({"-v"}, Linux); }, "arguments"},
        {[&] {
             field.setScriptEnvironment({{"A", ""}}, Linux);
         },
         "environment"},
        {[&] { field.setWin64b(true); }, "64", "64"},
        {[&] { field.setLdapObjectClass(1); }, "class"},
        {[&] { field.setLdapAttributeName("room"); }, "attribute check"},
        {[&] { field.setIdpAttributePath("email"); }, "path check"},
        {[&] { field.setIdpAttributePath(""); }, "path check", "check"},
    };
    for (const auto& step : steps) {
        for (const char* expected : {step.first, step.again}) {
            step.set();
            // The exchange empties the text for the next call. The steps share one field, so the
            // order of the rows matters: choosing the script provider signals the two flags that
            // the rows before it have cleared.
            EXPECT_EQ(std::exchange(heard, {}), expected) << "step " << &step - steps;
        }
    }
}

TEST(CustomField, ValidationFindsEachError)
{
    using enum CustomField::ValidationError;
    // Names that are taken elsewhere. They are compared with regard to case, so "Owner" may stand
    // beside "owner".
    const CustomField::Fields others{load("{'data_type':'int','field_name':'asset'}"),
                                     load("{'data_type':'int','field_name':'owner'}")};
    const struct {
        std::function<void(CustomField&)> change;
        // Codes have to be listed in the order of the enumeration, since that is how they are
        // collected below.
        std::vector<int> errors;
    } cases[] = {
        {[](CustomField& f) { f.setFieldName("Owner"); }, {}},
        {[](CustomField& f) { f.setDisplayName(""), f.setFieldName(""); },
         {DisplayNameEmpty, FieldNameEmpty}},
        {[](CustomField& f) { f.setFieldName("asset"); }, {FieldNameNotUnique}},
        {[](CustomField& f) { f.setFieldName("owner"); }, {FieldNameTaken}},
        {[](CustomField& f) { f.setFieldName("serial_"); }, {FieldNameEndsWithUnderscore}},
        {[](CustomField& f) { f.setChoices({}); }, {ChoicesEmpty}},
        {[](CustomField& f) {
             // As numbers 1 and "01" are the same, so the choices aren't unique.
             f.setChoices({1, "01"});
         },
         {ChoicesNotUnique}},
        {[](CustomField& f) {
             // As texts the same two differ.
             f.setDataType(ZTIFieldType::String), f.setChoices({1, "01"});
         },
         {}},
        {[](CustomField& f) {
             f.setDataType(ZTIFieldType::DateTime);
             // Four o'clock at one hour ahead is three o'clock UTC, so both name one moment.
             f.setChoices({"2030-01-02T03:00:00Z", "2030-01-02T04:00:00+01:00"});
         },
         {ChoicesNotUnique}},
        {[](CustomField& f) { f.setDataType(ZTIFieldType::Bool), f.setChoices({}); }, {}},
        {[](CustomField& f) { f.setProvider(Provider::LDAP); }, {LdapAttributeNameEmpty}},
        {[](CustomField& f) { f.setProvider(Provider::IDP); }, {IdpAttributePathEmpty}},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(&one - cases);
        const auto field =
            load("{'data_type':'int','display_name':'R','field_name':'r','choices':[1]}");
        std::vector<int> counts, errors;
        // Connected before the change, so a count sent too early would show up too.
        QObject::connect(field.get(), &CustomField::errorCountChanged,
                         [&](int count) { counts.push_back(count); });
        one.change(*field);
        // The list holds the field itself, which must not count as its own duplicate. The other
        // one is 'Asset', and "asset" collides with it, since names in this list are compared
        // without regard to case. That error hides the one for the taken name. The second round
        // must not signal the same count again.
        for (int twice = 0; twice < 2; ++twice)
            field->validate({field, load("{'data_type':'int','field_name':'Asset'}")}, others);
        // The loop ends at the last code it knows, so an error added after IdpAttributePathEmpty
        // goes unseen here until the bound is moved.
        for (int code = 0; code <= IdpAttributePathEmpty; ++code) {
            if (field->hasError(CustomField::ValidationError(code)))
                errors.push_back(code);
        }
        EXPECT_EQ(errors, one.errors);
        EXPECT_EQ(counts, errors.empty() ? std::vector<int>() : std::vector{int(errors.size())});
    }
}

TEST(CustomField, AValueIsConvertedOrRefused)
{
    const char* const kInt = "{'data_type':'int'}";
    const char* const kChoice = "{'data_type':'string','choices':['A','5']}";
    // Numbers have to fit 32 bits: 2147483648 is one too many, and 4294967297 would turn into 1 if
    // it were cut. Null is accepted for a free field but not where there are choices.
    const struct {
        const char* field;
        QVariant value;
        Status status;
        const char* result;
    } cases[] = {
        {kInt, "42", Status::Success, "int 42"},
        {kInt, -2147483648LL, Status::Success, "int -2147483648"},
        {kInt, "forty-two", Status::ConversionError, "empty"},
        {kInt, 4294967297LL, Status::ConversionError, "empty"},
        {kInt, "2147483648", Status::ConversionError, "empty"},
        {kInt, {}, Status::Success, "empty"},
        {kChoice, 5, Status::Success, "QString 5"},
        {kChoice, "C", Status::ValueNotAcceptable, "empty"},
        {kChoice, "", Status::ValueNotAcceptable, "empty"},
        {kChoice, {}, Status::ValueNotAcceptable, "empty"},
        {"{'data_type':'bool'}", "0", Status::Success, "bool false"},
        {"{'data_type':'datetime'}", "soon", Status::ConversionError, "empty"},
    };
    for (const auto& one : cases) {
        // validateValue() writes the converted value back, or empties it on refusal, so it gets a
        // copy and the message can still show the input.
        QVariant value = one.value;
        EXPECT_EQ(load(one.field)->validateValue(value), one.status) << typed(one.value);
        EXPECT_EQ(typed(value), one.result) << typed(one.value);
    }
    // Unlike validation, the bare conversion makes 0 of a text that is no number. One beyond 32
    // bits still gives nothing.
    EXPECT_EQ(typed(CustomField::convertToDataType(ZTIFieldType::Int, "x")), "int 0");
    EXPECT_EQ(typed(CustomField::convertToDataType(ZTIFieldType::Int, "4294967297")), "empty");
}

TEST(CustomField, WhatIsShown)
{
    const auto field = load("{'data_type':'int','choices':['7']}");
    // The preview takes the first choice, converted from '7' to a number.
    EXPECT_EQ(typed(field->previewValue()), "int 7");
    field->setChoices({});
    // The field is still restricted to choices, and without any there is nothing to show. Once it
    // is free, a sample value takes their place.
    EXPECT_EQ(typed(field->previewValue()), "empty");
    field->setPossibleValuesRestricted(false);
    EXPECT_EQ(typed(field->previewValue()), "int 123");

    EXPECT_EQ(CustomField::statusText(Status::LdapComputerNotFound, "lab-01"),
              "An Expected LDAP Computer 'lab-01' Was Not Found For This Client");
    // A status without a text gives null.
    EXPECT_TRUE(CustomField::statusText(Status(4)).isNull());
    // The value goes into the column that idpAttributeIndex() names, here 2. An attribute without
    // a column, like "other", is left out.
    EXPECT_EQ(printed(CustomField::idpAttributeRows({{{"email", "k@x"}, {"other", 1}}})),
              "[[null,null,'k@x',null,null,null,[]]]");
    EXPECT_EQ(CustomField::idpAttributeIndex("email"), 2);
    EXPECT_EQ(CustomField::idpAttributeIndex("EMail"), -1);
}
