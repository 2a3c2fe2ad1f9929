#include "filesets/properties/fileset_status.h"

#include <algorithm>

namespace {

constexpr qint32 kGoodStatuses[] = {-52, -5,   1,    2,    3,    4,    5,    6,    7,   10,
                                    14,  18,   21,   25,   102,  109,  110,  114,  210, 299,
                                    666, 1024, 2048, 2049, 3500, 3600, 3700, 3701, 3703};

} // namespace

bool isFilesetErrorStatus(qint32 status)
{
    return !std::binary_search(std::begin(kGoodStatuses), std::end(kGoodStatuses), status);
}
