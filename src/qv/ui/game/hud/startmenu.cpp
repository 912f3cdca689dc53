/*
 * Answers what an item of the start menu is called, which key action it has, whether it exists in
 * this map and whether it can be used now, and manages the icons dragged out of the menu. One
 * table, indexed by StartMenuItem, holds the text, the action, the stored placement and a set of
 * requirement bits, which are tested against the mission's state at each call. The icon functions
 * create the frame under the caller's child code and save or reset its placement in the
 * preferences. Nothing is cached here, and functions that take an item refuse one out of range
 * before they read the table.
 */
#include "qv/ui/game/hud/startmenu.h"
#include "qv/const/constkey.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/mission/mscliscore.h"
#include "qv/party/pycli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/shared/uistartmenuicon.h"
#include "qv/ui/uiapi.h"
#include <cmath>

namespace {

// Bits that are combined for each item, and all those set must be met. StartMenuItemExists tests
// the EXISTS bits and StartMenuItemIsEnabled the NEEDS bits. An item with 0 exists and is enabled
// everywhere.
enum Requirement : u32 {
    // conditions for the item to exist
    EXISTS_IN_GAME = 0x10,
    EXISTS_IN_OUTPOST = 0x200,
    EXISTS_FOR_OBSERVER = 0x100,
    EXISTS_FOR_PLAYER = 0x80,
    // conditions for the item to be enabled
    NEEDS_OUTPOST = 0x400,
    NEEDS_CHARACTER = 0x40,
    NEEDS_WORLD = 0x4,  // not in a guild hall, which has no position in the world
    NEEDS_SEVERAL_PARTIES = 0x1000,
    NEEDS_SCORES = 0x2000,
    NEEDS_BAGS = 0x8,  // heroes of chapter 5 have no bags
};
struct ItemData {
    u32 text;
    u32 action;
    PrefWindow pref;  // placement of the item's icon
    u32 requirements;
};
// The rows must be in the order of StartMenuItem, which is the index. The two observe items share
// an action and a placement, and so do the two party items. The conditions of each pair exclude
// each other, so at most one of the two exists at a time.
constexpr ItemData ITEMS[START_MENU_ITEMS] = {
    {843, CONST_KEY_OPEN_ALL_BAGS, PREF_WINDOW_ICON_ALL_BAGS, NEEDS_CHARACTER | NEEDS_BAGS},
    {844, CONST_KEY_OPEN_ATTRIBUTES, PREF_WINDOW_ICON_ATTRIBUTES, NEEDS_CHARACTER | NEEDS_BAGS},
    {35893, CONST_KEY_OPEN_SKILLS, PREF_WINDOW_ICON_SKILLS, NEEDS_CHARACTER},
    {846, CONST_KEY_LOG_OUT, PREF_WINDOW_ICON_LOG_OUT, 0},
    {847, CONST_KEY_OPEN_FRIENDS, PREF_WINDOW_ICON_FRIENDS, 0},
    {848, CONST_KEY_OPEN_GUILD, PREF_WINDOW_ICON_GUILD, 0},
    {69098, CONST_KEY_OPEN_HELP, PREF_WINDOW_ICON_HELP, 0},
    {849, CONST_KEY_OPEN_INVENTORY, PREF_WINDOW_ICON_INVENTORY, NEEDS_CHARACTER | NEEDS_BAGS},
    {850, CONST_KEY_OPEN_WORLD_MAP, PREF_WINDOW_ICON_WORLD_MAP, 0},
    {851, CONST_KEY_OPEN_MAP, PREF_WINDOW_ICON_MAP, NEEDS_WORLD},
    {852, CONST_KEY_OPEN_OBSERVE, PREF_WINDOW_ICON_OBSERVE, EXISTS_FOR_PLAYER | NEEDS_OUTPOST},
    {853, CONST_KEY_OPEN_OBSERVE, PREF_WINDOW_ICON_OBSERVE, EXISTS_FOR_OBSERVER},
    {854, CONST_KEY_OPEN_OPTIONS, PREF_WINDOW_ICON_OPTIONS, 0},
    {855, CONST_KEY_OPEN_PARTY, PREF_WINDOW_ICON_PARTY, EXISTS_IN_GAME},
    {47732, CONST_KEY_OPEN_PARTY, PREF_WINDOW_ICON_PARTY, EXISTS_IN_OUTPOST | NEEDS_SEVERAL_PARTIES},
    {856, CONST_KEY_OPEN_QUESTS, PREF_WINDOW_ICON_QUESTS, NEEDS_CHARACTER},
    {1151, CONST_KEY_OPEN_SCORE, PREF_WINDOW_ICON_SCORES, NEEDS_SCORES},
};

bool IsTeamMatch() {
    return MissionCliGetMap() == MISSION_MAP_GAME && (MissionCliGetMapFlags() & MISSION_IS_TEAM_MAP);
}

// A team match counts as having scores even while the list of teams is still empty.
bool HasScores() { return IsTeamMatch() || !CharCliScoreGetTeams().empty(); }

}  // namespace

