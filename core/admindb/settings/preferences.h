// The server's preferences. They are kept in a row of their own, as named values, and as keys of
// the companion web application; the console and the server processes see one message.
#pragma once

#include "runtime/db/connection.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

namespace DB_Preferences {

// All that is stored. The caller adds the server's name and port, the directory servers, the proxy
// credentials and the NATS configuration. `withSecret` puts the web application's token into the
// configurations of the inventory and the MDM server; otherwise theirs are left out.
gpb_server::Preferences getPreferences(const ZT::DatabaseConnectionPtr& connection,
                                       bool withSecret);

// Stores every field, an absent one with its default. Does nothing about what getPreferences leaves
// to its caller.
void updateToDB(const ZT::DatabaseConnectionPtr& connection,
                const gpb_server::Preferences& preferences);

// The defaults when nothing is stored.
gpb_server::MdmServerConfiguration getMdmConfiguration(const ZT::DatabaseConnectionPtr& connection);

// The state that new devices start in; false when none is stored.
bool getDefaultDeviceState(const ZT::DatabaseConnectionPtr& connection,
                           gpb_server::DeviceState& state);
void setDefaultDeviceState(const ZT::DatabaseConnectionPtr& connection,
                           gpb_server::DeviceState state);

// A single named value. The message stays as it is, and the bytes are empty, when there is none.
void getConfiguration(const ZT::DatabaseConnectionPtr& connection, const QString& name,
                      google::protobuf::MessageLite& message);
QByteArray getConfiguration(const ZT::DatabaseConnectionPtr& connection, const QString& name);
// An empty value doesn't replace a stored one that can't be decrypted at present: the caller has
// got it as empty and only hands it back.
void setConfiguration(const ZT::DatabaseConnectionPtr& connection, const QString& name,
                      const google::protobuf::MessageLite& message);
void setConfiguration(const ZT::DatabaseConnectionPtr& connection, const QString& name,
                      const QByteArray& value);

} // namespace DB_Preferences
