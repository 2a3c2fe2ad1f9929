// What may be associated with whom.
#pragma once

#include "admindb/associations/associations.h"
#include "admindb/clients/items.h"

// 0 when an item of this type can take a fileset of this sub type, else kInvalidMobileAssociation.
// `originalType` is that of a clone's original, 0 when it is gone. Says nothing about store apps
// and images, which have rules of their own.
int checkAssociationCompatibility(int itemType, int originalType, quint32 subType);

// The rules for one batch of new associations. All that they need is read at the start, with the
// same few statements for any number of them.
class AssociationRules {
public:
    // In imaging mode images and drivers are admitted, and nothing else; otherwise all but these.
    AssociationRules(const ZT::DatabaseConnectionPtr& connection,
                     const std::vector<DB_Association>& batch, bool isImagingMode);

    // 0, or why an association of the batch is refused (result_codes.h).
    [[nodiscard]] int check(const DB_Association& wanted) const;

    // The association that a driver for this client hangs under; 0 when the target is no driver.
    quint32 imageAssociationFor(const DB_Association& admitted) const;

    // From now on it counts as stored. Only an imaging association needs its id.
    void remember(const DB_Association& association);

private:
    struct Target {
        bool isGroup = false;
        int subType = 0;
        bool isPartial = false;
        int iosApplicationType = 0; // of a store app
    };

    void readTargets(const ZT::DatabaseConnectionPtr& connection, const IDSet& ids);
    int checkFileset(const DB_Association& wanted, const DB_UserCloneGroupItem& item,
                     const Target& fileset) const;
    int checkImaging(const DB_Association& wanted, int subType) const;
    const std::vector<DB_Association>& imagingOf(ucgid_t client) const;
    int subTypeOf(quint32 target) const;
    int typeOf(ucgid_t item) const;

    const bool m_isImagingMode;
    ItemsById m_items; // with the originals of clones
    std::unordered_map<quint32, Target> m_targets;
    std::multimap<std::pair<ucgid_t, quint32>, DB_Association> m_stored; // by item and target
    AssociationsByClient m_imaging;
};
