// Requests about the rows of files; their contents are in forks.h.
#pragma once

#include "adminserver/admin_request.h"

void listAllFiles(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
void listAllFilesWithName(ZT::AdminRequestData& request,
                          const ZT::DatabaseConnectionPtr& connection);
void findFileByName(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
void getFileInfoMulti(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
void newFile(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
void deleteFile(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
void changeFile(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
void moveFiles(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
void setFileAttributes(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
void setFileVerification(ZT::AdminRequestData& request,
                         const ZT::DatabaseConnectionPtr& connection);
