// avapi.h - agents as they are seen: what the rest of the game asks of the views, and tells them.
//
// The server's agents stand in engine/agent. Each one that can be seen has a view: a model on the ground that moves,
// fights and speaks. The clients of characters, gadgets and items make and destroy the views as agents come and go; the
// game view lets them live once a frame (AvSimulate), and draws them (AvAnimate). Windows read names, places and
// targets here. What characters do and suffer is told in avchar.h, what things do in avthing.h.
//
// An agent without a view answers with nothing: 0, null, or what is said at the call.
//
// Everything belongs to the event thread.
#pragma once
#include "engine/map/map.h"
#include "engine/model/model.h"
#include "qv/char/chcli.h"
#include "qv/state/topictypes.h"

// --- Life -------------------------------------------------------------------------------------------

void AvInit();      // when a map is there
void AvShutdown();  // before it goes: all agents and their views
void AvSimulate(f32 seconds);
// Appends what is to be drawn. viewStart and viewCount: which part of the list is the agents' own models.
void AvAnimate(f32 seconds, TArray<HGrModel> * renderables, u32 * viewStart, u32 * viewCount);

void AvSetCamera(const Coord3f & eye, const Coord3f & target);
f32 AvCameraDistance(const Coord3f & point);

void AvHide();  // counts: who hides them shows them again, also on another map
void AvShow();
bool AvIsShown();
void AvCinematicBegin();  // hidden names, and nobody is translucent
void AvCinematicEnd();

enum AvPref : u32 {
    AV_PREF_SHADOWS,  // 0 to 4
};
u32 AvPrefGet(AvPref pref);
void AvPrefSet(AvPref pref, u32 value);
void AvSetSkillTextFlag(bool isOn);  // floating numbers tell the skill's name

// --- Making views: from the clients' own agents -----------------------------------------------------

void AvCreateChar(u32 agent, u32 charClass);
void AvCreateCharPlayer(u32 agent, u32 charClass, PlayerId player);
void AvDestroyChar(u32 agent);
void AvCreateGadget(u32 agent, u32 gadget);
void AvDestroyGadget(u32 agent);
void AvCreateItem(u32 agent, u32 item);

// --- Who is there -----------------------------------------------------------------------------------

enum AvType : u32 {
    AV_TYPE_NONE,
    AV_TYPE_CHAR = 0xDB,  // all allegiances
    AV_TYPE_GADGET = 0x200,
    AV_TYPE_ITEM = 0x400,
};

// Which views are meant: types, with the bits below.
using AvMask = u32;
constexpr AvMask AvAllegianceMask(CharAllegiance allegiance) {
    return allegiance <= CHAR_ANIMAL ? 1u << (allegiance - 1)
           : allegiance <= CHAR_ALLY ? 1u << allegiance
                                     : 1u << (allegiance + 1);
}
constexpr AvMask AvMaskNoDead(CharAllegiance allegiance) { return 0x400u << allegiance; }
constexpr AvMask AV_MASK_NO_DEAD = 0x1F800;
constexpr AvMask AvMaskNoLiving(CharAllegiance allegiance) { return 0x20000u << allegiance; }
constexpr AvMask AV_MASK_MARKED = 0x4;  // these three whatever their allegiance
constexpr AvMask AV_MASK_HENCHMEN = 0x20;
constexpr AvMask AV_MASK_PLAYERS = 0x100;
constexpr AvMask AV_MASK_NO_USED_DEAD = 0x20000;  // corpses that serve no more
constexpr AvMask AV_MASK_NO_FOREIGN_ITEMS = 0x1000000;
constexpr AvMask AV_MASK_NO_FOCUS = 0x2000000;
constexpr AvMask AV_MASK_DEAD_LAST = 0x4000000;  // these two: others are preferred
constexpr AvMask AV_MASK_NEUTRAL_LAST = 0x8000000;
static_assert((AvAllegianceMask(CHAR_SELF) | AvAllegianceMask(CHAR_ANIMAL) | AvAllegianceMask(CHAR_ENEMY) |
               AvAllegianceMask(CHAR_ALLY) | AvAllegianceMask(CHAR_MINION) |
               AvAllegianceMask(CHAR_NEUTRAL)) == AV_TYPE_CHAR);

