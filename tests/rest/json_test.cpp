/*
 * Converts between QVariant and JSON as the REST calls need it: toJsonBody() for what is sent,
 * variantFromJson() for what comes back, toRestVariant() for records and userIdOf() for the owner
 * of a lock. The functions are called directly with fixed values, so no server is needed and the
 * tests share no state.
 */
#include "rest/json.h"

#include <QHash>
#include <QStringList>

#include <gtest/gtest.h>

namespace {

TEST(Json, WritesRequestBodies)
{
    // An invalid QVariant means no body at all, whereas inside a list it becomes null. A
    // QByteArray is taken as finished JSON and passed on unchanged; a QString is quoted and
    // escaped. Maps are written in the order of their keys.
    const struct {
        QVariant value;
        QByteArray body;
    } cases[] = {
        {{}, ""},
        {true, "true"},
        {-7, "-7"},
        {quint64(18446744073709551615u), "18446744073709551615"},
        {2.5, "2.5"},
        {QByteArray("{\"raw\": 1}"), "{\"raw\": 1}"},
        {QString("say \"hi\"\n\u00e4"), "\"say \\\"hi\\\"\\n\u00e4\""},
        {QString(), "\"\""},
        {QVariantList(), "[]"},
        {QStringList{"a", "b"}, "[\"a\",\"b\"]"},
        {QVariantMap{{"b", 1}, {"a", QVariantList{true, QVariant()}}},
         "{\"a\":[true,null],\"b\":1}"},
    };
    for (const auto& [value, body] : cases)
        EXPECT_EQ(toJsonBody(value), body);
}

TEST(Json, ReadsDocumentsAndBareValues)
{
    // An invalid QVariant is expected for text that isn't exactly one JSON value. "1, 2" is two,
    // although it would pass inside brackets.
    const struct {
        QByteArray text;
        QVariant value;
    } cases[] = {
        {"{\"a\":[1]}", QVariantMap{{"a", QVariantList{1}}}},
        {" \"a \\\"b\\\"\" ", "a \"b\""},
        {"42", 42},
        {"-1.5", -1.5},
        {"false", false},
        {"-----BEGIN X509 CRL-----", {}},
        {"1, 2", {}},
        {"\"open", {}},
        {"", {}},
    };
    for (const auto& [text, value] : cases)
        EXPECT_EQ(variantFromJson(text), value) << text.toStdString();
}

TEST(Json, RemovesNulCharactersFromRecords)
{
    const QString dirty = QString("a") + QChar::Null + "b";
    const QVariantMap clean{{"name", "x"}, {"unique_hash", "1"}};
    // Only the record that has lost a character also loses its "unique_hash"; the untouched record
    // in its list keeps its own.
    const QVariantMap record{{"name", dirty}, {"unique_hash", "2"}, {"parts", QVariantList{clean}}};
    const QVariantMap expected{{"name", "ab"}, {"parts", QVariantList{clean}}};
    EXPECT_EQ(toRestVariant(record), QVariant(expected));
    // Keys are cleaned like values, and a change in a key drops the hash too.
    EXPECT_EQ(toRestVariant(QVariantMap{{dirty, 1}, {"unique_hash", "3"}}),
              QVariant(QVariantMap{{"ab", 1}}));
}

TEST(Json, FindsTheOwnerOfALock)
{
    EXPECT_EQ(userIdOf({{"user_id", 12}}), 12u);
    // A number in a string counts. Everything else gives 0, also true, which a plain conversion to
    // a number would turn into user 1.
    EXPECT_EQ(userIdOf({{"user_id", "12"}}), 12u);
    EXPECT_EQ(userIdOf({{"user_id", "admin"}}), 0u);
    EXPECT_EQ(userIdOf({{"user_id", true}}), 0u);
    EXPECT_EQ(userIdOf({}), 0u);
}

} // namespace
