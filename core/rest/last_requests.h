// For a process that is about to end and mustn't wait for a service that hangs.
#pragma once

#include <chrono>

class QNetworkReply;
class RestClient;

// From now on the requests below the client's base path are given up after `limit`, those under way
// too. Any thread may call.
void limitLastRequests(const RestClient& client, std::chrono::milliseconds limit);
void limitLastRequests(std::chrono::milliseconds limit); // whomever they ask

// For the network thread, with each request that it starts.
void applyLimitOfLastRequests(QNetworkReply* reply);
