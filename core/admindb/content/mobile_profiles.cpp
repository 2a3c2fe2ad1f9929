#include "admindb/content/mobile_profiles.h"

#include "admindb/content/content_tree.h"
#include "filesets/properties/profiles.h"
#include "filesets/store/work_copies.h"
#include "runtime/log.h"

bool dbFilesetRevisionsGetMobileProfileIDAndData(const ZT::DatabaseConnectionPtr& connection,
                                                 quint32 revisionId, MobileProfile& profile)
{
    quint32 fileId = 0;
    const QString path =
        dbFilesetRevisionsGetFileWithExtension(connection, revisionId, "mobileconfig", fileId);
    QFile file;
    const bool isReadable =
        !path.isEmpty() && openPublishedFork(file, fileId, 'D') && file.size() <= kLargestProfile;
    const QByteArray data = isReadable ? file.readAll() : QByteArray();
    const QString identifier =
        data.isEmpty() ? QString() : getPayloadIdentifier(parseSignedPlist(data).values);
    if (identifier.isEmpty()) {
        logMessage(kLogFatal,
                   "[%1] Failed to read the profile identifier for the .mobileconfig datafile for "
                   "fileset revision %2, tried opening: %3",
                   __func__, revisionId, path);
        return false;
    }
    profile = {identifier, data, fileId};
    return true;
}
