#include "qv/char/chcliquest.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/chcliquest.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <cmath>
#include <map>
#include <string>
#include <vector>

namespace {

struct Quest {
    std::u16string category, name;
    u32 flags = 0;
    QuestMarker marker = {};
    std::u16string description, objectives, giverLocation;  // details
    u32 giverMap = NO_MAP;                                  // of the quest giver
};
struct ObjectiveRecord {
    u32 id;
    u32 flags;
    std::u16string text;
};
struct Quests {
    static constexpr Topic TOPIC = TOPIC_CHCLIQUEST;

    std::map<u32, Quest> quests;
    u32 activeQuest = QUESTS;
    std::vector<ObjectiveRecord> objectives;
};

}  // namespace

static Quest * FindQuest(u32 quest) {
    auto & quests = TopicState<Quests>().quests;
    const auto it = quests.find(quest);
    return it == quests.end() ? nullptr : &it->second;
}
static ObjectiveRecord * FindObjective(u32 objective) {
    auto & objectives = TopicState<Quests>().objectives;
    const auto it = std::find_if(objectives.begin(), objectives.end(),
                                 [=](const ObjectiveRecord & entry) { return entry.id == objective; });
    return it == objectives.end() ? nullptr : &*it;
}

// --- messages ---

static bool IsValidPosition(const QuestPosition & position) {
    const Coord2f & point = position.point;
    return position.map <= MAP_COUNT &&
           (TopicIsValidPoint(point) || (std::isinf(point.x) && std::isinf(point.y)));
}
static QuestMarker MakeMarker(u32 quest, const QuestPosition & position, u32 flags) {
    return {quest, {position.point.x, position.point.y, position.plane}, position.map, flags};
}

static void OnQuest(const QuestMsg & message) {
    auto & quests = TopicState<Quests>().quests;
    if (!TOPIC_CHECK(message.quest < QUESTS && IsValidPosition(message.position)) ||
        !TOPIC_CHECK(TopicIsValidText(message.category) && TopicIsValidText(message.name)) ||
        !TOPIC_CHECK(quests.size() < MAX_QUESTS_IN_LOG || quests.contains(message.quest)))
        return;
    const bool isNew = !quests.contains(message.quest);
    Quest & quest = quests[message.quest];
    quest.category = message.category;
    quest.name = message.name;
    quest.flags = (message.flags & ~QUEST_HAS_DETAIL) | (quest.flags & QUEST_HAS_DETAIL);
    quest.marker = MakeMarker(message.quest, message.position, quest.flags);
    FrameBroadcast(QuestAdded{quest.marker, isNew});
}

static void OnQuestDetail(const QuestDetailMsg & message) {
    Quest * quest = FindQuest(message.quest);
    if (!TOPIC_CHECK(quest && message.giverMap <= MAP_COUNT) ||
        !TOPIC_CHECK(TopicIsValidText(message.giverLocation) && TopicIsValidText(message.objectives) &&
                     TopicIsValidText(message.description)))
        return;
    quest->giverLocation = message.giverLocation;
    quest->objectives = message.objectives;
    quest->description = message.description;
    quest->giverMap = message.giverMap;
    quest->flags |= QUEST_HAS_DETAIL;
    FrameBroadcast(QuestDetailChanged{message.quest});
}

static void OnQuestRemoved(const QuestRemovedMsg & message) {
    Quests & state = TopicState<Quests>();
    if (!state.quests.erase(message.quest)) return;
    if (state.activeQuest == message.quest) state.activeQuest = QUESTS;  // none
    FrameBroadcast(QuestRemoved{message.quest});
}

static void OnQuestActivated(const QuestActiveMsg & message) {
    Quest * quest = FindQuest(message.quest);
    if (!TOPIC_CHECK(quest && IsValidPosition(message.position))) return;
    TopicState<Quests>().activeQuest = message.quest;
    quest->marker = MakeMarker(message.quest, message.position, quest->flags);
    FrameBroadcast(QuestActivated{quest->marker});
}

static void OnQuestDone(const QuestDoneMsg & message) {
    Quest * quest = FindQuest(message.quest);
    if (!TOPIC_CHECK(quest && IsValidPosition(message.position))) return;
    quest->flags |= QUEST_IS_DONE;
    quest->marker = MakeMarker(message.quest, message.position, quest->flags);
    FrameBroadcast(QuestDone{quest->marker});
}

