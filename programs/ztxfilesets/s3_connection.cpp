/*
 * Turns an S3Request into a call of the AWS C library and waits for its S3Answer. The constructor
 * works out the bucket's address, credentials and proxy once, and makes two clients from them that
 * differ in their patience. send() builds a message, starts it on one of the clients and waits,
 * while the library's threads fill an Exchange and fulfil its two promises: first the result is
 * known, later the library has let go of everything. Failed requests are told in the answer,
 * whereas a failure to set something up throws. presign() uses the same address and credentials
 * but sends nothing.
 */
#include "ztxfilesets/s3_connection.h"

#include "runtime/log.h"
#include "runtime/quit_flag.h"
#include "runtime/snapshot.h"

#include <QHostAddress>
#include <QNetworkProxyFactory>
#include <QUrl>
#include <QXmlStreamReader>

#include <aws/auth/credentials.h>
#include <aws/auth/signable.h>
#include <aws/auth/signing.h>
#include <aws/auth/signing_result.h>
#include <aws/common/uri.h>
#include <aws/http/connection.h>
#include <aws/http/proxy.h>
#include <aws/http/request_response.h>
#include <aws/io/channel_bootstrap.h>
#include <aws/io/event_loop.h>
#include <aws/io/host_resolver.h>
#include <aws/io/stream.h>
#include <aws/s3/s3_client.h>

#include <future>

using namespace std::chrono_literals;

namespace {

// Used for the clients and for signing alike, so requests and presigned addresses name the same
// region.
constexpr char kRegion[] = "auto";
constexpr int kEventLoops = 4;
constexpr size_t kLargestAnswer = 32 << 20; // a page of a listing has about one MiB at most
// Counted in uint32_t seconds, as the library's monitoring options want it: 10min becomes 600.
// send() allows three times as much for a whole patient request, which is 30 minutes.
constexpr std::chrono::duration<uint32_t> kLongestSilence = 10min;
// With a longest stall of 30 seconds, for example, a request in a tunnel is given up after 20 * 30
// = 600 seconds.
constexpr int kStallsInTunnel = 20; // for all tries together
constexpr auto kQuitCheck = 100ms;
// A request that pauses before its next try notices a cancellation only afterwards.
constexpr auto kLongestFarewell = 1s;

// Makes a deleter type of one of the library's release functions. For objects with a reference
// count, a Handle gives up just its own reference, and the object lives on while the library holds
// another.
template <auto release>
struct Release {
    void operator()(auto* object) const { release(object); }
};
template <typename Object, auto release>
using Handle = std::unique_ptr<Object, Release<release>>;
using HttpMessage = Handle<aws_http_message, aws_http_message_release>;

// Has to wrap the library's call directly: the error it reads is the last one of this thread, and
// another call in between could replace it.
template <typename Object>
Object* required(Object* object)
{
    if (!object)
        throw std::runtime_error(std::string("S3 client: ") + aws_error_str(aws_last_error()));
    return object;
}

// The library ends with the process: its clean-up would wait for requests that were given up.
aws_allocator* allocator()
{
    // The calls that create something take their allocator from here, so the library is
    // initialised before its first use, and just once even when several threads come at the same
    // time.
    static aws_allocator* const instance = [] {
        aws_s3_library_init(aws_default_allocator());
        return aws_default_allocator();
    }();
    return instance;
}

// Copies nothing: the text has to outlive each use of the cursor. A temporary string is fine only
// for calls that copy it before they return.
aws_byte_cursor cursor(std::string_view text)
{
    return aws_byte_cursor_from_array(text.data(), text.size());
}

// Makes a copy, so the result stays valid after the library takes back the buffer that it showed
// to a callback.
std::string text(aws_byte_cursor bytes)
{
    return {bytes.ptr, bytes.ptr + bytes.len};
}

// Characters in `kept` stay as they are: "a/b c" becomes a/b%20c with "/" kept, as in a path, and
// a%2Fb%20c without, as in a query.
std::string encoded(const std::string& value, const char* kept = "")
{
    return QByteArray::fromStdString(value).toPercentEncoding(kept).toStdString();
}

std::string requireEnv(const char* name)
{
    std::string value = qgetenv(name).toStdString();
    if (value.empty())
        throw std::runtime_error(std::string("Environment variable not set: ") + name);
    return value;
}

// The proxy that Qt takes for its own requests, but for SOCKS, which the library doesn't speak; one
// without a host means none. So does an entry in `no_proxy` for the endpoint's host, or for the
// bucket's below it: neither covers the other.
QNetworkProxy proxyFor(const QUrl& endpoint, const QUrl& bucket)
{
    // Both addresses need a usable proxy, and a miss for either one returns at once. What remains
    // after the loop is the bucket's proxy, since the bucket comes last and is where the requests
    // go.
    QNetworkProxy chosen;
    for (const QUrl& url : {endpoint, bucket}) {
        const auto offered = QNetworkProxyFactory::proxyForQuery(QNetworkProxyQuery(url));
        const auto usable = std::ranges::find_if(offered, [](const QNetworkProxy& proxy) {
            return proxy.type() != QNetworkProxy::Socks5Proxy;
        });
        if (usable == offered.end() || usable->hostName().isEmpty())
            return QNetworkProxy::NoProxy;
        chosen = *usable;
    }
    return chosen;
}

S3Answer libraryFailure(int code)
{
    return {aws_error_name(code), aws_error_str(code), {}, {}};
}

// Prefers what the service says in its XML, such as "AccessDenied", which callers compare by name.
// When there is no such answer, or it has no code, the library's own error is given, with the HTTP
// status if one arrived.
S3Answer failureOf(const aws_s3_meta_request_result& result)
{
    if (result.error_response_body) {
        // Nothing else of it: the rest may repeat the request's credential and signature.
        S3Answer told;
        told.body = text(aws_byte_cursor_from_buf(result.error_response_body));
        if (S3Answer::Element error = told.element("Error"); !error["Code"].empty())
            return {error["Code"], error["Message"], {}, {}};
    }
    S3Answer failure = libraryFailure(result.error_code);
    if (result.response_status != 0)
        failure.errorMessage += " (HTTP " + std::to_string(result.response_status) + ")";
    return failure;
}

// What the library's threads fill in. It keeps itself alive until they are done with it.
struct Exchange {
    // Set by send() before the request starts. The circle is broken in onShutdown(), or by send()
    // when the request couldn't start.
    std::shared_ptr<Exchange> self;
    // What is sent, not what arrives. The library reads from it without a copy of its own, so it
    // has to stay unchanged until `over`.
    std::string body;
    S3Answer answer;
    // The result is in `answer`, and there is nothing left to cancel.
    std::promise<void> finished;
    std::promise<void> over; // the library no longer touches the body or the file

