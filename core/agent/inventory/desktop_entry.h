// The files from which desktops build their menus, as far as an inventory needs them.
#pragma once

#include <QString>

struct DesktopEntry {
    QString type;
    QString name; // not a localised one
    QString exec;
    bool hidden = false;

    bool isApplication() const { return type == u"Application" && !name.isEmpty() && !hidden; }
};

DesktopEntry parseDesktopEntry(const QByteArray& content);
QString unescapeDesktopValue(const QString& text);

// The program that an "Exec" value starts: its first word, a bare one looked up in the usual
// folders. Empty when that word is malformed or depends on what is being opened.
QString execProgramPath(const QString& exec);

// A shell, interpreter or the like, by its file name: its package says nothing about what it runs.
bool isLauncherProgram(const QString& fileName);
