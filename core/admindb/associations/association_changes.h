// Creating, editing and deleting associations, in the caller's transaction. These changes wait for
// each other until it ends, so that two can't both find a place free. A deployment's associations
// are never changed or deleted.
#pragma once

#include "admindb/associations/associations.h"

namespace gpb_server {
class DeleteItemResponse;
}

struct AssociationCreation {
    bool isImagingMode = false; // association_rules.h
    // Writes nothing, and counts the ids from 1. Each item is judged as if it were the only one.
    bool isDryRun = false;
};

// Creates those that the rules admit and appends them to `created` with their ids. In imaging mode
// the others are appended too, with `creation_error`. Gives the last refusal, or 0.
[[nodiscard]] int dbAssociationsNewItems(const ZT::DatabaseConnectionPtr& connection,
                                         const gpb_server::Associations& request,
                                         AssociationCreation how,
                                         gpb_server::Associations& created);

// Gives `item` the associations of `templateItem`, without those of imaging and of deployments, and
// appends them to `created`. Gives the first refusal, or 0: the caller undoes the rest.
[[nodiscard]] int createAssociationsFromTemplate(const ZT::DatabaseConnectionPtr& connection,
                                                 ucgid_t templateItem, ucgid_t item,
                                                 gpb_server::Associations& created);

// Writes dates, flags, time slot and pinned revisions; the exposure only where the message has it.
// Item, target and `is_imaging` stay, since the rules have admitted these: those that were changed
// are appended to `modified` with the stored ones. False when the database has refused one: the
// others are changed all the same.
[[nodiscard]] bool dbAssociationsModifyMulti(const ZT::DatabaseConnectionPtr& connection,
                                             const gpb_server::Associations& request,
                                             gpb_server::Associations& modified);

// Makes `windrvfsids` the drivers of the imaging association with the message's id, and corrects
// the message's item and target to the stored ones. False, with a line in the log and nothing
// changed, when that can't be done entirely.
[[nodiscard]] bool dbAssociationUpdateSubAssociations(const ZT::DatabaseConnectionPtr& connection,
                                                      gpb_server::Association& message);

// An image takes its drivers with it, which stand before it in `deleted`; a driver leaves its
// image.
void dbAssociationsDeleteItems(const ZT::DatabaseConnectionPtr& connection,
                               const gpb_server::DeleteItemResponse& request,
                               gpb_server::DeleteItemResponse& deleted,
                               gpb_server::DeleteItemResponse& notDeleted);