    static S3Answer& answerOf(void* exchange) { return static_cast<Exchange*>(exchange)->answer; }

    static int onHeaders(aws_s3_meta_request*, const aws_http_headers* headers, int, void* exchange)
    {
        if (aws_byte_cursor value; aws_http_headers_get(headers, cursor("ETag"), &value) == 0)
            answerOf(exchange).eTag = text(value);
        return AWS_OP_SUCCESS;
    }

    // Tests before it appends, so the body never grows beyond the limit. The error raised here
    // makes the library end the request, and onFinish() then puts the failure into the answer.
    static int onBody(aws_s3_meta_request*, const aws_byte_cursor* bytes, uint64_t, void* exchange)
    {
        std::string& body = answerOf(exchange).body;
        if (body.size() + bytes->len > kLargestAnswer)
            return aws_raise_error(AWS_ERROR_OVERFLOW_DETECTED);
        body += text(*bytes);
        return AWS_OP_SUCCESS;
    }

    static void onFinish(aws_s3_meta_request*, const aws_s3_meta_request_result* result,
                         void* exchange)
    {
        // Replaces the whole answer, so part of a body or an ETag that came before the failure is
        // gone. This has to happen before the promise is kept, since send() may look at the result
        // from then on.
        if (result->error_code != AWS_ERROR_SUCCESS)
            answerOf(exchange) = failureOf(*result);
        static_cast<Exchange*>(exchange)->finished.set_value();
    }

    static void onShutdown(void* exchange)
    {
        // Takes the pointer out first, and this temporary keeps the exchange alive while the
        // promise is kept. If send() has already given up, the exchange is destroyed at the end of
        // this statement.
        std::exchange(static_cast<Exchange*>(exchange)->self, nullptr)->over.set_value();
    }
};

} // namespace

