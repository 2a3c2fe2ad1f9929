// The names of a revision's objects in the bucket:
//
//     ZT<revision>-<version>.container   ZT<revision>-<version>.index   ZT<revision>-<suffix>.data
#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>

struct BucketKey {
    // In the order in which they are deleted: each vouches for those after it.
    enum Kind { Container, Index, Data };

    Kind kind;
    std::uint32_t revisionId;
    std::uint32_t number; // the version, or the suffix of a data object

    std::string text() const;
    auto operator<=>(const BucketKey&) const = default;
};

using BucketKeys = std::set<BucketKey>;

// Nothing for every name that text() wouldn't give: such an object is somebody else's.
std::optional<BucketKey> parseObjectKey(const std::string& key);
