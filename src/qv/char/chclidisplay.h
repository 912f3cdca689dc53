// chclidisplay.h - which pieces of armour the player displays, in towns and elsewhere.
#pragma once
#include "qv/state/topictypes.h"

enum DisplayPiece : u32 {
    DISPLAY_CAPE,
    DISPLAY_HEAD,
    DISPLAY_COSTUME,
    DISPLAY_COSTUME_HEAD,
    DISPLAY_PIECES,
};
constexpr u32 DISPLAY_OUTSIDE = 0x1;  // two bits per piece
constexpr u32 DISPLAY_IN_OUTPOSTS = 0x2;
constexpr u32 DisplayBits(u32 piece, u32 where) { return where << 2 * piece; }

u32 CharCliGetDisplayFlags();
bool CharCliSetDisplayFlags(u32 flags, u32 mask);  // DisplayFlagsChanged follows

// --- events ---

struct DisplayFlagsChanged {
    u32 changedFlags, flags;
};