S3Settings S3Settings::fromEnvironment()
{
    S3Settings settings;
    settings.bucket = requireEnv("S3_BUCKET_NAME");
    settings.accessKey = requireEnv("S3_ACCESS_KEY");
    settings.secretKey = requireEnv("S3_SECRET_KEY");
    settings.endpoint = requireEnv("S3_ENDPOINT_URL");
    return settings;
}

// Finds the elements called `name` at any depth and gives the text of their direct children; what
// is nested deeper is left out, and of two children with the same name the last one counts. An
// invalid document gives nothing, not even what was read before the error, and leaves the answer
// failed.
std::vector<S3Answer::Element> S3Answer::elements(const char* name)
{
    if (failed())
        return {};
    std::vector<Element> found;
    // Trimmed, because an XML declaration is valid only at the very start, and a store may send
    // blanks ahead of it while it works.
    QXmlStreamReader reader(QByteArray::fromStdString(body).trimmed());
    while (!reader.atEnd() && reader.readNext() != QXmlStreamReader::DTD) {
        if (!reader.isStartElement() || reader.name() != QLatin1String(name))
            continue;
        Element& element = found.emplace_back();
        while (reader.readNextStartElement()) {
            const QString child = reader.name().toString();
            element[child] =
                reader.readElementText(QXmlStreamReader::SkipChildElements).toStdString();
        }
    }
    // Reading can also stop at an error or at a document type definition. Either counts as
    // invalid, as does an empty body.
    if (reader.tokenType() == QXmlStreamReader::EndDocument)
        return found;
    errorName = "InvalidAnswer";
    errorMessage = "The answer is no valid XML";
    return {};
}

S3Answer::Element S3Answer::element(const char* name)
{
    if (std::vector<Element> found = elements(name); !found.empty())
        return std::move(found.front());
    // An error that is already there, from the request or from the parser, is kept, since it says
    // more than the missing element.
    if (!failed()) {
        errorName = "InvalidAnswer";
        errorMessage = std::string("The answer has no ") + name;
    }
    return {};
}

std::string escapeForXml(const std::string& text)
{
    std::string escaped;
    // Unsigned, so that the bytes of UTF-8 characters beyond ASCII don't count as smaller than a
    // blank; they pass unchanged. Quotes do too, so the result fits the text of an element but not
    // an attribute.
    for (const unsigned char byte : text) {
        if (byte < ' ' || byte == '<' || byte == '>' || byte == '&')
            escaped += "&#" + std::to_string(byte) + ";";
        else
            escaped += char(byte);
    }
    return escaped;
}

struct S3Connection::Private {
    // `usual` gives up a connection that stays below 100000 bytes a second for the longest stall.
    // `patient` asks for just one byte a second over ten minutes, for requests that are silent
    // while the store works.
    struct Clients {
        Handle<aws_s3_client, aws_s3_client_release> usual, patient;
    };

    ~Private() { aws_uri_clean_up(&endpoint); }

    Clients makeClients() const
    {
        // The options below only point to these strings, so they have to live until both clients
        // are made.
        const std::string proxyHost = proxy.hostName().toStdString();
        const std::string proxyUser = proxy.user().toStdString();
        const std::string proxyPassword = proxy.password().toStdString();
        aws_http_proxy_options throughProxy{};
        throughProxy.host = cursor(proxyHost);
        throughProxy.port = proxy.port();
        throughProxy.auth_type = proxyUser.empty() ? AWS_HPAT_NONE : AWS_HPAT_BASIC;
        throughProxy.auth_username = cursor(proxyUser);
        throughProxy.auth_password = cursor(proxyPassword);
        proxy_env_var_settings fromEnvironment{};
        fromEnvironment.env_var_type = AWS_HPEV_DISABLE; // it knows no exceptions
        aws_http_connection_monitoring_options slowest{};
        slowest.minimum_throughput_bytes_per_second = 100'000;
        slowest.allowable_throughput_failure_interval_seconds = uint32_t(longestStall.count());
        aws_s3_client_config config{};
        config.region = cursor(kRegion);
        config.client_bootstrap = bootstrap.get();
        config.tls_mode = isSecure ? AWS_MR_TLS_ENABLED : AWS_MR_TLS_DISABLED;
        config.signing_config = &signing;
        config.proxy_options = proxyHost.empty() ? nullptr : &throughProxy;
        config.proxy_ev_settings = &fromEnvironment;
        config.connect_timeout_ms = 3000;
        config.monitoring_options = &slowest;
        Clients made;
        made.usual.reset(required(aws_s3_client_new(allocator(), &config)));
        // `config` points to `slowest`, so changing it here is enough to give the second client
        // other limits and otherwise the same configuration.
        slowest.minimum_throughput_bytes_per_second = 1;
        slowest.allowable_throughput_failure_interval_seconds = kLongestSilence.count();
        made.patient.reset(required(aws_s3_client_new(allocator(), &config)));
        return made;
    }

