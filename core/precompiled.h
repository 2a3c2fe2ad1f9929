// Qt headers that nearly every source file of the core includes. Only a speed-up: each file still
// includes what it uses.
#pragma once

#include <QtCore>

#include <algorithm>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>
