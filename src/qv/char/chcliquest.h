// chcliquest.h - quests of the character, and the objectives of the mission that he is in.
//
// The server tells of each quest by name; what it says, and what is to be done, comes when somebody asks for it. One quest
// can be the active one: its marker shows on the maps.
#pragma once
#include "qv/state/topictypes.h"

enum QuestFlag : u32 {
    QUEST_HAS_DETAIL = 0x1,       // the client's own
    QUEST_IS_DONE = 0x2,          // but for the reward
    QUEST_IS_GUIDE = 0x4,         // comes before the others
    QUEST_NOT_ABANDONABLE = 0x8,  // it cannot be given up
    QUEST_IS_MAP_BOUND = 0x10,    // goes with this map
    QUEST_IS_STORY = 0x20,
    QUEST_IS_REGIONAL = 0x40,  // its category is a whole land's
};

struct QuestInfo {
    const CodedChar * category;  // null, as all of these: none
    const CodedChar * name;
    u32 flags;
};
struct QuestDetail {
    const CodedChar * description;
    const CodedChar * objectives;  // each begins with "{s}", or with "{sc}" when it is done
    const CodedChar * location;    // who gave it
    u32 map;                       // MISSIONS: none
};

struct QuestMarker {
    u32 quest;
    MapPoint point;
    u32 map, flags;
};

// A walk begins with a cursor of 0; -1 ends it. Quests come by their numbers.
i32 CharCliQuestEnum(u32 * cursor);
bool CharCliQuestGetInfo(u32 quest, QuestInfo * info);
bool CharCliQuestGetDetail(u32 quest, QuestDetail * detail);  // false: ask for it; QuestDetailChanged tells
bool CharCliQuestGetActive(QuestMarker * marker);             // false: none is active

bool CharCliQuestRequestDetail(u32 quest);
bool CharCliQuestAbandon(u32 quest);
void CharCliQuestSetActive(u32 quest);
void CharCliQuestClearActive();

enum ObjectiveFlag : u32 {
    OBJECTIVE_HAS_BULLET = 0x1,
    OBJECTIVE_IS_DONE = 0x2,
};
struct Objective {
    const CodedChar * text;
    u32 flags;
};
i32 CharCliObjectiveEnum(u32 * cursor);  // in the order in which they came
bool CharCliObjectiveGet(u32 objective, Objective * out);

// --- Events

struct QuestAdded {
    QuestMarker marker;
    bool isNew = true;  // else he had it already, and something of it has changed
};
struct QuestDetailChanged {
    u32 quest;
};
struct ActiveQuestCleared {};  // none is active
struct QuestMarkerChanged {    // of the active one
    QuestMarker marker;
};
struct QuestRemoved {
    u32 quest;
};
struct QuestActivated {
    QuestMarker marker;
};
struct QuestDone {
    QuestMarker marker;
};
struct ObjectiveAdded {
    u32 objective;
    const CodedChar * text;
    u32 flags;
};
struct ObjectiveDone {
    u32 objective;
};
struct ObjectiveChanged {
    u32 objective;
};
