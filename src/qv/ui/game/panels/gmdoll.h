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
    DOLL_VIEW_WHOLE = 14,
};

void GmDollProc(const FrameMsg & msg);  // no createParam. Tells MousePressed and HoverChanged

constexpr u32 DOLL_MSG_EX = 84;  // the first of classes that stand on it

struct DollPause {
    static constexpr u32 ID = 70;
    f32 seconds;
};
struct DollSetAppearance {
    static constexpr u32 ID = 71;
    u32 appearance;
};
struct DollSetBackgroundColor {
    static constexpr u32 ID = 72;
    u32 color;         // ARGB
    bool isImmediate;  // in place of going there slowly
};
struct DollSetHiddenParts {
    static constexpr u32 ID = 73;
    u32 mask;  // ~0: nothing is shown
};
struct DollSetComposite {  // the doll takes a handle of its own; null: none
    static constexpr u32 ID = 74;
    HComposite composite;
    bool isLying = false;  // it is longer than high
};
struct DollSetItem {
    static constexpr u32 ID = 76;
    u32 item;  // 0: none
    u32 slot;  // below DOLL_SLOTS
    u32 dye;
};
struct DollSetCamera {
    static constexpr u32 ID = 77;
    bool canTurn;
    bool hasCursor;  // that says so
    u32 view;        // DollView: follows it while it moves
};
struct DollSetAlpha {
    static constexpr u32 ID = 78;
    f32 alpha;  // 0 to 1
};
struct DollSetTabard {  // null: his own colours
    static constexpr u32 ID = 79;
    const struct GuildTabard * tabard;
};
struct DollSetTeamColor {
    static constexpr u32 ID = 80;
    u32 color;
};
constexpr u32 DOLL_FLAG_OWN_COLORS = 0x1;
constexpr u32 DOLL_FLAG_HIDE_HEAD = 0x2;  // these three: what he wears there
constexpr u32 DOLL_FLAG_HIDE_COSTUME = 0x4;
constexpr u32 DOLL_FLAG_HIDE_COSTUME_HEAD = 0x8;
struct DollSetFlags {
    static constexpr u32 ID = 81;
    u32 mask;
    u32 flags;
};
struct DollSetView {
    static constexpr u32 ID = 82;
    u32 view;
    bool isImmediate;
};
struct DollSetCostume {  // a thing by its composite id, in place of an item
    static constexpr u32 ID = 83;
    u32 composite;
    u32 material;  // 0: the usual one
    u32 dye;
};
