// Quests. New characters start with the first one of their town.
#include "qv/char/chcli.h"
#include "qv/comm/comm.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/chcliquest.h"
#include "qv/state/msg/comm.h"
#include "sandbox/peer/game/combat/gamefight.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/mission/gamemission.h"
#include "sandbox/peer/game/mission/gamequestdata.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include "sandbox/peer/game/people/gametalk.h"
#include "sandbox/peer/game/people/gametownspeople.h"
#include <algorithm>
#include <cmath>
#include <map>
#include <set>

namespace {

constexpr u32 FIRST_QUEST_ID = 101;
constexpr u32 QUEST_COUNT = ArrayLength(QUEST_DATA), NO_QUEST = QUEST_COUNT;

struct QuestState {
    static constexpr Topic TOPIC = TOPIC_CHCLIQUEST;

    std::map<u32, u32> progressByQuest;
    std::set<u32> completedQuests;  // not offered again
    u32 activeQuest = NO_QUEST;
    bool isMissionSelected = false;  // in the quest log, instead of the active quest
    u32 lastObjective = 0;           // added by commands
};
constexpr Coord2f NO_POSITION = {INFINITY, INFINITY};

}  // namespace

static QuestState & GetQuests(GamePlayer & player) { return player.states.Get<QuestState>(); }
static u32 GetFirstQuest(const GamePlayer & player) {
    const auto found = std::ranges::find(FIRST_QUESTS, player.instance->key.map, &GameFirstQuest::town);
    return (found == std::end(FIRST_QUESTS) ? FIRST_QUESTS : found)->quest;
}
static bool IsQuestDone(const QuestState & quests, u32 questIndex) {
    const auto progress = quests.progressByQuest.find(questIndex);
    return progress != quests.progressByQuest.end() &&
           progress->second >= QUEST_DATA[questIndex].requiredCount;
}

static bool IsQuestOffered(const QuestState & quests, u32 questIndex) {
    return QUEST_DATA[questIndex].offerText && !quests.progressByQuest.contains(questIndex) &&
           !quests.completedQuests.contains(questIndex);
}

constexpr const char * SAVE_KEY_COMPLETED_QUESTS = "completed quests";

static void SaveQuests(GamePlayer & player) {
    std::string & savedData = player.character->saveData["quests"];
    savedData = "," + std::to_string(GetQuests(player).activeQuest);
    for (const auto & [questIndex, progress] : GetQuests(player).progressByQuest)
        savedData += "," + std::to_string(questIndex) + "," + std::to_string(progress);
    std::string & completedQuests = player.character->saveData[SAVE_KEY_COMPLETED_QUESTS];
    completedQuests.clear();
    for (const u32 questIndex : GetQuests(player).completedQuests)
        completedQuests += "," + std::to_string(questIndex);
}
static std::vector<u32> ParseNumbers(const std::string & savedData) {  // each after a comma
    std::vector<u32> numbers;
    for (usize comma = savedData.find(','); comma != savedData.npos; comma = savedData.find(',', comma + 1))
        numbers.push_back(static_cast<u32>(std::atoi(savedData.c_str() + comma + 1)));
    return numbers;
}
static u32 ChooseActiveQuest(const QuestState & quests) {
    return quests.progressByQuest.empty() ? NO_QUEST : quests.progressByQuest.begin()->first;
}
static bool LoadQuests(GamePlayer & player) {  // returns false for new characters
    const auto saved = player.character->saveData.find("quests");
    QuestState & quests = GetQuests(player);
    if (saved == player.character->saveData.end()) {
        if (!GameIsPvpCharacter(player)) {
            quests.activeQuest = GetFirstQuest(player);
            quests.progressByQuest = {{quests.activeQuest, 0}};
        }
        return false;
    }
    // the active quest, then pairs of a quest and its progress
    const std::vector<u32> numbers = ParseNumbers(saved->second);
    if (!numbers.empty()) quests.activeQuest = numbers[0];
    for (usize i = 1; i + 1 < numbers.size(); i += 2)
        if (numbers[i] < QUEST_COUNT) quests.progressByQuest[numbers[i]] = numbers[i + 1];
    // NO_QUEST changes with the number of quests.
    if (!quests.progressByQuest.contains(quests.activeQuest)) quests.activeQuest = ChooseActiveQuest(quests);
    const std::vector<u32> completedQuests =
        ParseNumbers(player.character->saveData[SAVE_KEY_COMPLETED_QUESTS]);
    quests.completedQuests = {completedQuests.begin(), completedQuests.end()};
    return true;
}

