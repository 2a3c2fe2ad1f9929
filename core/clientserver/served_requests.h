// How many files the process has sent to their end, and how much that was. Any thread may call.
#pragma once

#include <QtGlobal>

struct ServedRequests {
    quint64 count = 0;
    quint64 kilobytes = 0; // the whole ones of each
};

void countServedRequest(quint64 bytes);
ServedRequests servedRequests();
