// Quests. New characters start with the first one.
//
// QUEST_DATA lists all quests. The player must talk to an NPC or defeat monsters, then return to the giver for the
// reward.
#include "qv/state/msg/chcliquest.h"
#include "qv/char/chcli.h"
#include "qv/comm/comm.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/comm.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamemission.h"
#include "sandbox/peer/game/gamepeople.h"
#include "sandbox/peer/game/gametalk.h"
#include <algorithm>
#include <cmath>
#include <map>
#include <set>

namespace {

constexpr u32 TOWN = 5, WILDS = 6;  // destinations when no portal leads there

struct QuestData {
    const char16_t * name;
    const char16_t * category;
    u32 flags;
    const char16_t * giverName;
    const char16_t * offerText;  // null: cannot be accepted from the giver
    const char16_t * rewardText;
    const char16_t * task;
    const char16_t * description;
    const char16_t * contactName;  // null: the quest is about monsters
    const char16_t * contactText;
    GameClass monsterClass;
    const char * monsterName;  // in messages about the progress
    u32 requiredCount;
    u32 gold;
    u32 experience;
};
constexpr QuestData QUEST_DATA[] = {
    {u"A Stranger at the Well", u"The First Days", QUEST_IS_GUIDE | QUEST_IS_STORY | QUEST_NOT_ABANDONABLE,
     u"Old Temmy Fenn", nullptr,
     u"So you have met him. Then you know as much as we do. Here, for a warm meal.",
     u"Find Bram Oddly, who tells stories on the market square.",
     u"You have come to a town that the sea has forgotten. Old Temmy Fenn, at the well, says that one man "
     u"here "
     u"knows how the marsh got its lights. He tells it as a story, to anybody who stands still long enough.",
     u"Bram Oddly",
     u"A lamplighter lost her way out there, and her lamps still wait for her. Tell Temmy that I said so.",
     CLASSES, "", 1, 60, 250},
    {u"Teeth in the Reeds", u"Beyond the Gate", 0, u"Warden Holt",
     u"The wolves come closer each night. Defeat three, and the town will reward you. Click a wolf to attack "
     u"it: your skills are at the bottom of the screen, each with its key.",
     u"I counted fewer howls tonight. Well done. Breakwater could use your help, too: you can travel there "
     u"from your world map.",
     u"Defeat marsh wolves beyond the gate.",
     u"Warden Holt keeps the western side of the gate. He has counted the howls for a week, and does not "
     u"like the sum. "
     u"Three wolves fewer would let him sleep.",
     nullptr, nullptr, CLASS_WOLF, "Marsh wolves", 3, 120, 700},
    {u"Threads for the Sailmaker", u"Beyond the Gate", 0, u"Harbour Master Quill",
     u"No ship without sails, no sails without thread. The loom spiders outside have plenty. They will not "
     u"give it away.",
     u"Strong as rope, light as breath. When a ship comes, she will have sails. If you would rather fight "
     u"people, travel to Tideturn Yard from your world map.",
     u"Defeat loom spiders, so that their thread can be gathered.",
     u"Harbour Master Quill still orders new sails each spring, for the ships that will come back one day. "
     u"The best thread is spun by loom spiders, among the stones beyond the gate.",
     nullptr, nullptr, CLASS_SPIDER, "Loom spiders", 2, 90, 500},
    {u"A Light for the Gate", u"Errands in Town", 0, u"Sanna Wick",
     u"I have one lantern left, and it is for the wardens. Would you tell Ines Marrow at the gate that it is "
     u"ready?",
     u"Thank you. Forty lanterns to go.", u"Tell Warden Ines Marrow at the gate about the lantern.",
     u"Sanna Wick lights every lantern in town, each evening, alone. She has no time to walk to the gate and "
     u"back.",
     u"Warden Ines Marrow", u"At last! It is hard to guard what you cannot see.", CLASSES, "", 1, 40, 150},
};
constexpr u32 FIRST_QUEST_ID = 101;
constexpr u32 QUEST_COUNT = ArrayLength(QUEST_DATA), NO_QUEST = QUEST_COUNT;
constexpr u32 INITIAL_QUEST = 0, WOLF_QUEST = 1;

struct QuestState {
    static constexpr Topic TOPIC = TOPIC_CHCLIQUEST;

