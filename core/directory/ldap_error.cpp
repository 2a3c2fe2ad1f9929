/*
 * Builds the text that what() returns: source position, failed call, the library's words for the
 * code and, if known, the reason.
 */
#include "directory/ldap_error.h"

#include "runtime/text.h"

#include <ldap.h>

ldap_error::ldap_error(int resultCode, const char* call, const QString& reason,
                       std::source_location where)
    : m_message(fillText(reason.isEmpty() ? "%1:%2, \"%3\": %4" : "%1:%2, \"%3\": %4 (%5)",
                         where.file_name(), where.line(), call, ldap_err2string(resultCode), reason)
                    .toUtf8())
{}