static void OnObjective(const ObjectiveMsg & message) {
    auto & objectives = TopicState<Quests>().objectives;
    if (!TOPIC_CHECK(TopicIsValidText(message.text) && *message.text) ||
        !TOPIC_CHECK(!FindObjective(message.objective)) ||
        !TOPIC_CHECK(objectives.size() < MAX_QUESTS_IN_LOG))
        return;
    objectives.push_back({message.objective, message.flags, message.text});
    FrameBroadcast(ObjectiveAdded{message.objective, TopicCodedText(message.text), message.flags});
}
static void OnObjectiveDone(const ObjectiveDoneMsg & message) {
    ObjectiveRecord * objective = FindObjective(message.objective);
    if (!TOPIC_CHECK(objective)) return;
    objective->flags |= OBJECTIVE_IS_DONE;
    FrameBroadcast(ObjectiveDone{message.objective});
}
static void OnObjectiveText(const ObjectiveTextMsg & message) {
    ObjectiveRecord * objective = FindObjective(message.objective);
    if (!TOPIC_CHECK(objective && TopicIsValidText(message.text) && *message.text)) return;
    objective->text = message.text;
    FrameBroadcast(ObjectiveChanged{message.objective});
}

static constexpr MsgDef SENT[] = {MsgSent<QuestAbandon>(), MsgSent<QuestDetailRequest>(),
                                  MsgSent<QuestClearActive>(), MsgSent<QuestSetActive>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnQuest>(),         MsgReceived<OnQuestDetail>(),
                                      MsgReceived<OnQuestRemoved>(),  MsgReceived<OnQuestActivated>(),
                                      MsgReceived<OnQuestDone>(),     MsgReceived<OnObjective>(),
                                      MsgReceived<OnObjectiveDone>(), MsgReceived<OnObjectiveText>()};
const TopicMessages CHCLIQUEST_MESSAGES = {SENT, RECEIVED};

// --- quests ---

i32 CharCliQuestEnum(u32 * cursor) {
    const auto & quests = TopicState<Quests>().quests;
    const auto next = quests.lower_bound(*cursor);
    if (next == quests.end()) return -1;
    *cursor = next->first + 1;
    return static_cast<i32>(next->first);
}

bool CharCliQuestGetInfo(u32 id, QuestInfo * info) {
    const Quest * quest = FindQuest(id);
    if (!quest) return false;
    *info = {TopicCodedText(quest->category.c_str()), TopicCodedText(quest->name.c_str()), quest->flags};
    return true;
}

bool CharCliQuestGetDetail(u32 id, QuestDetail * detail) {
    const Quest * quest = FindQuest(id);
    if (!quest || !(quest->flags & QUEST_HAS_DETAIL)) return false;
    *detail = {TopicCodedText(quest->description.c_str()), TopicCodedText(quest->objectives.c_str()),
               TopicCodedText(quest->giverLocation.c_str()), quest->giverMap};
    return true;
}

bool CharCliQuestGetActive(QuestMarker * marker) {
    const Quest * quest = FindQuest(TopicState<Quests>().activeQuest);
    if (quest) *marker = quest->marker;
    return quest != nullptr;
}

bool CharCliQuestRequestDetail(u32 quest) {
    return FindQuest(quest) && TopicSend(QuestDetailRequest{.quest = quest});
}
bool CharCliQuestAbandon(u32 quest) { return FindQuest(quest) && TopicSend(QuestAbandon{.quest = quest}); }

void CharCliQuestSetActive(u32 id) {
    const Quest * quest = FindQuest(id);
    if (!quest) return;
    TopicState<Quests>().activeQuest = id;
    TopicSend(QuestSetActive{.quest = id});
    // Broadcast even if the quest has no position yet, because the maps still show the previous quest's marker.
    FrameBroadcast(QuestMarkerChanged{quest->marker});
}
void CharCliQuestClearActive() {
    TopicState<Quests>().activeQuest = QUESTS;  // none
    TopicSend(QuestClearActive{});
    FrameBroadcast(ActiveQuestCleared{});
}

// --- objectives ---

i32 CharCliObjectiveEnum(u32 * cursor) {
    const auto & objectives = TopicState<Quests>().objectives;
    return *cursor < objectives.size() ? static_cast<i32>(objectives[(*cursor)++].id) : -1;
}

bool CharCliObjectiveGet(u32 id, Objective * objective) {
    const ObjectiveRecord * record = FindObjective(id);
    if (!record) return false;
    *objective = {TopicCodedText(record->text.c_str()), record->flags};
    return true;
}
