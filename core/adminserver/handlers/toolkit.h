// Small things that several handlers need.
#pragma once

#include "adminserver/admin_request.h"

#include <QFile>

// The request's additional data; refuses the request with `result` when it is no such message.
template <typename Message>
Message requiredPayload(ZT::AdminRequestData& request, int result = admin_result::kInvalidParameter)
{
    Message message;
    if (!request.parseRequestMessage(message))
        throw ZT::RequestFailure(result);
    return message;
}

// Refuses the request with any result but 0.
inline void requireDone(int result)
{
    if (result != admin_result::kDone)
        throw ZT::RequestFailure(result);
}

// After the commit, so that a slow console holds no transaction: the answer as it is now, and then
// `head` and the file's next `size` bytes.
void answerWithFile(ZT::AdminRequestData& request, const std::shared_ptr<QFile>& file, qint64 size,
                    const QByteArray& head = {});

// `target` with the settings of `source` on how new devices are enrolled: the two groups that they
// join, what becomes of conflicts, and which licences they get.
gpb_server::Preferences takeAutoAddSettings(gpb_server::Preferences target,
                                            const gpb_server::Preferences& source);

// "rwxr-xr-x"; a mode of 0 stands for 0775.
QString modeTextOrDefault(quint32 mode);