    HttpMessage message(const char* method, const std::string& key,
                        const std::map<std::string, std::string>& query) const
    {
        // Never gives an empty target: without path and key it is "/". With the path "/files" it
        // is "/files" for the bucket itself and "/files/a/b" for the key "a/b".
        std::string target = key.empty() && !path.empty() ? path : path + '/' + encoded(key, "/");
        char separator = '?';
        // The first parameter gets '?' and the others '&'. The map sorts them, as in
        // ?encoding-type=url&list-type=2. Names aren't encoded, so they have to be plain.
        for (const auto& [name, value] : query)
            target += std::exchange(separator, '&') + name + '=' + encoded(value);
        HttpMessage message(required(aws_http_message_new_request(allocator())));
        aws_http_message_set_request_method(message.get(), cursor(method));
        aws_http_message_set_request_path(message.get(), cursor(target));
        addHeader(message, "Host", host);
        return message;
    }

    static void addHeader(const HttpMessage& message, std::string_view name, std::string_view value)
    {
        aws_http_headers_add(aws_http_message_get_headers(message.get()), cursor(name),
                             cursor(value));
    }

    std::string host;   // with the port
    std::string origin; // scheme and host
    std::string path;   // before the keys; without a slash at its end
    aws_uri endpoint{};
    Handle<aws_credentials_provider, aws_credentials_provider_release> credentials;
    // Points to the credentials without owning them. Members are destroyed from the last to the
    // first, so the clients made with it go before the credentials do.
    aws_signing_config_aws signing{};
    Handle<aws_client_bootstrap, aws_client_bootstrap_release> bootstrap;
    std::chrono::seconds longestStall{};
    bool isSecure = false;
    QNetworkProxy proxy;
    // Only for requests that go through a proxy's tunnel: there the library itself gives none up.
    std::optional<std::chrono::seconds> longestInTunnel;
    // Replaced as a whole when a request is stuck in its tunnel. Requests that are running go on
    // with the pair they took at their start.
    Snapshot<Clients> clients;
};

S3Connection::S3Connection(const S3Settings& settings, std::chrono::seconds longestStall)
    : d(std::make_unique<Private>())
{
    const QString given = QString::fromStdString(settings.endpoint);
    // Looks for "://" because QUrl would take the host in a bare "host:9000" for a scheme.
    const QUrl url(given.contains(QLatin1String("://")) ? given : "https://" + given);
    d->longestStall = longestStall;
    d->isSecure = url.scheme() == QLatin1String("https");
    if (url.host().isEmpty() || (!d->isSecure && url.scheme() != QLatin1String("http")))
        throw std::runtime_error("S3_ENDPOINT_URL is no http or https address");
    d->host = url.adjusted(QUrl::RemoveUserInfo).authority(QUrl::FullyEncoded).toStdString();
    // Browsers leave the usual port out of the header that is signed.
    if (url.port() == (d->isSecure ? 443 : 80))
        d->host.erase(d->host.rfind(':'));
    d->path = url.path(QUrl::FullyEncoded).toStdString();
    while (d->path.ends_with('/'))
        d->path.pop_back();
    // With the bucket "b", "host:9000" becomes "b.host:9000". An IP address can't have a name in
    // front, so there the bucket becomes the last part of the path before the keys.
    if (QHostAddress(url.host()).isNull())
        d->host = settings.bucket + '.' + d->host;
    else
        d->path += '/' + encoded(settings.bucket);
    d->origin = url.scheme().toStdString() + "://" + d->host;
    const aws_byte_cursor origin = cursor(d->origin);
    if (aws_uri_init_parse(&d->endpoint, allocator(), &origin) != AWS_OP_SUCCESS)
        throw std::runtime_error("S3_ENDPOINT_URL and S3_BUCKET_NAME make no address");

    aws_credentials_provider_static_options keys{};
    keys.access_key_id = cursor(settings.accessKey);
    keys.secret_access_key = cursor(settings.secretKey);
    d->credentials.reset(required(aws_credentials_provider_new_static(allocator(), &keys)));
    aws_s3_init_default_signing_config(&d->signing, cursor(kRegion), d->credentials.get());

    // The last holds the others for as long as it needs them.
    const Handle<aws_event_loop_group, aws_event_loop_group_release> loops(
        required(aws_event_loop_group_new_default(allocator(), kEventLoops, nullptr)));
    aws_host_resolver_default_options resolving{};
    resolving.max_entries = 8;
    resolving.el_group = loops.get();
    const Handle<aws_host_resolver, aws_host_resolver_release> resolver(
        required(aws_host_resolver_new_default(allocator(), &resolving)));
    aws_client_bootstrap_options starting{};
    starting.event_loop_group = loops.get();
    starting.host_resolver = resolver.get();
    d->bootstrap.reset(required(aws_client_bootstrap_new(allocator(), &starting)));

    d->proxy = proxyFor(url, QUrl(QString::fromStdString(d->origin)));
    if (!d->proxy.hostName().isEmpty()) {
        logMessage(kLogInfo, "The bucket is reached through the proxy %1:%2", d->proxy.hostName(),
                   d->proxy.port());
        // Plain http requests go to the proxy without a tunnel, so they get no such limit.
        if (d->isSecure)
            d->longestInTunnel = kStallsInTunnel * longestStall;
    }
    // Has to come last: makeClients() reads the signing configuration, the bootstrap, the proxy
    // and the limits set above.
    d->clients.set(d->makeClients());
}

