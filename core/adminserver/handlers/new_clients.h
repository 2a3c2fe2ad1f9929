// The requests that add to the clients' tree. admin_request.h tells what a handler is.
#pragma once

#include "adminserver/admin_request.h"

// Checks the whole list first, and adds nothing when an entry is refused: the answer holds that
// entry. What only shows while adding, such as a computer's name that the list has twice, ends the
// request there: the computers before it stay, and the answer holds them. Phones and tablets come
// last; one that has its item already keeps it, as it is.
void adminProcessNewUsers(ZT::AdminRequestData& request,
                          const ZT::DatabaseConnectionPtr& connection);

// Makes clients of the Apple devices that have enrolled, when the committed preferences name a
// group for them that exists. Of very many it takes the first, and schedules itself for the others.
// Reads nothing of the request and leaves its answer alone: other handlers may call it.
void adminProcessAddAutoEnrolledEvalSmartGroups(ZT::AdminRequestData& request,
                                                const ZT::DatabaseConnectionPtr& connection);

// Ends at the first refusal; the duplicates before it stay. Field 1 asks for their clones too.
// Answers how many items the administrator's level on themselves (1) and on a group above them (2)
// has blocked, and how many were made (3).
void duplicateUser(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);

void cloneBatchCreate(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
