// The openssl program of the same release as the linked library: the other side in tests of keys,
// signatures and certificates.
#pragma once

#include <QByteArray>
#include <QStringList>
#include <QTemporaryDir>

class OpenSslProgram {
public:
    // What the program prints. The words are split as a shell does it, relative paths lead into the
    // object's own folder. A call that fails fails the test.
    QByteArray run(const QString& commandLine) const;
    // Whether it ends well, for calls that may fail.
    bool succeeds(const QString& commandLine) const;

    QString path(const QString& name) const { return m_folder.filePath(name); }
    void write(const QString& name, const QByteArray& content) const;
    QByteArray read(const QString& name) const;

private:
    QTemporaryDir m_folder;
};
