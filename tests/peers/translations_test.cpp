/*
 * Installs small translation files, made by the test itself, and checks which language is chosen
 * and what Qt then translates. The files go into the real translations folder and the installed
 * language is state of the whole process, so the fixture creates the folder before a test, and
 * unloads the translations and removes the folder after it.
 */
#include "peers/translations.h"

#include "runtime/text/text_forms.h"

#include <QCoreApplication>
#include <QFile>
#include <QTranslator>

#include <gtest/gtest.h>

namespace {

// Writes a translation file that knows the one text "Hello".
void writeTranslation(const QString& name, const QString& translation)
{
    static const char kMagic[] = "\x3c\xb8\x64\x18\xca\xef\x9c\x95\xcd\x21\x1c\xbf\x60\xa1\xbd\xdd";
    const QByteArray text = toUtf16BigEndian(translation);
    QFile file(translationsFolder().filePath(name));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(kMagic, 16);
    QDataStream stream(&file);
    // The first block's length of 8 covers the two 32-bit numbers that follow it.
    stream << quint8(0x42) << quint32(8) << quint32(0x004ec32f) << quint32(0);
    // QDataStream puts a 32-bit length before a QByteArray. The 6 extra bytes are those four, the
    // tag 3 in front and the closing 1.
    stream << quint8(0x69) << quint32(text.size() + 6) << quint8(3) << text << quint8(1);
}

class Translations : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(translationsFolder().mkpath(".")); }
    void TearDown() override
    {
        unloadTranslations();
        translationsFolder().removeRecursively();
    }

    static QString hello() { return QCoreApplication::translate("Test", "Hello"); }
    QString install(const QStringList& units, const QStringList& languages)
    {
        return installTranslations(&m_parent, units, languages, true);
    }

    QObject m_parent;
};

TEST_F(Translations, TakesTheFirstLanguageThatIsWhole)
{
    writeTranslation("app_fr_FR.qm", "Bonjour");
    writeTranslation("app_de_DE.qm", "Hallo");
    writeTranslation("tool_de_DE.qm", "Hallo");
    // French comes first but has no file for "tool", so it is passed over as a whole instead of
    // being mixed with German.
    EXPECT_EQ(install({"app", "tool"}, {"fr-FR", "de-DE", "en-US"}), "de_DE");
    EXPECT_EQ(hello(), "Hallo");
    EXPECT_EQ(translationLanguage(), "de_DE");

    // A second call replaces the first language, without unloading it beforehand.
    EXPECT_EQ(install({"app"}, {"fr-FR"}), "fr_FR");
    EXPECT_EQ(hello(), "Bonjour");

    unloadTranslations();
    EXPECT_EQ(hello(), "Hello");
    EXPECT_TRUE(translationLanguage().isNull());
}

TEST_F(Translations, ScriptsAreLeftOutWhereNoFileNamesThem)
{
    writeTranslation("app_zh_CN.qm", "Ni hao");
    EXPECT_EQ(install({"app"}, {"zh-Hans-CN"}), "zh_CN");
}

TEST_F(Translations, EnglishNeedsNoFiles)
{
    writeTranslation("app_de_DE.qm", "Hallo");
    // English is the language of the source texts, so en-GB wins without a file and German,
    // further down the list, isn't tried.
    EXPECT_EQ(install({"app"}, {"en-GB", "de-DE"}), "en_GB");
    EXPECT_EQ(hello(), "Hello");
}

} // namespace
