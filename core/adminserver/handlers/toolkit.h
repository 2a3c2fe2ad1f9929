// Small things that several handlers need.
#pragma once

#include "adminserver/admin_request.h"

#include <QFile>

#include <tuple>
#include <type_traits>

// The request's additional data; refuses the request with `result` when it is no such message.
template <typename Message>
Message requiredPayload(ZT::AdminRequestData& request, int result = admin_result::kInvalidParameter)
{
    Message message;
    if (!request.parseRequestMessage(message))
        throw ZT::RequestFailure(result);
    return message;
}

// The request's data fields, each named once, where a handler begins:
//
//     const auto [fileId, revisionId, isLast] = fieldsOf<quint32, Skip, quint32, bool>(request);
struct Skip {};
template <typename... Fields>
auto fieldsOf(const ZT::AdminRequestData& request)
{
    const gpb_server::AdminRequest& sent = request.request;
    const quint64 values[] = {sent.datafield1(), sent.datafield2(), sent.datafield3(),
                              sent.datafield4(), sent.datafield5(), sent.datafield6(),
                              sent.datafield7(), sent.datafield8(), sent.datafield9()};
    const auto field = []<typename Field>(std::type_identity<Field>, quint64 value) {
        if constexpr (std::is_same_v<Field, Skip>)
            return std::tuple<>();
        else
            return std::tuple<Field>(static_cast<Field>(value));
    };
    return [&]<size_t... place>(std::index_sequence<place...>)
    {
        return std::tuple_cat(field(std::type_identity<Fields>(), values[place])...);
    }
    (std::index_sequence_for<Fields...>());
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