// --- messages

static const CodedChar * EncodePlain(const std::u16string & text) {
    return TextEncode(TEXT_PLAIN, {{TEXT_STR1, text.c_str()}});
}

// Merchants also offer their goods, as the player may have come for those.
static void ShowQuestDialog(GamePlayer & player, const GameAgent & npc, const std::u16string & text,
                            std::vector<GameDialogOption> options) {
    if (const GameNpcService * const service = GameGetOnlyService(npc))
        options.insert(options.end() - 1, GameMakeServiceOption(*service));
    GameShowDialog(player, npc, GameToUtf8(text.c_str()), std::move(options));
}
static void ShowFinalDialog(GamePlayer & player, const GameAgent & npc, const std::u16string & text) {
    ShowQuestDialog(player, npc, text, {{DIALOG_BYE, "Farewell."}});
}

// Returns the position of the nearest living monster that counts for the quest.
static Coord2f FindNearestMonster(GamePlayer & player, const GameQuestData & quest) {
    GameInstance & instance = *player.instance;
    const GameAgent * const playerAgent = GameFindAgent(instance, player.agentId);
    const Coord2f start =
        playerAgent ? GameGetPosition(instance, *playerAgent) : GameGetMap(instance.key.map).spawn;
    Coord2f nearest = NO_POSITION;
    f32 nearestDistance = INFINITY;
    for (const auto & [id, agent] : GameGetWorld(instance).agents) {
        if (!GameIsMonster(agent) || agent.IsDead() ||
            GameGetSpecies(agent.ownerData - CHAR_OWNER_CLASS) != quest.monsterClass)
            continue;
        const Coord2f position = GameGetPosition(instance, agent);
        const f32 distance = std::hypot(position.x - start.x, position.y - start.y);
        if (distance < nearestDistance) nearest = position, nearestDistance = distance;
    }
    return nearest;
}

// Finds an NPC of the quest, or monsters if npcName is null: their position on this map, or the portal that leads to
// them. Each town with the same map file has the same people, and all explorable areas have the same monsters.
static QuestPosition FindTargetPosition(GamePlayer & player, const GameQuestData & quest,
                                        const char16_t * npcName) {
    const u32 currentMap = player.instance->key.map;
    for (const auto & [id, agent] : GameGetWorld(*player.instance).agents)
        if (npcName && agent.name == npcName)
            return {.point = GameGetPosition(*player.instance, agent), .plane = 0, .map = currentMap};
    // Without an NPC, the target is the nearest map with monsters.
    if (!npcName && GameIsExplorable(currentMap))
        return {.point = FindNearestMonster(player, quest), .plane = 0, .map = currentMap};
    const auto mission = std::ranges::find(GAME_MISSIONS, currentMap, &GameMissionMaps::outpost);
    if (!npcName && mission != std::end(GAME_MISSIONS) && GameIsExplorable(mission->missionMap))
        return {.point = NO_POSITION, .plane = 0, .map = mission->missionMap};
    const GameMap & town = GameGetMap(quest.town);
    for (const GamePortal & portal : GameGetMap(currentMap).portals) {
        const u32 map = GameGetPortalDestination(player, portal);
        const bool hasTarget =
            npcName ? GameIsTown(map) && GameGetMap(map).file == town.file : GameIsExplorable(map);
        if (portal.radius > 0 && hasTarget) return {.point = portal.point, .plane = 0, .map = map};
    }
    return {.point = NO_POSITION, .plane = 0, .map = npcName ? quest.town : town.portals[0].map};
}

