// Forks that consoles upload, chunk by chunk and from any connection.
//
// The chunks gather in a temporary file in ADMINWORK. With the last one it becomes the work copy,
// the file's row gets size and CRC, and its revision is marked modified. A chunk that is refused
// leaves the upload as it was, so that it can be sent again; only when the end itself fails, the
// fork has to start anew.
//
// An upload belongs to the administrator who began it, from any of his sessions. His chunk at
// position 0 begins it anew; others wait until nothing has come for five minutes. Any thread may
// call.
#pragma once

#include "runtime/db/connection.h"

#include <chrono>
#include <functional>

namespace ZT {
class SslSocket;
}

struct UploadChunk {
    QString owner; // the administrator's name
    quint32 fileId = 0;
    char fork = 'D'; // or 'R'; all others are refused
    quint64 totalSize = 0;
    quint64 position = 0;
    quint64 length = 0;
    quint32 crc = 0; // of the fork from its first byte to the end of this chunk
};

// In place of a result code: the connection ended inside the chunk.
constexpr int kUploadInterrupted = -3;

// Called before the first chunk is written and before the fork is recorded; refuses by throwing.
using UploadCheck = std::function<void(const ZT::DatabaseConnectionPtr& connection)>;

// Reads the chunk's bytes from the socket, also when it refuses them or throws, and gives a code of
// `admin_result`. Takes the thread's database connection for a fork's first and last chunk alone.
[[nodiscard]] int receiveDataFileUpload(const UploadChunk& chunk, ZT::SslSocket& socket,
                                        const UploadCheck& check);

// Drops the uploads of which nothing has come for five minutes. By a clock that nobody sets: the
// time of day may jump between two chunks.
void expireStaleUploads(
    std::chrono::steady_clock::time_point now = std::chrono::steady_clock::now());
// Removes what a process that was killed has left of its uploads and copies, and puts back what one
// of them had replaced but not recorded. Not while any are under way.
void removeLostUploads(const ZT::DatabaseConnectionPtr& connection);
// Removes the work copies that aren't what their files' rows tell of, as a revert of the model
// leaves them. Reads those that may be, and only then keeps others from changing content, until the
// caller's transaction ends.
void removeUndoneUploads(const ZT::DatabaseConnectionPtr& connection);

// What uploads and copies leave free on the disk.
constexpr quint64 kKeptFree = 100 << 20;
// Whether `reserve` bytes stay free once the rest of a fork has come.
bool hasSpaceForUpload(quint64 free, quint64 size, quint64 present, quint64 reserve);
