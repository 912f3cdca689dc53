// chcliquest.h - the character's quests, and the objectives of the current mission.
//
// The server sends the names of all quests, and the details of a quest on request. One quest can be active: its
// marker is shown on the maps.
#pragma once
#include "qv/state/topictypes.h"

enum QuestFlag : u32 {
    QUEST_HAS_DETAIL = 0x1,  // set by the client
    QUEST_IS_DONE = 0x2,     // all objectives are complete; the reward is waiting
    QUEST_IS_GUIDE = 0x4,    // listed first
    QUEST_NOT_ABANDONABLE = 0x8,
    QUEST_IS_MAP_BOUND = 0x10,  // ends with the visit to this map
    QUEST_IS_STORY = 0x20,
    QUEST_IS_REGIONAL = 0x40,  // its category is a region
};

struct QuestInfo {               // texts are null if there are none
    const CodedChar * category;  // null, as all of these: none
    const CodedChar * name;
    u32 flags;
};
struct QuestDetail {
    const CodedChar * description;
    const CodedChar * objectives;     // each begins with "{s}", or with "{sc}" if it is complete
    const CodedChar * giverLocation;  // of the NPC who gave the quest
    u32 giverMap;                     // or NO_MAP
};

struct QuestMarker {
    u32 quest;
    MapPoint point;
    u32 map, flags;
};

// Start with cursor 0; -1 at the end. Sorted by id.
i32 CharCliQuestEnum(u32 * cursor);
bool CharCliQuestGetInfo(u32 quest, QuestInfo * info);
// False: not received; QuestDetailChanged follows a request.
bool CharCliQuestGetDetail(u32 quest, QuestDetail * detail);
bool CharCliQuestGetActive(QuestMarker * marker);  // false: no quest is active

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
i32 CharCliObjectiveEnum(u32 * cursor);  // in the order of arrival
bool CharCliObjectiveGet(u32 id, Objective * objective);

// --- events ---

struct QuestAdded {
    QuestMarker marker;
    bool isNew = true;  // false: a known quest has changed
};
struct QuestDetailChanged {
    u32 quest;
};
struct ActiveQuestCleared {};
struct QuestMarkerChanged {  // of the active quest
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
