// Reading the properties of all revisions must cost little more than Qt's own pass over their XML.

#include "filesets/formats/plist.h"
#include "filesets/properties/properties.h"
#include "filesets/properties/scripts.h"

#include <QXmlStreamReader>

#include <algorithm>
#include <cstdio>
#include <ctime>

namespace {

// Builds property lists as XML once, then reads the same documents in two ways: parsePlist()
// through readProperties(), and a bare QXmlStreamReader loop through passOver(). millisecondsFor()
// times either one over all documents, and main() prints the ratio of their best rounds.
constexpr int kRevisions = 10000;
constexpr int kRounds = 5;

QByteArray ordinaryProperties(int number)
{
    PropertyMap props{{
        {"subType", 17},
        {"priority", number % 10},
        {"comment", QString("Revision %1 of the office suite, with fonts & templates").arg(number)},
        {"requirements", QStringList{"platformCheck", "osxKey", "systemCheck", "sonoma", "sequoia",
                                     "futureCompat", "archCheck", "intel", "silicon"}},
        {"applyToActive", false},
        {"reboot", number % 7 == 0},
        {"ignoreFolderPermissions", true},
        {"deleteList", QStringList{"/Applications/Old.app", "/Library/Caches/old"}},
        {"activationScripts", QByteArray()},
    }};
    setKioskTitleAndDescription(props, QString("Application %1").arg(number), QString(200, 'd'));
    // Script ids stay distinct across revisions: revision 12 gets 121 and 122.
    for (const int script : {1, 2})
        setScript(number * 10 + script, true, 5, {"--quiet", "--all"}, {{"MODE", "managed"}}, false,
                  props, ScriptKind::Activation);
    return variantToPlistXml(props);
}

// Of the processor, which other programs disturb less than the clock.
template <typename Read>
double millisecondsFor(const QByteArrayList& documents, Read read)
{
    const std::clock_t start = std::clock();
    for (const QByteArray& document : documents) {
        // A document that fails ends the program, since skipping it would make the measured time
        // look better than it is.
        if (!read(document))
            qFatal("a document wasn't read");
    }
    return double(std::clock() - start) * 1000 / CLOCKS_PER_SEC;
}

bool readProperties(const QByteArray& document)
{
    // An empty result counts as a failure, as each document has properties.
    return !parsePlist(document).values.isEmpty();
}

bool passOver(const QByteArray& document)
{
    QXmlStreamReader reader(document);
    while (!reader.atEnd())
        reader.readNext();
    // The reader also stops at the end when the XML is malformed, so only hasError() tells whether
    // the pass was complete.
    return !reader.hasError();
}

} // namespace

int main()
{
    QByteArrayList documents;
    for (int number = 0; number < kRevisions; ++number)
        documents.append(ordinaryProperties(number));
    // Higher than any real round, so that the first round replaces it.
    double ours = 1e9;
    double yardstick = 1e9;
    for (int round = 0; round < kRounds; ++round) {
        // The least time is the one least disturbed; both readers take turns in each round.
        ours = std::min(ours, millisecondsFor(documents, readProperties));
        yardstick = std::min(yardstick, millisecondsFor(documents, passOver));
    }
    printf("reading %d revisions of %lld bytes: %.0f ms; a bare pass: %.0f ms; ratio %.2f (at most "
           "3)\n",
           kRevisions, qlonglong(documents.last().size()), ours, yardstick, ours / yardstick);
    return 0;
}
