// Titles: for the lands that one has seen, for quests, for beasts.
#include "qv/state/msg/chclititle.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamegrowth.h"
#include <algorithm>
#include <cstdlib>

namespace {

struct Step {
    u32 points;
    const char16_t * name;
};
struct TitleRow {
    TitleFlag flags;
    TextId labelText;
    TextId nameText;
    Step steps[4];  // the first one is no title yet
};
constexpr TitleRow TITLES[GAME_TITLES] = {
    {TITLE_IN_TENTHS,
     TextId{25757},
     TextId{25758},
     {{0, u"Newcomer"}, {200, u"Wayfarer"}, {600, u"Trail Reader"}, {1000, u"Keeper of Maps"}}},
    {TitleFlag{},
     TextId{25759},
     TextId{25945},
     {{0, u"Stranger"}, {1, u"True to a Word"}, {3, u"Bound by Oaths"}, {6, u"Voice of the Town"}}},
    {TITLE_SHOWS_NEXT,
     TextId{25946},
     TextId{25947},
     {{0, u"Unbitten"}, {3, u"Watchful"}, {15, u"Warden of the Gate"}, {60, u"Terror of the Marsh"}}}};

constexpr u32 TierOf(u32 title, u32 step) { return 1 + title * ArrayLength(TITLES[0].steps) + step; }

}  // namespace

static std::string & BlockOf(const GamePlayer & player, const char * name, u32 title) {
    return player.character->saveData[name + std::to_string(title)];
}
static u32 PointsOf(const GamePlayer & player, u32 title) {
    return static_cast<u32>(std::atoi(BlockOf(player, "title", title).c_str()));
}
static u32 StepOf(u32 title, u32 points) {
    u32 step = 0;
    while (step + 1 < ArrayLength(TITLES[title].steps) && points >= TITLES[title].steps[step + 1].points)
        ++step;
    return step;
}

static void Tell(GamePlayer & player, u32 title) {
    const TitleRow & row = TITLES[title];
    const u32 points = PointsOf(player, title), step = StepOf(title, points);
    const bool isLast = step + 1 == ArrayLength(row.steps);
    const bool isOver = isLast && row.flags & TITLE_SHOWS_NEXT;  // "60 of 60", however many more he has
    TitleMsg tell = {.title = title,
                     .flags = row.flags,
                     .points = isOver ? row.steps[step].points : points,
                     .tier = TierOf(title, step),
                     .tierPoints = row.steps[step].points,
                     .nextTier = isLast ? 0 : TierOf(title, step + 1),
                     .nextTierPoints = isLast ? TITLE_NO_POINTS : row.steps[step + 1].points,
                     .maxRank = ArrayLength(row.steps) - 1,
                     .firstShownTier = TierOf(title, 1)};
    GameCopyText(tell.label, TextEncode(row.labelText));
    GameCopyText(tell.name, TextEncode(row.nameText));
    player.Send(tell);
}

static u32 ShownBy(const GamePlayer & player) {
    const auto shown = player.character->saveData.find("shown title");
    if (shown == player.character->saveData.end()) return 0;
    const u32 title = static_cast<u32>(std::atoi(shown->second.c_str()));
    return title < GAME_TITLES ? TierOf(title, StepOf(title, PointsOf(player, title))) : 0;
}
static void TellShown(GamePlayer & player) {
    player.instance->Broadcast(TitleShownMsg{.player = player.number, .tier = ShownBy(player)});
}

void GameGainTitlePoints(GamePlayer & player, GameTitle title, u32 points) {
    constexpr u32 MOST = 1000000;
    const u32 before = PointsOf(player, title), most = TITLES[title].flags & TITLE_IN_TENTHS ? 1000 : MOST;
    const u32 now = std::min(before + points, most);
    BlockOf(player, "title", title) = std::to_string(now);
    if (now == before) return;
    Tell(player, title);
    const u32 step = StepOf(title, now);
    if (step == StepOf(title, before)) return;
    TellShown(player);
    const std::u16string name = TITLES[title].steps[step].name;
    GameSendSystemText(player,
                       "You have earned the title \"" + std::string(name.begin(), name.end()) + "\".");
}

u32 GameGetTitleRank(const GamePlayer & player, u32 title) {
    constexpr u32 FULL = 30, MOST = 15;  // as clients show it
    if (title >= GAME_TITLES) return 0;
    const u32 last = ArrayLength(TITLES[title].steps) - 1;
    return std::min(FULL * StepOf(title, PointsOf(player, title)) / last, MOST);
}

// --- the lands that he has seen

static u32 ShareOfLandsIn(const std::string & seen) {  // in thousandths
    constexpr u32 WHOLE = 1000;
    u32 lands = 0, known = 0;
    for (const MapToFile & land : MAP_TO_FILE) {
        if (std::ranges::count(MAPS_WITHOUT_TRAVEL, land.map)) continue;
        ++lands;
        known += seen.find("," + std::to_string(land.map) + ",") != seen.npos;
    }
    return WHOLE * known / lands;
}
static void See(GamePlayer & player) {
    std::string & seen = player.character->saveData["seen maps"];
    const std::string map = "," + std::to_string(player.instance->place.map) + ",";
    if (seen.find(map) == seen.npos) seen += map;
    const u32 share = ShareOfLandsIn(seen), before = PointsOf(player, TITLE_PATHFINDER);
    if (share > before) GameGainTitlePoints(player, TITLE_PATHFINDER, share - before);
}

// --- the game

static void OnView(GamePlayer & player) {
    for (u32 title = 0; title < GAME_TITLES; ++title)
        for (u32 step = 0; step < ArrayLength(TITLES[title].steps); ++step) {
            TitleTierMsg tell = {.tier = TierOf(title, step), .rank = step};
            GameCopyText(tell.name, TextEncode(TEXT_PLAIN, {{TEXT_STR1, TITLES[title].steps[step].name}}));
            player.Send(tell);
        }
    for (u32 title = 0; title < GAME_TITLES; ++title) Tell(player, title);
    See(player);
}

static void OnWindows(GamePlayer & player) {
    for (const GamePlayer * other : player.instance->players)
        if (const u32 tier = ShownBy(*other))
            player.Send(TitleShownMsg{.player = other->number, .tier = tier});
    if (ShownBy(player)) TellShown(player);
}

static void OnShow(GamePlayer & player, const TitleShow & ask) {
    if (ask.title >= GAME_TITLES || !StepOf(ask.title, PointsOf(player, ask.title))) return;
    player.character->saveData["shown title"] = std::to_string(ask.title);
    TellShown(player);
}
static void OnHide(GamePlayer & player, const TitleHide &) {
    player.character->saveData.erase("shown title");
    TellShown(player);
}

static void DoFame(GamePlayer & player, const std::string & arguments) {
    char * rest = nullptr;
    const u32 title = static_cast<u32>(std::strtoul(arguments.c_str(), &rest, 10));
    const u32 points = static_cast<u32>(std::strtoul(rest, nullptr, 10));
    if (title < GAME_TITLES)
        GameGainTitlePoints(player, static_cast<GameTitle>(title), std::min(points, 100000u));
}

static const GameHandler HANDLERS[] = {GameHandles<OnShow>(), GameHandles<OnHide>()};
static const GameCommand COMMANDS[] = {
    {"fame", "TITLE POINTS: gives you points for a title, 0 to 2", DoFame}};
const PeerTopic PEER_CHCLITITLE = {
    .handlers = HANDLERS, .commands = COMMANDS, .onView = OnView, .onWindows = OnWindows};
