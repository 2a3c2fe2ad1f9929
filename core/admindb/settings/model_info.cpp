#include "admindb/settings/model_info.h"

#include "admindb/settings/name_value_pair.h"
#include "runtime/db/database_mgr.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

qint32 loadModelInfo(const ZT::DatabaseConnectionPtr& connection)
{
    DB_NameValuePair stored;
    gpb_server::ModelInfo model;
    if (!stored.getFromDB(connection, QStringLiteral("model_info")) ||
        !stored.parseValueInto(model))
        return 0;
    return model.model_number();
}

qint32 loadModelInfo()
{
    return loadModelInfo(ZT::DatabaseMgr::getConnection());
}
