// Quests: townsfolk ask for something, and pay for it. Whoever begins has one already.
//
// A quest is one row. It asks to talk to somebody, or to drive off beasts; then whoever gave it pays.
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

constexpr u32 TOWN = 5, WILDS = 6;  // where one goes when no way leads there

struct QuestRow {
    const char16_t * name;
    const char16_t * category;
    u32 flags;
    const char16_t * giver;
    const char16_t * asks;    // when he gives it,
    const char16_t * thanks;  // and when it is done
    const char16_t * task;
    const char16_t * description;
    const char16_t * talksTo;  // whom; null: it is about beasts
    const char16_t * hears;    // from him
    GameClass beast;
    const char * beasts;  // as they are counted
    u32 count;
    u32 gold;
    u32 experience;
};
constexpr QuestRow QUEST_ROWS[] = {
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
constexpr u32 QUEST_FIRST = 101;  // their numbers
constexpr u32 QUEST_COUNT = ArrayLength(QUEST_ROWS);
constexpr u32 BEGINNERS = 0, HOLTS_WOLVES = 1;

struct Running {
    static constexpr Topic TOPIC = TOPIC_CHCLIQUEST;

    std::map<u32, u32> progress;  // by row
    std::set<u32> paid;           // since he came: nobody asks for the same twice in a row
    u32 active = QUEST_COUNT;
    u32 objectives = 0;  // that his mission has; the last one changes
};
constexpr Coord2f NOWHERE = {INFINITY, INFINITY};

}  // namespace

static Running & Of(GamePlayer & player) { return player.states.Get<Running>(); }
static bool IsDone(const Running & running, u32 row) {
    const auto at = running.progress.find(row);
    return at != running.progress.end() && at->second >= QUEST_ROWS[row].count;
}

static bool IsOffered(const Running & running, u32 row) {
    return QUEST_ROWS[row].asks && !running.progress.contains(row) && !running.paid.contains(row);
}

static void Save(GamePlayer & player) {
    std::string & block = player.character->saveData["quests"];
    block = "," + std::to_string(Of(player).active);
    for (const auto & [row, progress] : Of(player).progress)
        block += "," + std::to_string(row) + "," + std::to_string(progress);
}
static bool Load(GamePlayer & player) {  // false: he has just come into the world
    const auto saved = player.character->saveData.find("quests");
    Running & running = Of(player);
    if (saved == player.character->saveData.end()) {
        if (!GameIsForMatches(player)) running.progress = {{BEGINNERS, 0}}, running.active = BEGINNERS;
        return false;
    }
    std::vector<u32> words;
    for (usize at = 0; at != saved->second.npos; at = saved->second.find(',', at + 1))
        words.push_back(static_cast<u32>(std::atoi(saved->second.c_str() + at + 1)));
    running.active = words[0];
    for (usize i = 1; i + 1 < words.size(); i += 2)
        if (words[i] < QUEST_COUNT) running.progress[words[i]] = words[i + 1];
    if (running.active >= QUEST_COUNT && !running.progress.empty())  // older servers let it be none
        running.active = running.progress.begin()->first;
    return true;
}

// --- telling

static const CodedChar * Words(const std::u16string & text) {
    return TextEncode(TEXT_PLAIN, {{TEXT_STR1, text.c_str()}});
}

static std::string Utf8(const char16_t * text) {  // of what stands above: plain letters
    return {text, text + std::char_traits<char16_t>::length(text)};
}
static void Say(GamePlayer & player, const GameAgent & who, const std::u16string & text) {
    GameSay(player, who, Utf8(text.c_str()), {{DIALOG_BYE, "Farewell."}});
}

// Where somebody is, if he is here; else the way to him, if there is one. The same people stand in each town that looks like
// theirs, and the same beasts (null) come to all of the wilds.
static QuestPosition Find(GamePlayer & player, const char16_t * whom) {
    const u32 here = player.instance->place.map;
    for (const auto & [id, agent] : GameGetWorld(*player.instance).agents)
        if (whom && agent.name == whom) return {GameGetPosition(*player.instance, agent), 0, here};
    if (!whom && GameIsExplorable(here)) return {NOWHERE, 0, here};
    const auto camp = std::ranges::find(GAME_MISSIONS, here, &GameMissionOf::outpost);
    if (!whom && camp != std::end(GAME_MISSIONS) && GameIsExplorable(camp->map))
        return {NOWHERE, 0, camp->map};
    const GameRoute route =
        GameFindRoute(here, whom ? [](u32 map) { return GameIsTown(map) && GameGetMap(map).file == MAP_TOWN; }
                                 : GameIsExplorable);
    return {route.portal ? route.portal->point : NOWHERE, 0, route.portal ? route.map : whom ? TOWN : WILDS};
}