    std::map<u32, u32> progressByQuest;
    std::set<u32> completedQuests;  // since the player's arrival: they are not offered again immediately
    u32 activeQuest = NO_QUEST;
    u32 lastObjective = 0;  // added by commands
};
constexpr Coord2f NO_POSITION = {INFINITY, INFINITY};

}  // namespace

static QuestState & GetQuests(GamePlayer & player) { return player.states.Get<QuestState>(); }
static bool IsQuestDone(const QuestState & quests, u32 questIndex) {
    const auto progress = quests.progressByQuest.find(questIndex);
    return progress != quests.progressByQuest.end() &&
           progress->second >= QUEST_DATA[questIndex].requiredCount;
}

static bool IsQuestOffered(const QuestState & quests, u32 questIndex) {
    return QUEST_DATA[questIndex].offerText && !quests.progressByQuest.contains(questIndex) &&
           !quests.completedQuests.contains(questIndex);
}

static void SaveQuests(GamePlayer & player) {
    std::string & savedData = player.character->saveData["quests"];
    savedData = "," + std::to_string(GetQuests(player).activeQuest);
    for (const auto & [questIndex, progress] : GetQuests(player).progressByQuest)
        savedData += "," + std::to_string(questIndex) + "," + std::to_string(progress);
}
static bool LoadQuests(GamePlayer & player) {  // returns false for new characters
    const auto saved = player.character->saveData.find("quests");
    QuestState & quests = GetQuests(player);
    if (saved == player.character->saveData.end()) {
        if (!GameIsPvpCharacter(player)) {
            quests.progressByQuest = {{INITIAL_QUEST, 0}};
            quests.activeQuest = INITIAL_QUEST;
        }
        return false;
    }
    std::vector<u32> numbers;  // each after a comma: the active quest, then pairs of a quest and its progress
    for (usize position = 0; position != saved->second.npos; position = saved->second.find(',', position + 1))
        numbers.push_back(static_cast<u32>(std::atoi(saved->second.c_str() + position + 1)));
    quests.activeQuest = numbers[0];
    for (usize i = 1; i + 1 < numbers.size(); i += 2)
        if (numbers[i] < QUEST_COUNT) quests.progressByQuest[numbers[i]] = numbers[i + 1];
    if (quests.activeQuest >= QUEST_COUNT && !quests.progressByQuest.empty())  // allowed by older versions
        quests.activeQuest = quests.progressByQuest.begin()->first;
    return true;
}

// --- messages

static const CodedChar * EncodePlain(const std::u16string & text) {
    return TextEncode(TEXT_PLAIN, {{TEXT_STR1, text.c_str()}});
}

static std::string ToUtf8(const char16_t * text) {  // only for ASCII texts
    return {text, text + std::char_traits<char16_t>::length(text)};
}
static void ShowFinalDialog(GamePlayer & player, const GameAgent & speaker, const std::u16string & text) {
    GameShowDialog(player, speaker, ToUtf8(text.c_str()), {{DIALOG_BYE, "Farewell."}});
}

