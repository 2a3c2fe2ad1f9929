// What the companion answers to reports of the inventory, by their names, and when.
//
//     Reports reports(system.certificates());
//     system.companion->change("POST inv/api/v1/query/execute/", Reports::kByName);
//     reports.answer("old", {101, 102});
#pragma once

#include "support/smart_groups.h"
#include "support/wait_for.h"

#include <QDir>
#include <QSaveFile>

#include <gtest/gtest.h>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

class Reports {
public:
    static inline const QJsonObject kByName{{"file", "query-$name.json"}};

    // The companion's folder. What was answered before is forgotten.
    explicit Reports(const QString& folder) : m_folder(folder)
    {
        for (const QString& file : m_folder.entryList({"query-*"}))
            m_folder.remove(file);
    }

    // A report without an answer fails.
    void answer(const QString& report, const QList<int>& clients)
    {
        QSaveFile file(pathOf(report));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(QJsonDocument(reportAnswer(clients)).toJson());
        ASSERT_TRUE(file.commit());
    }
    // Lets everybody wait who asks for it from now on, until `release`.
    void hold(const QString& report)
    {
        QFile::remove(pathOf(report));
        ASSERT_EQ(mkfifo(qPrintable(pathOf(report)), 0600), 0);
    }
    void release(const QString& report, const QList<int>& clients)
    {
        int pipe = -1;
        ASSERT_TRUE(waitFor([&] { // until it has been asked for
            pipe = open(qPrintable(pathOf(report)), O_WRONLY | O_NONBLOCK);
            return pipe >= 0;
        }));
        answer(report, clients); // for all but the first
        const QByteArray text = QJsonDocument(reportAnswer(clients)).toJson();
        EXPECT_EQ(write(pipe, text.constData(), size_t(text.size())), text.size());
        close(pipe);
    }

private:
    QString pathOf(const QString& report) const
    {
        return m_folder.filePath("query-" + report + ".json");
    }

    QDir m_folder;
};
