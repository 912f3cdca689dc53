// startmenu.h - the items of the start menu: windows and actions that the player reaches from one place, or drags out
// of it to a place of his own.
#pragma once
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
