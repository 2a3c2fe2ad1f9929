// Any bytes as the definition of a smart group: whatever is read from them can be described, asked
// about a client and written.

#include "smartgroups/rules/definition.h"
#include "smartgroups/rules/expression.h"

extern "C" int LLVMFuzzerInitialize(int*, char***)
{
    qInstallMessageHandler([](QtMsgType, const QMessageLogContext&, const QString&) {});
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const RulePtr root =
        deserializeSmartGroupDefinition(QByteArray(reinterpret_cast<const char*>(data), size));
    if (!root)
        return 0;
    root->toString();
    inventoryQueriesOf(root.get());
    serializeSmartGroupDefinition(root.get());

    PerUserExpressionData client;
    client.name = "2024-01-05";
    client.subnet = "10";
    client.platform = 'L';
    ExpressionBuilder builder;
    builder.setRule(root.get(), {});
    builder.evaluate(client);
    return 0;
}
