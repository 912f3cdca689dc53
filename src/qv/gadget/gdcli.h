// gdcli.h - gadgets: doors, chests, signs and other usable objects; and changes of the map itself.
//
// Agent views and the map display all changes. Only the gadgets' properties are stored here.
#pragma once
#include "qv/state/topictypes.h"

void GadgetCliStart();  // at start-up: creates gadgets for agents of this type

struct GadgetData {
    u32 model;    // a file id
    u32 flags;    // 2, 4: can be selected
    u32 percent;  // scale
    const CodedChar * name;
};

const GadgetData * GadgetCliGetData(u32 gadget);  // null: unknown
const CodedChar * GadgetCliGetName(u32 agent);    // the gadget's own name, or its kind's
