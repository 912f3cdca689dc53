// attexts.h - the kinds of texts over agents. createParam is the event that asks for one.
#pragma once
#include "engine/frame/frame.h"
#include "qv/agentview/avapi.h"

void AtNamePlateProc(const FrameMsg & msg);
void AtPartyTextProc(const FrameMsg & msg);  // const AtPartyText *
void AtBubbleProc(const FrameMsg & msg);
void AtFloatTextProc(const FrameMsg & msg);
void AtFloatNumberProc(const FrameMsg & msg);
void AtFloatModelTextProc(const FrameMsg & msg);

struct AtPartyText {  // over the leader of a party, in towns
    PlayerId player;
    u32 size;
    u32 color;
};

// --- Events

struct NamePlateUpdate {  // sent to the one plate
    NamePlate plate;
};
