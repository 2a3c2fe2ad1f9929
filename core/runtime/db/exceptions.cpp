/*
 * Composes the texts that the database exceptions give from what(), and recognises one SQLSTATE.
 */
#include "runtime/db/exceptions.h"

#include "runtime/text.h"

namespace ZT {

QString DatabaseError::text() const
{
    return databaseText.isEmpty() ? driverText : databaseText + QLatin1Char(' ') + driverText;
}

// The message is built once and kept as bytes, because what() returns a pointer into m_message,
// which must stay valid as long as the exception.
DatabaseSQLException::DatabaseSQLException(const DatabaseError& error, const QString& query)
    : m_error(error), m_query(query),
      m_message(fillText("SQL exception code: %1, msg: %2, Driver msg: %3, DB msg: %4, query: %5",
                         error.nativeCode, error.text(), error.driverText, error.databaseText,
                         query)
                    .toLocal8Bit())
{}

const char* DatabaseMgrException::what() const noexcept
{
    switch (m_code) {
    case NotInitialised:
        return "The database could not be initialised";
    case NotOpened:
        return "The database could not be opened";
    case TypeConversion:
        return "There was a problem with type conversion";
    case NoResult:
        return "The code expected to retrieve a value/result from it's SQL and got none";
    }
    // m_code is a plain quint32, so a number outside the enum can get here.
    return "Unknown exception code type";
}

} // namespace ZT

bool isInFailedTransactionError(const ZT::DatabaseError& error)
{
    return error.nativeCode == QLatin1String("25P02");
}
