// ztconsole: an administrator's console for the command line. Sends one request to the admin server
// and prints the answer.
#include "ztconsole/transfers.h"

#include "adminserver/result_codes.h"
#include "proto/messages.h"
#include "runtime/host/files.h"
#include "runtime/text.h"
#include "runtime/text/text_forms.h"

#include <QBuffer>
#include <QCommandLineParser>
#include <QCoreApplication>
#include <QFileInfo>

#include "zephtor/zt_gpb/KioskProtocol.pb.h"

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
    "Two words stand for several requests. A fileset's id is that of its first revision too.\n\n"
    "  ztconsole peer/console.session upload FOLDER FILESET [REVISION]\n"
    "  ztconsole peer/console.session list REVISION\n\n"
    "It logs on first. The exit code is 0 when the server has done what it was asked for.";

struct Payload {
    gpb_server::AdminRequestType code;
    const char* message;
};

constexpr char kKioskCategories[] = "KioskCategoryResponse";

// The messages that follow a request's frame.
constexpr Payload kRequests[] = {
    {gpb_server::ZTS_ADMIN_SET_PREFERENCES, "Preferences"},
    {gpb_server::ZTS_SET_KIOSK_CATEGORIES, kKioskCategories},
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
    {gpb_server::ZTS_SET_FILESET_DEPENDENCIES, "FilesetDependencies"},
    {gpb_server::ZTS_DELETE_FILESET_OBJECTS, "ObjectKeyList"},
    {gpb_server::ZTS_NEW_FOLDER, "NameComment"},
    {gpb_server::ZTS_GET_FOLDER_INFO_MULTI, "IDList"},
    {gpb_server::ZTS_FIND_FOLDER_NAME, "NameComment"},
    {gpb_server::ZTS_CHANGE_FOLDER, "NameComment"},
    {gpb_server::ZTS_NEW_FILE, "NameComment"},
    {gpb_server::ZTS_LIST_ALL_FILES_WITH_NAME, "NameComment"},
    {gpb_server::ZTS_CHECK_PROFILE_VALIDITY, "NameComment"},
    {gpb_server::ZTS_FIND_FILE_BY_NAME, "NameComment"},
    {gpb_server::ZTS_CHANGE_FILE, "NameComment"},
    {gpb_server::ZTS_MOVE_FILES, "ObjectKeyList"},
    {gpb_server::ZTS_GET_FILE_INFO_MULTI, "IDList"},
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
    {gpb_server::ZTS_LIST_ALL_KIOSK_CATEGORIES, kKioskCategories},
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
    if (row->message == kKioskCategories) // the one from another package
        return std::make_unique<gpb_kiosk::KioskCategoryResponse>();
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
    switch (answer.frame.requesttype()) {
    case gpb_server::ZTS_GET_ALL_FILESET_FOLDERS:
    case gpb_server::ZTS_WINDRIVER_IMAGING_FILESET_ROOT_FOLDER:
    case gpb_server::ZTS_FILESET_BATCH_CREATE_FILES_FOLDERS:
    case gpb_server::ZTS_LIST_ALL_FOLDERS:
    case gpb_server::ZTS_LIST_ALL_FILES: {
        QByteArray lines;
        for (const quint32 id : idsIn(answer.data))
            lines += QByteArray::number(id) + '\n';
        return lines;
    }
    case gpb_server::ZTS_GET_PROPERTIES_OF_FILESET:
        return answer.data;
    default:
        break;
    }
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

template <typename Answer>
Answer required(const std::optional<Answer>& answer)
{
    if (!answer)
        fail("the server has ended the connection without an answer");
    return *answer;
}

// Without a file the bytes are thrown away.
int download(ConsoleClient& console, const QList<quint64>& fields, const QString& file)
{
    QFile saved(file.isEmpty() ? "/dev/null" : file);
    if (!saved.open(QIODevice::WriteOnly | QIODevice::Unbuffered))
        fail(fillText("can't write %1: %2", file, saved.errorString()));
    return show(required(downloadFork(console, quint32(fields.value(0)), fields.value(1), saved)),
                {});
}

int duplicate(ConsoleClient& console, const QList<quint64>& fields)
{
    const FilesetDuplication duplication =
        required(askForDuplicate(console, quint32(fields.value(0)), quint32(fields.value(1))));
    if (duplication.refusal)
        return show({*duplication.refusal, {}}, {});
    fputs(protobufToJson(duplication.files).constData(), stdout);
    fputs(protobufToJson(duplication.replies.back()).constData(), stdout);
    if (duplication.result() == 0)
        return 0;
    fputs("A file could not be copied; the duplicate has been undone.\n", stderr);
    return 1;
}

// One line a file: id, mode, size and path.
int list(ConsoleClient& console, quint32 revisionId)
{
    QBuffer container;
    container.open(QIODevice::WriteOnly);
    const ConsoleAnswer answer = required(downloadFork(console, revisionId, kContainer, container));
    if (answer.result() < 0)
        return show(answer, {});
    const std::optional<ContainerRecords> records = readBatchPayload(container.data());
    if (!records)
        fail("the container can't be read");
    QHash<quint32, const DB_Folder*> folders;
    for (const DB_Folder& folder : records->folders)
        folders.insert(folder.id, &folder);
    std::multimap<QString, const DB_File*> byPath;
    for (const DB_File& file : records->files) {
        QString path = u'/' + file.name;
        const DB_Folder* folder = folders.value(file.parent_id);
        for (qsizetype steps = folders.size(); folder && folder->id != kRootFolder && steps-- > 0;
             folder = folders.value(folder->parent_id))
            path.prepend(u'/' + folder->name);
        byPath.emplace(path, &file);
    }
    for (const auto& [path, file] : byPath)
        printf("%10u %s %12lld %s\n", file->id, qPrintable(unixModeString(file->unix_mode)),
               file->data_fork_size + file->resource_fork_size, qUtf8Printable(path));
    return 0;
}

} // namespace

