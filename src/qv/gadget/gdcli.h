// gdcli.h - gadgets: doors, chests, signs and other things that can be used; and all that changes in the map
// itself.
//
// What they do is shown by the agent views and the map. Here is only kept what they are.
#pragma once
#include "qv/state/topictypes.h"

void GadgetCliStart();  // from the first screen on: hears of agents that are gadgets

struct GadgetData {
    u32 model;    // a file
    u32 flags;    // 2, 4: can be selected
    u32 percent;  // its size
    const CodedChar * name;
};

const GadgetData * GadgetCliGetData(u32 gadget);  // null: unknown
const CodedChar * GadgetCliGetName(u32 agent);    // its own, or that of its kind