static QuestPosition PlaceOf(GamePlayer & player, u32 row) {  // where he has to go next
    return Find(player, IsDone(Of(player), row) ? QUEST_ROWS[row].giver : QUEST_ROWS[row].talksTo);
}

static void TellQuest(GamePlayer & player, u32 row) {
    const QuestRow & quest = QUEST_ROWS[row];
    QuestMsg tell = {.quest = QUEST_FIRST + row,
                     .flags = quest.flags | (IsDone(Of(player), row) ? QUEST_IS_DONE : 0),
                     .position = PlaceOf(player, row)};
    GameCopyText(tell.category, Words(quest.category));
    GameCopyText(tell.name, Words(quest.name));
    player.Send(tell);
}

static std::u16string TaskOf(GamePlayer & player, u32 row) {  // with how far he is
    const QuestRow & quest = QUEST_ROWS[row];
    std::u16string task = quest.task;
    if (quest.count > 1)
        for (const char c :
             " (" + std::to_string(Of(player).progress[row]) + " of " + std::to_string(quest.count) + ")")
            task += static_cast<char16_t>(c);
    return task;
}

static void TellDetail(GamePlayer & player, u32 row) {
    const QuestRow & quest = QUEST_ROWS[row];
    std::u16string tasks = IsDone(Of(player), row) ? u"{sc}" : u"{s}";
    tasks += TaskOf(player, row) + u"{s}Return to " + quest.giver + u".";
    QuestDetailMsg tell = {.quest = QUEST_FIRST + row, .map = Find(player, quest.giver).map};
    GameCopyText(tell.location, Words(quest.giver));
    GameCopyText(tell.objectives, Words(tasks));
    GameCopyText(tell.description, Words(quest.description));
    player.Send(tell);
}

// Over the heads of those who have something to say to him.
static void TellMarker(GamePlayer & player, const GameAgent & agent) {
    constexpr u32 ASKS = 0, PAYS = 1, NOTHING = 8;
    u32 marker = NOTHING;
    for (u32 row = 0; row < QUEST_COUNT; ++row) {
        const bool isRunning = Of(player).progress.contains(row), isDone = IsDone(Of(player), row);
        if (agent.name == QUEST_ROWS[row].giver && isRunning && isDone) marker = PAYS;
        if (agent.name == QUEST_ROWS[row].giver && IsOffered(Of(player), row) && marker == NOTHING)
            marker = ASKS;
        if (QUEST_ROWS[row].talksTo && agent.name == QUEST_ROWS[row].talksTo && isRunning && !isDone)
            marker = PAYS;
    }
    const bool isKnown = std::ranges::any_of(QUEST_ROWS, [&](const QuestRow & row) {
        return agent.name == row.giver || (row.talksTo && agent.name == row.talksTo);
    });
    if (isKnown)
        player.Send(CharUpdateMsg{.kind = marker == NOTHING ? CHAR_UPDATE_MARKER_END : CHAR_UPDATE_MARKER,
                                  .agent = agent.id,
                                  .value = marker});
}
static void TellMarkers(GamePlayer & player) {
    for (const auto & [id, agent] : GameGetWorld(*player.instance).agents) TellMarker(player, agent);
}

// --- how they go

static void Begin(GamePlayer & player, u32 row) {
    Of(player).progress[row] = 0;
    Of(player).active = row;
    TellQuest(player, row);
    const QuestPosition place = PlaceOf(player, row);
    player.Send(QuestActiveMsg{.quest = QUEST_FIRST + row, .position = place});
    if (std::isfinite(place.point.x)) GameSendSystemText(player, "The star on your compass shows the way.");
    Save(player);
    TellMarkers(player);
}