bool AvValidate(u32 agent);  // it has a view, and is still there
AvType AvGetType(u32 agent);
Coord3f AvGetPosition(u32 agent);
Coord2f AvGetFacing(u32 agent);
Coord3f AvGetVelocity(u32 agent);
f32 AvGetHeight(u32 agent);
bool AvFilter(u32 agent, AvMask mask);
void AvNameChanged(u32 agent);                         // what is written over it
void AvSetBaseAlpha(u32 agent, u32 alpha);             // 0 to 255
u32 AvPick(AvMask mask, const Coord2f & screen);       // -1 to 1 from the bottom left; 0: nobody
void AvEnumAgents(AvMask mask, TArray<u32> * agents);  // these two append
void AvEnumAgentsInRect(const Rect2f & rect, AvMask mask, TArray<u32> * agents);

// --- Whom the camera follows ------------------------------------------------------------------------

u32 AvGetFocusAgent();
u32 AvGetFocusMarker();
void AvSetFocus(u32 agent);
void AvSetFocusMarker(u32 marker);  // of observers: a place in the place of an agent

// Whose names are shown: everybody's of the first mask, and those near of the second.
void AvSetNameMask(AvMask mask);
void AvSetDetailMask(AvMask mask);

// --- Targets ----------------------------------------------------------------------------------------

u32 AvTargetNearest(AvMask mask);  // these five choose, and give the agent, or 0
u32 AvTargetNext(AvMask mask);
u32 AvTargetPrevious(AvMask mask);
u32 AvTargetRight(AvMask mask);
u32 AvTargetLeft(AvMask mask);
void AvTargetClear();

u32 AvSelectGetTarget();  // the manual one, else the automatic one
u32 AvSelectGetManualTarget();
u32 AvSelectGetAutoTarget();
u32 AvSelectGetHover();
void AvSelectSetTarget(u32 agent);
void AvSelectSetHover(u32 agent);
void AvSelectSetCursor(const MapPos * point);  // where the player goes; null: it vanishes
void AvSelectSetAutoScore(bool isOn);
void AvSelectSetAutoNearest(bool isOn);

// --- Flags on the ground: where heroes stand --------------------------------------------------------

constexpr u32 AV_FLAGS = 8;
void AvFlagPlace(u32 flag, const MapPos & point);
bool AvFlagRemove(u32 flag);  // false: it was not there

// --- The map ----------------------------------------------------------------------------------------

enum AvMapKind : u32 {
    AV_MAP_OUTPOST,
    AV_MAP_GAME,
    AV_MAP_NONE,
};
AvMapKind AvGetMapKind();
u32 AvGetMapFlags();  // of its row
u32 AvGetMapType();
Coord3f AvMapPoint(const MapPos & point);  // on its plane

// Where the player has been: a cell 1152 units wide each, 0 or a point of his way (fx/avfootprint.h).
const u16 * AvGetExploredGrid(u32 * width, u32 * height);

void AvMusicPlayTheme(u32 theme);
void AvWriteLog(const char16_t * fileName);

// --- Events

struct AgentViewCreated {
    u32 agent;
};
struct AgentViewDestroyed {
    u32 agent;
};
struct FloatText {
    u32 agent, kind;
    const CodedChar * text;
    u32 color, style, variant;
};
struct FloatTextClear {
    u32 agent;
};
struct FloatNumber {
    u32 agent;
    u32 kind;
    const CodedChar * caption;
    u32 style;  // of the caption
    u32 skill;
    u32 extra;   // 1 the skill's icon, 2 the caption
    u32 source;  // the agent that caused it
    i32 number;
};
struct FloatNumberClear {
    u32 agent;
};
struct FloatModelText {
    u32 agent;
    const CodedChar * text;
    u32 color, kind, style;
};
struct FloatModelTextClear {
    u32 agent;
};
struct NamePlate {  // what a plate shows
    u32 agent;
    bool isShown;  // also when nothing singles the agent out
    const CodedChar * text;
    i32 depth;  // -4 selected, -5 marked, -6 others
    u32 color;
    u32 extra;
    bool isTarget;  // then it has a second line
    const CodedChar * text2;
    u32 color2;
    u32 extra2;
};
struct NamePlateCreate {
    NamePlate plate;
};
struct NamePlateRemove {
    u32 agent;
};
struct NamePlateChange {
    NamePlate plate;
};
struct AgentNameChanged {
    u32 agent;
};
struct TargetChanged {
    u32 target;  // the manual one, else the automatic one
    bool hasChanged;
    u32 automatic;
    bool hasAutomaticChanged;
    u32 manual;
    bool hasManualChanged;
};
struct FocusChanged {  // whom the camera follows
    u32 agent;
};
struct MarkerFocused {  // of observers alone
    u32 marker;
    MapPoint point;
    u32 color;
};
