// The kiosk's tree of categories, and where a fileset stands in it.
#pragma once

#include <QString>
#include <QVariantMap>

namespace gpb_kiosk {
class KioskCategoryResponse;
class KioskInfo;
} // namespace gpb_kiosk

// Ids are unique, and every chain of parents ends at the top level.
bool isValidKioskCategoryResponse(const gpb_kiosk::KioskCategoryResponse& response);

// How a fileset with these properties is shown. Filesets of older versions have single keys in
// place of the whole record.
gpb_kiosk::KioskInfo kioskInfoFromProperties(const QVariantMap& properties);

// 0: no category.
quint32 kioskCategoryIdOf(const QVariantMap& properties,
                          const gpb_kiosk::KioskCategoryResponse& response);
quint32 kioskCategoryIdByName(const QString& name,
                              const gpb_kiosk::KioskCategoryResponse& response);
