// Any bytes as a property list: whatever is read from them can be asked for its scripts and
// payloads, and written as a document that can be read again.

#include "filesets/formats/plist.h"
#include "filesets/properties/profiles.h"
#include "filesets/properties/scripts.h"
#include "proto/messages.h"

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

#include <cstdio>
#include <cstdlib>

namespace {

// Results are dropped: a crash or a sanitizer's report is what counts. The lookups by id all use
// 7, whether or not the input has such a file.
void readScripts(const PropertyMap& props)
{
    for (const ScriptKind kind : allExecutionTypes()) {
        gpb_client::FileToExecuteArray scripts;
        getScriptsOfKind(props, scripts, kind);
        gpb_client::FileToExecute script;
        findScript(7, props, script, kind);
    }
    readScriptMap(props);
    scriptKindOfFile(props, 7);
    scriptPath(props, 7);
    EmbeddedScriptMap embedded;
    getEmbeddedScripts(props, embedded);
}

void queryProfile(const QVariantMap& profile)
{
    // The loop works because these getters have one signature; those that fill a text argument
    // need the second loop.
    for (const auto get :
         {getPayloadIdentifier, getPayloadDisplayName, getPayloadDescription, getPayloadScope})
        get(profile);
    hasCommandPolicyPayload(profile);
    hasExtensibleSsoPayload(profile);
    QString text;
    for (const auto get : {getVpnUuid, getContentFilterUuid, getDnsProxyUuid, getRelayUuid,
                           getFileVaultConfigurationName})
        get(profile, text);
    QStringList uuids;
    collectAccountVpnUuids(profile, uuids);
}

} // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***)
{
    // Silences Qt's messages, which odd input could otherwise cause on every run.
    qInstallMessageHandler([](QtMsgType, const QMessageLogContext&, const QString&) {});
    logProtobufReports();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    // The bytes aren't copied, which is fine as they outlive this call.
    const PropertyMap props =
        parseSignedPlist(QByteArray::fromRawData(reinterpret_cast<const char*>(data), size));
    readScripts(props);
    queryProfile(props.values);
    // There is no early return for input that yields nothing, so an empty map has to be written
    // and read again as well.
    if (!tryParsePlist(variantToPlistXml(props))) {
        fputs("the document that was written can't be read\n", stderr);
        abort();
    }
    return 0;
}
