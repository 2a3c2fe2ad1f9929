#include "directory/ldap_error.h"

#include "runtime/text.h"

#include <ldap.h>

ldap_error::ldap_error(int resultCode, const char* call, std::source_location where)
    : m_message(fillText("%1:%2, \"%3\": %4", where.file_name(), where.line(), call,
                         ldap_err2string(resultCode))
                    .toUtf8())
{}
