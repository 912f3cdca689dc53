// gmgold.h - money: an amount with its coins, and the field in which an amount is typed.
//
// All amounts count gold; 1000 of it are one platinum. A purse holds 100 platinum, the account's storage 1000.
#pragma once
#include "engine/controls/edit/ctledit.h"

constexpr u32 GOLD_PER_PLATINUM = 1000;
constexpr u32 GOLD_PURSE = 100000;
constexpr u32 GOLD_STORAGE = 1000000;

u32 GmGoldGetMaxDeposit();  // as much as the storage still takes of what the character has
u32 GmGoldGetMaxWithdraw();

// --- an amount

constexpr u32 GM_GOLD_LEFT = 0x1000;          // styles: begins at the left, in place of ending at the right
constexpr u32 GM_GOLD_PLATINUM = 0x2000;      // also without any
constexpr u32 GM_GOLD_NO_DRAG = 0x4000;       // the coins cannot be dragged
constexpr u32 GM_GOLD_OF_CHARACTER = 0x8000;  // these two follow what there is
constexpr u32 GM_GOLD_OF_STORAGE = 0x10000;   //
constexpr u32 GM_GOLD_AFFORDABLE = 0x20000;   // red while the character has less,
constexpr u32 GM_GOLD_AFFORDABLE_ALL = 0x40000;  // or less together with the storage
constexpr u32 GM_GOLD_ONE_NUMBER = 0x80000;

void GmGoldProc(const FrameMsg & msg);  // no createParam. Tells DragEnded of its coins
void GmGoldSetAmount(FrameId gold, u32 amount);

// --- a field

constexpr u32 GM_GOLD_EDIT_DEPOSIT = 0x1000;  // styles: its most is what can be moved there,
constexpr u32 GM_GOLD_EDIT_WITHDRAW = 0x2000;
constexpr u32 GM_GOLD_EDIT_PURSE = 0x4000;  // or what the character has

struct GoldTyped {
    u32 amount;
};
struct GoldMaxChanged {};                   // there is more or less now
struct GoldBelowMin {};                     // ... less than the least
void GmGoldEditProc(const FrameMsg & msg);  // no createParam. Tells these, EditEnter and EditEscape
void GmGoldEditFocus(FrameId edit);         // what is typed goes there, as gold
void GmGoldEditSetAutoMax(FrameId edit, bool isFollowing);
u32 GmGoldEditGetAmount(FrameId edit);
u32 GmGoldEditGetMax(FrameId edit);
void GmGoldEditSetAmount(FrameId edit, u32 amount);  // these four keep it between the least and the most
void GmGoldEditSetToMax(FrameId edit);
void GmGoldEditSetMax(FrameId edit, u32 max);
void GmGoldEditSetMin(FrameId edit, u32 min);  // wins over a lower maximum
