// msclicreate.h - character creation, in an instance without a map. The server updates a preview figure with each
// choice.
#pragma once
#include "qv/state/topictypes.h"

void MissionCliRequestCharCreate(bool isPvp);
bool MissionCliCreateCharacter(const char16_t * name, u32 appearance);
u32 CharCliGetCreationAgent();  // the preview figure
bool CharCliRequestProfession(u32 chapter, u32 profession);
bool ItemCliRequestColor(u32 slot, u32 color);

// --- events ---

struct CreationReady {};
struct CharCreated {
    u8 key[16];
    const char16_t * name;
    u32 map;  // the first map
    u32 summaryBytes;
    const u8 * summary;  // in the format of chsummary.h
};
struct CreationRefused {
    u32 error;
};
