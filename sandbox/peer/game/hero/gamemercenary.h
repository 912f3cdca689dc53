// gamemercenary.h - mercenaries: copies of an account's characters, which all of its characters can take along as
// heroes.
//
// The account saves their appearance and armour. Each character gives them weapons of its own.
#pragma once
#include "sandbox/peer/game/item/gameitems.h"

struct GameMercenary {
    u32 registrationId;  // changes when another character is registered in the slot
    u32 appearance;
    char16_t name[20];
    struct {
        u32 def, color;  // 0: none
    } clothes[ITEM_EQUIP_SLOTS];
};
using GameMercenaries = std::map<u32, GameMercenary>;  // by slot
GameMercenaries GameGetMercenaries(GamePlayer & player);
// Registers a copy of this character, or empties the slot.
void GameSetMercenary(GamePlayer & player, u32 slot, bool isRegistered);
