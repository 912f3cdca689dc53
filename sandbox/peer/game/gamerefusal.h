// gamerefusal.h - reasons why a request fails. Functions return them instead of a bool, and the caller sends the
// reason to the player.
#pragma once
#include "engine/text/text.h"

struct GamePlayer;

enum GameRefusal : u32 {
    NOT_REFUSED,
    REFUSED_SILENTLY,  // the player sees the reason, or the request was pointless
    REFUSED_BAGS_FULL,
    REFUSED_PARTNER_BAGS_FULL,
    REFUSED_NO_BAG_SLOT,
    REFUSED_NO_ENERGY,
    REFUSED_NO_ADRENALINE,
    REFUSED_RECHARGING,
    REFUSED_DEAD,
    REFUSED_NEEDS_FOE,
    REFUSED_NEEDS_ALLY,
    REFUSED_TARGET_DEAD,  // the skill helps living allies only
    REFUSED_WRONG_WEAPON,
    REFUSED_NO_WEAPON,
    REFUSED_GOLD_LIMIT,  // the player would have too much gold
    REFUSED_PARTNER_GOLD_LIMIT,
    REFUSED_DOES_NOT_FIT,  // the slot is occupied, or the stack is full
    REFUSED_RESERVED,      // another player may take the item first
    REFUSED_IN_COMBAT,
    REFUSED_PVP_ITEM,  // cannot leave the character
    REFUSED_FULL_HEALTH,
    REFUSED_USE_LEVER,  // the gadget is operated by a lever
    REFUSED_TOO_FAR,
    REFUSED_RELOADING,
    REFUSED_TRADING,    // with another player
    REFUSED_AREA_FULL,  // too many agents
    // The target must have been hit by this attack of a combo.
    REFUSED_NEEDS_OPENING_ATTACK,
    REFUSED_NEEDS_FOLLOW_UP_ATTACK,
    REFUSED_NEEDS_FINISHING_ATTACK,
    // The target must be affected by it.
    REFUSED_NEEDS_VOW,
    REFUSED_NEEDS_BANE,
    REFUSED_NEEDS_OTHER_ALLY,  // the skill does not work on its user
    REFUSED_NEEDS_DEAD_ALLY,
    REFUSED_NO_DEAD_ALLY_NEARBY,
    REFUSED_TARGET_RETURNING,  // monsters cannot be damaged on the way back to their spawn point
    GAME_REFUSALS,
};
// Shows the reason in the middle of the screen. heroName: if the request concerned a hero.
void GameSendRefusal(GamePlayer & player, GameRefusal reason, const CodedChar * heroName = nullptr);
