// Experience: for each beast that falls, everybody who took part gets the same.
#include "qv/state/msg/chclistat.h"
#include "qv/state/msg/chcli.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gamehero.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gameparty.h"
#include <algorithm>
#include <cstdlib>

static const char BLOCK[] = "experience";

static u32 ExperienceOf(const GamePlayer & player) {  // who is made for matches has learned all
    const auto & blocks = player.character->blocks;
    const u32 first = blocks.contains("matches") ? CharLevelGetExperience(CHAR_LEVELS) : 0;
    const auto saved = blocks.find(BLOCK);
    return std::max(first, saved == blocks.end()
                               ? 0
                               : static_cast<u32>(std::strtoul(saved->second.c_str(), nullptr, 10)));
}
static u32 StepOf(const GamePlayer & player) { return CharStepAt(ExperienceOf(player)); }

u32 GameLevelOf(const GamePlayer & player) { return std::min(StepOf(player), CHAR_LEVELS); }

// --- points to spend: a character comes with some, and each level brings a skill point

static std::string SpentBlock(u32 stat) { return "spent" + std::to_string(stat); }

u32 GamePointsSpent(const GamePlayer & player, u32 stat) {
    const auto saved = player.character->blocks.find(SpentBlock(stat));
    return saved == player.character->blocks.end()
               ? 0
               : static_cast<u32>(std::strtoul(saved->second.c_str(), nullptr, 10));
}

static u32 AllPointsOf(const GamePlayer & player, u32 stat) {
    constexpr u32 SKILL_POINTS = 4, REWARDS = 8000, FAVOUR = 7500;
    return stat == CHAR_STAT_SKILL_POINTS ? SKILL_POINTS + StepOf(player)
           : stat == CHAR_STAT_FACTION_C  ? REWARDS
           : stat == CHAR_STAT_FACTION_A  ? FAVOUR
                                          : 0;
}

u32 GamePointsLeft(const GamePlayer & player, u32 stat) {
    return AllPointsOf(player, stat) - GamePointsSpent(player, stat);
}

static void TellPoints(GamePlayer & player, u32 stat) {
    player.Send(StatTell{.stat = stat + 1, .value = AllPointsOf(player, stat)});
    player.Send(StatTell{.stat = stat, .value = GamePointsLeft(player, stat)});
}

bool GameSpend(GamePlayer & player, u32 stat, u32 points) {
    const u32 spent = GamePointsSpent(player, stat);
    if (points > GamePointsLeft(player, stat)) return false;
    player.character->blocks[SpentBlock(stat)] = std::to_string(spent + points);
    TellPoints(player, stat);
    return true;
}

static void OnView(GamePlayer & player) {
    constexpr u32 MOST_FACTION = 10000;
    const u32 experience = ExperienceOf(player);
    StatTellAll tell = {.values = {CHAR_STATS, {}}};
    StatTellFactionMax most = {.values = {CHAR_FACTION_KINDS, {}}};
    tell.values.items[CHAR_STAT_EXPERIENCE] = experience;
    tell.values.items[CHAR_STAT_LEVEL] = GameLevelOf(player);
    std::fill_n(most.values.items, CHAR_FACTION_KINDS, MOST_FACTION);
    player.Send(tell);
    player.Send(most);
    for (const u32 stat : {CHAR_STAT_SKILL_POINTS, CHAR_STAT_FACTION_C, CHAR_STAT_FACTION_A})
        TellPoints(player, stat);
}

void GameGainExperience(GamePlayer & player, u32 amount) {
    constexpr u32 MOST = 10000000;
    const u32 before = StepOf(player), now = std::min(ExperienceOf(player) + amount, MOST);
    player.character->blocks[BLOCK] = std::to_string(now);
    player.Send(StatTell{.stat = CHAR_STAT_EXPERIENCE, .value = now});
    player.Send(CharTellNumber{.agent = player.agent, .kind = CHAR_NUMBER_GAIN, .number = amount});
    if (StepOf(player) == before) return;
    const u32 level = GameLevelOf(player);
    const bool isNewLevel = before < CHAR_LEVELS;
    if (isNewLevel) player.Send(StatTell{.stat = CHAR_STAT_LEVEL, .value = level});
    TellPoints(player, CHAR_STAT_SKILL_POINTS);
    GameAgent * agent = isNewLevel ? GameAgentOf(player) : nullptr;
    if (!agent) return;
    agent->level = level;
    GameUpdate(*player.instance, CHAR_UPDATE_LEVEL_UP, agent->id, 0, level);
    GameArm(*player.instance, *agent, GameOutfitOf(player));
    GameTellAttribs(player);
    GameHeroesGrow(player);
    GameHenchmenGrow(player);
}

static void OnDeath(GameInstance & instance, GameAgent & agent) {
    constexpr u32 A_LEVEL = 120;
    if (agent.team != GAME_TEAM_BEASTS) return;
    for (GamePlayer * player : GameWhoTookPart(instance, agent))
        GameGainExperience(*player, A_LEVEL * agent.level);
}

static void DoExperience(GamePlayer & player, const std::string & amount) {
    GameGainExperience(player, static_cast<u32>(std::clamp(std::atoi(amount.c_str()), 0, 1000000)));
}
static const GameCommand COMMANDS[] = {{"experience", "AMOUNT: you gain it", DoExperience}};
const PeerTopic PEER_CHCLISTAT = {.commands = COMMANDS, .onView = OnView, .onDeath = OnDeath};
