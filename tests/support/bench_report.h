// For benchmarks that need the folders and the network to themselves, see own_folders.h.
#pragma once

#include "support/own_folders.h"

#include <QTemporaryFile>

#include <cstdio>

// The whole body of such a test. The process that measures hands its figures over in a file.
inline void reportFromOwnFolders(QString (*measure)())
{
    if (hasOwnFolders()) {
        QFile figures(qEnvironmentVariable("BENCH_REPORT"));
        ASSERT_TRUE(figures.open(QIODevice::WriteOnly));
        figures.write(measure().toUtf8());
        return;
    }
    QTemporaryFile figures;
    ASSERT_TRUE(figures.open());
    qputenv("BENCH_REPORT", figures.fileName().toUtf8());
    inOwnFolders(Network::Own);
    std::fputs(figures.readAll().constData(), stdout);
}