static void Advance(GamePlayer & player, u32 row) {
    if (!Of(player).progress.contains(row) || IsDone(Of(player), row)) return;
    const QuestRow & quest = QUEST_ROWS[row];
    const u32 progress = ++Of(player).progress[row];
    if (quest.count > 1)
        GameSendSystemText(player, quest.beasts + (": " + std::to_string(progress)) + " of " +
                                       std::to_string(quest.count));
    if (IsDone(Of(player), row)) {
        player.Send(QuestDoneMsg{.quest = QUEST_FIRST + row, .position = PlaceOf(player, row)});
        GameSendSystemText(player, Utf8(quest.name) + " is complete. Return to " + Utf8(quest.giver) + ".");
    }
    TellDetail(player, row);
    Save(player);
    TellMarkers(player);
}

// The next one that runs shows the way then.
static void End(GamePlayer & player, u32 row) {
    Running & running = Of(player);
    running.progress.erase(row);
    player.Send(QuestRemovedMsg{.quest = QUEST_FIRST + row});
    if (running.active == row)
        running.active = running.progress.empty() ? QUEST_COUNT : running.progress.begin()->first;
    if (running.active < QUEST_COUNT)
        player.Send(QuestActiveMsg{.quest = QUEST_FIRST + running.active,
                                   .position = PlaceOf(player, running.active)});
    Save(player);
    TellMarkers(player);
}

// True: it was about a quest. Who does not want one hears what he usually says.
static bool Talk(GamePlayer & player, const GameAgent & who, const GameAgent::Proc & usual) {
    for (u32 row = 0; row < QUEST_COUNT; ++row) {
        const QuestRow & quest = QUEST_ROWS[row];
        const bool isRunning = Of(player).progress.contains(row), isDone = IsDone(Of(player), row);
        if (quest.talksTo && who.name == quest.talksTo && isRunning && !isDone) {
            Say(player, who, quest.hears);
            Advance(player, row);
            return true;
        }
        if (who.name == quest.giver && isRunning && isDone) {
            const bool isNext = row == BEGINNERS && IsOffered(Of(player), HOLTS_WOLVES);
            constexpr char16_t NEXT[] = u" Warden Holt at the gate has work, if wolves do not frighten you.";
            Say(player, who, std::u16string(quest.thanks) + (isNext ? NEXT : u""));
            Of(player).paid.insert(row);
            End(player, row);
            GameReward(player, std::u16string(quest.name) + u": done", quest.experience, quest.gold);
            GameGainTitlePoints(player, TITLE_OATHS, 1);
            return true;
        }
        if (who.name == quest.giver && IsOffered(Of(player), row)) {
            GameSay(player, who, Utf8(quest.asks),
                    {{DIALOG_QUEST, "Leave it to me.",
                      [row](GamePlayer & taker, GameAgent &) {
                          GameEndTalk(taker);
                          if (!Of(taker).progress.contains(row)) Begin(taker, row);
                      }},
                     {DIALOG_BYE, "Not now.", usual}});
            return true;
        }
    }
    for (const auto & [row, progress] : Of(player).progress)  // who has nothing else for him reminds him
        if (who.name == QUEST_ROWS[row].giver) {
            GameSay(player, who, Utf8(QUEST_ROWS[row].task),
                    {{DIALOG_ASK, "Something else.", usual}, {DIALOG_BYE, "Farewell."}});
            return true;
        }
    return false;
}

// --- the game

static void OnInstance(GameInstance & instance) {
    for (auto & [id, agent] : GameGetWorld(instance).agents)
        if (agent.onTalk)
            agent.onTalk = [usual = agent.onTalk](GamePlayer & player, GameAgent & self) {
                if (!Talk(player, self, usual)) usual(player, self);
            };
}

// Where he is, what to do, and how: no more than the chat shows at once.
static void Welcome(GamePlayer & player) {
    constexpr TextId TEXT_SAYS{1864};  // %str1%: %str2%
    const TextId here = ConstMissionGet(player.instance->place.map).nameText;
    ChatNoticeMsg first = {.channel = CHAT_NOTICE};
    const std::u16string task =
        GameIsForMatches(player)
            ? u"Your opponents are waiting in Tideturn Yard. Travel there from the world map."
            : std::u16string(QUEST_ROWS[BEGINNERS].task) + u" See your quest log for details.";
    GameCopyText(first.text,
                 TextEncode(TEXT_SAYS, {{TEXT_CODED1, TextEncode(here)}, {TEXT_CODED2, Words(task)}}));
    player.Send(first);
    GameSendSystemText(player,
                       "Click on people to talk to them. A golden marker shows who has something for you.");
    const bool hasSpent = !player.character->saveData["attributes"].empty();
    if (!hasSpent)
        GameSendSystemText(player, "You have attribute points to spend: open Skills and attributes.");
}

