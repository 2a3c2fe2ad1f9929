// Smart groups in the consoles' tree; admin_request.h tells what a handler is.
#pragma once

#include "adminserver/admin_request.h"

// The process's own two steps of a rebuild. They answer 0 whatever they find.
void checkSmartFilterRebuild(ZT::AdminRequestData& request,
                             const ZT::DatabaseConnectionPtr& connection);
void mergeSmartFilterChanges(ZT::AdminRequestData& request,
                             const ZT::DatabaseConnectionPtr& connection);

// The group is in the first data field. One without rules is answered with +108.
void getSmartFilter(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
void refreshSmartGroup(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);

void refreshAllSmartGroups(ZT::AdminRequestData& request,
                           const ZT::DatabaseConnectionPtr& connection);
// The groups keep their clones.
void convertSmartGroupsToStandardGroups(ZT::AdminRequestData& request,
                                        const ZT::DatabaseConnectionPtr& connection);