// Returns the position of the contact, the monsters, or the giver.
static QuestPosition GetNextTargetPosition(GamePlayer & player, u32 questIndex) {
    const GameQuestData & quest = QUEST_DATA[questIndex];
    QuestPosition target = FindTargetPosition(
        player, quest, IsQuestDone(GetQuests(player), questIndex) ? quest.giverName : quest.contactName);
    // Clients without an active quest show the latest position that they receive.
    if (GetQuests(player).isMissionSelected) target.point = NO_POSITION;
    return target;
}

static void SendQuest(GamePlayer & player, u32 questIndex) {
    const GameQuestData & quest = QUEST_DATA[questIndex];
    QuestMsg msg = {.quest = FIRST_QUEST_ID + questIndex,
                    .flags = quest.flags | (IsQuestDone(GetQuests(player), questIndex) ? QUEST_IS_DONE : 0),
                    .position = GetNextTargetPosition(player, questIndex)};
    GameCopyText(msg.category, EncodePlain(quest.category));
    GameCopyText(msg.name, EncodePlain(quest.name));
    player.Send(msg);
}

static std::u16string DescribeTask(GamePlayer & player, u32 questIndex) {  // with the progress
    const GameQuestData & quest = QUEST_DATA[questIndex];
    const std::string progress = " (" + std::to_string(GetQuests(player).progressByQuest[questIndex]) +
                                 " of " + std::to_string(quest.requiredCount) + ")";
    std::u16string task = quest.task;
    if (quest.requiredCount > 1)  // before the full stop
        task.insert(task.size() - 1, std::u16string(progress.begin(), progress.end()));
    return task;
}

static void SendQuestDetails(GamePlayer & player, u32 questIndex) {
    const GameQuestData & quest = QUEST_DATA[questIndex];
    std::u16string tasks = IsQuestDone(GetQuests(player), questIndex) ? u"{sc}" : u"{s}";
    tasks += DescribeTask(player, questIndex) + u"{s}Return to " + quest.giverName + u".";
    QuestDetailMsg msg = {.quest = FIRST_QUEST_ID + questIndex,
                          .giverMap = FindTargetPosition(player, quest, quest.giverName).map};
    GameCopyText(msg.giverLocation, EncodePlain(quest.giverName));
    GameCopyText(msg.objectives, EncodePlain(tasks));
    GameCopyText(msg.description, EncodePlain(quest.description));
    player.Send(msg);
}

// Shows a marker above NPCs who have something for the player.
static void SendQuestMarker(GamePlayer & player, const GameAgent & agent) {
    constexpr u32 MARKER_OFFER = 0, MARKER_TALK = 1, MARKER_NONE = 8;
    u32 marker = MARKER_NONE;
    for (u32 questIndex = 0; questIndex < QUEST_COUNT; ++questIndex) {
        const bool isRunning = GetQuests(player).progressByQuest.contains(questIndex),
                   isDone = IsQuestDone(GetQuests(player), questIndex);
        if (agent.name == QUEST_DATA[questIndex].giverName && isRunning && isDone) marker = MARKER_TALK;
        if (agent.name == QUEST_DATA[questIndex].giverName && IsQuestOffered(GetQuests(player), questIndex) &&
            marker == MARKER_NONE)
            marker = MARKER_OFFER;
        if (QUEST_DATA[questIndex].contactName && agent.name == QUEST_DATA[questIndex].contactName &&
            isRunning && !isDone)
            marker = MARKER_TALK;
    }
    const bool isQuestNpc = std::ranges::any_of(QUEST_DATA, [&](const GameQuestData & quest) {
        return agent.name == quest.giverName || (quest.contactName && agent.name == quest.contactName);
    });
    if (isQuestNpc)
        player.Send(CharUpdateMsg{.kind = marker == MARKER_NONE ? CHAR_UPDATE_MARKER_END : CHAR_UPDATE_MARKER,
                                  .agent = agent.id,
                                  .value = marker});
}
static void SendQuestMarkers(GamePlayer & player) {
    for (const auto & [id, agent] : GameGetWorld(*player.instance).agents) SendQuestMarker(player, agent);
}

