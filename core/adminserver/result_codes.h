// The codes of answers are those of the data layer.
#pragma once

#include "admindb/result_codes.h"
