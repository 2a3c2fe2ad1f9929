// Requests that move the contents of files. None of them holds a whole file in memory.
#pragma once

#include "adminserver/admin_request.h"

void writeUploadedDataFile(ZT::AdminRequestData& request,
                           const ZT::DatabaseConnectionPtr& connection);
void getFileforkData(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
void getRevisionFileContents(ZT::AdminRequestData& request,
                             const ZT::DatabaseConnectionPtr& connection);
void duplicateFileset(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
