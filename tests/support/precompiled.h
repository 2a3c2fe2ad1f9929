// What nearly every test includes. Only a speed-up: each file still includes what it uses.
#pragma once

#include <QtCore>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
