// startmenu.h - the items of the start menu: windows and actions that the player reaches from one place, or drags out
// of it to a place of his own.
//
// An item exists where it makes sense at all; it is usable when it would do something now.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"

enum StartMenuItem : u32 {
    START_MENU_ALL_BAGS,
    START_MENU_ATTRIBUTES,
    START_MENU_SKILLS,
    START_MENU_CHARACTERS,
    START_MENU_FRIENDS,
    START_MENU_GUILD,
    START_MENU_HELP,
    START_MENU_INVENTORY,
    START_MENU_WORLD_MAP,
    START_MENU_MAP,
    START_MENU_OBSERVE,
    START_MENU_OBSERVE_STOP,
    START_MENU_OPTIONS,
    START_MENU_PARTY,
    START_MENU_PARTY_SEARCH,
    START_MENU_QUESTS,
    START_MENU_SCORES,
    START_MENU_ITEMS,
};

const CodedChar * StartMenuItemGetText(StartMenuItem item);
bool StartMenuItemExists(StartMenuItem item);
bool StartMenuItemIsEnabled(StartMenuItem item);
bool StartMenuItemIsUsable(StartMenuItem item);  // both, and it would find something
u32 StartMenuItemGetAction(StartMenuItem item);  // its ConstKeyAction

// Two items may have one key: the next one for it, from a cursor of 0. START_MENU_ITEMS: no more.
StartMenuItem StartMenuFindItemByKey(u32 action, u32 * cursor);

// --- Icons that the player has dragged out of the menu: children of the game view, whose code the caller gives

bool StartMenuIconIsPlaced(StartMenuItem item);
void StartMenuIconCreate(StartMenuItem item, FrameId view, u32 childCode);
// Lower left corner.
void StartMenuIconDrop(StartMenuItem item, FrameId view, u32 childCode, const Coord2f & point);
void StartMenuIconRemove(StartMenuItem item, FrameId view, u32 childCode);

// --- The button with the menu

struct StartMenuDropped {  // told, as the next
    StartMenuItem item;
    Coord2f point;  // in the game view
};
struct StartMenuChosen {
    StartMenuItem item;
};
void StartMenuToggle(FrameId bar);
