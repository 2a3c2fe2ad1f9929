// The requests about who gets which fileset. admin_request.h tells what a handler is.
#pragma once

#include "adminserver/admin_request.h"

// Field 1 at 1 asks for the list of what was created; field 2 at 1 for a dry run. Only the request
// for imaging associations creates such, and it creates no others.
void batchCreateAssociations(ZT::AdminRequestData& request,
                             const ZT::DatabaseConnectionPtr& connection);

// These two refuse the whole request when the administrator lacks the permission key for the kind,
// imaging or other, of an association that it names.
void batchEditAssociations(ZT::AdminRequestData& request,
                           const ZT::DatabaseConnectionPtr& connection);
// What can be deleted is, also when the result says that something couldn't.
void batchDeleteAssociations(ZT::AdminRequestData& request,
                             const ZT::DatabaseConnectionPtr& connection);

// Replaces the drivers of an image.
void updateSubAssociations(ZT::AdminRequestData& request,
                           const ZT::DatabaseConnectionPtr& connection);

// These leave out an association whose item or target is hidden from the administrator.
void getAssociationInfoBatch(ZT::AdminRequestData& request,
                             const ZT::DatabaseConnectionPtr& connection);
// Of the images with the sub type in field 2.
void getImagingAssociationInfoBatch(ZT::AdminRequestData& request,
                                    const ZT::DatabaseConnectionPtr& connection);