// Defined here because the pointer can delete Private only where that type is complete.
S3Connection::~S3Connection() = default;

// Blocks until the library is done with the request, or gives it up when the process quits or the
// time is over. The exchange belongs to both sides, so the library can go on using it after an
// early return.
S3Answer S3Connection::send(const S3Request& request) const
{
    if (isQuitRequested())
        return libraryFailure(AWS_ERROR_S3_CANCELED);
    const auto exchange = std::make_shared<Exchange>();
    const HttpMessage message = d->message(request.method, request.key, request.query);
    for (const auto& [name, value] : request.headers)
        Private::addHeader(message, name, value);
    if (request.body) {
        // The text moves into the exchange, since the library may still read it after a request
        // was given up. It is swapped back at the end; after giving up, the caller's string stays
        // empty.
        exchange->body.swap(*request.body);
        const aws_byte_cursor bytes = cursor(exchange->body);
        const Handle<aws_input_stream, aws_input_stream_release> stream(
            required(aws_input_stream_new_from_cursor(allocator(), &bytes)));
        aws_http_message_set_body_stream(message.get(), stream.get());
    }

    aws_s3_meta_request_options options{};
    options.operation_name = cursor(request.operation);
    options.message = message.get();
    options.endpoint = &d->endpoint;
    options.user_data = exchange.get();
    options.finish_callback = Exchange::onFinish;
    options.shutdown_callback = Exchange::onShutdown;
    if (request.destination.empty()) {
        // The size is taken from the exchange, as the caller's string is empty by now. A request
        // without a body says 0.
        Private::addHeader(message, "Content-Length", std::to_string(exchange->body.size()));
        options.type = AWS_S3_META_REQUEST_TYPE_DEFAULT;
        options.headers_callback = Exchange::onHeaders;
        options.body_callback = Exchange::onBody;
    } else {
        // The library writes the file itself, so neither the body nor the ETag of the answer is
        // filled, and the limit for answers in memory doesn't apply. A failed download leaves no
        // partial file.
        options.type = AWS_S3_META_REQUEST_TYPE_GET_OBJECT;
        options.recv_filepath = cursor(request.destination);
        options.recv_file_delete_on_failure = true;
    }
    aws_s3_checksum_config checksum{};
    checksum.location = AWS_SCL_HEADER;
    checksum.checksum_algorithm = AWS_SCA_CRC32;
    if (request.withCrc32)
        options.checksum_config = &checksum;

    const std::future<void> finished = exchange->finished.get_future();
    const std::future<void> over = exchange->over.get_future();
    // Before the request starts, because the library's threads may finish it, and call
    // onShutdown(), before the call below returns.
    exchange->self = exchange;
    const auto clients = d->clients.get();
    // Its shutdown comes only when we have let go of it, and without it there is no cancelling.
    Handle<aws_s3_meta_request, aws_s3_meta_request_release> running(
        aws_s3_client_make_meta_request(
            (request.mayTakeLong ? clients->patient : clients->usual).get(), &options));
    if (running) {
        // The library's own tries count together. A store that sends blanks is still at work.
        const auto longest = request.mayTakeLong ? 3 * kLongestSilence : d->longestInTunnel;
        // Without a limit this is simply now, and the loop doesn't look at it.
        const auto end = std::chrono::steady_clock::now() + longest.value_or(0s);
        while (finished.wait_for(kQuitCheck) != std::future_status::ready && !isQuitRequested() &&
               !(longest && std::chrono::steady_clock::now() > end)) {
        }
        // The loop ended for quitting or for time, not for a result. A cancelled request still
        // finishes, with an error, through the same callbacks.
        if (finished.wait_for(0s) != std::future_status::ready)
            aws_s3_meta_request_cancel(running.get());
        running.reset();
        // While a request still waits for its tunnel, it can't be cancelled.
        const auto isStuck = [&] {
            return d->longestInTunnel && finished.wait_for(0s) != std::future_status::ready;
        };
        // Waits for `over` and not just for the result, because until then the library may use the
        // body or the file. Take a tunnel with a limit of 600 seconds: the request is cancelled
        // then, and if it is still unfinished a second later, new clients are made and it is given
        // up. Other requests are waited for as long as it takes, unless the process quits.
        while (over.wait_for(kLongestFarewell) != std::future_status::ready) {
            if (!isQuitRequested() && !isStuck())
                continue;
            // The client would give this request the next tunnel, and let the next one wait.
            if (!isQuitRequested())
                d->clients.set(d->makeClients());
            // Returns an answer of its own and leaves the exchange alone, as the library's threads
            // may still write to it.
            return libraryFailure(AWS_ERROR_S3_CANCELED);
        }
    } else {
        // No callback comes for a request that didn't start, so the exchange has to let go of
        // itself here, or it would never be freed.
        exchange->answer = libraryFailure(aws_last_error());
        exchange->self.reset();
    }
    if (request.body)
        request.body->swap(exchange->body);
    return std::move(exchange->answer);
}

