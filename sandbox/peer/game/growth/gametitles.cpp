// Titles, for visited maps, quests and defeated monsters.
#include "qv/state/msg/chclititle.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include <algorithm>
#include <cstdlib>

namespace {

struct Tier {
    u32 points;
    const char16_t * name;
};
struct TitleData {
    TitleFlag flags;
    TextId labelText;
    TextId nameText;
    Tier tiers[4];  // the first tier is no title yet
};
constexpr TitleData TITLES[GAME_TITLES] = {
    {TITLE_IN_PERMILLE,
     TextId{25757},
     TextId{25758},
     {{0, u"Newcomer"}, {200, u"Wayfarer"}, {600, u"Trail Reader"}, {1000, u"Keeper of Maps"}}},
    {TitleFlag{},
     TextId{25759},
     TextId{25945},
     {{0, u"Stranger"}, {1, u"Trusted"}, {3, u"Bound by Oaths"}, {6, u"Voice of the Town"}}},
    {TITLE_SHOWS_NEXT,
     TextId{25946},
     TextId{25947},
     {{0, u"Unbitten"}, {3, u"Watchful"}, {15, u"Warden of the Gate"}, {60, u"Terror of the Marsh"}}}};

constexpr u32 GetTierId(u32 title, u32 tier) { return 1 + title * ArrayLength(TITLES[0].tiers) + tier; }

}  // namespace

static std::string & GetSavedTitleData(const GamePlayer & player, const char * key, u32 title) {
    return player.character->saveData[key + std::to_string(title)];
}
static u32 GetTitlePoints(const GamePlayer & player, u32 title) {
    return static_cast<u32>(std::atoi(GetSavedTitleData(player, "title", title).c_str()));
}
static u32 FindTier(u32 title, u32 points) {
    u32 tier = 0;
    while (tier + 1 < ArrayLength(TITLES[title].tiers) && points >= TITLES[title].tiers[tier + 1].points)
        ++tier;
    return tier;
}

static void SendTitle(GamePlayer & player, u32 title) {
    const TitleData & titleData = TITLES[title];
    const u32 points = GetTitlePoints(player, title), tier = FindTier(title, points);
    const bool isLast = tier + 1 == ArrayLength(titleData.tiers);
    // Shows "60 of 60", even with more points.
    const bool isComplete = isLast && titleData.flags & TITLE_SHOWS_NEXT;
    TitleMsg msg = {.title = title,
                    .flags = titleData.flags,
                    .points = isComplete ? titleData.tiers[tier].points : points,
                    .tier = GetTierId(title, tier),
                    .tierPoints = titleData.tiers[tier].points,
                    .nextTier = isLast ? 0 : GetTierId(title, tier + 1),
                    .nextTierPoints = isLast ? TITLE_NO_POINTS : titleData.tiers[tier + 1].points,
                    .maxRank = ArrayLength(titleData.tiers) - 1,
                    .firstShownTier = GetTierId(title, 1)};
    GameCopyText(msg.label, TextEncode(titleData.labelText));
    GameCopyText(msg.name, TextEncode(titleData.nameText));
    player.Send(msg);
}

static u32 GetShownTier(const GamePlayer & player) {
    const auto savedTitle = player.character->saveData.find("shown title");
    if (savedTitle == player.character->saveData.end()) return 0;
    const u32 title = static_cast<u32>(std::atoi(savedTitle->second.c_str()));
    return title < GAME_TITLES ? GetTierId(title, FindTier(title, GetTitlePoints(player, title))) : 0;
}
static void BroadcastShownTier(GamePlayer & player) {
    player.instance->Broadcast(TitleShownMsg{.player = player.id, .tier = GetShownTier(player)});
}

void GameGainTitlePoints(GamePlayer & player, GameTitle title, u32 points) {
    constexpr u32 MAX_POINTS = 1000000, MAX_PERMILLE = 1000;
    const u32 oldPoints = GetTitlePoints(player, title),
              maxPoints = TITLES[title].flags & TITLE_IN_PERMILLE ? MAX_PERMILLE : MAX_POINTS;
    const u32 newPoints = std::min(oldPoints + points, maxPoints);
    GetSavedTitleData(player, "title", title) = std::to_string(newPoints);
    if (newPoints == oldPoints) return;
    SendTitle(player, title);
    const u32 tier = FindTier(title, newPoints);
    if (tier == FindTier(title, oldPoints)) return;
    BroadcastShownTier(player);
    const std::u16string name = TITLES[title].tiers[tier].name;
    GameSendSystemText(player,
                       "You have earned the title \"" + std::string(name.begin(), name.end()) + "\".");
}

