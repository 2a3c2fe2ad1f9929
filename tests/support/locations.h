// Where this checkout and its build lie, for tests that start tools and programs.
#pragma once

#include <QString>

QString sourcePath(const QString& relative); // sourcePath("tools/sandbox")
QString buildPath(const QString& relative);  // buildPath("bin/ztxserver")
