// gmgold.h - controls that show an amount of money, or let the player type one.
//
// All amounts are in gold; 1 platinum = 1000 gold. A character can own 100 platinum, the account's storage 1000.
#pragma once
#include "engine/controls/edit/ctledit.h"

constexpr u32 GOLD_PER_PLATINUM = 1000;
constexpr u32 GOLD_PURSE = 100000;     // capacity of a character
constexpr u32 GOLD_STORAGE = 1000000;  // capacity of the storage

u32 GmGoldGetMaxDeposit();  // limited by the character's gold and the free space in the storage
u32 GmGoldGetMaxWithdraw();

// --- amount

// Styles
constexpr u32 GM_GOLD_LEFT = 0x1000;             // left-aligned, not right-aligned
constexpr u32 GM_GOLD_PLATINUM = 0x2000;         // shows the platinum even if it is 0
constexpr u32 GM_GOLD_NO_DRAG = 0x4000;          // the coins cannot be dragged
constexpr u32 GM_GOLD_OF_CHARACTER = 0x8000;     // always shows the character's gold
constexpr u32 GM_GOLD_OF_STORAGE = 0x10000;      // always shows the storage's gold
constexpr u32 GM_GOLD_AFFORDABLE = 0x20000;      // red if the character has less
constexpr u32 GM_GOLD_AFFORDABLE_ALL = 0x40000;  // red if character and storage together have less
constexpr u32 GM_GOLD_ONE_NUMBER = 0x80000;      // all gold as one number, without platinum

void GmGoldProc(const FrameMsg & msg);  // no createParam. Notifies with DragEnded of its coins
void GmGoldSetAmount(FrameId gold, u32 amount);

// --- text fields for an amount

// Styles: the maximum follows the player's gold
constexpr u32 GM_GOLD_EDIT_DEPOSIT = 0x1000;   // GmGoldGetMaxDeposit
constexpr u32 GM_GOLD_EDIT_WITHDRAW = 0x2000;  // GmGoldGetMaxWithdraw
constexpr u32 GM_GOLD_EDIT_PURSE = 0x4000;     // the character's gold

struct GoldTyped {
    u32 amount;
};
struct GoldMaxChanged {};
struct GoldBelowMin {};  // the maximum has dropped below the minimum

// No createParam. Notifies with the structs above, EditEnter and EditEscape.
void GmGoldEditProc(const FrameMsg & msg);
void GmGoldEditFocus(FrameId edit);                       // focuses the field for gold
void GmGoldEditSetAutoMax(FrameId edit, bool isEnabled);  // false: keeps the current maximum
u32 GmGoldEditGetAmount(FrameId edit);
u32 GmGoldEditGetMax(FrameId edit);
void GmGoldEditSetAmount(FrameId edit, u32 amount);  // clamped to minimum and maximum
void GmGoldEditSetToMax(FrameId edit);
void GmGoldEditSetMax(FrameId edit, u32 max);
void GmGoldEditSetMin(FrameId edit, u32 min);  // takes precedence over a lower maximum
