// Requests about whole filesets and revisions.
#pragma once

#include "adminserver/admin_request.h"

void getAllFilesetsAndGroups(ZT::AdminRequestData& request,
                             const ZT::DatabaseConnectionPtr& connection);
void getFilesetGroupInfo(ZT::AdminRequestData& request,
                         const ZT::DatabaseConnectionPtr& connection);
void getFilesetProperties(ZT::AdminRequestData& request,
                          const ZT::DatabaseConnectionPtr& connection);
void answerWindowsDriverRootFolder(ZT::AdminRequestData& request,
                                   const ZT::DatabaseConnectionPtr& connection);
void checkProfileValidity(ZT::AdminRequestData& request,
                          const ZT::DatabaseConnectionPtr& connection);
void setFilesetProperties(ZT::AdminRequestData& request,
                          const ZT::DatabaseConnectionPtr& connection);
void setFilesetDependencies(ZT::AdminRequestData& request,
                            const ZT::DatabaseConnectionPtr& connection);
void setFilesetCompleteStatus(ZT::AdminRequestData& request,
                              const ZT::DatabaseConnectionPtr& connection);
void deleteFilesetObjects(ZT::AdminRequestData& request,
                          const ZT::DatabaseConnectionPtr& connection);
void deleteFilesetRevision(ZT::AdminRequestData& request,
                           const ZT::DatabaseConnectionPtr& connection);
