#include "support/companion.h"

#include "support/locations.h"

#include <QDeadlineTimer>
#include <QDir>
#include <QJsonArray>
#include <QJsonDocument>
#include <QRegularExpression>
#include <QSaveFile>
#include <QThread>
#include <QUrl>

#include <stdexcept>

Companion::Companion(const QString& folder, const QList<quint16>& ports)
    : m_folder(folder), m_ports(ports)
{
    // Done here and not in start(), so a restart keeps the log and the changed answers.
    for (const char* leftover : {"requests.jsonl", "answers.json"})
        QFile::remove(QDir(m_folder).filePath(leftover));
    start();
}

Companion::~Companion()
{
    stop();
}

void Companion::start()
{
    QFile portFile(QDir(m_folder).filePath("port"));
    // A port file from an earlier run would end the wait below too soon.
    portFile.remove();
    QStringList arguments{m_folder, "--with-parent"};
    for (const quint16 port : m_ports)
        arguments << "--port" << QString::number(port);
    m_process.setProcessChannelMode(QProcess::ForwardedChannels);
    m_process.start(sourcePath("tools/companion"), arguments);
    const QDeadlineTimer deadline(30000);
    while (!portFile.exists()) {
        // Serves as the pause between two looks, and notices a process that ends early.
        if (deadline.hasExpired() || m_process.waitForFinished(10))
            throw std::runtime_error("the companion stand-in did not start");
    }
    if (!portFile.open(QIODevice::ReadOnly))
        throw std::runtime_error("the companion stand-in named no port");
    // Remembered so that a later start() asks for the same port.
    if (m_ports.isEmpty())
        m_ports.append(portFile.readAll().trimmed().toUShort());
}

void Companion::stop()
{
    m_process.terminate();
    if (!m_process.waitForFinished(10000))
        m_process.kill();
}

void Companion::change(const QString& request, const QJsonObject& members)
{
    m_changes.removeIf([&](const QJsonObject& row) { return row["request"] == request; });
    if (!members.isEmpty()) {
        QJsonObject row = members;
        row["request"] = request;
        m_changes.prepend(row); // the first row that fits counts
    }
    QJsonArray rows;
    for (const QJsonObject& row : m_changes)
        rows.append(row);
    // Replaces the file in one step on commit, so no half-written table can be read.
    QSaveFile table(QDir(m_folder).filePath("answers.json"));
    if (!table.open(QIODevice::WriteOnly) || table.write(QJsonDocument(rows).toJson()) < 0 ||
        !table.commit())
        throw std::runtime_error("cannot change the companion's answers");
}

QList<QJsonObject> Companion::requests(const QString& request) const
{
    const QRegularExpression pattern(QRegularExpression::anchoredPattern(
        QRegularExpression::escape(request).replace("\\*", ".*")));
    QList<QJsonObject> found;
    QFile log(QDir(m_folder).filePath("requests.jsonl"));
    if (!log.open(QIODevice::ReadOnly))
        return found;
    const QList<QByteArray> lines = log.readAll().split('\n');
    for (const QByteArray& line : lines) {
        const QJsonObject entry = QJsonDocument::fromJson(line).object();
        // "/crl/a%3Fb?x=1" becomes "crl/a%3Fb". Decoding comes after the cut, so an encoded
        // question mark stays in the path.
        const QByteArray path = entry["path"].toString().mid(1).section('?', 0, 0).toUtf8();
        const QString verbAndPath =
            entry["verb"].toString() + ' ' + QUrl::fromPercentEncoding(path);
        // The empty piece after the last line break, or a line only partly written, gives an empty
        // object and is skipped.
        if (!entry.isEmpty() && pattern.match(verbAndPath).hasMatch())
            found.append(entry);
    }
    return found;
}
