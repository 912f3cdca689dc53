// gamerefusal.h - why something that a player wants is not done.
//
// Whoever decides gives one of these in place of a bool; whoever answers the player tells him.
#pragma once
#include "engine/text/text.h"

struct GamePlayer;

enum GameRefusal : u32 {
    NOT_REFUSED,            // it is done
    REFUSED_SILENTLY,       // he sees it himself, or cannot have meant it
    REFUSED_NO_ROOM,        // in his bags
    REFUSED_NO_ROOM_THERE,  // in the other one's
    REFUSED_NO_BAG,         // for another bag
    REFUSED_NO_ENERGY,
    REFUSED_NO_ADRENALINE,
    REFUSED_RECHARGING,
    REFUSED_BUSY,
    REFUSED_NEEDS_FOE,
    REFUSED_NEEDS_ALLY,
    REFUSED_INVALID_ALLY,
    REFUSED_WRONG_WEAPON,
    REFUSED_NO_WEAPON,
    REFUSED_PURSE,        // it is full
    REFUSED_PURSE_THERE,  // the other one's
    REFUSED_STACK,        // no more of it fits where he wants it
    REFUSED_RESERVED,     // a find that is somebody else's at first
    REFUSED_FIGHTING,
    REFUSED_FOR_MATCHES,  // it was made for them, and for him alone
    REFUSED_NOT_HURT,
    REFUSED_LEVER,  // there is one for that
    REFUSED_TOO_FAR,
    REFUSED_BEING_WOUND,
    REFUSED_TRADES,            // with somebody else
    REFUSED_CROWDED,           // nothing more is added here
    REFUSED_NEEDS_COMBO,       // what the skill needs comes from another one
    REFUSED_TARGET_RETURNING,  // who goes home is not hurt
    REFUSED_FALLEN,
    GAME_REFUSALS,
};
// comm.cpp: in the middle of his screen. hero: whom it is about, if it is not he himself.
void GameSendRefusal(GamePlayer & player, GameRefusal why, const CodedChar * hero = nullptr);
