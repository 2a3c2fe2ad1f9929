// The name of a directory entry, taken apart. Servers spell one name in many ways ("\," or "\2C",
// any case, blanks after commas), so names are compared in this form, never as text.
#pragma once

#include <QStringList>

class DistinguishedName {
public:
    explicit DistinguishedName(const QString& text);

    // The library's result code; a name that isn't valid has no levels.
    int error() const { return m_error; }
    bool isValid() const { return m_error == 0; }

    // From the entry's own RDN upwards, as the extract stores them: "type=value" with the value
    // escaped by `escapeDNValue`, several pairs joined by "+".
    const QStringList& levels() const { return m_levels; }

    bool endsWith(const DistinguishedName& base) const;
    // The same for all spellings of one name: of this one, or of the one that many levels above it.
    QString key(qsizetype levelsAbove = 0) const
    {
        return m_keys.mid(levelsAbove).join(QLatin1Char(','));
    }

private:
    int m_error = 0;
    QStringList m_levels;
    QStringList m_keys; // one for each level
};

// Smart filters hold names in this form: it must not change.
QString escapeDNValue(const QString& value);