int main(int argc, char** argv)
try {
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
    parser.addPositionalArgument("request", "Its number or its name, upload or list.");
    parser.addPositionalArgument("fields", "Up to nine numbers.", "[fields...]");
    parser.process(application);

    const QStringList arguments = parser.positionalArguments();
    if (arguments.size() < 2 || arguments.size() > 11)
        parser.showHelp(2);
    const QString sessionFile = arguments[0];
    const bool hasSession = sessionFile != "none";
    const bool isUpload = arguments[1] == "upload";
    const bool isList = arguments[1] == "list";
    const gpb_server::AdminRequestType code =
        isUpload || isList ? gpb_server::ZTS_ADMIN_NO_REQUEST : codeOf(arguments[1]);
    QList<quint64> fields;
    for (const QString& field : arguments.mid(isUpload ? 3 : 2)) {
        bool isNumber = false;
        fields.append(field.toULongLong(&isNumber));
        if (!isNumber)
            fail(fillText("%1 is no number", field));
    }
    if ((isUpload || isList) && fields.isEmpty())
        parser.showHelp(2);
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
        const ConsoleAnswer logon = required(console.ask(gpb_server::ZTS_ADMIN_REQUEST_LOGON));
        if (logon.result() < 0)
            return show(logon, {});
    }
    if (isUpload)
        return show(required(uploadFolder(console, arguments[2], quint32(fields.first()),
                                          quint32(fields.last()))),
                    {});
    if (isList)
        return list(console, quint32(fields.first()));
    if (code == gpb_server::ZTS_GET_FILEFORK_DATA)
        return download(console, fields, parser.value("save"));
    if (code == gpb_server::ZTS_DUPLICATE_FILESET)
        return duplicate(console, fields);
    return show(required(console.ask(code, fields, data)), parser.value("save"));
} catch (const std::runtime_error& error) {
    fail(error.what());
}