u32 GameGetTitleRank(const GamePlayer & player, u32 title) {
    constexpr u32 FULL_RANK = 30, MAX_RANK = 15;  // as in the client
    if (title >= GAME_TITLES) return 0;
    const u32 lastTier = ArrayLength(TITLES[title].tiers) - 1;
    return std::min(FULL_RANK * FindTier(title, GetTitlePoints(player, title)) / lastTier, MAX_RANK);
}

// --- visited maps

static u32 ComputeVisitedPermille(const std::string & visitedMaps) {
    constexpr u32 PERMILLE = 1000;
    u32 mapCount = 0, visitedCount = 0;
    for (const MapToFile & mapEntry : MAP_TO_FILE) {
        if (std::ranges::count(MAPS_WITHOUT_TRAVEL, mapEntry.map)) continue;
        ++mapCount;
        visitedCount += visitedMaps.find("," + std::to_string(mapEntry.map) + ",") != visitedMaps.npos;
    }
    return PERMILLE * visitedCount / mapCount;
}
static void RecordVisit(GamePlayer & player) {
    std::string & visitedMaps = player.character->saveData["seen maps"];
    const std::string map = "," + std::to_string(player.instance->key.map) + ",";
    if (visitedMaps.find(map) == visitedMaps.npos) visitedMaps += map;
    const u32 visitedPermille = ComputeVisitedPermille(visitedMaps),
              points = GetTitlePoints(player, TITLE_PATHFINDER);
    if (visitedPermille > points) GameGainTitlePoints(player, TITLE_PATHFINDER, visitedPermille - points);
}

// --- messages and requests

static void OnMapLoaded(GamePlayer & player) {
    for (u32 title = 0; title < GAME_TITLES; ++title)
        for (u32 tier = 0; tier < ArrayLength(TITLES[title].tiers); ++tier) {
            TitleTierMsg msg = {.tier = GetTierId(title, tier), .rank = tier};
            GameCopyText(msg.name, TextEncode(TEXT_PLAIN, {{TEXT_STR1, TITLES[title].tiers[tier].name}}));
            player.Send(msg);
        }
    for (u32 title = 0; title < GAME_TITLES; ++title) SendTitle(player, title);
    RecordVisit(player);
}

static void OnWorldSent(GamePlayer & player) {
    for (const GamePlayer * other : player.instance->players)
        if (const u32 tier = GetShownTier(*other))
            player.Send(TitleShownMsg{.player = other->id, .tier = tier});
    if (GetShownTier(player)) BroadcastShownTier(player);
}

static void OnShowTitle(GamePlayer & player, const TitleShow & request) {
    if (request.title >= GAME_TITLES || !FindTier(request.title, GetTitlePoints(player, request.title)))
        return;
    player.character->saveData["shown title"] = std::to_string(request.title);
    BroadcastShownTier(player);
}
static void OnHideTitle(GamePlayer & player, const TitleHide &) {
    player.character->saveData.erase("shown title");
    BroadcastShownTier(player);
}

static void RunFameCommand(GamePlayer & player, const std::string & arguments) {
    char * pointsText = nullptr;
    const u32 title = static_cast<u32>(std::strtoul(arguments.c_str(), &pointsText, 10));
    const u32 points = static_cast<u32>(std::strtoul(pointsText, nullptr, 10));
    if (title < GAME_TITLES)
        GameGainTitlePoints(player, static_cast<GameTitle>(title), std::min(points, 100000u));
}

static const GameHandler HANDLERS[] = {GameHandles<OnShowTitle>(), GameHandles<OnHideTitle>()};
static const GameCommand COMMANDS[] = {
    {"fame", "TITLE POINTS: gives you points for a title, 0 to %u", RunFameCommand, GAME_TITLES - 1}};
const PeerTopic PEER_CHCLITITLE = {
    .handlers = HANDLERS, .commands = COMMANDS, .onMapLoaded = OnMapLoaded, .onWorldSent = OnWorldSent};
