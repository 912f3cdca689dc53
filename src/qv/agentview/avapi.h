// avapi.h - agent views, the visible side of agents: the interface for the rest of the game.
//
// engine/agent has the positions and movement of agents. Each visible agent also has a view: a model that moves,
// fights and speaks. The state of characters, gadgets and items (qv/char, qv/gadget, qv/item) creates and destroys
// the views. The game view updates (AvSimulate) and draws them (AvAnimate) once per frame. Windows read names,
// positions and targets here. avchar.h has the events of characters, avobject.h those of gadgets and items.
//
// For an agent without a view, getters return 0 or null, unless their comment says otherwise.
//
// Event thread only.
#pragma once
#include "engine/map/map.h"
#include "engine/model/model.h"
#include "qv/char/chcli.h"
#include "qv/state/topictypes.h"

// --- Start, frames and shutdown ---------------------------------------------------------------------

void AvInit();      // after a map has been loaded
void AvShutdown();  // before the map is closed; removes all agents and views
void AvSimulate(f32 seconds);
// Appends the models to draw. viewStart and viewCount: the range of the agents' own models in the list.
void AvAnimate(f32 seconds, TArray<HGrModel> * renderables, u32 * viewStart, u32 * viewCount);

void AvSetCamera(const Coord3f & eye, const Coord3f & target);
f32 AvCameraDistance(const Coord3f & point);

void AvHide();  // counts: each AvHide needs an AvShow, even on another map
void AvShow();
bool AvIsShown();
void AvCinematicBegin();  // hides names, and makes all agents opaque
void AvCinematicEnd();

u32 AvGetShadowPref();  // 0 to 4
void AvSetShadowPref(u32 detail);
// Whether other players in towns have full detail. Applies to models that are created later.
bool AvGetPlayerResolutionPref();
void AvSetPlayerResolutionPref(bool isFull);
void AvSetSkillTextFlag(bool isOn);  // floating numbers show the skill's name

// --- Creating and destroying views ------------------------------------------------------------------

void AvCreateChar(u32 agent, u32 charClass);
void AvCreateCharPlayer(u32 agent, u32 charClass, PlayerId player);
void AvDestroyChar(u32 agent);
void AvCreateGadget(u32 agent, u32 gadget);
void AvDestroyGadget(u32 agent);
void AvCreateItem(u32 agent, u32 item);

// --- Queries ----------------------------------------------------------------------------------------

enum AvType : u32 {
    AV_TYPE_NONE,
    AV_TYPE_CHAR = 0xDB,  // the bits of all allegiances
    AV_TYPE_GADGET = 0x200,
    AV_TYPE_ITEM = 0x400,
};

// Selects views: a combination of types and the bits below.
using AvMask = u32;
constexpr AvMask AvAllegianceMask(CharAllegiance allegiance) {
    return allegiance <= CHAR_ANIMAL ? 1u << (allegiance - 1)
           : allegiance <= CHAR_ALLY ? 1u << allegiance
                                     : 1u << (allegiance + 1);
}
constexpr AvMask AvMaskExcludeDead(CharAllegiance allegiance) { return 0x400u << allegiance; }
constexpr AvMask AV_MASK_EXCLUDE_DEAD = 0x1F800;
constexpr AvMask AvMaskExcludeLiving(CharAllegiance allegiance) { return 0x20000u << allegiance; }
constexpr AvMask AV_MASK_MARKED = 0x4;               // NPCs with a marker, of any allegiance
constexpr AvMask AV_MASK_HENCHMEN = 0x20;            // of any allegiance
constexpr AvMask AV_MASK_PLAYERS = 0x100;            // of any allegiance
constexpr AvMask AV_MASK_NO_USED_CORPSES = 0x20000;  // corpses that skills have used already
constexpr AvMask AV_MASK_NO_FOREIGN_ITEMS = 0x1000000;
constexpr AvMask AV_MASK_NO_FOCUS = 0x2000000;
constexpr AvMask AV_MASK_DEAD_LAST = 0x4000000;     // dead agents only if there are no others
constexpr AvMask AV_MASK_NEUTRAL_LAST = 0x8000000;  // likewise
static_assert((AvAllegianceMask(CHAR_SELF) | AvAllegianceMask(CHAR_ANIMAL) | AvAllegianceMask(CHAR_ENEMY) |
               AvAllegianceMask(CHAR_ALLY) | AvAllegianceMask(CHAR_MINION) |
               AvAllegianceMask(CHAR_NEUTRAL)) == AV_TYPE_CHAR);

