/*
 * Reads the few values of a menu file that an inventory needs and finds the program that its
 * command line starts. Two layers of quoting are undone in turn: parseDesktopEntry removes the
 * file's own backslash escapes, and execProgramPath then handles the quotes, backslashes and
 * percent signs of the command line itself. So execProgramPath expects text that has been
 * unescaped once. The launcher test is separate and takes a bare file name, not a path.
 */
#include "agent/inventory/desktop_entry.h"

#include <QFileInfo>
#include <QRegularExpression>

namespace {

constexpr const char* kLaunchers[] = {
    "env",    "sh",    "bash",     "dash",       "zsh",      "ksh",    "fish",   "flatpak",
    "snap",   "bwrap", "firejail", "gtk-launch", "xdg-open", "sudo",   "pkexec", "wine",
    "wine64", "java",  "javaw",    "python",     "node",     "nodejs", "perl",   "ruby",
    "php",    "mono",  "dotnet",   "Rscript",    "lua"};
constexpr const char* kProgramFolders[] = {"/usr/local/bin/",  "/usr/bin/",  "/bin/",
                                           "/usr/local/sbin/", "/usr/sbin/", "/sbin/",
                                           "/snap/bin/"};

bool isBlank(QChar character)
{
    return character == u' ' || character == u'\t';
}

// A quoted word must end in a quote followed by a blank or the end of the text: "/opt/a b/run" in
// quotes gives /opt/a b/run, while "a"b and a quote that isn't closed give an empty string.
QString firstWord(const QString& exec)
{
    auto at = std::ranges::find_if_not(exec, isBlank);
    if (at == exec.end() || *at != u'"')
        return QStringView(at, std::find_if(at, exec.end(), isBlank)).toString();
    QString word;
    while (++at != exec.end()) {
        const bool isLast = at + 1 == exec.end();
        if (*at == u'"')
            return isLast || isBlank(at[1]) ? word : QString();
        if (*at == u'\\' && !isLast && QStringView(u"\"$\\`").contains(at[1]))
            ++at;
        word += *at;
    }
    return {};
}

} // namespace

DesktopEntry parseDesktopEntry(const QByteArray& content)
{
    DesktopEntry entry;
    bool counts = false;
    const QString text = QString::fromUtf8(content);
    for (QStringView line : text.tokenize(u'\n')) {
        line = line.trimmed();
        // Other groups of the file may have a Name and an Exec of their own. Any heading but this
        // one stops the counting, so they can't replace the main values. When a key is repeated,
        // the last one wins.
        if (line.startsWith(u'['))
            counts = line == u"[Desktop Entry]";
        const qsizetype equals = line.indexOf(u'=');
        if (!counts || equals < 1)
            continue;
        const QStringView key = line.left(equals).trimmed();
        const QString value = line.mid(equals + 1).trimmed().toString();
        if (key == u"Type")
            entry.type = unescapeDesktopValue(value);
        else if (key == u"Name")
            entry.name = unescapeDesktopValue(value);
        else if (key == u"Exec")
            entry.exec = unescapeDesktopValue(value);
        else if (key == u"Hidden")
            entry.hidden = value.compare(u"true", Qt::CaseInsensitive) == 0;
    }
    return entry;
}

// A letter's place in the first list is its meaning's place in the second, so both must keep the
// same order. An unknown escape keeps its backslash, as does one at the very end.
QString unescapeDesktopValue(const QString& text)
{
    constexpr QStringView kLetters = u"sntr\\";
    constexpr QStringView kMeanings = u" \n\t\r\\";
    QString plain;
    for (qsizetype i = 0; i < text.size(); ++i) {
        const qsizetype escape =
            text[i] == u'\\' && i + 1 < text.size() ? kLetters.indexOf(text[i + 1]) : -1;
        plain += escape < 0 ? text[i] : kMeanings[escape];
        if (escape >= 0)
            ++i;
    }
    return plain;
}

QString execProgramPath(const QString& exec)
{
    // A percent sign that isn't doubled begins a field code.
    const QStringList pieces = firstWord(exec).split(QLatin1String("%%"));
    // With a%%b there are two pieces and one percent sign after joining, which is fewer, so the
    // word passes. With %f there is one piece and one sign, so it is refused.
    const QString word = pieces.join(u'%');
    if (word.isEmpty() || word.count(u'%') >= pieces.size())
        return {};
    if (word.contains(u'/'))
        return word;
    for (const char* folder : kProgramFolders) {
        if (const QString path = QLatin1String(folder) + word; QFileInfo::exists(path))
            return path;
    }
    return word;
}

bool isLauncherProgram(const QString& fileName)
{
    // Accepts python3 or python3.11, but not python3-config, because nothing may follow the
    // number.
    static const QRegularExpression withVersion(
        QStringLiteral("^(python|perl|ruby|php|node|java|lua|mono)[0-9]+(\\.[0-9]+)*$"));
    return fileName.contains(withVersion) || std::ranges::any_of(kLaunchers, [&](const char* name) {
               return fileName == QLatin1String(name);
           });
}
