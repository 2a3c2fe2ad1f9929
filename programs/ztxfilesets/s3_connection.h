// Signed requests to one bucket of an S3-compatible service, and signed addresses of its objects.
// Any thread may call.
//
// A request is tried up to six times. It fails when no connection is made within 3 seconds, or less
// than 100,000 bytes a second flow for 30, where waiting for an answer counts as well; the quit
// flag ends it at once.
//
// The process's proxies hold for the bucket too, as they are when the connection is made. Nothing
// measures the flow through the tunnel that a proxy gives to an https address: there a request has
// ten minutes.
#pragma once

#include <QString>

#include <chrono>
#include <map>
#include <memory>
#include <string>
#include <vector>

struct S3Settings {
    std::string endpoint; // "https://host:port"
    std::string accessKey;
    std::string secretKey;
    std::string bucket;

    // Throws std::runtime_error when a variable is missing or empty.
    static S3Settings fromEnvironment();
};

struct S3Request {
    const char* operation;
    const char* method;
    std::string key = {}; // empty for the bucket itself
    std::map<std::string, std::string> query = {};
    std::map<std::string, std::string> headers = {};
    std::string* body = nullptr; // as it was afterwards, unless the answer is AWS_ERROR_S3_CANCELED
    bool withCrc32 = false;
    std::string destination = {}; // a file for the object, which may then be of any size
    bool mayTakeLong = false;     // the answer may come after ten minutes of silence
};

struct S3Answer {
    std::string errorName; // empty on success
    std::string errorMessage;
    std::string body;
    std::string eTag;

    bool failed() const { return !errorName.empty(); }

    // The elements with that name, the root included: each as the texts of its children by their
    // names. A body that isn't whole XML makes the answer a failure.
    using Element = std::map<QString, std::string>;
    std::vector<Element> elements(const char* name);
    // The same for one that must be there.
    Element element(const char* name);
};

// A text between the tags of a request's body.
std::string escapeForXml(const std::string& text);

class S3Connection {
public:
    // Sends nothing. Throws std::runtime_error.
    explicit S3Connection(const S3Settings& settings,
                          std::chrono::seconds longestStall = std::chrono::seconds(30));
    ~S3Connection();

    [[nodiscard]] S3Answer send(const S3Request& request) const;
    // Sends nothing. Throws std::runtime_error.
    std::string presign(const char* method, const std::string& key,
                        std::chrono::seconds validity) const;

private:
    struct Private;
    const std::unique_ptr<Private> d;
};
