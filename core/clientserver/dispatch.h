// Both roads on which devices and boosters bring their requests. Which handler answers a code
// stands in the table at the top of dispatch.cpp; which road it may take, and whether it is a
// download, in the one of transport/request.cpp. Downloads go to file_server/.
#pragma once

#include "clientserver/request_channel.h"

namespace msg {
class MessagingControllerBase;
}

// Serves the request that waits on `socket`, on the socket's thread. Afterwards the socket is
// closed, except in a session, or belongs to the worker that serves its download.
void serverHandleRequest(ZT::SslSocket* socket);

// Serves what devices ask over the message bus, on threads of its own, until the returned object
// is destroyed; its end gives the requests in progress five seconds. When too many or too large
// ones wait, the answer is "Status" 503. From now on the controller's security handler verifies
// whoever sends them.
[[nodiscard]] std::unique_ptr<QObject>
serveClientRequests(msg::MessagingControllerBase& controller);

// Gives what is still at work for TLS connections five seconds. Called when they are closed, so
// that nobody gets an answer any more.
void endLargeRequests();

// True when the handler has written its whole answer.
bool ZTServerHandleRequest(const BoosterRequest& request, RequestChannel& channel);

// Notes a request that a worker has answered in a handler's place.
void countWorkerAnswer(quint32 code, bool isWhole);
