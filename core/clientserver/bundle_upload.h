// Has a support bundle collected and uploaded, one at a time. The work is done by a command of the
// web application, which runs as a child; how it goes is published on "server.ut_upload.status".
//
// Everything runs on the thread of the manager. A cancel, and the destructor, wait there for the
// child: three seconds for it to give way, then it is killed.
#pragma once

#include "messaging/message.h"

#include <QJsonObject>
#include <QProcess>
#include <QStringDecoder>

namespace msg {
class MessagingControllerBase;
}

class UTUploadManager : public QObject {
public:
    // The controller isn't used by the destructor.
    UTUploadManager(msg::MessagingControllerBase& controller, const QString& interpreterPath,
                    const QString& scriptPath, QObject* parent);
    ~UTUploadManager() override;

    void startUpload(const msg::Message& request); // always answers
    void cancelUpload(const msg::Message& message);

private:
    struct Upload {
        QString operationId;
        QProcess* process = nullptr; // a child of the manager
        // A character may be split between two reads.
        QStringDecoder outputDecoder{QStringDecoder::Utf8};
        QStringDecoder errorDecoder{QStringDecoder::Utf8};
        QString errorText = {}; // the ends of what it has written
        QString outputText = {};
        QString lastProgress = {};
    };

    void handleStandardOutput();
    void handleStandardError();
    void handleProcessOutput(const QString& text);
    void handleFinished(int exitCode, QProcess::ExitStatus status);
    void handleError(QProcess::ProcessError error);
    // Empty texts among the details are left out.
    void sendStatus(const char* phase, QJsonObject details = {});
    void stopProcess();
    void resetState();

    msg::MessagingControllerBase& m_controller;
    const QString m_interpreterPath;
    const QString m_scriptPath;
    std::unique_ptr<Upload> m_upload; // null while idle
};

// Subscribes a manager with the installation's paths, which ends with the event loop.
void serveBundleUploads(msg::MessagingControllerBase& controller);
