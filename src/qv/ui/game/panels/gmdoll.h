// gmdoll.h - the model of a character or a monster in a window, with its own lights. The player can rotate and zoom
// it.
//
// It shows a character built from an appearance and items, or an existing composite.
#pragma once
#include "engine/frame/frame.h"
#include "qv/composite/cps.h"

constexpr u32 DOLL_STYLE_BACKGROUND = 0x1000;         // animated clouds behind the model
constexpr u32 DOLL_STYLE_SAME_HEIGHT = 0x4000;        // scales every model to the same height
constexpr u32 DOLL_STYLE_FADING_BACKGROUND = 0x8000;  // GmDollSetAlpha also fades the background
constexpr u32 DOLL_STYLE_NO_ITEMS = 0x20000;

constexpr u32 DOLL_SLOTS = 9;

enum DollView : u32 {  // what the camera shows; 0 to 13 are indices of a table in gmdoll.cpp
    DOLL_VIEW_HEAD,
    DOLL_VIEW_BACK,
    DOLL_VIEW_CHEST,
    DOLL_VIEW_FITTED,  // the head, with a field of view that fits the model
    DOLL_VIEW_HAIR = 9,
    DOLL_VIEW_BODY = 14,  // the complete body
};

void GmDollProc(const FrameMsg & msg);  // notifies its parent with MousePressed and HoverChanged

// --- Model

void GmDollSetAppearance(FrameId doll, u32 appearance);
void GmDollSetHiddenParts(FrameId doll, u32 mask);  // ~0: hides the complete model
// Shows a composite instead of the character. The doll duplicates the handle. Null: back to the character.
void GmDollSetComposite(FrameId doll, HComposite composite, bool scalesByBody = false);

// item: 0 removes the item from the slot. slot: below DOLL_SLOTS.
void GmDollSetItem(FrameId doll, u32 item, u32 slot, u32 dye);
void GmDollSetCostume(FrameId doll, u32 composite, u32 material, u32 dye);  // material 0: default
void GmDollSetTabard(FrameId doll, const struct GuildTabard * tabard);      // null: no tabard
void GmDollSetTeamColor(FrameId doll, u32 color);
constexpr u32 DOLL_FLAG_OWN_COLORS = 0x1;  // ignores tabard and team colour
constexpr u32 DOLL_FLAG_HIDE_HEAD = 0x2;   // hides the equipped headgear
constexpr u32 DOLL_FLAG_HIDE_COSTUME = 0x4;
constexpr u32 DOLL_FLAG_HIDE_COSTUME_HEAD = 0x8;
void GmDollSetFlags(FrameId doll, u32 mask, u32 flags);

// --- Camera

enum DollTurning : u32 {
    DOLL_FIXED,
    DOLL_TURNS,              // the player can rotate the model
    DOLL_TURNS_WITH_CURSOR,  // also shows a cursor for that
};
// view: the DollView that the camera follows when the player zooms in; DOLL_VIEW_BODY: no zoom.
void GmDollSetCamera(FrameId doll, DollTurning turning, u32 view);
enum DollTransition : u32 {
    DOLL_GRADUAL,
    DOLL_IMMEDIATE
};
void GmDollSetView(FrameId doll, u32 view, DollTransition transition);
void GmDollSetAlpha(FrameId doll, f32 alpha);  // 0 to 1
void GmDollSetBackgroundColor(FrameId doll, u32 color, DollTransition transition);
void GmDollPause(FrameId doll, f32 seconds);  // pauses the animation
