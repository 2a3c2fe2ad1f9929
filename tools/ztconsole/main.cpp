// ztconsole: an administrator's console for the command line. Sends one request to the admin server
// and prints the answer.
#include "ztconsole/console_client.h"

#include "adminserver/result_codes.h"
#include "proto/messages.h"
#include "runtime/host/files.h"
#include "runtime/text.h"

#include <QCommandLineParser>
#include <QCoreApplication>
#include <QFileInfo>

#include <google/protobuf/dynamic_message.h>

#include <cstdio>
#include <span>

namespace {

const char* const kDescription =
    "Sends a request to the admin server and prints its answer.\n\n"
    "  ztconsole peer/console.session ZTS_ADMIN_SERVER_STATUS\n"
    "  ztconsole peer/console.session 17 3 --save server.log\n"
    "  ztconsole peer/console.session ZTS_NEW_USERS --json "
    "'{\"userData\": [{\"id\": 0, \"type\": 13, \"name\": \"pc-7\"}]}'\n"
    "  ztconsole none 1\n\n"
    "It logs on first. The exit code is 0 when the server has done what it was asked for.";

struct Payload {
    gpb_server::AdminRequestType code;
    const char* message;
};

// The messages that follow a request's frame.
constexpr Payload kRequests[] = {
    {gpb_server::ZTS_ADMIN_SET_PREFERENCES, "Preferences"},
    {gpb_server::ZTS_ADMIN_TEXT_SEARCH, "NameComment"},
    {gpb_server::ZTS_NEW_USERS, "UserClientGroupCloneDataList"},
    {gpb_server::ZTS_DUPLICATE_USER, "UserClientGroupCloneDataList"},
    {gpb_server::ZTS_UCG_BATCH_CHANGE_STATE, "UserClientGroupCloneDataList"},
    {gpb_server::ZTS_UCG_BATCH_CHANGE_MANAGEMENT_MODE, "UserClientGroupCloneDataList"},
    {gpb_server::ZTS_CLONE_BATCH_CREATE, "CloneItemResponse"},
    {gpb_server::ZTS_ASSOCIATION_BATCH_DELETE, "DeleteItemResponse"},
    {gpb_server::ZTS_ASSOCIATION_BATCH_CREATE, "Associations"},
    {gpb_server::ZTS_ASSOCIATION_BATCH_EDIT, "Associations"},
    {gpb_server::ZTS_SUBASSOCIATION_UPDATE, "Association"},
    {gpb_server::ZTS_IMAGING_ASSOCIATION_BATCH_DELETE, "DeleteItemResponse"},
    {gpb_server::ZTS_IMAGING_ASSOCIATION_BATCH_CREATE, "Associations"},
    {gpb_server::ZTS_USERADMIN_BATCH_GET_ITEM_PERMISSIONS, "IDList"},
    {gpb_server::ZTS_CURRENTADMIN_BATCH_GET_ITEM_PERMISSIONS, "IDList"},
    {gpb_server::ZTS_SERVER_LOCK_UNLOCK_CLIENT, "UserStatusDataResponse"},
};

// Those that follow an answer's frame; everything else is bytes.
constexpr Payload kAnswers[] = {
    {gpb_server::ZTS_ADMIN_REQUEST_PRE_LOGON_INFO, "PreLoginDjangoServerData"},
    {gpb_server::ZTS_ADMIN_REQUEST_LOGON, "LoginAdditionalData"},
    {gpb_server::ZTS_ADMIN_GET_PREFERENCES, "Preferences"},
    {gpb_server::ZTS_ADMIN_GET_LDAP_EXTRACT_RECORDS, "LDAPExtractResponse"},
    {gpb_server::ZTS_ADMIN_TEXT_SEARCH, "ObjectKeyList"},
    {gpb_server::ZTS_ADMIN_SERVER_STATUS, "ServerStatus"},
    {gpb_server::ZTS_ADMIN_GET_LOGFILE, "PartialFileData"},
    {gpb_server::ZTS_ADMIN_GET_AUDIT_LOGFILE, "AuditFileData"},
    {gpb_server::ZTS_ADMIN_GET_AUDIT_LOGFILE_DATES, "AuditFiles"},
    {gpb_server::ZTS_NEW_USERS, "UserClientGroupCloneDataList"},
    {gpb_server::ZTS_ASSOCIATION_BATCH_CREATE, "Associations"},
    {gpb_server::ZTS_IMAGING_ASSOCIATION_BATCH_CREATE, "Associations"},
    {gpb_server::ZTS_GET_ALL_USERS_AND_GROUPS, "UserClientGroupCloneDataList"},
    {gpb_server::ZTS_GET_ALL_FILESETS_AND_GROUPS, "FilesetDataResponse"},
    {gpb_server::ZTS_GET_FILESET_GROUP_INFO, "FilesetData"},
    {gpb_server::ZTS_GET_FOLDER_INFO_MULTI, "FileFolderInfoData"},
    {gpb_server::ZTS_LIST_ALL_FILES_WITH_NAME, "FileSearchDataResponse"},
    {gpb_server::ZTS_GET_FILE_INFO_MULTI, "FileFolderInfoData"},
    {gpb_server::ZTS_GET_ASSOCIATION_INFO_BATCH, "Associations"},
    {gpb_server::ZTS_GET_IMAGING_ASSOCIATION_INFO_BATCH, "Associations"},
    {gpb_server::ZTS_USERADMIN_BATCH_GET_ITEM_PERMISSIONS, "PermissionsItemResponse"},
    {gpb_server::ZTS_CURRENTADMIN_BATCH_GET_ITEM_PERMISSIONS, "PermissionsItemResponse"},
    {gpb_server::ZTS_CONVERT_SG_TO_STANDARD, "ConvertSmartGroupToStandardResponse"},
    {gpb_server::ZTS_SERVER_GET_ALL_CLIENT_STATS, "UserStatusDataResponse"},
    {gpb_server::ZTS_SERVER_GET_SHORT_USER_STATS, "UserStatusData"},
    {gpb_server::ZTS_SERVER_GET_USER_STATS, "UserStatusData"},
};

[[noreturn]] void fail(const QString& text)
{
    fprintf(stderr, "ztconsole: %s\n", qPrintable(text));
    exit(2);
}

gpb_server::AdminRequestType codeOf(const QString& text)
{
    gpb_server::AdminRequestType code;
    if (AdminRequestType_Parse(text.toStdString(), &code))
        return code;
    bool isNumber = false;
    const int number = text.toInt(&isNumber);
    if (!isNumber || !gpb_server::AdminRequestType_IsValid(number))
        fail(fillText("there is no request %1", text));
    return gpb_server::AdminRequestType(number);
}

QByteArray readFile(const QString& path)
{
    bool exists = false;
    const QByteArray content = readFileContents(path, &exists);
    if (!exists)
        fail(fillText("can't read %1", path));
    return content;
}

// Null when the table names none for the code.
std::unique_ptr<google::protobuf::Message> newMessage(std::span<const Payload> table,
                                                      gpb_server::AdminRequestType code)
{
    const auto row = std::ranges::find(table, code, &Payload::code);
    if (row == table.end())
        return {};
    const auto* type = google::protobuf::DescriptorPool::generated_pool()->FindMessageTypeByName(
        std::string("gpb_server.") + row->message);
    return std::unique_ptr<google::protobuf::Message>(
        google::protobuf::MessageFactory::generated_factory()->GetPrototype(type)->New());
}

QByteArray bytesOfJson(gpb_server::AdminRequestType code, const QString& json)
{
    const auto message = newMessage(kRequests, code);
    if (!message)
        fail("this request takes no JSON");
    if (!parseJsonIntoMessage(json.toUtf8(), *message) || !message->IsInitialized())
        fail(fillText("the JSON is no whole %1", message->GetTypeName()));
    return serializeToByteArray(*message);
}

QByteArray textOf(const ConsoleAnswer& answer)
{
    const auto message = newMessage(kAnswers, answer.frame.requesttype());
    if (message && readProtobufFromByteArray(*message, answer.data))
        return protobufToJson(*message);
    return fillText("%1 bytes\n", answer.data.size()).toUtf8();
}

// 0 when the server has done what was asked.
int show(const ConsoleAnswer& answer, const QString& file)
{
    fputs(protobufToJson(answer.frame).constData(), stdout);
    if (!file.isEmpty()) {
        QFile saved(file);
        if (!saved.open(QIODevice::WriteOnly) || saved.write(answer.data) != answer.data.size())
            fail(fillText("can't write %1: %2", file, saved.errorString()));
    } else if (!answer.data.isEmpty()) {
        fputs(textOf(answer).constData(), stdout);
    }
    if (answer.result() >= 0)
        return 0;
    fprintf(stderr, "%s\n", qPrintable(adminErrorText(answer.result())));
    return 1;
}

ConsoleAnswer ask(ConsoleClient& console, gpb_server::AdminRequestType code,
                  const QList<quint64>& fields, const QByteArray& data)
{
    const std::optional<ConsoleAnswer> answer = console.ask(code, fields, data);
    if (!answer)
        fail("the server has ended the connection without an answer");
    return *answer;
}

} // namespace

