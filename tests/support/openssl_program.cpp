/*
 * Runs openssl command lines through a shell in a temporary folder; run() and succeeds() share
 * execute(), and write() and read() exchange files with the commands through that same folder.
 */
#include "support/openssl_program.h"

#include <QFile>
#include <QProcess>

#include <gtest/gtest.h>

namespace {

int execute(const QString& folder, const QString& commandLine, QByteArray& output,
            QByteArray& errors)
{
    QProcess process;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("LD_LIBRARY_PATH", OPENSSL_LIBRARY_DIR);
    process.setProcessEnvironment(environment);
    process.setWorkingDirectory(folder);
    // The whole line goes to the shell as one argument after "-c", so quotes, pipes and
    // redirections in it work.
    process.start("sh", {"-c", OPENSSL_PROGRAM " " + commandLine});
    // A shell that doesn't start, or runs for more than a minute, gives -1 and leaves both outputs
    // empty.
    if (!process.waitForFinished(60000))
        return -1;
    output = process.readAllStandardOutput();
    errors = process.readAllStandardError();
    // After a crash the exit code means nothing, so -1 stands for it, which no normal exit gives.
    return process.exitStatus() == QProcess::NormalExit ? process.exitCode() : -1;
}

} // namespace

QByteArray OpenSslProgram::run(const QString& commandLine) const
{
    QByteArray output;
    QByteArray errors;
    const int code = execute(m_folder.path(), commandLine, output, errors);
    EXPECT_EQ(code, 0) << "openssl " << commandLine.toStdString() << "\n" << errors.toStdString();
    return output;
}

bool OpenSslProgram::succeeds(const QString& commandLine) const
{
    QByteArray output;
    QByteArray errors;
    return execute(m_folder.path(), commandLine, output, errors) == 0;
}

void OpenSslProgram::write(const QString& name, const QByteArray& content) const
{
    QFile file(path(name));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    ASSERT_EQ(file.write(content), content.size());
}

QByteArray OpenSslProgram::read(const QString& name) const
{
    QFile file(path(name));
    EXPECT_TRUE(file.open(QIODevice::ReadOnly)) << name.toStdString();
    return file.readAll();
}