std::string S3Connection::presign(const char* method, const std::string& key,
                                  std::chrono::seconds validity) const
{
    // A copy, so that several threads can sign at once and the configuration of the clients stays
    // as it is.
    aws_signing_config_aws config = d->signing;
    // Puts the signature into the query instead of a header, so that the address alone is enough
    // to fetch the object. For the same reason the body isn't signed, and no header is asked for
    // that tells its hash.
    config.signature_type = AWS_ST_HTTP_REQUEST_QUERY_PARAMS;
    config.signed_body_header = AWS_SBHT_NONE;
    config.signed_body_value = g_aws_signed_body_value_unsigned_payload;
    config.expiration_in_seconds = validity.count();
    // Becomes X-Amz-Date in the address, with the validity beside it as X-Amz-Expires; S3Client
    // reads both again to decide about renewal.
    aws_date_time_init_now(&config.date);

    struct Signing {
        HttpMessage message;
        bool isSigned = false;
    } signing{d->message(method, key, {})};
    const Handle<aws_signable, aws_signable_destroy> signable(
        required(aws_signable_new_http_request(allocator(), signing.message.get())));
    // With keys that needn't be fetched, this is called before the call below returns.
    const auto onSigned = [](aws_signing_result* result, int error, void* data) {
        auto& signing = *static_cast<Signing*>(data);
        signing.isSigned = error == AWS_ERROR_SUCCESS &&
                           aws_apply_signing_result_to_http_request(
                               signing.message.get(), allocator(), result) == AWS_OP_SUCCESS;
    };
    aws_sign_request_aws(allocator(), signable.get(),
                         reinterpret_cast<const aws_signing_config_base*>(&config), onSigned,
                         &signing);
    // Signing has rewritten the path of the message, which now ends with the signature's
    // parameters. If it failed, required() gets null and throws, so an unsigned address is never
    // given out.
    aws_byte_cursor target{};
    aws_http_message_get_request_path(required(signing.isSigned ? signing.message.get() : nullptr),
                                      &target);
    return d->origin + text(target);
}
