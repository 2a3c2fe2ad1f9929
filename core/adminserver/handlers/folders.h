// Requests about folders, and about all that lies below one.
#pragma once

#include "adminserver/admin_request.h"

// Declares the handlers that list and look up folders, create, change, delete and merge them, and
// set the mode, ownership and verification of many files in one request. They share one signature:
// a request that can be changed, since it carries the reply as well as the fields, and the
// database connection to work on. Nothing is returned, so a handler's outcome has to travel
// through the request or an exception. A new handler here should keep that form.
void getAllFilesetFolders(ZT::AdminRequestData& request,
                          const ZT::DatabaseConnectionPtr& connection);
void listAllFolders(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
void getFolderInfoMulti(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
void findFolderName(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
void filesetBatchCreateFilesFolders(ZT::AdminRequestData& request,
                                    const ZT::DatabaseConnectionPtr& connection);
void newFolder(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
void changeFolder(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
void batchDeleteFolders(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
void adminMergeFolderToFolder(ZT::AdminRequestData& request,
                              const ZT::DatabaseConnectionPtr& connection);
void setFolderAttributes(ZT::AdminRequestData& request,
                         const ZT::DatabaseConnectionPtr& connection);
void setMultiFileMode(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
void setMultiFileOwnership(ZT::AdminRequestData& request,
                           const ZT::DatabaseConnectionPtr& connection);
void setMultiFileVerification(ZT::AdminRequestData& request,
                              const ZT::DatabaseConnectionPtr& connection);