// Finds an NPC, or monsters if npcName is null: their position on this map, or the portal that leads to them. Each
// town with the map of Hollow Quay has the same people, and all explorable areas have the same monsters.
static QuestPosition FindTargetPosition(GamePlayer & player, const char16_t * npcName) {
    const u32 currentMap = player.instance->key.map;
    for (const auto & [id, agent] : GameGetWorld(*player.instance).agents)
        if (npcName && agent.name == npcName)
            return {.point = GameGetPosition(*player.instance, agent), .plane = 0, .map = currentMap};
    // Without an NPC, the target is the nearest map with monsters.
    if (!npcName && GameIsExplorable(currentMap))
        return {.point = NO_POSITION, .plane = 0, .map = currentMap};
    const auto mission = std::ranges::find(GAME_MISSIONS, currentMap, &GameMissionMaps::outpost);
    if (!npcName && mission != std::end(GAME_MISSIONS) && GameIsExplorable(mission->missionMap))
        return {.point = NO_POSITION, .plane = 0, .map = mission->missionMap};
    const GameRoute route = GameFindRouteToNearest(
        currentMap, npcName ? [](u32 map) { return GameIsTown(map) && GameGetMap(map).file == MAP_TOWN; }
                            : GameIsExplorable);
    return {.point = route.firstPortal ? route.firstPortal->point : NO_POSITION,
            .plane = 0,
            .map = route.firstPortal ? route.map
                   : npcName         ? TOWN
                                     : WILDS};
}

// Returns the position of the contact, the monsters, or the giver.
static QuestPosition GetNextTargetPosition(GamePlayer & player, u32 questIndex) {
    return FindTargetPosition(player, IsQuestDone(GetQuests(player), questIndex)
                                          ? QUEST_DATA[questIndex].giverName
                                          : QUEST_DATA[questIndex].contactName);
}

static void SendQuest(GamePlayer & player, u32 questIndex) {
    const QuestData & quest = QUEST_DATA[questIndex];
    QuestMsg msg = {.quest = FIRST_QUEST_ID + questIndex,
                    .flags = quest.flags | (IsQuestDone(GetQuests(player), questIndex) ? QUEST_IS_DONE : 0),
                    .position = GetNextTargetPosition(player, questIndex)};
    GameCopyText(msg.category, EncodePlain(quest.category));
    GameCopyText(msg.name, EncodePlain(quest.name));
    player.Send(msg);
}

static std::u16string DescribeTask(GamePlayer & player, u32 questIndex) {  // with the progress
    const QuestData & quest = QUEST_DATA[questIndex];
    std::u16string task = quest.task;
    if (quest.requiredCount > 1)
        for (const char c : " (" + std::to_string(GetQuests(player).progressByQuest[questIndex]) + " of " +
                                std::to_string(quest.requiredCount) + ")")
            task += static_cast<char16_t>(c);
    return task;
}

