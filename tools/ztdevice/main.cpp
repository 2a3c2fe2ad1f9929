// A device on the command line: sends requests to the client server and prints the answers.

#include "certificate_commands.h"
#include "inventory.h"
#include "road.h"

#include "runtime/log.h"
#include "startup/process_startup.h"

#include <QCommandLineParser>
#include <QCoreApplication>

#include <cstdio>

namespace {

constexpr char kDescription[] = R"(Sends requests as a managed device does and prints the answers.

A request is its four-character code, followed by what goes into it:
  ztdevice --tls localhost:20017 --identity peer/device \
      Z2BL client_name=Lab fingerprint=M1 root_free_space=1000000
  ztdevice --tls localhost:20017 --identity peer/device ZBSI ZBHB ZTBg
  ztdevice --nats localhost:20022 --identity peer/device --signed ZKCL
FIELD=VALUE names a field of the request's message or a word of the header (ucgId, platform,
param1 to param4); json={...} fills the message from a text, payload=@FILE sends a file instead.
CODE:X asks for the sub-type X. Over TLS all requests after ZBSI use one connection.

Manifests and files:
  dlFI:M id=1001 [form=message]     a client's manifest; :S a smart group's, :I those for imaging
  dlFI:D id=FILE [offset=N] [crc=N] a data fork; :R a resource fork, :F id=REVISION a container
  gFIN:F id=REVISION version=N      only the size
  dLAF file=ID:FORK:SIZE[:VERSION[:OFFSET]]... [list_missing=1]
  ZSpt revision=ID:VERSION...       the properties of revisions

Ends with 0 when every request was answered.

  ztdevice enrol FOLDER
  ztdevice probe HOST:PORT...
get the device its certificate, and find the servers that answer; each has its own --help.

  ztdevice --nats localhost:20022 --identity peer/device revisions REVISION:VERSION...
asks the fileset service for the addresses of revisions in the object storage.

  ztdevice inventory
needs no server: it prints what a device's agent finds out about this machine.)";

// A port that is missing, not a number, 0 or above 65535 comes out of toUShort() as 0, and then
// `defaultPort` is taken: "localhost" with 20017 gives localhost and 20017, while
// "localhost:20022" keeps its own port.
std::pair<QString, quint16> addressFrom(const QString& text, quint16 defaultPort)
{
    const quint16 port = text.section(':', 1).toUShort();
    return {text.section(':', 0, 0), port ? port : defaultPort};
}

// Each request begins with the word that has no value.
QList<QStringList> splitRequests(const QStringList& words)
{
    // No list in the result is empty, so main() may call first() on each. "ZBSI ZBHB ucgId=5"
    // becomes [ZBSI] and [ZBHB, ucgId=5].
    QList<QStringList> requests;
    for (const QString& word : words) {
        // The very first word opens a request even with a '=' in it, since last() below needs a
        // list to append to.
        if (requests.isEmpty() || !word.contains('='))
            requests.append(QStringList());
        requests.last().append(word);
    }
    return requests;
}

void print(const QString& text, FILE* file = stdout)
{
    // The temporary that qUtf8Printable() points into lives until the end of this statement, which
    // is long enough for fputs().
    std::fputs(qUtf8Printable(text + "\n"), file);
}

} // namespace

int main(int argc, char** argv)
{
    QCoreApplication application(argc, argv);
    QCoreApplication::setApplicationName("ztdevice");
    const QStringList command = application.arguments().mid(1);
    // Both take the whole word list and read their own options from it, so they are picked out
    // before the parser below sees them, and only as the very first word.
    if (command.value(0) == "enrol")
        return enrolCommand(command);
    if (command.value(0) == "probe")
        return probeCommand(command);
    QCommandLineParser parser;
    parser.setApplicationDescription(kDescription);
    parser.addHelpOption();
    parser.addOptions({
        {"tls", "Connect to the server's port for devices.", "host:port"},
        {"nats", "Go over the message bus.", "host:port"},
        {"identity", "Certificate and key: NAME.crt and NAME.key.", "name", "device"},
        {"ca", "What issued the server's certificate; ca.crt beside the identity by default.",
         "file"},
        {"signed", "Over the message bus: sign requests instead of encrypting them."},
        {"unsigned", "Over the message bus: prove nothing."},
        {"save", "Write what is downloaded into this file, from the offset on.", "file"},
        {"timeout", "How long to wait for each answer.", "seconds", "10"},
        {"verbose", "Show the log as well."},
    });
    parser.addPositionalArgument("request", "A code and its fields.", "CODE [FIELD=VALUE...]...");
    parser.process(application);
    // Comes before the next check, which would demand --tls or --nats.
    if (parser.positionalArguments() == QStringList{"inventory"}) {
        setupLogging({}, 0, false, "DEV");
        std::fputs(inventoryAsJson(), stdout);
        return 0;
    }
    // The two are equal when both or neither were given; exactly one must be. showHelp() ends the
    // process with 2 and doesn't return.
    if (parser.positionalArguments().isEmpty() || parser.isSet("tls") == parser.isSet("nats"))
        parser.showHelp(2);
    initMetaTypesAndNetworkLayer(true);
    setupLogging({}, parser.isSet("verbose") ? kLogTrace : 0, parser.isSet("verbose"), "DEV");

    bool allAnswered = true;
    try {
        const auto identity = DeviceIdentity::read(parser.value("identity"), parser.value("ca"));
        // --unsigned wins when --signed is given as well. Only natsRoad() receives the result.
        const Proof proof = parser.isSet("unsigned") ? Proof::None
                            : parser.isSet("signed") ? Proof::Signed
                                                     : Proof::Encrypted;
        const auto [host, port] = parser.isSet("tls") ? addressFrom(parser.value("tls"), 20017)
                                                      : addressFrom(parser.value("nats"), 20022);
        // "10" gives 10000; text that isn't a number counts as 0.
        const int timeoutMs = parser.value("timeout").toInt() * 1000;
        // natsRoad() connects at once, so a bus that can't be reached ends the run with 1 before
        // any request. tlsRoad() connects when a request is asked, and a failure there counts
        // against that request only.
        const auto road = parser.isSet("tls") ? tlsRoad(host, port, identity, timeoutMs)
                                              : natsRoad(host, port, identity, proof, timeoutMs);
        // The words after it aren't split into requests but go to the road as they are. Over TLS
        // the base class throws, and the outer catch ends the run with 1.
        if (parser.positionalArguments().first() == "revisions") {
            print(road->askForRevisions(parser.positionalArguments().mid(1)));
            return 0;
        }
        for (const QStringList& words : splitRequests(parser.positionalArguments())) {
            // A failure is printed and remembered, and the requests after it are still sent. If
            // ZBSI fails over TLS, a ZBHB behind it gets a new connection of its own.
            try {
                DeviceRequest request = makeRequest(words);
                // One --save serves the whole run, so all its requests name the same file.
                request.saveTo = parser.value("save");
                print(words.first() + ": " + road->ask(request));
            } catch (const std::exception& error) {
                print(words.first() + ": " + error.what(), stderr);
                allAnswered = false;
            }
        }
    } catch (const std::exception& error) {
        print(error.what(), stderr);
        return 1;
    }
    return allAnswered ? 0 : 1;
}
