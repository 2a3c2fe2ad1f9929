#include "admindb/clients/serials.h"

#include <QRegularExpression>

bool isMacAddress(const QString& serialOrMac)
{
    static const QRegularExpression kAddress(QRegularExpression::anchoredPattern(
        "([a-fA-F0-9]{2}[:-]){5}[a-fA-F0-9]{2}|([a-fA-F0-9]{4}\\.){2}[a-fA-F0-9]{4}|"
        "([a-fA-F0-9]{2}[:-]){7}[a-fA-F0-9]{2} - ([a-fA-F0-9]{2}[:-]){5}[a-fA-F0-9]{2}"));
    // Most are serial numbers, of other lengths.
    return (serialOrMac.size() == 17 || serialOrMac.size() == 14 || serialOrMac.size() == 43) &&
           kAddress.match(serialOrMac).hasMatch();
}

bool isFillerSerial(const QString& serial)
{
    static const QStringList kFillers =
        QString("123456789|0123456789|1234567890|0123456789abcdef|unknown|none|null|undefined|"
                "empty|invalid|n/a|na|not available|not specified|not applicable|default string|"
                "oem|o.e.m.|to be filled by o.e.m.|to be filled by o.e.m|serialnumber|"
                "serial number|system serial number|chassis serial number")
            .split('|');
    if (serial.isEmpty())
        return false;
    const QChar first = serial.front(); // of nothing but zeros, crosses or full stops
    return ((first == '0' || serial.size() > 3) && serial.count(first) == serial.size()) ||
           kFillers.contains(serial, Qt::CaseInsensitive);
}

bool isSerialNumber(const QString& serialOrMac)
{
    return !serialOrMac.isEmpty() && !isFillerSerial(serialOrMac) &&
           std::ranges::all_of(serialOrMac, [](QChar letter) {
               return letter.unicode() < 128 && letter.isLetterOrNumber();
           });
}

QString comparableSerial(const QString& serialOrMac)
{
    if (isFillerSerial(serialOrMac))
        return {};
    QString text = serialOrMac.toLower();
    if (isMacAddress(serialOrMac)) {
        text.remove(u':').remove(u'-').remove(u'.');
        text = text.last(12);
    }
    return text;
}

bool serialsContradict(const QString& one, const QString& other)
{
    if (one == other || isMacAddress(one) != isMacAddress(other))
        return false;
    const QString first = comparableSerial(one), second = comparableSerial(other);
    return !first.isEmpty() && !second.isEmpty() && first != second;
}

bool isEnteredFor(const QString& entered, const QString& reported)
{
    if (entered.isEmpty() || isMacAddress(entered))
        return !serialsContradict(entered, reported);
    return comparableSerial(entered) == comparableSerial(reported);
}