// --- progress

static void UpdateStar(GamePlayer & player) {
    const u32 activeQuest = GetQuests(player).activeQuest;
    GameUncoverQuestTarget(
        player, activeQuest < QUEST_COUNT ? GetNextTargetPosition(player, activeQuest).point : NO_POSITION);
}

static void SendActiveQuest(GamePlayer & player) {
    QuestState & quests = GetQuests(player);
    quests.isMissionSelected = false;
    if (quests.activeQuest < QUEST_COUNT)
        player.Send(QuestActiveMsg{.quest = FIRST_QUEST_ID + quests.activeQuest,
                                   .position = GetNextTargetPosition(player, quests.activeQuest)});
    UpdateStar(player);
}

static void BeginQuest(GamePlayer & player, u32 questIndex) {
    GetQuests(player).progressByQuest[questIndex] = 0;
    GetQuests(player).activeQuest = questIndex;
    SendQuest(player, questIndex);
    SendActiveQuest(player);
    if (std::isfinite(GetNextTargetPosition(player, questIndex).point.x))
        GameSendSystemText(player, "The star on your compass shows the way.");
    SaveQuests(player);
    SendQuestMarkers(player);
}

static void AdvanceQuest(GamePlayer & player, u32 questIndex) {
    if (!GetQuests(player).progressByQuest.contains(questIndex) || IsQuestDone(GetQuests(player), questIndex))
        return;
    const GameQuestData & quest = QUEST_DATA[questIndex];
    const u32 progress = ++GetQuests(player).progressByQuest[questIndex];
    if (quest.requiredCount > 1)
        GameSendSystemText(player, quest.monsterName + (": " + std::to_string(progress)) + " of " +
                                       std::to_string(quest.requiredCount));
    if (IsQuestDone(GetQuests(player), questIndex)) {
        player.Send(QuestDoneMsg{.quest = FIRST_QUEST_ID + questIndex,
                                 .position = GetNextTargetPosition(player, questIndex)});
        GameSendSystemText(player, GameToUtf8(quest.name) + ": return to " + GameToUtf8(quest.giverName) +
                                       " for your reward.");
    } else {
        SendQuest(player, questIndex);  // the star moves to the next monster
    }
    UpdateStar(player);
    SendQuestDetails(player, questIndex);
    SaveQuests(player);
    SendQuestMarkers(player);
}

// Selects another active quest.
static void RemoveQuest(GamePlayer & player, u32 questIndex) {
    QuestState & quests = GetQuests(player);
    quests.progressByQuest.erase(questIndex);
    player.Send(QuestRemovedMsg{.quest = FIRST_QUEST_ID + questIndex});
    if (quests.activeQuest == questIndex) quests.activeQuest = ChooseActiveQuest(quests);
    SendActiveQuest(player);
    SaveQuests(player);
    SendQuestMarkers(player);
}

