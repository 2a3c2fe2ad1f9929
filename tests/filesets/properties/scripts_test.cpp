#include "filesets/properties/scripts.h"

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

#include <gtest/gtest.h>

#include <functional>

namespace {

using gpb_client::FileToExecute;
using gpb_client::FileToExecuteArray;
using enum ScriptKind;

// A script is known by its one argument, which stays when its file gets another id. In the texts
// below, "4a 9b" is the script a in file 4 and b in file 9.
FileToExecuteArray listOf(const QString& text)
{
    FileToExecuteArray list;
    for (const QString& word : text.split(' ', Qt::SkipEmptyParts)) {
        FileToExecute* script = list.add_filestoexecute();
        script->set_id(word.chopped(1).toUInt());
        script->add_arguments(word.right(1).toStdString());
        script->set_wait_seconds(30);
    }
    return list;
}

std::string textOf(const FileToExecuteArray& list, bool sorted = false)
{
    QStringList words;
    for (const FileToExecute& script : list.filestoexecute())
        words << QString::number(script.id()) + QString::fromStdString(script.arguments(0));
    if (sorted)
        words.sort();
    return words.join(' ').toStdString();
}

PropertyMap without(PropertyMap props, const char* key)
{
    props.values.remove(key);
    return props;
}

PropertyMap legacy(const QString& scripts)
{
    PropertyMap props;
    setLegacyScripts(listOf(scripts), props);
    return props;
}

// The requirement scripts are embedded.
PropertyMap split(const QString& activation, const QString& requirements = {})
{
    PropertyMap props = legacy(activation);
    setScriptsInProperties(Activation, props, listOf(activation));
    const FileToExecuteArray list = listOf(requirements);
    setScriptsInProperties(Requirements, props, list);
    EmbeddedScriptMap embedded;
    for (const FileToExecute& script : list.filestoexecute()) {
        embedded[script.id()].set_path("path");
        embedded[script.id()].set_contents(script.arguments(0));
    }
    setEmbeddedScripts(props, embedded);
    return props;
}

PropertyMap stored(const PropertyMap& props)
{
    return parsePlist(variantToPlistXml(props));
}

FileToExecuteArray scriptsOf(const PropertyMap& props, ScriptKind kind)
{
    FileToExecuteArray list;
    getScriptsOfKind(props, list, kind);
    return list;
}

std::string embeddedOf(const PropertyMap& props)
{
    EmbeddedScriptMap embedded;
    getEmbeddedScripts(props, embedded);
    QStringList words;
    for (const quint32 id : embedded.keys())
        words << QString::number(id) + QString::fromStdString(embedded[id].contents());
    words.sort();
    return words.join(' ').toStdString();
}

// "legacy: 4a" or "split: activation / requirements", once the three forms are seen to agree.
std::string outcome(const PropertyMap& changed)
{
    const PropertyMap props = stored(changed);
    const FileToExecuteArray activation = scriptsOf(props, Activation);
    for (const char* other : {"exec", "filesToExecute"}) {
        const PropertyMap oneForm = without(without(props, "activationScripts"), other);
        EXPECT_EQ(textOf(scriptsOf(oneForm, Activation), true), textOf(activation, true))
            << "without " << other;
    }
    if (!usesScriptKindKeys(props))
        return "legacy: " + textOf(activation);
    return "split: " + textOf(activation) + " / " + textOf(scriptsOf(props, Requirements));
}

using Change = std::function<void(PropertyMap&)>;

Change set(quint32 id, const char* script, ScriptKind kind)
{
    return [=](PropertyMap& props) { setScript(id, true, 1, {script}, {}, false, props, kind); };
}

Change renumber(const QHash<quint32, quint32>& ids, bool dropUnmapped = false)
{
    return [=](PropertyMap& props) { EXPECT_TRUE(renumberScriptFiles(ids, props, dropUnmapped)); };
}

Change removeFiles(const IDSet& ids)
{
    return [=](PropertyMap& props) { EXPECT_TRUE(removeScriptsOfFiles(ids, props)); };
}

TEST(Scripts, ChangesKeepTheFormsInStep)
{
    const struct {
        PropertyMap before;
        Change change;
        const char* after;
        const char* embedded = "";
    } cases[] = {
        {{}, set(7, "x", Preflight), "legacy: 7x"},
        {legacy("4a 9b"), set(4, "x", Activation), "legacy: 4x 9b"},
        {without(legacy("4a"), "filesToExecute"), set(7, "x", Activation), "legacy: 4a 7x"},
        {without(legacy("4a"), "exec"), set(7, "x", Activation), "legacy: 4a 7x"},
        {split("9b 4a"), set(7, "x", Activation), "split: 9b 4a 7x / "},
        {split("4a"), set(7, "x", Requirements), "split: 4a / 7x"},
        {without(split("4a"), "requirementScripts"), set(7, "x", Requirements), "split: 4a / "},

        {legacy("4a 9b"), renumber({{4, 9}, {9, 14}}), "legacy: 9a 14b"},
        {legacy("4a 9b"), renumber({{4, 9}, {9, 4}}), "legacy: 4b 9a"},
        {legacy("4a 9b"), renumber({{4, 9}}), "legacy: 9a"},
        {legacy("4a 9b"), renumber({{9, 4}}), "legacy: 4b"},
        {legacy("4a 9b"), renumber({{4, 4}}, true), "legacy: 4a"},
        {split("4a 9b", "4c 9d"), renumber({{4, 9}, {9, 14}}), "split: 9a 14b / 9c 14d", "14d 9c"},
        {split("4a 9b", "9d"), renumber({{4, 9}}), "split: 9a / 9d", "9d"},
        {split("4a 9b", "5c 6d"), renumber({{4, 1}, {6, 2}}, true), "split: 1a / 2d", "2d"},
        {split("4a", "5c"), renumber({}, true), "split:  / "},

        {legacy("4a 9b"), removeFiles({4, 5}), "legacy: 9b"},
        {legacy("4a"), removeFiles({4}), "legacy: "},
        {split("4a 9b 4c", "4d 5e"), removeFiles({4}), "split: 9b / 5e", "5e"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        PropertyMap props = stored(row.before);
        row.change(props);
        EXPECT_EQ(outcome(props), row.after);
        EXPECT_EQ(embeddedOf(stored(props)), row.embedded);
    }
}

TEST(Scripts, MovesLoseNothing)
{
    const struct {
        PropertyMap from, to;
        const char *fromAfter, *toAfter;
    } cases[] = {
        {legacy("4a 5b"), legacy("9c"), "legacy: 5b", "legacy: 4a 9c"},
        {legacy("4a"), without(legacy("9c"), "filesToExecute"), "legacy: ", "legacy: 4a 9c"},
        {legacy("4a"), split("9c", "8d"), "legacy: ", "split: 9c 4a / 8d"},
        {split("4a 5b"), legacy("9c"), "split: 5b / ", "split: 9c 4a / "},
        {split("5b", "4a"), legacy("9c"), "split: 5b / ", "split: 9c / 4a"},
        {split("4a"), {}, "split:  / ", "split: 4a / "},
        {split("4a", "4b 5c"), split("9d", "8e"), "split:  / 5c", "split: 9d 4a / 8e 4b"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        PropertyMap from = stored(row.from);
        PropertyMap to = stored(row.to);
        EXPECT_TRUE(moveScriptsOfFile(4, from, to));
        EXPECT_EQ(outcome(from), row.fromAfter);
        EXPECT_EQ(outcome(to), row.toAfter);
    }
}

TEST(Scripts, OtherFilesChangeNothing)
{
    PropertyMap props = split("4a", "5b");
    PropertyMap target = legacy("9c");
    EXPECT_FALSE(changeScriptFileId(6, 4, props));
    EXPECT_FALSE(removeScriptsOfFile(6, props));
    EXPECT_FALSE(moveScriptsOfFile(6, props, target));
    EXPECT_EQ(props.values, split("4a", "5b").values);
    EXPECT_EQ(target.values, legacy("9c").values);
}

TEST(Scripts, EntriesAreCarriedWhole)
{
    PropertyMap from = legacy("4a 5b 6c");
    PropertyMap to;
    removeScriptsOfFile(6, from);
    changeScriptFileId(5, 7, from);
    moveScriptsOfFile(4, from, to);
    EXPECT_EQ(readScriptMap(from).value(7).wait_seconds(), 30U);
    EXPECT_EQ(readScriptMap(to).value(4).wait_seconds(), 30U);
}

TEST(Scripts, ExecAsOldDevicesKnowIt)
{
    PropertyMap props;
    setLegacyScript(7, true, 5, {"a", "b"}, {{"N", "v"}}, false, props);
    EXPECT_EQ(variantToXmlString(props.values["exec"]).toStdString(),
              "<array><dict><key>DOZ</key><integer>0</integer><key>ID</key><integer>7</integer>"
              "<key>args</key><string>a b</string><key>wait</key><integer>1</integer>"
              "<key>wtn#</key><integer>5</integer></dict></array>");
    EXPECT_EQ(readScriptMap(props).value(7).env_variables(0).value(), "v");

    props.values = {{"filesToExecute", QByteArray("\xff")},
                    {"exec", QVariantList{QVariantMap{{"ID", 7}, {"wtn#", 5}, {"args", "a  b"}}}}};
    FileToExecute script;
    findScript(7, props, script, Verification);
    EXPECT_EQ(
        script.ShortDebugString(),
        R"(id: 7 wait: false wait_minutes: 5 dos_window: false arguments: "a" arguments: "b")");
}

TEST(Scripts, ListsCountOnlyBesideAnActivationList)
{
    const PropertyMap props = split("4a", "5b");
    EXPECT_EQ(scriptKindOfFile(props, 5), Requirements);
    EXPECT_EQ(scriptKindOfFile(props, 6), Activation);
    FileToExecute script;
    findScript(5, props, script, Activation);
    EXPECT_FALSE(script.has_id());
    findScript(5, props, script, Requirements);
    EXPECT_EQ(script.id(), 5U);

    const PropertyMap old = without(props, "activationScripts");
    EXPECT_EQ(scriptKindOfFile(old, 5), Activation);
    EXPECT_EQ(textOf(scriptsOf(old, Requirements)), "");
    EXPECT_EQ(allExecutionTypes().size(), 7);
}

TEST(Scripts, DamagedContentsAreSkipped)
{
    EXPECT_TRUE(readScriptMap({{{"exec", "no list"}}}).isEmpty());

    PropertyMap props = split("", "12a");
    QVariantMap entries = props.values["embeddedScripts"].toMap();
    entries.insert({{"x", entries["12"]}, {"4294967296", entries["12"]}, {"13", 1}});
    props.values["embeddedScripts"] = entries;
    EXPECT_EQ(embeddedOf(props), "12a");
}

} // namespace
