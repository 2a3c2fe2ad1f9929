// Under the thread sanitizer this header of protobuf gives map fields two more members, which the
// installed library, built without it, doesn't know: every message with a map would crash.
#pragma once

#include <string>

#pragma push_macro("__SANITIZE_THREAD__")
#undef __SANITIZE_THREAD__
#include_next <google/protobuf/map_field.h>
#pragma pop_macro("__SANITIZE_THREAD__")