int main(int argc, char** argv)
{
    const QCoreApplication application(argc, argv);
    QCommandLineParser parser;
    parser.setApplicationDescription(kDescription);
    parser.addHelpOption();
    parser.addOptions({
        {"server", "Where the admin server is.", "host:port", "localhost:20016"},
        {"ca", "The CA of its certificate; else ca.crt beside the session.", "file"},
        {"data", "What the request carries after its frame.", "file"},
        {"json", "The same as a message, written as answers are shown.", "text"},
        {"save", "Where to put what follows the answer's frame.", "file"},
        {"no-logon", "Sends nothing but the request."},
    });
    parser.addPositionalArgument("session", "A file that holds a session's key, or none.");
    parser.addPositionalArgument("request", "Its number or its name.");
    parser.addPositionalArgument("fields", "Up to nine numbers.", "[fields...]");
    parser.process(application);

    const QStringList arguments = parser.positionalArguments();
    if (arguments.size() < 2 || arguments.size() > 11)
        parser.showHelp(2);
    const QString sessionFile = arguments[0];
    const bool hasSession = sessionFile != "none";
    const gpb_server::AdminRequestType code = codeOf(arguments[1]);
    QList<quint64> fields;
    for (const QString& field : arguments.mid(2)) {
        bool isNumber = false;
        fields.append(field.toULongLong(&isNumber));
        if (!isNumber)
            fail(fillText("%1 is no number", field));
    }
    const QByteArray data = parser.isSet("json")   ? bytesOfJson(code, parser.value("json"))
                            : parser.isSet("data") ? readFile(parser.value("data"))
                                                   : QByteArray();
    const QString authority =
        parser.isSet("ca") ? parser.value("ca") : QFileInfo(sessionFile).path() + "/ca.crt";

    ConsoleClient console(hasSession ? QString::fromUtf8(readFile(sessionFile).trimmed())
                                     : QString());
    const QString server = parser.value("server");
    if (!console.connectTo(server.section(':', 0, -2), server.section(':', -1).toUShort(),
                           QSslCertificate::fromData(readFile(authority))))
        fail(fillText("%1: %2", server, console.socket().errorString()));

    if (hasSession && !parser.isSet("no-logon") && code != gpb_server::ZTS_ADMIN_REQUEST_LOGON) {
        const ConsoleAnswer logon = ask(console, gpb_server::ZTS_ADMIN_REQUEST_LOGON, {}, {});
        if (logon.result() < 0)
            return show(logon, {});
    }
    return show(ask(console, code, fields, data), parser.value("save"));
}
