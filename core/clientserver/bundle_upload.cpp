/*
 * Runs an upload command as a child process and turns its output and its end into published status
 * messages. A start request creates the record m_upload, whose presence also marks the manager as
 * busy. Both output channels feed one progress text, while the error channel is kept separately
 * for a failure report. The child's end, or a failed start, sends the last status and drops the
 * record, which makes room for the next request. The handlers use the record unchecked, so the
 * process has to be disconnected before the record goes.
 */
#include "clientserver/bundle_upload.h"

#include "messaging/messaging_controller.h"
#include "rest/json.h"
#include "runtime/names/nats_subjects.h"
#include "runtime/paths.h"
#include "runtime/process/process_executor.h"

#include <QCoreApplication>
#include <QUuid>

namespace {

constexpr qsizetype kErrorTextLength = 8000;
constexpr qsizetype kOutputTextLength = 4000;
constexpr qsizetype kProgressLength = 240;
constexpr int kPoliteStopMs = 3000;

QString operationIdOf(const msg::Message& message)
{
    return jsonObjectFromBytes(message.data).value(QLatin1String("operation_id")).toString();
}

// The id becomes an argument of the command, which must not take it for an option.
bool isHarmlessArgument(const QString& text)
{
    // An empty text passes; startUpload counts on that and makes up an id afterwards.
    return !text.startsWith(u'-') && std::none_of(text.begin(), text.end(), [](QChar character) {
        return character.category() == QChar::Other_Control;
    });
}

QString endOf(const QString& text, qsizetype length)
{
    const QString end = text.right(length);
    // The cut may fall between the two halves of a surrogate pair. The half that is left is
    // dropped, so the result can be one unit shorter than asked for.
    return !end.isEmpty() && end.front().isLowSurrogate() ? end.mid(1) : end;
}

QString lastLineOf(const QString& text)
{
    // Trimmed first, or a final line break would make the last line empty. Without any break
    // lastIndexOf gives -1, and the whole text is the line.
    const QString trimmed = text.trimmed();
    const QString line = trimmed.mid(trimmed.lastIndexOf(u'\n') + 1).trimmed();
    return line.size() > kProgressLength ? "..." + endOf(line, kProgressLength - 3) : line;
}

} // namespace

UTUploadManager::UTUploadManager(msg::MessagingControllerBase& controller,
                                 const QString& interpreterPath, const QString& scriptPath,
                                 QObject* parent)
    : QObject(parent), m_controller(controller), m_interpreterPath(interpreterPath),
      m_scriptPath(scriptPath)
{}

UTUploadManager::~UTUploadManager()
{
    if (!m_upload)
        return;
    // Otherwise the child's end would reach handleFinished, which publishes through the
    // controller. The process object itself goes with its parent, the manager.
    m_upload->process->disconnect(this);
    // Nobody reads it any more, and it would pile up while the child is waited for.
    m_upload->process->closeReadChannel(QProcess::StandardOutput);
    m_upload->process->closeReadChannel(QProcess::StandardError);
    stopProcess();
}

void UTUploadManager::startUpload(const msg::Message& request)
{
    if (request.data.isEmpty() && request.replySubject().isEmpty())
        return; // any device's doing
    if (m_upload)
        return m_controller.replyError(request, 409, "A support bundle upload is already running");
    QString id = operationIdOf(request);
    if (!isHarmlessArgument(id))
        return m_controller.replyError(request, 400, "Invalid operation id");
    if (id.isEmpty())
        id = QUuid::createUuid().toString(QUuid::WithoutBraces);

    auto* const process = new QProcess(this);
    // Has to exist before the signals are connected and the first status is sent, as both use it.
    m_upload = std::make_unique<Upload>(id, process);
    connect(process, &QProcess::readyReadStandardOutput, this,
            &UTUploadManager::handleStandardOutput);
    connect(process, &QProcess::readyReadStandardError, this,
            &UTUploadManager::handleStandardError);
    connect(process, &QProcess::finished, this, &UTUploadManager::handleFinished);
    connect(process, &QProcess::errorOccurred, this, &UTUploadManager::handleError);
    // Published before the start, so that it precedes whatever the child's output or a failed
    // start leads to.
    sendStatus("queued");
    startInOwnGroup(*process, m_interpreterPath, {m_scriptPath, "ut", "--operation-id", id});
    // Takes the local id, because the record is gone already if a failed start was handled during
    // the call above. The requester learns of such a failure from the published status only.
    m_controller.reply(request, toJsonBytes({{"operation_id", id}, {"phase", "queued"}}));
}

