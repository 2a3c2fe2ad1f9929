/*
 * Sets environment variables from a file of NAME=VALUE lines and can later read that file again to
 * tell what a variable would be now. loadDotEnv records the path and the names it has set in one
 * shared record; currentDotEnvValue relies on it and returns none until a file has been applied.
 * Both split a line at its first '=', trim both sides, take off one pair of quotes and then expand
 * variables, so single quotes don't protect a '$'.
 */
#include "runtime/process/dot_env.h"

#include <QFile>
#include <QSet>

#include <cctype>
#include <cstdio>
#include <cstdlib>

namespace {

QByteArray withoutQuotes(const QByteArray& value)
{
    // A lone quote character is no pair and stays. Only the outermost pair goes: "a"b" becomes
    // a"b, while 'a" is left alone.
    const bool quoted = value.size() >= 2 && (value.front() == '"' || value.front() == '\'') &&
                        value.front() == value.back();
    return quoted ? value.mid(1, value.size() - 2) : value;
}

// Past the mark with which some editors begin a file: it would belong to the first name.
bool openFile(QFile& file)
{
    constexpr char kMark[] = "\xef\xbb\xbf";
    if (!file.open(QIODevice::ReadOnly))
        return false;
    // Peeking consumes nothing, so a file without the mark is still read from its first byte.
    if (file.peek(qstrlen(kMark)) == kMark)
        file.skip(qstrlen(kMark));
    return true;
}

// The log isn't open yet when the file is read.
void reportIllFormed(unsigned lineNumber, const QByteArray& name)
{
    printf("dotenv: Ignoring ill-formed assignment on line %u: '%s'\n", lineNumber,
           name.constData());
}

struct AppliedFile {
    QString path;
    QSet<QByteArray> names; // that were set by it
};

// Written before other threads exist.
AppliedFile& appliedFile()
{
    static auto* const file = new AppliedFile;
    return *file;
}

} // namespace

void loadDotEnv(bool keepExisting, const QByteArray& path)
{
    QFile file(QString::fromUtf8(path));
    // Recorded before the file is opened: a file that is missing now can still be found by
    // currentDotEnvValue later. The names of an earlier load are forgotten.
    appliedFile() = {file.fileName(), {}};
    if (!openFile(file))
        return;
    for (unsigned lineNumber = 1; !file.atEnd(); ++lineNumber) {
        const QByteArray line = file.readLine();
        const qsizetype equals = line.indexOf('=');
        if (equals < 0) {
            // The name is left empty, as without a '=' the text of the line may be a secret. Blank
            // lines end up here too.
            reportIllFormed(lineNumber, {});
            continue;
        }
        const QByteArray name = line.left(equals).trimmed();
        // Expanded after the earlier lines have been set, so a line may use those before it: A=1
        // and then B=${A}2 make B 12.
        const ExpandedValue value =
            expandDotEnvVariables(lineNumber, withoutQuotes(line.mid(equals + 1).trimmed()));
        if (!value.ok) {
            reportIllFormed(lineNumber, name);
        } else if (!keepExisting || !qEnvironmentVariableIsSet(name)) {
            setenv(name.constData(), value.text.constData(), 1);
            // Only names that were really set go in, so a value that was kept still counts as
            // coming from elsewhere.
            appliedFile().names.insert(name);
        }
    }
}

std::optional<QByteArray> currentDotEnvValue(const QByteArray& name)
{
    // A variable that isn't set at all passes this test: it may have been added to the file since.
    const bool isFromElsewhere =
        qEnvironmentVariableIsSet(name) && !appliedFile().names.contains(name);
    if (appliedFile().path.isEmpty() || isFromElsewhere)
        return {};
    QFile file(appliedFile().path);
    if (!openFile(file))
        return {};
    for (unsigned lineNumber = 1; !file.atEnd(); ++lineNumber) {
        const QByteArray line = file.readLine();
        const qsizetype equals = line.indexOf('=');
        if (equals < 0 || line.left(equals).trimmed() != name)
            continue;
        // Variables are taken from the environment, not from newer lines of the file: if A was 1
        // when loaded and the file now says 2, B=${A}x still gives 1x.
        const ExpandedValue value =
            expandDotEnvVariables(lineNumber, withoutQuotes(line.mid(equals + 1).trimmed()));
        if (value.ok)
            return value.text;
    }
    return {};
}

// `copied` is the place up to which the value has been dealt with. For "a${X}b" with X=1 the
// dollar is at 1, the brace at 4 and `copied` becomes 5: "a", "1" and then "b" are joined.
// Inserted text isn't searched again, so a '$' in it stays.
ExpandedValue expandDotEnvVariables(unsigned lineNumber, const QByteArray& value)
{
    ExpandedValue result{{}, true};
    qsizetype copied = 0;
    for (qsizetype dollar = value.indexOf('$'); dollar >= 0; dollar = value.indexOf('$', copied)) {
        result.text += value.mid(copied, dollar - copied);
        const bool braced = value.mid(dollar, 2) == "${";
        // Without braces only a blank ends the name: "$A/x" looks for a variable called "A/x".
        qsizetype end = value.indexOf(braced ? '}' : ' ', dollar);
        if (end < 0 && braced)
            return {{}, false};
        if (end < 0)
            end = value.size();
        const qsizetype start = dollar + (braced ? 2 : 1);
        QByteArray name = value.mid(start, end - start);
        while (!name.isEmpty() && isspace(uchar(name.back())))
            name.chop(1);
        if (const char* text = getenv(name.constData())) {
            result.text += text;
        } else {
            printf("dotenv: A variable is not defined on line %u\n", lineNumber);
            // Goes on, so that each undefined variable of the line gets its message.
            result.ok = false;
        }
        // The brace is skipped, but the blank after a plain name stays in the text.
        copied = braced ? end + 1 : end;
    }
    result.text += value.mid(copied);
    return result;
}
