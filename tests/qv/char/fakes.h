// fakes.h - replacements for views, map and server. They record all calls and messages.
#pragma once
#include "engine/map/map.h"
#include <string>
#include <vector>

struct CharFakes {
    std::string calls;                     // calls of agent views: "Attack 5 7; "
    std::vector<u32> sentIds;              // ids of the sent messages
    std::vector<std::string> sentRecords;  // contents of the sent messages
    u32 pathPoints = 1;
    bool isExplorable = true;
    u32 knownAgent = 0;  // an agent that the views know, even if it is out of sight
};
extern CharFakes g_fakes;
std::string TakeCalls();