const CodedChar * StartMenuItemGetText(StartMenuItem item) {
    constexpr TextId TEXT_CHAPTER_5_SKILLS{78943};
    if (!VERIFY(item < START_MENU_ITEMS)) return nullptr;
    const bool isChapter5Skills = item == START_MENU_SKILLS && MissionCliIsChapter5Map();
    return TextEncode(isChapter5Skills ? TEXT_CHAPTER_5_SKILLS : TextId{ITEMS[item].text});
}

u32 StartMenuItemGetAction(StartMenuItem item) {
    return VERIFY(item < START_MENU_ITEMS) ? ITEMS[item].action : u32{CONST_KEY_TERM};
}

bool StartMenuItemExists(StartMenuItem item) {
    if (!VERIFY(item < START_MENU_ITEMS)) return false;
    const u32 requirements = ITEMS[item].requirements;
    const MissionMap map = MissionCliGetMap();
    const bool isObserver = MissionCliIsObserver();
    // A condition counts only if its bit is set. For an observer, START_MENU_OBSERVE fails at
    // EXISTS_FOR_PLAYER, while START_MENU_OBSERVE_STOP passes.
    return !((requirements & EXISTS_IN_GAME && map != MISSION_MAP_GAME) ||
             (requirements & EXISTS_IN_OUTPOST && map != MISSION_MAP_OUTPOST) ||
             (requirements & EXISTS_FOR_OBSERVER && !isObserver) ||
             (requirements & EXISTS_FOR_PLAYER && isObserver));
}

bool StartMenuItemIsEnabled(StartMenuItem item) {
    if (!VERIFY(item < START_MENU_ITEMS)) return false;
    const u32 requirements = ITEMS[item].requirements;
    const MissionMap map = MissionCliGetMap();
    // Works like the test above. The bags are missing only in a game map of chapter 5, so in its
    // outposts the inventory stays enabled.
    return !((requirements & NEEDS_OUTPOST && map != MISSION_MAP_OUTPOST) ||
             (requirements & NEEDS_CHARACTER && MissionCliIsObserver()) ||
             (requirements & NEEDS_WORLD && MissionCliGetMapType() == MISSION_TYPE_GUILD_HALL) ||
             (requirements & NEEDS_SEVERAL_PARTIES && MissionCliGetMapFlags() & MISSION_IS_ONE_PARTY) ||
             (requirements & NEEDS_SCORES && !HasScores()) ||
             (requirements & NEEDS_BAGS && map == MISSION_MAP_GAME && MissionCliIsChapter5Map()));
}

// The party search needs a party as well, which the requirement bits do not cover.
bool StartMenuItemIsUsable(StartMenuItem item) {
    return StartMenuItemExists(item) && StartMenuItemIsEnabled(item) &&
           (item != START_MENU_PARTY_SEARCH || PartyCliGetPartyId());
}

