// town.h - brings a player into the world, and helps to play there.
//
//     Player player;
//     EnterTown(player);     // the account's first character enters the harbour town
//     player.PressKey('I');  // opens the inventory
#pragma once
#include "qv/agentview/avapi.h"
#include "testlib/player/player.h"

constexpr u32 TOWN = 5, WILDS = 6;  // map ids of the sandbox

// These functions return the game view, when the loading screen has faded.
FrameId EnterTown(Player & player, const std::string & account = "player");
FrameId TravelTo(Player & player, u32 map);
FrameId WaitForArrival(Player & player);  // on a journey that the test has started

FrameId GameView();  // FRAME_NONE outside the world

// Triples the damage that players do, since a new character would lose against some monsters.
void BoostDamage(Player & player);

u32 FindVisibleAgent(AvMask mask, u32 ignoredAgent = 0);  // 0: none is visible

// Returns the first frame of this class that matches, or FRAME_NONE.
FrameId
FindFrame(FrameProc proc, const std::function<bool(FrameId)> & isMatch = [](FrameId) { return true; });

// Searches the bags, from the item after `after` on. type: an ItemType. Returns 0 if there is none.
u32 FindItem(u32 type, u32 after = 0);
FrameId FindItemFrame(u32 item);  // the item's slot in an open window

// Pixels are counted from the top left corner.
void HoldKey(Player & player, u32 key, u32 ms);
void HoldMouseButton(Player & player, Coord2i pixel, FrameButton button, u32 ms);
void DragMouse(Player & player, Coord2i from, Coord2i delta, FrameButton button);
void TurnWheel(Player & player, i32 steps, Coord2i pixel = {512, 384});  // positive: away from the user
