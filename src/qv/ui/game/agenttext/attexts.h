// attexts.h - the kinds of texts over agents. Their createParam is the event that requests them, unless stated
// otherwise.
#pragma once
#include "engine/frame/frame.h"
#include "qv/agentview/avapi.h"

void AtNamePlateProc(const FrameMsg & msg);
void AtPartyTextProc(const FrameMsg & msg);  // createParam: const AtPartyText *
void AtBubbleProc(const FrameMsg & msg);
void AtFloatTextProc(const FrameMsg & msg);
void AtFloatNumberProc(const FrameMsg & msg);
void AtFloatModelTextProc(const FrameMsg & msg);

struct AtPartyText {  // over the leaders of other parties, in outposts
    PlayerId player;
    u32 partySize;
    u32 color;
};

// --- events

struct NamePlateUpdate {  // sent to an existing name plate
    NamePlate plate;
};
