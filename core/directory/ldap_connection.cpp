/*
 * Speaks to one directory server through the OpenLDAP client library and hands its entries on as
 * Qt values. authenticate makes the handle by way of init, sets up TLS where the protocol asks for
 * it, binds, and then allows searches. The searches all run through search, which asks for a page
 * with requestPage, waits for it, takes the next cookie from it and passes each entry through
 * parseEntry to the handler. The handle, the deadline and the count of entries read are shared by
 * all searches of a connection. Result codes go through check or checkSearch, which turn failures
 * into ldap_error.
 */
#include "directory/ldap_connection.h"

#include "runtime/log.h"
#include "runtime/paths.h"
#include "runtime/process/process_executor.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QNetworkProxy>
#include <QTcpSocket>

#include <ldap.h>
#include <sys/socket.h>

namespace {

// Ten million entries: a server that has more to send will never end.
constexpr int kMaxPages = 10000;
// One entry is one message; a group of a million members still fits.
constexpr ber_len_t kMaxMessageSize = 256 << 20;

// What the server or the TLS library has said about the last failure.
QString diagnosisOf(LDAP* handle)
{
    // The library allocates the text, so it goes back through ldap_memfree, which takes null as
    // well. Without a handle or a message the result is empty. simplified() folds line breaks, so
    // that the text fits in one line of a log.
    char* text = nullptr;
    if (handle)
        ldap_get_option(handle, LDAP_OPT_DIAGNOSTIC_MESSAGE, &text);
    const QString diagnosis = QString::fromUtf8(text).simplified();
    ldap_memfree(text);
    return diagnosis;
}

// `where` is a default argument and so names the caller's line, not this one. The diagnosis is
// read at once, before another call on the handle can replace it.
void check(LDAP* handle, int resultCode, const char* call,
           std::source_location where = std::source_location::current())
{
    if (resultCode != LDAP_SUCCESS)
        throw ldap_error(resultCode, call, diagnosisOf(handle), where);
}

// A macro, because #option puts the option's name into the error text, where a function would see
// only its number.
#define SET_OPTION(option, value)                                                                  \
    check(m_handle, ldap_set_option(m_handle, option, value), "ldap_set_option (" #option ")")

// Points into `bytes`.
berval viewOf(QByteArray& bytes)
{
    // data() may first give the array memory of its own, hence the reference that isn't const. The
    // view is good only while the array lives unchanged.
    return {ber_len_t(bytes.size()), bytes.data()};
}

// Up to a zero byte, which the database can't hold.
QString textOf(const berval& value)
{
    // Five bytes "ab", zero, "cd" become "ab". The length still bounds the scan, since a berval
    // needn't end in a zero byte.
    return QString::fromUtf8(value.bv_val, qsizetype(qstrnlen(value.bv_val, value.bv_len)));
}

// This runs once the connection stands, and before a TLS handshake.
int onConnected(LDAP* handle, Sockbuf* socket, LDAPURLDesc*, sockaddr*, ldap_conncb*)
{
    // Up to 2.5 the library bounds a handshake only on an asynchronous connection; later versions
    // do so on any other, and give such a one up. It isn't made as one, since then only the first
    // address of a name would be tried.
    if (LDAP_VENDOR_VERSION < 20600)
        ldap_set_option(handle, LDAP_OPT_CONNECT_ASYNC, LDAP_OPT_ON);
    // The library polls wherever it waits with a limit. But its handshake makes the socket block
    // again, and to read on where a server has stopped amid a message would then have no end.
    int descriptor = -1;
    ber_sockbuf_ctrl(socket, LBER_SB_OPT_GET_FD, &descriptor);
    // One microsecond, the shortest limit there is: a timeval of zero would mean no limit at all.
    // A read that finds nothing then returns almost at once, and the library goes back to its own
    // poll.
    const timeval atOnce{0, 1};
    for (const int direction : {SO_RCVTIMEO, SO_SNDTIMEO})
        setsockopt(descriptor, SOL_SOCKET, direction, &atOnce, sizeof atOnce);
    // A longer message makes the read fail, instead of letting the server decide how much memory
    // is taken.
    ber_len_t maxSize = kMaxMessageSize;
    ber_sockbuf_ctrl(socket, LBER_SB_OPT_SET_MAX_INCOMING, &maxSize);
    // Anything but 0 would make the library give the connection up.
    return 0;
}

// The library keeps the pointer and not a copy, so this has to outlive the handles it is set on.
// It holds nothing about a single connection, which lets them all share it.
ldap_conncb connectCallbacks{onConnected, [](LDAP*, Sockbuf*, ldap_conncb*) {}, nullptr};

// Referrals aren't followed; should the library try all the same, nobody else gets the password.
int rebinderFunction(LDAP*, const char* url, ber_tag_t request, ber_int_t messageId, void*)
{
    logMessage(kLogInfo, "LDAPConnection::rebinderFunction url:%1 request:%2 msgid:%3", url,
               request, messageId);
    // Success without a bind leaves the new connection anonymous.
    return LDAP_SUCCESS;
}

// What the library's own configuration file says.
QByteArray libraryDefault(int option)
{
    // A null handle addresses the library's global options. Fit for options that hold a string
    // only, since the value is read and freed as one. An option that isn't set gives an empty
    // array.
    char* value = nullptr;
    ldap_get_option(nullptr, option, &value);
    const QByteArray copy(value);
    ldap_memfree(value);
    return copy;
}

// The DN, the names and the values all point into `message`, so textOf copies them before the page
// is freed. Only the array of values is allocated, and ber_memfree releases just that. For the
// same reason ber_free gets 0: the buffer that `position` walks belongs to the message.
LDAPEntry parseEntry(LDAP* handle, LDAPMessage* message)
{
    BerElement* position = nullptr;
    const auto release = qScopeGuard([&] { ber_free(position, 0); });
    berval dn;
    check(handle, ldap_get_dn_ber(handle, message, &position, &dn), "ldap_get_dn");
    LDAPEntry entry{textOf(dn), {}};
    for (;;) {
        berval name;
        berval* values = nullptr;
        check(handle, ldap_get_attribute_ber(handle, message, position, &name, &values),
              "ldap_get_attribute");
        // A null name marks the end of the attributes.
        if (!name.bv_val)
            return entry;
        QStringList texts;
        for (const berval* value = values; value && value->bv_val; ++value) {
            if (QString text = textOf(*value); !text.isEmpty())
                texts.append(std::move(text));
        }
        ber_memfree(values);
        // Appends instead of assigning: the map ignores case, so "member" and "Member" in one
        // entry end up in the same list.
        if (!texts.isEmpty())
            entry.attributes[textOf(name)].append(std::move(texts));
    }
}

void checkSearch(LDAP* handle, const LDAPSearch& search, int resultCode,
                 std::source_location where = std::source_location::current())
{
    if (resultCode == LDAP_SUCCESS)
        return;
    if (search.pageSize > 0)
        logMessage(kLogFatal, "Failure during a paged search.  Return code is %1, message: %2",
                   resultCode, ldap_err2string(resultCode));
    // trimmed() removes the blank that is left in front when there is no diagnosis.
    throw ldap_error(resultCode, search.name,
                     fillText("%1 search base \"%2\"", diagnosisOf(handle), search.base).trimmed(),
                     where);
}

// What asks for the page after this one; empty after the last. Throws when the search has failed.
QByteArray cookieOfPage(LDAP* handle, LDAPMessage* page, const LDAPSearch& search)
{
    // Two codes are checked: whether the answer could be parsed, and what the server says in it.
    // The last 0 keeps ldap_parse_result from freeing the page, whose entries search still has to
    // walk.
    int resultCode = LDAP_OTHER;
    LDAPControl** controls = nullptr;
    const auto release = qScopeGuard([&] { ldap_controls_free(controls); });
    checkSearch(
        handle, search,
        ldap_parse_result(handle, page, &resultCode, nullptr, nullptr, nullptr, &controls, 0));
    if (resultCode != LDAP_PARTIAL_RESULTS) // all that this server has, and a hint at others
        checkSearch(handle, search, resultCode);

    LDAPControl* const control = ldap_control_find(LDAP_CONTROL_PAGEDRESULTS, controls, nullptr);
    // The server sends no such control when paging wasn't asked for, so the first answer is also
    // the last.
    if (!control)
        return {};
    ber_int_t estimate = 0;
    berval cookie{};
    checkSearch(handle, search,
                ldap_parse_pageresponse_control(handle, control, &estimate, &cookie));
    // A cookie is arbitrary bytes, so it is copied by its length and may hold zeros.
    const QByteArray copy(cookie.bv_val, qsizetype(cookie.bv_len));
    ber_memfree(cookie.bv_val);
    return copy;
}

} // namespace

QStringList allValues(const KeyValues& attributes, const QString& name)
{
    const auto found = attributes.find(name);
    return found == attributes.end() ? QStringList() : found->second;
}

QString firstValue(const KeyValues& attributes, const QString& name)
{
    // value(0) gives an empty string for an empty list, where at(0) would be out of range.
    return allValues(attributes, name).value(0);
}

// The deadline starts here and not with the first search, so connecting and binding use up part of
// it.
LDAPConnection::LDAPConnection(const DB_LDAPServer& server, LDAPTimeouts timeouts)
    : m_server(server), m_timeouts(timeouts), m_deadline(timeouts.extraction)
{}

LDAPConnection::~LDAPConnection()
{
    // Unbinding also frees the handle, so it is needed even if no bind ever took place.
    if (m_handle)
        ldap_unbind_ext_s(m_handle, nullptr, nullptr);
}

void LDAPConnection::init()
{
    // connectTo calls init itself and authenticate calls it again; the second call must not
    // replace the handle.
    if (m_handle)
        return;
    bool hasLevel = false;
    const int level = qEnvironmentVariableIntValue("LDAP_LOG_LEVEL", &hasLevel);
    // Set on no handle, and so for the whole process. A variable that is missing or isn't a number
    // changes nothing.
    if (hasLevel)
        ldap_set_option(nullptr, LDAP_OPT_DEBUG_LEVEL, &level);

    // In a URI the colons of an IPv6 address would run into the one before the port, so it needs
    // brackets. A name has no colon, and an address that already starts with a bracket is left
    // alone.
    const bool isBareIPv6 = m_server.host.count(':') > 1 && !m_server.host.startsWith('[');
    const QString uri = fillText(isBareIPv6 ? "%1://[%2]:%3" : "%1://%2:%3",
                                 m_server.protocol == gpb_server::LDAPS ? "ldaps" : "ldap",
                                 m_server.host, m_server.port);
    // This only parses the URI and connects to nothing, so a failure points at the host's text and
    // not at the network.
    const int result = ldap_initialize(&m_handle, uri.toUtf8());
    logMessage(kLogInfo, "LDAPConnection::init connection to %1:%2, protocol is %3", m_server.host,
               m_server.port, ldapConnectionTypeName(m_server.protocol));
    if (result != LDAP_SUCCESS)
        throw ldap_error(result, "cannot connect with server",
                         fillText("host \"%1\" has to be a bare name or address", m_server.host));

    const timeval network{m_timeouts.network.count(), 0}, answer{m_timeouts.answer.count(), 0};
    SET_OPTION(LDAP_OPT_NETWORK_TIMEOUT, &network);
    SET_OPTION(LDAP_OPT_TIMEOUT, &answer);
    SET_OPTION(LDAP_OPT_CONNECT_CB, &connectCallbacks);
    SET_OPTION(LDAP_OPT_RESTART, LDAP_OPT_ON); // the end of a child process interrupts no wait
}

// All of it on the handle: the library reads its global trust only once in a process, and a new
// context inherits none of it.
void LDAPConnection::setUpTls()
{
    const bool verifies = m_server.server_cert_check != gpb_server::CHECK_NONE;
    if (verifies) {
        // The first source that names something wins: the bundle of the installation's Python,
        // then the library's configuration, then Debian's usual path. From the configuration a
        // folder and a file may both be set. With a folder alone m_caFile stays empty, and
        // reasonForNoContact leaves out its hint about the certificate.
        QByteArray file = QFile::encodeName(caCertificatePath());
        if (file.isEmpty()) {
            file = libraryDefault(LDAP_OPT_X_TLS_CACERTFILE);
            if (const QByteArray folder = libraryDefault(LDAP_OPT_X_TLS_CACERTDIR); folder.size())
                SET_OPTION(LDAP_OPT_X_TLS_CACERTDIR, folder.constData());
            else if (file.isEmpty()) // Debian 13's configuration names neither
                file = "/etc/ssl/certs/ca-certificates.crt";
        }
        if (!file.isEmpty())
            SET_OPTION(LDAP_OPT_X_TLS_CACERTFILE, file.constData());
        m_caFile = QFile::decodeName(file);
    }
    // DEMAND ends the handshake when the certificate fails the check; ALLOW carries on.
    const int demand = verifies ? LDAP_OPT_X_TLS_DEMAND : LDAP_OPT_X_TLS_ALLOW;
    SET_OPTION(LDAP_OPT_X_TLS_REQUIRE_CERT, &demand);
    // This has to come last: the new context is built from the options set so far, and later ones
    // wouldn't reach it. Zero asks for a client's context.
    const int isServer = 0;
    SET_OPTION(LDAP_OPT_X_TLS_NEWCTX, &isServer);
}

// For the library, a server whose name doesn't exist, a closed port and a certificate that isn't
// trusted are all the same.
QString LDAPConnection::reasonForNoContact() const
{
    // Opens a second, plain TCP connection just to tell the cases apart, which can take up to the
    // network timeout once more. It bypasses proxies, as the library does, and takes the host
    // without brackets, which only the URI needs. The LDAP handle isn't touched, so its diagnosis
    // is still that of the failed call.
    QTcpSocket probe;
    probe.setProxy(QNetworkProxy::NoProxy);
    probe.connectToHost(QString(m_server.host).remove('[').remove(']'), m_server.port);
    if (!probe.waitForConnected(int(std::chrono::milliseconds(m_timeouts.network).count())))
        return fillText("%1; check host \"%2\" and port %3", probe.errorString(), m_server.host,
                        m_server.port);
    if (m_server.protocol == gpb_server::LDAP)
        return fillText("port %1 is open; check whether it speaks LDAP without TLS", m_server.port);
    QString reason = fillText("port %1 is open; check whether it speaks %2", m_server.port,
                              ldapConnectionTypeName(m_server.protocol));
    if (!m_caFile.isEmpty())
        reason += fillText(", whether its certificate is for \"%1\" and whether %2 has its CA",
                           m_server.host, m_caFile);
    if (const QString diagnosis = diagnosisOf(m_handle); !diagnosis.isEmpty())
        reason += "; the TLS library says: " + diagnosis;
    return reason;
}

void LDAPConnection::authenticate(const QString& userName, const QString& password)
{
    init();
    // StartTLS and the paging control both need version 3 of the protocol.
    const int version = LDAP_VERSION3;
    SET_OPTION(LDAP_OPT_PROTOCOL_VERSION, &version);
    SET_OPTION(LDAP_OPT_REFERRALS, LDAP_OPT_OFF);
    check(m_handle, ldap_set_rebind_proc(m_handle, rebinderFunction, this), "ldap_set_rebind_proc");
    if (m_server.protocol != gpb_server::LDAP)
        setUpTls();
    // These two codes don't tell why there is no contact, so the reason is looked for. Others,
    // such as a refused password, already say enough.
    const auto checkContact = [this](int resultCode, const char* call) {
        if (resultCode == LDAP_SERVER_DOWN || resultCode == LDAP_CONNECT_ERROR)
            throw ldap_error(resultCode, call, reasonForNoContact());
        check(m_handle, resultCode, call);
    };
    // Comes before the bind, so that the password travels encrypted. With LDAPS the handshake
    // belongs to connecting, which happens during the bind below.
    if (m_server.protocol == gpb_server::STARTTLS)
        checkContact(ldap_start_tls_s(m_handle, nullptr, nullptr), "ldap_start_tls_s");

    // Without a user name the stored password is dropped and the bind is anonymous. `secret` needs
    // a name of its own, because `credentials` only points into it.
    QByteArray secret = userName.isEmpty() ? QByteArray() : password.toUtf8();
    berval credentials = viewOf(secret);
    checkContact(ldap_sasl_bind_s(m_handle, userName.toUtf8(), LDAP_SASL_SIMPLE, &credentials,
                                  nullptr, nullptr, nullptr),
                 userName.isEmpty() ? "ldap_simple_bind_s (anonymous)"
                                    : "ldap_simple_bind_s (simple w/user + password)");
    // Has to be set before the read below, since search refuses to run without it.
    m_authenticated = true;

    // Shows that the session answers searches; nobody needs the values.
    readEntry("findDnsHostName", {}, "(objectclass=top)",
              {"dnsHostName", "supportedLDAPVersion", "defaultNamingContext",
               "configurationNamingContext", "domainFunctionality", "forestFunctionality",
               "dsServiceName", "ldapServiceName", "rootDomainNamingContext", "serverName",
               "supportedSASLMechanisms"});
}

KeyValues LDAPConnection::findRootDN()
{
    // The root DSE is the entry with the empty DN. The search base changes here as a side effect,
    // so a caller that wants another one has to set it afterwards.
    KeyValues root = readEntry("find root dn", {}, "(objectclass=top)",
                               {"namingContexts", "supportedLDAPVersion", "vendorName"});
    if (root.contains("namingContexts"))
        m_searchBase = firstValue(root, "namingContexts");
    return root;
}

KeyValues LDAPConnection::findBaseDN(const QString& dn)
{
    return readEntry("find base dn", dn, "(objectclass=*)",
                     {"distinguishedName", "cn", "dc", "objectClass"});
}

KeyValues LDAPConnection::readEntry(const char* name, const QString& dn, const char* filter,
                                    const QStringList& attributes)
{
    KeyValues found;
    // pageSize keeps its default of 0, so no paging control is sent. A base search yields one
    // entry at most; should more come, the first is kept.
    search({name, dn, LDAPSearch::BaseOnly, filter, attributes}, [&](LDAPEntry&& entry) {
        if (found.empty())
            found = std::move(entry.attributes);
    });
    return found;
}

// Gives the id of the message.
int LDAPConnection::requestPage(const LDAPSearch& search, QByteArray cookie)
{
    QByteArrayList names;
    for (const QString& attribute : search.attributes)
        names.append(attribute.toUtf8());
    // The library wants a list of pointers that ends in null. They point into `names`, which
    // therefore has to live until the request is sent.
    std::vector<char*> attributes;
    for (QByteArray& name : names)
        attributes.push_back(name.data());
    attributes.push_back(nullptr);

    // The second element stays null and ends the list. Without paging the first is null too, and
    // the search gets no list at all.
    LDAPControl* controls[2] = {};
    const auto release = qScopeGuard([&] { ldap_control_free(controls[0]); });
    if (search.pageSize > 0) {
        berval position = viewOf(cookie);
        // An empty cookie asks for the first page, a later one is the server's own, sent back
        // unchanged. `true` marks the control as critical: a server that can't page has to refuse,
        // not ignore it.
        check(m_handle,
              ldap_create_page_control(m_handle, search.pageSize, &position, true, &controls[0]),
              "ldap_create_page_control");
    }
    int messageId = 0;
    // Sends the request and doesn't wait; search collects the answer by the id.
    checkSearch(m_handle, search,
                ldap_search_ext(
                    m_handle, search.base.toUtf8(),
                    search.scope == LDAPSearch::Subtree ? LDAP_SCOPE_SUBTREE : LDAP_SCOPE_BASE,
                    search.filter.toUtf8(), attributes.data(), false,
                    controls[0] ? controls : nullptr, nullptr, nullptr, LDAP_NO_LIMIT, &messageId));
    return messageId;
}

// With 2500 entries and a page size of 1000 the loop runs three times: two pages bring a cookie,
// the third brings none, and 2500 is returned. If a later page fails, the handler has already had
// the entries of the earlier ones.
qint64 LDAPConnection::search(const LDAPSearch& search,
                              const std::function<void(LDAPEntry&&)>& handler)
{
    if (!m_authenticated) {
        throw ldap_error(
            "the ldap connection isn't authenticated with the server yet (use authenticate())");
    }
    qint64 total = 0;
    int messageId = requestPage(search, {});
    for (int pages = 1; pages <= kMaxPages; ++pages) {
        // Looked at once for each page, so a page that is under way isn't cut short. Minutes are
        // rounded up: a limit of 90 seconds is reported as 2.
        if (m_deadline.hasExpired())
            throw ldap_error(
                fillText("given up after %1 minutes, during \"%2\" and with %3 "
                         "entries read: the server is too slow",
                         std::chrono::ceil<std::chrono::minutes>(m_timeouts.extraction).count(),
                         search.name, m_entriesRead)
                    .toUtf8());
        // Declared inside the loop, so each page is freed before the next one is waited for.
        LDAPMessage* page = nullptr;
        const auto release = qScopeGuard([&] { ldap_msgfree(page); });
        // Without a time of its own it waits for LDAP_OPT_TIMEOUT.
        if (const int type = ldap_result(m_handle, messageId, LDAP_MSG_ALL, nullptr, &page);
            type <= 0) {
            // A type of 0 means that the time ran out, a negative one that the call failed and
            // left its code on the handle.
            int resultCode = LDAP_TIMEOUT;
            if (type < 0)
                ldap_get_option(m_handle, LDAP_OPT_RESULT_CODE, &resultCode);
            // There is no page to go on with, so this has to throw. A code of LDAP_SUCCESS would
            // pass checkSearch, and is replaced for that reason.
            checkSearch(m_handle, search, resultCode == LDAP_SUCCESS ? LDAP_OTHER : resultCode);
        }
        // Read ahead of the entries, so a page that reports a failure throws before the handler
        // sees any of it.
        const QByteArray cookie = cookieOfPage(m_handle, page, search);
        if (!cookie.isEmpty()) {
            logMessage(kLogDebug, "Page: %1", pages);
            // Sent before the entries are handled, so that the server prepares the next page
            // meanwhile.
            messageId = requestPage(search, cookie);
        }

        // References to other servers lie among the entries; this walk passes them by.
        for (LDAPMessage* entry = ldap_first_entry(m_handle, page); entry;
             entry = ldap_next_entry(m_handle, entry), ++total, ++m_entriesRead)
            handler(parseEntry(m_handle, entry));

        if (cookie.isEmpty()) {
            if (search.pageSize > 0)
                logMessage(kLogDebug, "%1 entries pages %2 found during the search", total, pages);
            return total;
        }
    }
    // Reached when the server still offers a cookie after kMaxPages pages.
    throw ldap_error(LDAP_CLIENT_LOOP, search.name);
}

QString escapeFilterValue(const QString& value)
{
    // Keeps a value from being read as filter syntax: "(EU)" becomes "\28EU\29". The library
    // allocates the result, which is freed once textOf has copied it.
    QByteArray bytes = value.toUtf8();
    berval plain = viewOf(bytes), escaped{};
    if (ldap_bv2escaped_filter_value(&plain, &escaped) != 0)
        throw ldap_error(LDAP_NO_MEMORY, "ldap_bv2escaped_filter_value");
    const QString text = textOf(escaped);
    ber_memfree(escaped.bv_val);
    return text;
}

QString caCertificatePath()
{
    const QString python = pythonInterpreterPath();
    QByteArray output;
    // A failure is only logged. If no path comes out of it, setUpTls turns to the library's
    // configuration.
    if (!runProcess(python, {"-c", "import certifi; print(certifi.where())"}, 10000, output))
        logMessage(kLogFatal, "%1 failed to run %2 to get path to CA certificates", "CACertPath",
                   python);
    // print() ends its line with a break, which would otherwise become part of the path.
    return QFile::decodeName(output.trimmed());
}

QString ldapConnectionTypeName(int kind)
{
    return QString::fromStdString(gpb_server::LDAPProtocol_Name(kind));
}
