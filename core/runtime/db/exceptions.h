// What the database layer throws. The texts may be logged: they name the statement with its
// placeholders, never a bound value or PostgreSQL's detail, which quotes stored rows.
#pragma once

#include <QByteArray>
#include <QException>
#include <QString>

namespace ZT {

struct DatabaseError {
    QString nativeCode;   // SQLSTATE; empty when the connection failed and not the statement
    QString databaseText; // the server's words
    QString driverText;   // what this side was doing

    bool isValid() const { return !driverText.isEmpty(); }
    QString text() const;
};

// A statement failed.
class DatabaseSQLException : public QException {
public:
    DatabaseSQLException(const DatabaseError& error, const QString& query);

    const DatabaseError& error() const { return m_error; }
    const QString& query() const { return m_query; }
    const char* what() const noexcept override { return m_message.constData(); }
    void raise() const override { throw *this; }
    DatabaseSQLException* clone() const override { return new DatabaseSQLException(*this); }

private:
    DatabaseError m_error;
    QString m_query;
    QByteArray m_message;
};

// The database can't be reached, or a statement that must give a row gave none.
class DatabaseMgrException : public QException {
public:
    enum Code : quint32 { NotInitialised = 0, NotOpened = 1, TypeConversion = 2, NoResult = 3 };

    explicit DatabaseMgrException(quint32 code) : m_code(code) {}

    quint32 code() const { return m_code; }
    const char* what() const noexcept override;
    void raise() const override { throw *this; }
    DatabaseMgrException* clone() const override { return new DatabaseMgrException(*this); }

private:
    quint32 m_code;
};

// Data access refuses for a reason of its own.
class DatabaseTextException : public QException {
public:
    explicit DatabaseTextException(const QString& message) : m_message(message.toLocal8Bit()) {}

    const char* what() const noexcept override { return m_message.constData(); }
    void raise() const override { throw *this; }
    DatabaseTextException* clone() const override { return new DatabaseTextException(*this); }

private:
    QByteArray m_message;
};

} // namespace ZT

// True for a statement that was refused because an earlier one failed in the same transaction.
bool isInFailedTransactionError(const ZT::DatabaseError& error);
