#include "ztxfilesets/object_keys.h"

#include <charconv>

std::string BucketKey::text() const
{
    constexpr const char* kExtensions[] = {".container", ".index", ".data"};
    return "ZT" + std::to_string(revisionId) + '-' + std::to_string(number) + kExtensions[kind];
}

std::optional<BucketKey> parseObjectKey(const std::string& key)
{
    const size_t dash = key.find('-');
    if (!key.starts_with("ZT") || dash == std::string::npos)
        return std::nullopt;
    // Whatever goes wrong here shows in the comparison.
    BucketKey parsed{};
    std::from_chars(key.data() + 2, key.data() + dash, parsed.revisionId);
    std::from_chars(key.data() + dash + 1, key.data() + key.size(), parsed.number);
    for (const auto kind : {BucketKey::Container, BucketKey::Index, BucketKey::Data}) {
        parsed.kind = kind;
        if (parsed.text() == key)
            return parsed;
    }
    return std::nullopt;
}
