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

bool isSerialNumber(const QString& serialOrMac)
{
    return !serialOrMac.isEmpty() && std::ranges::all_of(serialOrMac, [](QChar letter) {
        return letter.unicode() < 128 && letter.isLetterOrNumber();
    });
}

bool isFillerSerial(const QString& serial)
{
    static const QRegularExpression kFillers(
        QRegularExpression::anchoredPattern(
            "0+|0?123456789(0|abcdef)?|unknown|none|null|undefined|n/?a|not (available|specified)|"
            "default string|system serial number|to be filled by o\\.e\\.m\\.?"),
        QRegularExpression::CaseInsensitiveOption);
    return kFillers.match(serial).hasMatch();
}

QString comparableSerial(const QString& serialOrMac)
{
    QString text = serialOrMac.toLower();
    if (isMacAddress(serialOrMac)) {
        text.remove(u':').remove(u'-').remove(u'.');
        text = text.last(12);
    }
    return text;
}

bool serialsContradict(const QString& one, const QString& other)
{
    return !one.isEmpty() && !other.isEmpty() && one != other &&
           isMacAddress(one) == isMacAddress(other) &&
           comparableSerial(one) != comparableSerial(other);
}

bool isEnteredFor(const QString& entered, const QString& reported)
{
    if (entered.isEmpty() || isMacAddress(entered))
        return !serialsContradict(entered, reported);
    return comparableSerial(entered) == comparableSerial(reported);
}
