// gmdoll.h - a figure in a window: a person or a creature, lit by lights of its own, that the player can turn and look at
// from near.
//
// It shows a character made of an appearance and items, or a ready composite.
#pragma once
#include "engine/frame/frame.h"
#include "qv/composite/cps.h"

constexpr u32 DOLL_STYLE_BACKGROUND = 0x1000;   // moving colours behind it
constexpr u32 DOLL_STYLE_SAME_HEIGHT = 0x4000;  // whatever it is as tall as all others
constexpr u32 DOLL_STYLE_RICH_BACKGROUND = 0x8000;
constexpr u32 DOLL_STYLE_NO_ITEMS = 0x20000;

constexpr u32 DOLL_SLOTS = 9;

enum DollView : u32 {  // what the camera shows; the numbers up to 13 are attach points of the body
    DOLL_VIEW_HEAD,
    DOLL_VIEW_FACE,
    DOLL_VIEW_CHEST,
    DOLL_VIEW_FITTED,
    DOLL_VIEW_HAIR = 9,
    DOLL_VIEW_BODY = 14,
};

void GmDollProc(const FrameMsg & msg);  // no createParam. Tells MousePressed and HoverChanged

// Who it is.
void GmDollSetAppearance(FrameId doll, u32 appearance);
void GmDollSetHiddenParts(FrameId doll, u32 mask);  // ~0: nothing is shown
// Somebody ready in his place, of whom the doll takes a handle of its own; null: none.
void GmDollSetComposite(FrameId doll, HComposite composite, bool isLying = false);

// What he wears: an item, or 0, in a slot below DOLL_SLOTS; a costume by its composite, in place of an item.
void GmDollSetItem(FrameId doll, u32 item, u32 slot, u32 dye);
void GmDollSetCostume(FrameId doll, u32 composite, u32 material, u32 dye);  // material 0: the usual one
void GmDollSetTabard(FrameId doll, const struct GuildTabard * tabard);      // null: his own colours
void GmDollSetTeamColor(FrameId doll, u32 color);
constexpr u32 DOLL_FLAG_OWN_COLORS = 0x1;
constexpr u32 DOLL_FLAG_HIDE_HEAD = 0x2;  // these three: what he wears there
constexpr u32 DOLL_FLAG_HIDE_COSTUME = 0x4;
constexpr u32 DOLL_FLAG_HIDE_COSTUME_HEAD = 0x8;
void GmDollSetFlags(FrameId doll, u32 mask, u32 flags);

// How he is seen. The camera follows a DollView while that moves; a cursor may say that one can turn him.
void GmDollSetCamera(FrameId doll, bool canTurn, bool hasCursor, u32 view);
void GmDollSetView(FrameId doll, u32 view, bool isImmediate);
void GmDollSetAlpha(FrameId doll, f32 alpha);                              // 0 to 1
void GmDollSetBackgroundColor(FrameId doll, u32 color, bool isImmediate);  // ARGB; else it goes there slowly
void GmDollPause(FrameId doll, f32 seconds);
