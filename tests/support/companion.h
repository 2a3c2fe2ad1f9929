// The stand-in for the companion web application (tools/companion), run for one test.
//
//     TestCa ca;
//     Companion companion(ca.folder());
//     companion.change("GET crl/*", {{"status", 503}});
//     ... companion.requests("GET crl/*").size() ...
//
// It listens on 127.0.0.1 with the folder's server certificate and ends with the object, or with
// the test program.
#pragma once

#include <QJsonObject>
#include <QList>
#include <QProcess>

class Companion {
public:
    // On free ports unless told otherwise.
    explicit Companion(const QString& folder, const QList<quint16>& ports = {});
    ~Companion();

    quint16 port() const { return m_ports.value(0); } // the first

    // After stop() nobody answers; start() brings it back on the same port.
    void start();
    void stop();

    // Changes members of the answer to a request ("VERB path", * for any text) from now on:
    // "status", "json", "text", "file", "headers", "delay" (seconds), "drop" or "cut". A later
    // change of the same request replaces the earlier one; no members at all restore the usual
    // answer. Qt may send a dropped request again, up to three times.
    void change(const QString& request, const QJsonObject& members);

    // What it has received so far, in order: "verb", "path" (with its query), "headers", "body",
    // "client" (common name of the client certificate) and "status".
    QList<QJsonObject> requests(const QString& request = "*") const;

private:
    QString m_folder;
    QList<quint16> m_ports;
    QProcess m_process;
    QList<QJsonObject> m_changes;
};