// Before his windows are there: they would take each quest for a new one, and tell of guilds before a newcomer knows where he
// is.
static void OnView(GamePlayer & player) {
    if (!Load(player) && !player.isBot) Welcome(player);
    const u32 active = Of(player).active;
    for (const auto & [row, progress] : Of(player).progress) TellQuest(player, row);
    if (active < QUEST_COUNT)
        player.Send(QuestActiveMsg{.quest = QUEST_FIRST + active, .position = PlaceOf(player, active)});
    Save(player);
}

static void OnDeath(GameInstance & instance, GameAgent & agent) {
    if (agent.team != GAME_TEAM_MONSTERS || agent.player) return;  // players are on that side in matches
    for (GamePlayer * player : GameGetRewardedPlayers(instance, agent)) {
        for (u32 row = 0; row < QUEST_COUNT; ++row)
            if (QUEST_ROWS[row].beast < CLASSES &&
                agent.ownerData == CHAR_OWNER_CLASS + QUEST_ROWS[row].beast)
                Advance(*player, row);
        GameGainTitlePoints(*player, TITLE_BEASTS, 1);
    }
}

static void OnAskDetail(GamePlayer & player, const QuestDetailRequest & ask) {
    if (Of(player).progress.contains(ask.quest - QUEST_FIRST)) TellDetail(player, ask.quest - QUEST_FIRST);
}
static void OnAbandon(GamePlayer & player, const QuestAbandon & ask) {
    const u32 row = ask.quest - QUEST_FIRST;
    if (Of(player).progress.contains(row) && !(QUEST_ROWS[row].flags & QUEST_NOT_ABANDONABLE) &&
        GameIsOutpost(player.instance->place.map))
        End(player, row);
}
static void OnSetActive(GamePlayer & player, const QuestSetActive & ask) {
    const u32 row = ask.quest - QUEST_FIRST;
    if (Of(player).progress.contains(row)) Of(player).active = row;
    Save(player);
}
// He looks at his mission's tasks. On the next map the same quest shows the way again.
static void OnClearActive(GamePlayer &, const QuestClearActive &) {}

// --- commands

static void DoQuest(GamePlayer & player, const std::string & number) {
    const u32 row = static_cast<u32>(std::atoi(number.c_str()));
    if (row < QUEST_COUNT && !Of(player).progress.contains(row)) Begin(player, row);
}
static void DoAdvance(GamePlayer & player, const std::string & number) {
    Advance(player, static_cast<u32>(std::atoi(number.c_str())));
}
static const CodedChar * Task(const std::string & text, const char16_t * usual) {
    return Words(text.empty() ? usual : std::u16string(text.begin(), text.end()));
}
static void DoObjective(GamePlayer & player, const std::string & text) {
    ObjectiveMsg tell = {.objective = ++Of(player).objectives, .flags = OBJECTIVE_HAS_BULLET};
    GameCopyText(tell.text, Task(text, u"Hold the bridge until the tide returns."));
    player.Send(tell);
}
static void DoObjectiveText(GamePlayer & player, const std::string & text) {
    ObjectiveTextMsg tell = {.objective = Of(player).objectives};
    GameCopyText(tell.text, Task(text, u"Hold the bridge. The tide is late."));
    if (tell.objective) player.Send(tell);
}
static void DoObjectiveDone(GamePlayer & player, const std::string &) {
    if (const u32 last = Of(player).objectives) player.Send(ObjectiveDoneMsg{.objective = last});
}

static const GameHandler HANDLERS[] = {GameHandles<OnAskDetail>(), GameHandles<OnAbandon>(),
                                       GameHandles<OnSetActive>(), GameHandles<OnClearActive>()};
static const GameCommand COMMANDS[] = {
    {"quest", "NUMBER: gives you this quest, 0 to 3", DoQuest},
    {"questgoeson", "NUMBER: advances this quest by one step", DoAdvance},
    {"objective", "TEXT: adds a mission objective", DoObjective},
    {"objectivetext", "TEXT: changes the last mission objective", DoObjectiveText},
    {"objectivedone", "completes the last mission objective", DoObjectiveDone}};
const PeerTopic PEER_CHCLIQUEST = {.handlers = HANDLERS,
                                   .commands = COMMANDS,
                                   .onInstance = OnInstance,
                                   .onView = OnView,
                                   .onAgent = TellMarker,
                                   .onDeath = OnDeath};