static void SendQuestDetails(GamePlayer & player, u32 questIndex) {
    const QuestData & quest = QUEST_DATA[questIndex];
    std::u16string tasks = IsQuestDone(GetQuests(player), questIndex) ? u"{sc}" : u"{s}";
    tasks += DescribeTask(player, questIndex) + u"{s}Return to " + quest.giverName + u".";
    QuestDetailMsg msg = {.quest = FIRST_QUEST_ID + questIndex,
                          .giverMap = FindTargetPosition(player, quest.giverName).map};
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
    const bool isQuestNpc = std::ranges::any_of(QUEST_DATA, [&](const QuestData & quest) {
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

static void BeginQuest(GamePlayer & player, u32 questIndex) {
    GetQuests(player).progressByQuest[questIndex] = 0;
    GetQuests(player).activeQuest = questIndex;
    SendQuest(player, questIndex);
    const QuestPosition target = GetNextTargetPosition(player, questIndex);
    player.Send(QuestActiveMsg{.quest = FIRST_QUEST_ID + questIndex, .position = target});
    if (std::isfinite(target.point.x)) GameSendSystemText(player, "The star on your compass shows the way.");
    SaveQuests(player);
    SendQuestMarkers(player);
}

static void AdvanceQuest(GamePlayer & player, u32 questIndex) {
    if (!GetQuests(player).progressByQuest.contains(questIndex) || IsQuestDone(GetQuests(player), questIndex))
        return;
    const QuestData & quest = QUEST_DATA[questIndex];
    const u32 progress = ++GetQuests(player).progressByQuest[questIndex];
    if (quest.requiredCount > 1)
        GameSendSystemText(player, quest.monsterName + (": " + std::to_string(progress)) + " of " +
                                       std::to_string(quest.requiredCount));
    if (IsQuestDone(GetQuests(player), questIndex)) {
        player.Send(QuestDoneMsg{.quest = FIRST_QUEST_ID + questIndex,
                                 .position = GetNextTargetPosition(player, questIndex)});
        GameSendSystemText(player,
                           ToUtf8(quest.name) + " is complete. Return to " + ToUtf8(quest.giverName) + ".");
    }
    SendQuestDetails(player, questIndex);
    SaveQuests(player);
    SendQuestMarkers(player);
}

// Selects another active quest.
static void RemoveQuest(GamePlayer & player, u32 questIndex) {
    QuestState & quests = GetQuests(player);
    quests.progressByQuest.erase(questIndex);
    player.Send(QuestRemovedMsg{.quest = FIRST_QUEST_ID + questIndex});
    if (quests.activeQuest == questIndex)
        quests.activeQuest =
            quests.progressByQuest.empty() ? NO_QUEST : quests.progressByQuest.begin()->first;
    if (quests.activeQuest < QUEST_COUNT)
        player.Send(QuestActiveMsg{.quest = FIRST_QUEST_ID + quests.activeQuest,
                                   .position = GetNextTargetPosition(player, quests.activeQuest)});
    SaveQuests(player);
    SendQuestMarkers(player);
}

// Returns whether the conversation was about a quest. Players who decline one hear the NPC's normal text.
static bool TalkAboutQuests(GamePlayer & player, const GameAgent & npc, const GameAgent::Proc & defaultTalk) {
    for (u32 questIndex = 0; questIndex < QUEST_COUNT; ++questIndex) {
        const QuestData & quest = QUEST_DATA[questIndex];
        const bool isRunning = GetQuests(player).progressByQuest.contains(questIndex),
                   isDone = IsQuestDone(GetQuests(player), questIndex);
        if (quest.contactName && npc.name == quest.contactName && isRunning && !isDone) {
            ShowFinalDialog(player, npc, quest.contactText);
            AdvanceQuest(player, questIndex);
            return true;
        }
        if (npc.name == quest.giverName && isRunning && isDone) {
            const bool offersNextQuest =
                questIndex == INITIAL_QUEST && IsQuestOffered(GetQuests(player), WOLF_QUEST);
            constexpr char16_t NEXT_QUEST_HINT[] =
                u" Warden Holt at the gate has work, if wolves do not frighten you.";
            ShowFinalDialog(player, npc,
                            std::u16string(quest.rewardText) + (offersNextQuest ? NEXT_QUEST_HINT : u""));
            GetQuests(player).completedQuests.insert(questIndex);
            RemoveQuest(player, questIndex);
            GameGiveReward(player, std::u16string(quest.name) + u": done", quest.experience, quest.gold);
            GameGainTitlePoints(player, TITLE_OATHS, 1);
            return true;
        }
        if (npc.name == quest.giverName && IsQuestOffered(GetQuests(player), questIndex)) {
            GameShowDialog(player, npc, ToUtf8(quest.offerText),
                           {{DIALOG_QUEST, "Leave it to me.",
                             [questIndex](GamePlayer & taker, GameAgent &) {
                                 GameCloseDialog(taker);
                                 if (!GetQuests(taker).progressByQuest.contains(questIndex))
                                     BeginQuest(taker, questIndex);
                             }},
                            {DIALOG_BYE, "Not now.", defaultTalk}});
            return true;
        }
    }
    // The giver of an unfinished quest repeats the task.
    for (const auto & [questIndex, progress] : GetQuests(player).progressByQuest)
        if (npc.name == QUEST_DATA[questIndex].giverName) {
            GameShowDialog(player, npc, ToUtf8(QUEST_DATA[questIndex].task),
                           {{DIALOG_ASK, "Something else.", defaultTalk}, {DIALOG_BYE, "Farewell."}});
            return true;
        }
    return false;
}

// --- events and requests

static void OnInstanceCreated(GameInstance & instance) {
    for (auto & [id, agent] : GameGetWorld(instance).agents)
        if (agent.onTalk)
            agent.onTalk = [defaultTalk = agent.onTalk](GamePlayer & player, GameAgent & self) {
                if (!TalkAboutQuests(player, self, defaultTalk)) defaultTalk(player, self);
            };
}

// Tells new players where they are, what to do, and how. Limited to what the chat shows at once.
static void SendWelcome(GamePlayer & player) {
    constexpr TextId TEXT_SAYS{1864};  // %str1%: %str2%
    const TextId mapName = ConstMissionGet(player.instance->key.map).nameText;
    ChatNoticeMsg msg = {.channel = CHAT_NOTICE};
    const std::u16string task =
        GameIsPvpCharacter(player)
            ? u"Your opponents are waiting in Tideturn Yard. Travel there from the world map."
            : std::u16string(QUEST_DATA[INITIAL_QUEST].task) + u" See your quest log for details.";
    GameCopyText(msg.text, TextEncode(TEXT_SAYS, {{TEXT_CODED1, TextEncode(mapName)},
                                                  {TEXT_CODED2, EncodePlain(task)}}));
    player.Send(msg);
    GameSendSystemText(player,
                       "Click on people to talk to them. A golden marker shows who has something for you.");
    const bool hasSpentPoints = !player.character->saveData["attributes"].empty();
    if (!hasSpentPoints)
        GameSendSystemText(player, "You have attribute points to spend: open Skills and attributes.");
}

// Sent before the windows exist, which would announce each quest as new. New players should also read the welcome
// text before messages about guilds.
static void OnMapLoaded(GamePlayer & player) {
    if (!LoadQuests(player) && !player.isBot) SendWelcome(player);
    const u32 activeQuest = GetQuests(player).activeQuest;
    for (const auto & [questIndex, progress] : GetQuests(player).progressByQuest)
        SendQuest(player, questIndex);
    if (activeQuest < QUEST_COUNT)
        player.Send(QuestActiveMsg{.quest = FIRST_QUEST_ID + activeQuest,
                                   .position = GetNextTargetPosition(player, activeQuest)});
    SaveQuests(player);
}

static void OnDeath(GameInstance & instance, GameAgent & agent) {
    if (agent.team != GAME_TEAM_MONSTERS || agent.player)
        return;  // opponents in matches belong to this team, too
    for (GamePlayer * player : GameGetRewardedPlayers(instance, agent)) {
        for (u32 questIndex = 0; questIndex < QUEST_COUNT; ++questIndex)
            if (QUEST_DATA[questIndex].monsterClass < CLASSES &&
                agent.ownerData == CHAR_OWNER_CLASS + QUEST_DATA[questIndex].monsterClass)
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
    if (GetQuests(player).progressByQuest.contains(questIndex)) GetQuests(player).activeQuest = questIndex;
    SaveQuests(player);
}
// The player has selected the mission's objectives. The quest becomes active again on the next map.
static void OnClearActive(GamePlayer &, const QuestClearActive &) {}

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
    {"quest", "NUMBER: gives you this quest, 0 to 3", RunQuestCommand},
    {"questgoeson", "NUMBER: advances this quest by one step", RunAdvanceCommand},
    {"objective", "TEXT: adds a mission objective", RunObjectiveCommand},
    {"objectivetext", "TEXT: changes the last mission objective", RunObjectiveTextCommand},
    {"objectivedone", "completes the last mission objective", RunObjectiveDoneCommand}};
const PeerTopic PEER_CHCLIQUEST = {.handlers = HANDLERS,
                                   .commands = COMMANDS,
                                   .onInstanceCreated = OnInstanceCreated,
                                   .onMapLoaded = OnMapLoaded,
                                   .onAgentSent = SendQuestMarker,
                                   .onDeath = OnDeath};
