// msclicreate.h - the making of a character, in an instance without a map. The server dresses a preview as
// the player chooses.
#pragma once
#include "qv/state/topictypes.h"

void MissionCliRequestCharCreate(bool isPvp);
bool MissionCliCreateCharacter(const char16_t * name, u32 appearance);
u32 CharCliGetCreationAgent();
bool CharCliRequestProfession(u32 campaign, u32 profession);
bool ItemCliRequestColor(u32 slot, u32 color);

// --- Events

struct CreationReady {};
struct CharCreated {
    u8 key[16];
    const char16_t * name;
    u32 map;  // the first one
    u32 summaryBytes;
    const u8 * summary;  // as chsummary reads it
};
struct CreationRefused {
    u32 error;
};
