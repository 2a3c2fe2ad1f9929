#include "admindb/settings/model_info.h"

#include "admindb/settings/name_value_pair.h"
#include "runtime/db/database_mgr.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

qint32 loadModelInfo()
{
    DB_NameValuePair stored;
    gpb_server::ModelInfo model;
    if (!stored.getFromDB(ZT::DatabaseMgr::getConnection(), QStringLiteral("model_info")) ||
        !stored.parseValueInto(model))
        return 0;
    return model.model_number();
}
