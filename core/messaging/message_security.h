// How requests between devices and servers prove who sent them. The controller calls these on any
// thread, several at once; they report failure by throwing std::logic_error.
#pragma once

#include "messaging/message.h"

#include <functional>
#include <stdexcept>

namespace msg {

namespace security_headers {
// On a device's request. Binary values are in Base64.
inline constexpr char kOriginSerialNumber[] = "Origin-SerialNumber"; // of its certificate, decimal
inline constexpr char kSignature[] = "Signature";                    // when the payload is in clear
inline constexpr char kRequestIv[] = "Request-IV";                   // when it is encrypted
inline constexpr char kReplyIv[] = "Reply-IV"; // the reply is to be encrypted, with this
// On everything encrypted.
inline constexpr char kAuthTag[] = "Auth-Tag";
// On a reply without a payload.
inline constexpr char kErrorStatus[] = "Error-Status"; // 1: the certificate was revoked
} // namespace security_headers

// The sender's certificate was revoked: it is told so instead of being left without an answer.
class CertificateRevoked : public std::logic_error {
public:
    explicit CertificateRevoked(qint64 serial)
        : std::logic_error("certificate was revoked"), serial(serial)
    {}
    const qint64 serial;
};

class ServerMessageSecurityHandlerBase {
public:
    virtual ~ServerMessageSecurityHandlerBase() = default;
    // Comes first, and costs nearly nothing: throws when too much of what names this sender is
    // being checked or served. The result is to be used instead of the request; it counts until its
    // last copy has gone.
    virtual Message admit(const Message& request) { return request; }
    // True when the request is to be verified elsewhere, because others wait for this thread:
    // `ready` is then called on another one. Neither this nor verifyRequest waits.
    virtual bool postpone(const Message& /*admitted*/, std::function<void()> /*ready*/)
    {
        return false;
    }
    // The verified or decrypted request, with its origin set.
    virtual Message verifyRequest(const Message& request) = 0;
    // The reply, addressed to the request's reply subject.
    virtual Message encryptReply(const Message& request, const QByteArray& payload) = 0;
    // Whether something that isn't encrypted may be sent to the request's reply subject, of which
    // anybody can say that it is his. The request needn't have been verified.
    virtual bool mayHearInClear(const Message& /*request*/) { return true; }
    // Called with the key of each new connection, once devices can know it.
    virtual void setPrivateKey(const QByteArray&) {}
};

class ClientMessageSecurityHandlerBase {
public:
    struct PreparedRequest {
        Message message;
        QByteArray context; // what decryptReply needs to read the answer
    };

    virtual ~ClientMessageSecurityHandlerBase() = default;
    virtual PreparedRequest prepareClientRequest(const Message& request) = 0;
    virtual Message decryptRequest(const Message& request) = 0;
    virtual Message encryptReply(const Message& request, const QByteArray& payload) = 0;
    virtual Message decryptReply(const Message& reply, const QByteArray& context) = 0;
    // Called when the controller's configuration has another certificate or key.
    virtual void setCertificate(const QByteArray& /*pem*/, const QByteArray& /*privateKeyPem*/) {}
};

} // namespace msg
