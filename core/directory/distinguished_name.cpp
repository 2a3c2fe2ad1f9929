#include "directory/distinguished_name.h"

#include <ldap.h>

#include <algorithm>

DistinguishedName::DistinguishedName(const QString& text)
{
    QByteArray bytes = text.toUtf8();
    berval source{ber_len_t(bytes.size()), bytes.data()};
    LDAPDN parsed = nullptr;
    m_error = bytes.contains('\0') ? LDAP_DECODING_ERROR
                                   : ldap_bv2dn(&source, &parsed, LDAP_DN_FORMAT_LDAPV3);
    const auto release = qScopeGuard([&] { ldap_dnfree(parsed); });

    for (LDAPRDN* rdn = parsed; rdn && *rdn; ++rdn) {
        QStringList pairs, keys;
        for (LDAPAVA** pair = *rdn; *pair; ++pair) {
            const berval &type = (*pair)->la_attr, &value = (*pair)->la_value;
            const QString start =
                QString::fromUtf8(type.bv_val, qsizetype(type.bv_len)) + QLatin1Char('=');
            const QString escaped =
                escapeDNValue(QString::fromUtf8(value.bv_val, qsizetype(value.bv_len)));
            pairs.append(start + escaped);
            keys.append((start + escaped.trimmed()).toCaseFolded());
        }
        keys.sort();
        m_levels.append(pairs.join(QLatin1Char('+')));
        m_keys.append(keys.join(QLatin1Char('+')));
    }
}

bool DistinguishedName::endsWith(const DistinguishedName& base) const
{
    return base.m_keys.size() <= m_keys.size() &&
           std::equal(base.m_keys.crbegin(), base.m_keys.crend(), m_keys.crbegin());
}

QString escapeDNValue(const QString& value)
{
    constexpr std::u16string_view kSpecial = u",+=<>;\"\\#";
    QString escaped;
    escaped.reserve(value.size());
    for (const QChar character : value) {
        if (character.isNull()) { // the database would end the name there
            escaped += QLatin1String("\\00");
            continue;
        }
        if (kSpecial.find(character.unicode()) != kSpecial.npos)
            escaped += QLatin1Char('\\');
        escaped += character;
    }
    return escaped;
}
