/*
 * Finds translation files for a list of languages and installs those of the first language that is
 * complete. installTranslations() clears the earlier state, then goes through the candidates; for
 * each it loads the mandatory units without installing them, and only when all are there does it
 * install them and add Qt's own files. What is installed, and for which language, is kept in one
 * static record that unloadTranslations() empties. The record has no lock.
 */
#include "peers/translations.h"

#include "runtime/log.h"

#include <QCoreApplication>
#include <QLocale>
#include <QPointer>
#include <QProcessEnvironment>
#include <QRegularExpression>
#include <QTranslator>

#include <memory>
#include <vector>

namespace {

constexpr const char* kQtUnits[] = {"qt",         "qtbase",       "qtconnectivity", "qtdeclarative",
                                    "qtlocation", "qtmultimedia", "qtwebengine",    "qtwebsockets"};

struct Installed {
    QList<QPointer<QTranslator>> translators; // their parents may delete them
    QString language;
};

Installed& installed()
{
    static Installed current;
    return current;
}

void install(QTranslator* translator)
{
    // Qt asks the translator installed last first, so the order of these calls decides which one
    // answers when two know the same text.
    QCoreApplication::installTranslator(translator);
    installed().translators.append(translator);
}

// "zh-Hans-CN" is tried as zh_Hans_CN, then as zh_CN.
QStringList candidateLanguages(const QStringList& preferred)
{
    QStringList candidates;
    // The locale's languages stand in only for an empty list; otherwise the given order is the
    // order of preference.
    for (QString language : preferred.isEmpty() ? QLocale().uiLanguages() : preferred) {
        language.replace(QLatin1Char('-'), QLatin1Char('_'));
        candidates.append(language);
        const QStringList parts = language.split(QLatin1Char('_'));
        // Only a name of language, script and territory has a shorter form to add; "de_DE" has two
        // parts and stays alone.
        if (parts.size() != 3)
            continue;
        const QString withoutScript = parts[0] + QLatin1Char('_') + parts[2];
        if (!candidates.contains(withoutScript))
            candidates.append(withoutScript);
    }
    // The last resort, tried even when the caller named its own preferences.
    candidates.append(QLocale().name());
    return candidates;
}

// Only what decides about languages: the environment holds secrets as well.
QStringList languageEnvironment()
{
    return QProcessEnvironment::systemEnvironment().toStringList().filter(
        QRegularExpression(QStringLiteral("^(LANG|LANGUAGE|LC_[A-Z]+)=")));
}

void logLocale(const QStringList& preferred)
{
    // Returns before the locale and the environment are queried, so this costs next to nothing
    // unless debug output is on.
    if (!isLogLevelEnabled(kLogDebug))
        return;
    const QString separator = QStringLiteral("\n  ");
    const QLocale system = QLocale::system();
    logMessage(kLogDebug, "----- Translation debug ----- ");
    logMessage(kLogDebug, "-1. uiLanguages :\n  %1", preferred.join(separator));
    logMessage(kLogDebug, "-2. QLocale().uiLanguages() :\n  %1",
               QLocale().uiLanguages().join(separator));
    logMessage(kLogDebug,
               "-3. QLocale::system() : \n  name=%1\n  language=%2\n  nativeTerritoryName=%3\n  "
               "territory=%4\n  script=%5",
               system.name(), QLocale::languageToString(system.language()),
               system.nativeTerritoryName(), QLocale::territoryToString(system.territory()),
               QLocale::scriptToString(system.script()));
    logMessage(kLogDebug, "-4. QProcessEnvironment::systemEnvironment().toStringList() :\n    %1",
               languageEnvironment().join(separator));
    logMessage(kLogDebug, "----- Translation end debug ----- ");
}

std::vector<std::unique_ptr<QTranslator>> loadUnits(const QStringList& units, QObject* parent,
                                                    const QString& language)
{
    // Owning pointers, so that the files of an incomplete language are deleted with the vector
    // instead of staying with the parent.
    std::vector<std::unique_ptr<QTranslator>> translators;
    for (const QString& unit : units) {
        if (QTranslator* translator = loadTranslation(translationsFolder(), parent, unit, language))
            translators.emplace_back(translator);
    }
    return translators;
}

} // namespace

