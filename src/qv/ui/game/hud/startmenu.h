// startmenu.h - the items of the start menu. They open windows or run actions. The player can also drag them out of
// the menu, which leaves an icon on the screen.
//
// An item exists if it makes sense in this kind of map. It is enabled if it can be used now.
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
bool StartMenuItemIsUsable(StartMenuItem item);  // exists, is enabled, and has something to open
u32 StartMenuItemGetAction(StartMenuItem item);  // ConstKeyAction

// Returns the next item with this key action; several items can share one. *cursor starts at 0. START_MENU_ITEMS: no
// more items.
StartMenuItem StartMenuFindItemByKey(u32 action, u32 * cursor);

// --- icons that the player has dragged out of the menu: children of the game view with a given child code

bool StartMenuIconIsPlaced(StartMenuItem item);
void StartMenuIconCreate(StartMenuItem item, FrameId view, u32 childCode);
// `point`: the icon's lower left corner.
void StartMenuIconDrop(StartMenuItem item, FrameId view, u32 childCode, const Coord2f & point);
void StartMenuIconRemove(StartMenuItem item, FrameId view, u32 childCode);

// --- the button with the menu

struct StartMenuDropped {  // Notifications to the parent of the button.
    StartMenuItem item;
    Coord2f point;  // in the game view's coordinates
};
struct StartMenuChosen {
    StartMenuItem item;
};
void StartMenuToggle(FrameId bar);
