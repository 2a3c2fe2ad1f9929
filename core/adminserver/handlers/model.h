// The requests about the model as a whole, and the search in a part of it. admin_request.h tells
// what a handler is.
#pragma once

#include "adminserver/admin_request.h"

// Has the web application undo all that was changed since the last model update; field 1 forces it.
// The answer comes when that is done, up to two hours later.
void adminRevertModel(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);

// The files and folders of the revision in field 2 that hold a text. Field 3 says where: in the
// name (2), the comment (4), a file's id (8). A file must have it in all of these, a folder in one.
void textSearch(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
