// gamemercenary.h - copies of an account's characters, whom all of its characters can take along.
//
// The account keeps who stands in which place, how he looks and what he is dressed in. What he holds, each of the characters
// gives him for himself.
#pragma once
#include "sandbox/peer/game/gameitems.h"

struct GameMercenary {
    u32 number;  // of the registration: another one in his place has another
    u32 look;
    char16_t name[20];
    struct {
        u32 def, color;  // 0: nothing
    } clothes[ITEM_EQUIP_SLOTS];
};
using GameMercenaries = std::map<u32, GameMercenary>;  // by their places
GameMercenaries GameGetMercenaries(GamePlayer & player);
void GameSetMercenary(GamePlayer & player, u32 slot, bool isThere);  // a copy of this character, or nobody