void UTUploadManager::cancelUpload(const msg::Message& message)
{
    // A late cancel for an earlier upload doesn't hit the current one. A message without an id
    // matches nothing, since a running upload has a nonempty one.
    if (m_upload && operationIdOf(message) == m_upload->operationId)
        stopProcess();
}

void UTUploadManager::handleStandardOutput()
{
    handleProcessOutput(m_upload->outputDecoder(m_upload->process->readAllStandardOutput()));
}

void UTUploadManager::handleStandardError()
{
    const QString text = m_upload->errorDecoder(m_upload->process->readAllStandardError());
    m_upload->errorText = endOf(m_upload->errorText + text, kErrorTextLength);
    handleProcessOutput(text);
}

void UTUploadManager::handleProcessOutput(const QString& text)
{
    // A progress bar writes its line again and again, behind a carriage return.
    m_upload->outputText =
        endOf(m_upload->outputText + text, kOutputTextLength).replace(u'\r', u'\n');
    const QString line = lastLineOf(m_upload->outputText);
    // One read gives one message at most, for its last line, and a line that hasn't changed isn't
    // sent again.
    if (line.isEmpty() || line == m_upload->lastProgress)
        return;
    m_upload->lastProgress = line;
    sendStatus("progress", {{"message", line}});
}

void UTUploadManager::handleFinished(int exitCode, QProcess::ExitStatus status)
{
    // Takes what is still unread, so that the error text is complete and no progress follows the
    // final status.
    handleStandardOutput();
    handleStandardError();
    if (exitCode == 0 && status == QProcess::NormalExit)
        sendStatus("complete", {{"exit_code", 0}});
    else
        sendStatus("failed", {{"error", m_upload->errorText.trimmed()}, {"exit_code", exitCode}});
    resetState();
}

void UTUploadManager::handleError(QProcess::ProcessError error)
{
    if (error != QProcess::FailedToStart) // every other one is followed by the child's end
        return;
    sendStatus("failed", {{"error", m_upload->process->errorString()}});
    resetState();
}

void UTUploadManager::sendStatus(const char* phase, QJsonObject details)
{
    // keys() returns a list of its own, so removing entries doesn't disturb the loop.
    for (const QString& key : details.keys()) {
        if (details[key] == QLatin1String(""))
            details.remove(key);
    }
    details.insert("operation_id", m_upload->operationId);
    details.insert("phase", phase);
    m_controller.publish({nats_subjects::kServerUtUploadStatus, toJsonBytes(details), nullptr});
}

// The child's end is handled from in here: afterwards the upload may be gone.
void UTUploadManager::stopProcess()
{
    endProcessGroup(*m_upload->process, kPoliteStopMs);
}

void UTUploadManager::resetState()
{
    // The process outlives the record until the event loop deletes it, and a late signal would
    // find m_upload null. It can't be deleted directly, as this runs inside a handler of its own
    // signals.
    m_upload->process->disconnect(this);
    m_upload->process->deleteLater();
    m_upload.reset();
}

void serveBundleUploads(msg::MessagingControllerBase& controller)
{
    auto* const uploads = new UTUploadManager(controller, pythonInterpreterPath(),
                                              installRootPath() + "/django/manage.pyc", qApp);
    // Ends a running child while the application object is still whole, rather than when qApp
    // destroys its children.
    QObject::connect(qApp, &QCoreApplication::aboutToQuit, uploads, [uploads] { delete uploads; });
    msg::nats::subscribe(controller, {{}, {}, nats_subjects::kServerUtUploadStart}, uploads,
                         [uploads](const msg::Message& request) { uploads->startUpload(request); });
    msg::nats::subscribe(
        controller, {{}, {}, nats_subjects::kServerUtUploadCancel}, uploads,
        [uploads](const msg::Message& message) { uploads->cancelUpload(message); });
}
