// What most tests include, compiled once.
#pragma once
#include "std.h"
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <set>
