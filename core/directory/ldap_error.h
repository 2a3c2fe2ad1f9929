#pragma once

#include <QByteArray>

#include <exception>
#include <source_location>

// A directory server, or the library that speaks to it, did not do what was asked.
class ldap_error : public std::exception {
public:
    explicit ldap_error(const QByteArray& message) : m_message(message) {}
    // For a call that gave the library's `resultCode`; `reason` is what else is known.
    ldap_error(int resultCode, const char* call, const QString& reason = {},
               std::source_location where = std::source_location::current());

    const char* what() const noexcept override { return m_message.constData(); }

private:
    QByteArray m_message;
};
