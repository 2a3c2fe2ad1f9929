/*
 * Checks that restoreStatusCounters() reads back the counters of an XML document, and that a new
 * initStatusModule() starts from zero.
 */
#include "clientserver/status_module.h"

#include "filesets/formats/mini_xml.h"

#include <gtest/gtest.h>

TEST(StatusModule, RestoresWhatTheRelayWrote)
{
    QByteArray document;
    MiniXML::writeHeader(document);
    MiniXML::writeUInt64(document, "numFilesServed", 12);
    MiniXML::writeUInt64(document, "numKBRemaining", 500); // of no files: it doesn't count
    MiniXML::writeUInt32(document, "numfileID", 7);
    MiniXML::writeUInt64(document, "numFilesLoaded", 3);
    // The first upstream's elements have no number in their names, and the second's have a 2: so 3
    // goes to upstreams[0] and 4 to upstreams[1]. With two upstreams set up, num3FilesLoaded must
    // not add another.
    MiniXML::writeUInt64(document, "num2FilesLoaded", 4);
    MiniXML::writeUInt32(document, "last2ServerConnectTime", 1700000000);
    MiniXML::writeUInt64(document, "num3FilesLoaded", 5); // there is no third one
    MiniXML::writeEnd(document);

    initStatusModule(2, false, {});
    restoreStatusCounters(document);
    const StatusCounters counters = statusCounters();
    EXPECT_EQ(counters.filesServed, 12);
    EXPECT_EQ(counters.kbRemaining, 0);
    EXPECT_EQ(counters.fileId, 7);
    ASSERT_EQ(counters.upstreams.size(), 2);
    EXPECT_EQ(counters.upstreams[0].filesLoaded, 3);
    EXPECT_EQ(counters.upstreams[1].filesLoaded, 4);
    EXPECT_EQ(counters.upstreams[1].lastConnectTime, 1700000000);

    initStatusModule(1, false, {});
    EXPECT_EQ(statusCounters().filesServed, 0);
}
