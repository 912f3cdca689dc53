// town.h - a player who is in the world already.
//
//     Player player;
//     EnterTown(player);   // a character in the harbour town, with the whole display
//     player.Key('I');
#pragma once
#include "testlib/player/player.h"

constexpr u32 TOWN = 5, WILDS = 6;  // maps of the sandbox

// Logs in, and plays the account's first character. Gives the game view.
FrameId EnterTown(Player & player, const std::string & account = "player");
FrameId GoTo(Player & player, u32 map);  // ... and is there
FrameId Arrive(Player & player);         // whoever is on his way into the world
FrameId GameView();                      // or none

// Whoever is near when he looks for a fight, he wins it: some beasts are too much for a newcomer.
void BoostDamage(Player & player);

// The first one of this class of which the question is true; or none.
FrameId
FindFrame(FrameProc proc, const std::function<bool(FrameId)> & isWanted = [](FrameId) { return true; });

u32 FindItem(u32 type, u32 after = 0);  // in his bags, of an ItemType, behind another one; 0: none
FrameId FindItemFrame(u32 item);        // in an open window

// Keys and buttons that stay down for a while. Pixels count from the top left corner.
void Hold(Player & player, u32 key, u32 ms);
void Press(Player & player, Coord2i pixel, FrameButton button, u32 ms);
void Pull(Player & player, Coord2i from, Coord2i by, FrameButton button);  // moves the mouse while it is down
void Wheel(Player & player, i32 steps, Coord2i pixel = {512, 384});        // away from him is positive