QDir translationsFolder()
{
    return QDir(QCoreApplication::applicationDirPath() + QLatin1String("/translations"));
}

QTranslator* loadTranslation(const QDir& folder, QObject* parent, const QString& unit,
                             const QString& language)
{
    // The name has no suffix because QTranslator::load() tries it with ".qm" itself. When that
    // fails it also cuts the name at its last "_", so a request for "unit_de_DE" can be met by
    // unit_de.qm; the log then still shows the name that was asked for.
    const QString name =
        unit + QLatin1Char('_') + QString(language).replace(QLatin1Char('-'), QLatin1Char('_'));
    auto translator = std::make_unique<QTranslator>(parent);
    const QString path = folder.filePath(name);
    if (translator->load(path)) {
        logMessage(kLogInfo, "Loaded translation file from disk: %1", path);
        // From here on the parent owns the translator. On failure the unique_ptr deletes it, which
        // also takes it off the parent's list of children.
        return translator.release();
    }
    const QString resource = fillText(":/translations/%1", name);
    if (translator->load(resource)) {
        logMessage(kLogInfo, "Loaded translation file from resources: %1", resource);
        return translator.release();
    }
    logMessage(kLogInfo, "Could not find translation file: %1", name);
    return nullptr;
}

QString installTranslations(QObject* parent, const QStringList& mandatoryUnits,
                            const QStringList& preferredLanguages, bool skipQtUnits)
{
    // Comes first, so that texts of an earlier language can't mix with the new ones, and so that
    // the recorded language is null if no candidate qualifies.
    unloadTranslations();
    logLocale(preferredLanguages);
    for (const QString& language : candidateLanguages(preferredLanguages)) {
        // English ends the search where it stands in the list: with "en_GB" before "de_DE", German
        // is never tried. Nothing is installed then, and the texts in the program show as they
        // are.
        if (language.startsWith(QLatin1String("en"))) {
            logMessage(kLogInfo, "English (%1) does not require translation as it's default.",
                       language);
            return installed().language = language;
        }
        logMessage(kLogInfo, "Loading translation for %1", language);
        auto translators = loadUnits(mandatoryUnits, parent, language);
        // A unit that couldn't be loaded is missing from the vector, so a smaller size means an
        // incomplete language. With no mandatory units the first candidate qualifies.
        if (translators.size() != size_t(mandatoryUnits.size())) {
            logMessage(kLogFatal,
                       "Not all mandatory translation units for %1 could be loaded ; ignoring this "
                       "language",
                       language);
            continue;
        }
        logMessage(kLogInfo,
                   "All mandatory translation units for %1 loaded ; loading additional Qt files",
                   language);
        // release() leaves the translators to their parent; otherwise the vector would delete them
        // at the end of this round.
        for (auto& translator : translators)
            install(translator.release());
        // These are extras: a unit without a file is passed over and the language still counts.
        for (const char* unit : kQtUnits) {
            if (skipQtUnits)
                break;
            if (QTranslator* translator = loadTranslation(translationsFolder(), parent,
                                                          QString::fromLatin1(unit), language))
                install(translator);
        }
        return installed().language = language;
    }
    return {};
}

void unloadTranslations()
{
    // Takes the translators out of use but doesn't delete them; that stays with their parents. One
    // that is already deleted has become a null QPointer here.
    for (const auto& translator : std::as_const(installed().translators))
        QCoreApplication::removeTranslator(translator);
    installed() = {};
}

QString translationLanguage()
{
    return installed().language;
}

QMap<QString, QString> translationsMap(const QVariantMap& record)
{
    QMap<QString, QString> texts;
    // A missing entry, or one that is no map, becomes an empty map, and so the result is empty.
    const QVariantMap translations = record.value(QStringLiteral("translations")).toMap();
    for (auto it = translations.begin(); it != translations.end(); ++it)
        texts.insert(it.key(), it.value().toString());
    return texts;
}