bool AvValidate(u32 agent);  // the agent exists and has a view
AvType AvGetType(u32 agent);
Coord3f AvGetPosition(u32 agent);
Coord2f AvGetFacing(u32 agent);
Coord3f AvGetVelocity(u32 agent);
f32 AvGetHeight(u32 agent);
bool AvFilter(u32 agent, AvMask mask);
void AvUpdateName(u32 agent);               // updates the name plate
void AvSetBaseAlpha(u32 agent, u32 alpha);  // 0 to 255
// Returns the agent at a point of the screen, or 0. screen: -1 to 1 from the bottom left. namedAgent: the agent whose
// name is there, or 0; only characters in front of it cover the name.
u32 AvPick(AvMask mask, const Coord2f & screen, u32 namedAgent = 0);
void AvEnumAgents(AvMask mask, TArray<u32> * agents);                             // appends
void AvEnumAgentsInRect(const Rect2f & rect, AvMask mask, TArray<u32> * agents);  // appends

// --- Focus: the agent that the camera follows -------------------------------------------------------

u32 AvGetFocusAgent();
u32 AvGetFocusMarker();
void AvSetFocus(u32 agent);
void AvSetFocusMarker(u32 marker);  // for observers: a position instead of an agent

// Name plates are shown for all agents in the name mask, and for those nearby in the detail mask.
void AvSetNameMask(AvMask mask);
void AvSetDetailMask(AvMask mask);

// --- Targets ----------------------------------------------------------------------------------------

u32 AvTargetNearest(AvMask mask);  // the AvTarget... functions select a target and return it, or 0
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
void AvSelectSetCursor(const MapPos * point);  // marks the player's destination; null: removes the mark
void AvSelectSetAutoScore(bool isOn);
void AvSelectSetAutoNearest(bool isOn);

// --- Flags on the ground: positions for heroes ------------------------------------------------------

constexpr u32 AV_FLAGS = 8;
void AvFlagPlace(u32 flag, const MapPos & point);
bool AvFlagRemove(u32 flag);  // false: there was none

// --- Map --------------------------------------------------------------------------------------------

enum AvMapKind : u32 {
    AV_MAP_OUTPOST,
    AV_MAP_GAME,
    AV_MAP_NONE,
};
AvMapKind AvGetMapKind();
u32 AvGetMapFlags();  // of the map's row
u32 AvGetMapType();
Coord3f AvMapPoint(const MapPos & point);  // with the altitude of its plane

// The player's explored trail: a marker, or 0, for each square of 1152 x 1152 units (fx/avfootprint.h).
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
    u32 kind;  // 0: damage or healing, 1: without colours, 2: a gain
    const CodedChar * caption;
    u32 captionStyle;  // of the caption
    u32 skill;
    u32 shownParts;  // 1 the skill's icon, 2 the caption
    u32 source;      // the agent that caused it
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
struct NamePlate {
    u32 agent;
    bool isAlwaysShown;  // always shown, not just near the player
    const CodedChar * text;
    i32 depth;  // -4: under the mouse, -5: target, -6: others
    u32 color;
    u32 textStyle;
    bool isHovered;  // under the mouse: shows the second line
    const CodedChar * text2;
    u32 color2;
    u32 textStyle2;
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
    u32 autoTarget;
    bool hasAutomaticChanged;
    u32 manualTarget;
    bool hasManualChanged;
};
struct FocusChanged {  // the camera follows another agent
    u32 agent;
};
struct MarkerFocused {  // for observers
    u32 marker;
    MapPoint point;
    u32 color;
};
