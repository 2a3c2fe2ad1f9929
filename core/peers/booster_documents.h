// The preferences and the status of a booster: MiniXML where the booster keeps and sends them, JSON
// everywhere else.
#pragma once

#include "peers/booster_fields.h"

// Only what the document holds, and holds with the right type.
QJsonObject miniXmlToJson(const QByteArray& document, std::span<const BoosterField> fields);
QJsonObject boosterPreferencesToJson(const QByteArray& document);
QJsonObject changeableBoosterPreferencesToJson(const QByteArray& document);
QJsonObject boosterStatusToJson(const QByteArray& document);

namespace MiniXML {

// Only what the fields name. Numbers are cut to the width of their field.
QByteArray writeJsonObject(const QJsonObject& object, std::span<const BoosterField> fields);
QByteArray writeBoosterPreferences(const QJsonObject& preferences);
QByteArray writeBoosterStatus(const QJsonObject& status);

} // namespace MiniXML
