// Loads the texts of a program in the user's language. For the main thread.
#pragma once

#include <QDir>
#include <QMap>
#include <QString>
#include <QStringList>
#include <QVariantMap>

class QTranslator;

// Beside the running program.
QDir translationsFolder();

// Looks for the file of one unit, "unit_de_DE", in the folder and then in the program's resources.
// Null when there is none.
QTranslator* loadTranslation(const QDir& folder, QObject* parent, const QString& unit,
                             const QString& language);

// Takes the first language that has all `mandatoryUnits`, with what there is of Qt's own texts
// unless `skipQtUnits` is set. Without preferred languages, those of the locale are tried; English
// needs no files. What an earlier call installed is removed first. The translators belong to
// `parent`. Returns the language, empty when none qualifies.
QString installTranslations(QObject* parent, const QStringList& mandatoryUnits,
                            const QStringList& preferredLanguages, bool skipQtUnits);
// Leaves translators alone that others installed.
void unloadTranslations();
// The language of the last call; null when there is none.
QString translationLanguage();

// The texts by language that a record carries under "translations".
QMap<QString, QString> translationsMap(const QVariantMap& record);