// Players who decline a quest hear the NPC's normal text.
bool GameTalkAboutQuests(GamePlayer & player, const GameAgent & npc) {
    const GameAgent::Proc otherSubjects = GameGetOnlyService(npc) ? nullptr : npc.onTalk;
    for (u32 questIndex = 0; questIndex < QUEST_COUNT; ++questIndex) {
        const GameQuestData & quest = QUEST_DATA[questIndex];
        const bool isRunning = GetQuests(player).progressByQuest.contains(questIndex),
                   isDone = IsQuestDone(GetQuests(player), questIndex);
        if (quest.contactName && npc.name == quest.contactName && isRunning && !isDone) {
            ShowFinalDialog(player, npc, quest.contactText);
            AdvanceQuest(player, questIndex);
            return true;
        }
        if (npc.name == quest.giverName && isRunning && isDone) {
            const auto first = std::ranges::find(FIRST_QUESTS, questIndex, &GameFirstQuest::quest);
            const bool offersNextQuest =
                first != std::end(FIRST_QUESTS) && IsQuestOffered(GetQuests(player), first->nextQuest);
            GetQuests(player).completedQuests.insert(questIndex);
            RemoveQuest(player, questIndex);
            GameGiveReward(player, u"Quest complete: " + std::u16string(quest.name), quest.experience,
                           quest.gold);
            // After the reward: a new level can open a window, which would hide the text.
            ShowFinalDialog(player, npc,
                            std::u16string(quest.rewardText) +
                                (offersNextQuest ? first->nextQuestHint : u""));
            GameGainTitlePoints(player, TITLE_OATHS, 1);
            return true;
        }
    }
    // New quests come last, or they would keep players from finishing those that they have.
    for (u32 questIndex = 0; questIndex < QUEST_COUNT; ++questIndex) {
        const GameQuestData & quest = QUEST_DATA[questIndex];
        if (npc.name == quest.giverName && IsQuestOffered(GetQuests(player), questIndex)) {
            ShowQuestDialog(player, npc, quest.offerText,
                            {{DIALOG_QUEST, "Leave it to me.",
                              [questIndex](GamePlayer & taker, GameAgent &) {
                                  GameCloseDialog(taker);
                                  if (!GetQuests(taker).progressByQuest.contains(questIndex))
                                      BeginQuest(taker, questIndex);
                              }},
                             {DIALOG_BYE, "Not now.", otherSubjects}});
            return true;
        }
    }
    // The giver of an unfinished quest repeats the task.
    for (const auto & [questIndex, progress] : GetQuests(player).progressByQuest) {
        if (npc.name != QUEST_DATA[questIndex].giverName) continue;
        std::vector<GameDialogOption> options = {{DIALOG_BYE, "Farewell."}};
        if (otherSubjects)
            options.insert(options.begin(), {DIALOG_ASK, "Let's talk about something else.", otherSubjects});
        ShowQuestDialog(player, npc, QUEST_DATA[questIndex].task, std::move(options));
        return true;
    }
    return false;
}

// --- events and requests

// Tells new players where they are, what to do, and how. Limited to what the chat shows at once.
static void SendWelcome(GamePlayer & player) {
    constexpr TextId TEXT_SAYS{1864};  // %str1%: %str2%
    const TextId mapName = ConstMissionGet(player.instance->key.map).nameText;
    ChatNoticeMsg msg = {.channel = CHAT_NOTICE};
    const std::u16string task =
        GameIsPvpCharacter(player)
            ? u"Your opponents are waiting in Tideturn Yard. Travel there from the world map."
            : std::u16string(QUEST_DATA[GetFirstQuest(player)].task) + u" See your quest log for details.";
    GameCopyText(msg.text, TextEncode(TEXT_SAYS, {{TEXT_CODED1, TextEncode(mapName)},
                                                  {TEXT_CODED2, EncodePlain(task)}}));
    player.Send(msg);
    GameSendSystemText(player,
                       "Click people to talk to them. A golden marker shows who you need for a quest.");
    const bool hasSpentPoints = !player.character->saveData["attributes"].empty();
    if (!hasSpentPoints)
        GameSendSystemText(player,
                           "You have attribute points to spend. Open \"Skills and attributes\" in the menu.");
}

// Sent before the windows exist, which would announce each quest as new. New players should also read the welcome
// text before messages about guilds.
static void OnMapLoaded(GamePlayer & player) {
    if (!LoadQuests(player) && !player.isBot) SendWelcome(player);
    for (const auto & [questIndex, progress] : GetQuests(player).progressByQuest)
        SendQuest(player, questIndex);
    SendActiveQuest(player);
    SaveQuests(player);
}

static void OnDeath(GameInstance & instance, GameAgent & agent) {
    if (!GameIsMonster(agent)) return;
    for (GamePlayer * player : GameGetRewardedPlayers(instance, agent)) {
        for (u32 questIndex = 0; questIndex < QUEST_COUNT; ++questIndex)
            if (QUEST_DATA[questIndex].monsterClass < CLASSES &&
                GameGetSpecies(agent.ownerData - CHAR_OWNER_CLASS) == QUEST_DATA[questIndex].monsterClass)
                AdvanceQuest(*player, questIndex);
        GameGainTitlePoints(*player, TITLE_MONSTERS, 1);
    }
}

