/*
 * Converts booster statuses and preferences between JSON and MiniXML documents, and checks both
 * the stored binary form and the way back. Documents are made either by the functions under test
 * or field by field with MiniXML's writers, where a field's type has to differ from the expected
 * one.
 */
#include "peers/booster_documents.h"

#include "filesets/formats/mini_xml.h"

#include <gtest/gtest.h>

TEST(BoosterDocuments, TurnsAStatusIntoADocumentAndBack)
{
    const QJsonObject status = {{"numFilesServed", 17},
                                {"boosterVersion", "14.2.1"},
                                {"boosterRevision", "abc"},
                                {"serverStatus", 2}};
    const QByteArray document = MiniXML::writeBoosterStatus(status);
    quint32 version = 0;
    MiniXML::getUInt32(document, "boosterVersion", version);
    // The version's parts fill one byte each from the top: 14, 2 and 1 become 0e, 02 and 01, and
    // the last byte stays 0.
    EXPECT_EQ(version, 0x0e020100u);
    EXPECT_EQ(boosterStatusToJson(document), status);
}

TEST(BoosterDocuments, LeavesOutWhatIsAbsentFixedOrOfAnotherType)
{
    QByteArray document;
    MiniXML::writeHeader(document);
    MiniXML::writeUInt16(document, "ZTServerPort", 20015); // fixed
    MiniXML::writeUInt32(document, "boosterPort", 20017);  // should be UINT16
    MiniXML::writeAscii(document, "boosterName", "Attic");
    MiniXML::writeEnd(document);
    EXPECT_EQ(boosterPreferencesToJson(document),
              (QJsonObject{{"ZTServerPort", 20015}, {"boosterName", "Attic"}}));
    // The changeable preferences also lose ZTServerPort, which the full conversion above keeps.
    EXPECT_EQ(changeableBoosterPreferencesToJson(document),
              (QJsonObject{{"boosterName", "Attic"}}));
}

TEST(BoosterDocuments, KeepsNumbersThatNoSignedIntegerHolds)
{
    // The largest that an administrator may set.
    const QJsonObject preferences{{"statsInterval", 9223372036854775808.0}};
    const QByteArray document = MiniXML::writeBoosterPreferences(preferences);
    quint64 interval = 0;
    MiniXML::getUInt64(document, "statsInterval", interval);
    EXPECT_EQ(interval, 1ull << 63);
    EXPECT_EQ(boosterPreferencesToJson(document), preferences);
}
