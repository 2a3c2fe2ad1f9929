// Named values of the server's configuration, among them whole messages. The configurations of the
// companion servers carry secrets and are kept encrypted under the database key.
#pragma once

#include "runtime/db/connection.h"

namespace google::protobuf {
class MessageLite;
}

class DB_NameValuePair {
public:
    explicit DB_NameValuePair(const QString& name = {}) : name(name) {}

    int id = -1; // until the row is known
    QString name;
    QByteArray value; // as it is stored

    // Empty when it can't be decrypted.
    QByteArray decryptedValue() const;
    [[nodiscard]] bool parseValueInto(google::protobuf::MessageLite& message) const;

    // Encrypt where the name asks for it. Throw DatabaseTextException when that fails, and
    // std::runtime_error when there is no key.
    void setValue(const QByteArray& plain);
    void setValue(const google::protobuf::MessageLite& message);

    // Schemas other than "admin" are committed copies of it. Their names go into the statement as
    // they are: pass none that comes from outside.
    bool getFromDB(const ZT::DatabaseConnectionPtr& connection, const QString& name,
                   const QString& schema = QStringLiteral("admin"));
    // Adds the row, or changes the one of that name. False, and nothing written, without a name.
    bool upsert(const ZT::DatabaseConnectionPtr& connection,
                const QString& schema = QStringLiteral("admin"));

    static bool nameExists(const ZT::DatabaseConnectionPtr& connection, const QString& name);
    // False when there was none.
    static bool deleteFromDB(const ZT::DatabaseConnectionPtr& connection, const QString& name);
    static quint32 rowCount(const ZT::DatabaseConnectionPtr& connection);

    // After a change of the database key: encrypts what the old key file opens with the new one.
    // What the new key opens stays. A value that neither opens stays too and makes the result
    // false; without an old key file it is given up. A key file that can't be read throws.
    [[nodiscard]] static bool upgradeEncryptedRows(const ZT::DatabaseConnectionPtr& connection,
                                                   const QString& oldKeyFile);
    // Encrypts secrets that still lie readable in `admin` and its committed copies.
    static void encryptUnencryptedRows(const ZT::DatabaseConnectionPtr& connection);

private:
    void insertIntoDB(const ZT::DatabaseConnectionPtr& connection, const QString& schema);
    void modifyDB(const ZT::DatabaseConnectionPtr& connection, const QString& schema);
};