static void OnDetailRequest(GamePlayer & player, const QuestDetailRequest & request) {
    if (GetQuests(player).progressByQuest.contains(request.quest - FIRST_QUEST_ID))
        SendQuestDetails(player, request.quest - FIRST_QUEST_ID);
}
static void OnAbandon(GamePlayer & player, const QuestAbandon & request) {
    const u32 questIndex = request.quest - FIRST_QUEST_ID;
    if (GetQuests(player).progressByQuest.contains(questIndex) &&
        !(QUEST_DATA[questIndex].flags & QUEST_NOT_ABANDONABLE) && GameIsOutpost(player.instance->key.map))
        RemoveQuest(player, questIndex);
}
static void OnSetActive(GamePlayer & player, const QuestSetActive & request) {
    const u32 questIndex = request.quest - FIRST_QUEST_ID;
    if (!GetQuests(player).progressByQuest.contains(questIndex)) return;
    GetQuests(player).activeQuest = questIndex;
    GetQuests(player).isMissionSelected = false;
    SendQuest(player, questIndex);  // the client may have received it without a position
    UpdateStar(player);
    SaveQuests(player);
}
static void OnClearActive(GamePlayer & player, const QuestClearActive &) {
    GetQuests(player).isMissionSelected = true;
    UpdateStar(player);
}

// --- commands

static void RunQuestCommand(GamePlayer & player, const std::string & number) {
    const u32 questIndex = static_cast<u32>(std::atoi(number.c_str()));
    if (questIndex < QUEST_COUNT && !GetQuests(player).progressByQuest.contains(questIndex))
        BeginQuest(player, questIndex);
}
static void RunAdvanceCommand(GamePlayer & player, const std::string & number) {
    AdvanceQuest(player, static_cast<u32>(std::atoi(number.c_str())));
}
static const CodedChar * ToTaskText(const std::string & text, const char16_t * defaultText) {
    return EncodePlain(text.empty() ? defaultText : std::u16string(text.begin(), text.end()));
}
static void RunObjectiveCommand(GamePlayer & player, const std::string & text) {
    ObjectiveMsg msg = {.objective = ++GetQuests(player).lastObjective, .flags = OBJECTIVE_HAS_BULLET};
    GameCopyText(msg.text, ToTaskText(text, u"Hold the bridge until the tide returns."));
    player.Send(msg);
}
static void RunObjectiveTextCommand(GamePlayer & player, const std::string & text) {
    ObjectiveTextMsg msg = {.objective = GetQuests(player).lastObjective};
    GameCopyText(msg.text, ToTaskText(text, u"Hold the bridge. The tide is late."));
    if (msg.objective) player.Send(msg);
}
static void RunObjectiveDoneCommand(GamePlayer & player, const std::string &) {
    if (const u32 objectiveId = GetQuests(player).lastObjective)
        player.Send(ObjectiveDoneMsg{.objective = objectiveId});
}

static const GameHandler HANDLERS[] = {GameHandles<OnDetailRequest>(), GameHandles<OnAbandon>(),
                                       GameHandles<OnSetActive>(), GameHandles<OnClearActive>()};
static const GameCommand COMMANDS[] = {
    {"quest", "NUMBER: gives you this quest, 0 to %u", RunQuestCommand, QUEST_COUNT - 1},
    {"questgoeson", "NUMBER: advances this quest by one step", RunAdvanceCommand},
    {"objective", "TEXT: adds a mission objective", RunObjectiveCommand},
    {"objectivetext", "TEXT: changes the last mission objective", RunObjectiveTextCommand},
    {"objectivedone", "completes the last mission objective", RunObjectiveDoneCommand}};
const PeerTopic PEER_CHCLIQUEST = {.handlers = HANDLERS,
                                   .commands = COMMANDS,
                                   .onMapLoaded = OnMapLoaded,
                                   .onAgentSent = SendQuestMarker,
                                   .onDeath = OnDeath};
