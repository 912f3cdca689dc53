// fakes.h - the views, the map and the server of these tests: they write down what they are told.
#pragma once
#include "engine/map/map.h"
#include <string>
#include <vector>

struct CharFakes {
    std::string calls;                // of views: "Attack 5 7; "
    std::vector<u32> sent;            // messages
    std::vector<std::string> bodies;  // ... and their records
    u32 pathPoints = 1;
    bool isExplorable = true;
    u32 known = 0;  // an agent of whom the views know, also while he is out of sight
};
extern CharFakes g_fakes;
std::string TakeCalls();