StartMenuItem StartMenuFindItemByKey(u32 action, u32 * cursor) {
    // The cursor is the number of matches already returned, and that many are skipped. For
    // CONST_KEY_OPEN_PARTY the first call returns START_MENU_PARTY and sets it to 1. The second
    // skips that one, returns START_MENU_PARTY_SEARCH and sets it to 2. The third finds nothing
    // and leaves it at 2.
    u32 skipCount = *cursor;
    for (u32 item = 0; item < START_MENU_ITEMS; ++item) {
        if (ITEMS[item].action != action || skipCount-- > 0) continue;
        ++*cursor;
        return static_cast<StartMenuItem>(item);
    }
    return START_MENU_ITEMS;
}

// --- icons

bool StartMenuIconIsPlaced(StartMenuItem item) {
    // Items that share a placement give the same answer here, so callers must also ask whether the
    // item exists.
    return VERIFY(item < START_MENU_ITEMS) && !PrefIsWindowDefault(ITEMS[item].pref);
}

static FrameId RecreateIcon(StartMenuItem item, FrameId view, u32 childCode) {
    // The old icon goes first, so that two frames never have the same child code.
    if (const FrameId oldIcon = FrameGetChild(view, childCode)) FrameDestroy(oldIcon);
    return FrameCreate(view, FRAME_STYLE_NONE, childCode, StartMenuIconProc, &item);
}

void StartMenuIconCreate(StartMenuItem item, FrameId view, u32 childCode) {
    if (!VERIFY(item < START_MENU_ITEMS)) return;
    if (const FrameId icon = RecreateIcon(item, view, childCode)) UiApplyPlacement(icon, ITEMS[item].pref);
}

// Returns the edge that is closest, or none if the centre is closer.
static FrameAnchors FindAnchor(f32 position, f32 length, f32 parentLength, FrameAnchors lowAnchor,
                               FrameAnchors highAnchor) {
    // With a parent of 1000 and a length of 20, position 100 is 100 from the low edge, 880 from
    // the high one and 390 from the centre, so the low anchor wins. At position 400 the centre is
    // only 90 away, and there is no anchor. A tie between the edges goes to the low one.
    const f32 highDistance = parentLength - position - length,
              middleDistance = std::abs(position + length / 2 - parentLength / 2);
    if (middleDistance < std::min(position, highDistance)) return FRAME_ANCHOR_NONE;
    return position <= highDistance ? lowAnchor : highAnchor;
}

void StartMenuIconDrop(StartMenuItem item, FrameId view, u32 childCode, const Coord2f & point) {
    if (!VERIFY(item < START_MENU_ITEMS)) return;
    const FrameId icon = RecreateIcon(item, view, childCode);
    if (!icon) return;
    const Coord2f size = FrameCalcSize(icon), viewSize = FrameGetGeometry(view).size;
    // Each axis is decided on its own, so an icon can be anchored to a corner, to one edge or to
    // none.
    FrameSetRectAnchored(icon, point, size,
                         FindAnchor(point.x, size.x, viewSize.x, FRAME_ANCHOR_LEFT, FRAME_ANCHOR_RIGHT) |
                             FindAnchor(point.y, size.y, viewSize.y, FRAME_ANCHOR_BOTTOM, FRAME_ANCHOR_TOP));
    PrefPlacement placement = {};
    // The placement is made from the icon's position after it has been anchored, not from `point`.
    PrefWindowFromPlacement(ITEMS[item].pref, FrameGetPosition(icon), &placement);
    placement.flags |= PREF_PLACEMENT_SHOWN;
    PrefSetWindow(ITEMS[item].pref, placement);
}

void StartMenuIconRemove(StartMenuItem item, FrameId view, u32 childCode) {
    if (!VERIFY(item < START_MENU_ITEMS)) return;
    if (const FrameId icon = FrameGetChild(view, childCode)) FrameDestroy(icon);
    // An icon exists only while its placement is not the default.
    PrefSetWindow(ITEMS[item].pref, {.flags = PREF_PLACEMENT_SHOWN | PREF_PLACEMENT_DEFAULT});
}
