// Experience: for each beast that falls, everybody who took part gets the same.
#include "qv/state/msg/chclistat.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/chcli.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gamehero.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/server/peeraccount.h"
#include <algorithm>
#include <cstdlib>

static const char BLOCK[] = "experience";
constexpr u32 MOST_FACTION = 10000;  // points at a time

static u32 ExperienceOf(const GamePlayer & player) {  // who is made for matches has learned all
    const auto & blocks = player.character->saveData;
    const u32 first = blocks.contains("matches") ? CharLevelGetExperience(CHAR_MAX_LEVEL) : 0;
    const auto saved = blocks.find(BLOCK);
    return std::max(first, saved == blocks.end()
                               ? 0
                               : static_cast<u32>(std::strtoul(saved->second.c_str(), nullptr, 10)));
}
static u32 StepOf(const GamePlayer & player) { return CharGetExperienceStep(ExperienceOf(player)); }

u32 GameGetLevel(const GamePlayer & player) { return std::min(StepOf(player), CHAR_MAX_LEVEL); }

// --- points to spend: everybody comes with some. Each level brings a skill point, won matches bring those that unlock for
// all characters of the account, and beasts beyond the strait the favour of who lives there.

static std::string SpentBlock(u32 stat) { return "spent" + std::to_string(stat); }
static std::string EarnedBlock(u32 stat) { return "earned" + std::to_string(stat); }
static GameSaveData & KeptOf(const GamePlayer & player, u32 stat) {
    return stat == CHAR_STAT_FACTION_C && player.account ? player.account->saveData
                                                         : player.character->saveData;
}

u32 GamePointsSpent(const GamePlayer & player, u32 stat) {
    return GameGetSavedNumber(KeptOf(player, stat), SpentBlock(stat));
}

static u32 AllPointsOf(const GamePlayer & player, u32 stat) {
    constexpr u32 SKILL_POINTS = 4, REWARDS = 8000, FAVOUR = 7500;
    const u32 first = stat == CHAR_STAT_SKILL_POINTS ? SKILL_POINTS + StepOf(player)
                      : stat == CHAR_STAT_FACTION_C  ? REWARDS
                      : stat == CHAR_STAT_FACTION_A  ? FAVOUR
                                                     : 0;
    return first + GameGetSavedNumber(KeptOf(player, stat), EarnedBlock(stat));
}

u32 GamePointsLeft(const GamePlayer & player, u32 stat) {
    return AllPointsOf(player, stat) - GamePointsSpent(player, stat);
}

static void TellPoints(GamePlayer & player, u32 stat) {
    player.Send(StatMsg{.stat = stat + 1, .value = AllPointsOf(player, stat)});
    player.Send(StatMsg{.stat = stat, .value = GamePointsLeft(player, stat)});
}
static void TellPointsToAll(GamePlayer & player, u32 stat) {
    TellPoints(player, stat);
    if (stat == CHAR_STAT_FACTION_C)
        for (GamePlayer * other : GameWhoSharesStorage(player)) TellPoints(*other, stat);
}

bool GameSpendPoints(GamePlayer & player, u32 stat, u32 points) {
    const u32 spent = GamePointsSpent(player, stat);
    if (points > GamePointsLeft(player, stat)) return false;
    KeptOf(player, stat)[SpentBlock(stat)] = std::to_string(spent + points);
    TellPointsToAll(player, stat);
    return true;
}

void GameEarnPoints(GamePlayer & player, u32 stat, u32 points) {
    const u32 left = GamePointsLeft(player, stat);
    if (left >= MOST_FACTION) return;
    GameSaveData & kept = KeptOf(player, stat);
    kept[EarnedBlock(stat)] =
        std::to_string(GameGetSavedNumber(kept, EarnedBlock(stat)) + std::min(points, MOST_FACTION - left));
    TellPointsToAll(player, stat);
}

static void OnView(GamePlayer & player) {
    const u32 experience = ExperienceOf(player);
    AllStatsMsg tell = {.values = {CHAR_STATS, {}}};
    StatFactionMaxMsg most = {.values = {CHAR_FACTION_KINDS, {}}};
    tell.values.items[CHAR_STAT_EXPERIENCE] = experience;
    tell.values.items[CHAR_STAT_LEVEL] = GameGetLevel(player);
    std::fill_n(most.values.items, CHAR_FACTION_KINDS, MOST_FACTION);
    player.Send(tell);
    player.Send(most);
    for (const u32 stat : {CHAR_STAT_SKILL_POINTS, CHAR_STAT_FACTION_C, CHAR_STAT_FACTION_A})
        TellPoints(player, stat);
}

void GameGainExperience(GamePlayer & player, u32 amount) {
    constexpr u32 MOST = 1000000000;  // nobody's life is so long
    const u32 before = StepOf(player), now = std::min(ExperienceOf(player) + std::min(amount, MOST), MOST);
    player.character->saveData[BLOCK] = std::to_string(now);
    player.Send(StatMsg{.stat = CHAR_STAT_EXPERIENCE, .value = now});
    player.Send(CharNumberMsg{.agent = player.agent, .kind = CHAR_NUMBER_GAIN, .number = amount});
    if (StepOf(player) == before) return;
    const u32 level = GameGetLevel(player);
    const bool isNewLevel = before < CHAR_MAX_LEVEL;
    if (isNewLevel) player.Send(StatMsg{.stat = CHAR_STAT_LEVEL, .value = level});
    if (isNewLevel && level == CHAR_MAX_LEVEL)
        GameSendSystemText(
            player, "You can now play Breakwater on hard difficulty: select it there in the party window.");
    TellPoints(player, CHAR_STAT_SKILL_POINTS);
    if (!isNewLevel) GameSendSystemText(player, "You have gained a skill point.");
    GameAgent * agent = isNewLevel ? GameFindPlayerAgent(player) : nullptr;
    if (!agent) return;
    agent->level = level;
    GameSendUpdate(*player.instance, CHAR_UPDATE_LEVEL_UP, agent->id, 0, level);
    GameArm(*player.instance, *agent, GameGetOutfit(player));
    GameSendAttributes(player);
    GameHeroesGrow(player);
    GameHenchmenGrow(player);
}

static void OnDeath(GameInstance & instance, GameAgent & agent) {
    constexpr u32 A_LEVEL = 120, FAVOUR = 50;
    if (agent.team != GAME_TEAM_MONSTERS || agent.player) return;  // a match pays for itself
    const bool isBeyondStrait = ConstMissionGet(instance.place.map).flags & MISSION_SHOWS_FACTION;
    for (GamePlayer * player : GameGetRewardedPlayers(instance, agent)) {
        GameGainExperience(*player, A_LEVEL * agent.level);
        if (isBeyondStrait) GameEarnPoints(*player, CHAR_STAT_FACTION_A, FAVOUR * agent.level);
    }
}

static void DoExperience(GamePlayer & player, const std::string & amount) {
    GameGainExperience(player, static_cast<u32>(std::clamp(std::atoi(amount.c_str()), 0, 1000000)));
}
static const GameCommand COMMANDS[] = {{"experience", "AMOUNT: gives you experience", DoExperience}};
const PeerTopic PEER_CHCLISTAT = {.commands = COMMANDS, .onView = OnView, .onDeath = OnDeath};
