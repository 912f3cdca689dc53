// Experience: for each beast that falls, everybody outside the town who is there gets the same.
#include "qv/state/msg/chclistat.h"
#include "qv/state/msg/chcli.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gameworld.h"
#include <algorithm>
#include <cstdlib>

static const char BLOCK[] = "experience";

static u32 ExperienceOf(const GamePlayer & player) {
    const auto saved = player.character->blocks.find(BLOCK);
    return saved == player.character->blocks.end()
               ? 0
               : static_cast<u32>(std::strtoul(saved->second.c_str(), nullptr, 10));
}
static u32 LevelAt(u32 experience) {
    u32 level = 1;
    while (level < CHAR_LEVELS && experience >= CharLevelGetExperience(level + 1)) ++level;
    return level;
}

u32 GameLevelOf(const GamePlayer & player) { return LevelAt(ExperienceOf(player)); }

static void OnView(GamePlayer & player) {
    constexpr u32      MOST_FACTION = 10000;
    const u32          experience = ExperienceOf(player);
    StatTellAll        tell = {.values = {CHAR_STATS, {}}};
    StatTellFactionMax most = {.values = {CHAR_FACTION_KINDS, {}}};
    tell.values.items[CHAR_STAT_EXPERIENCE] = experience;
    tell.values.items[CHAR_STAT_LEVEL] = LevelAt(experience);
    std::fill_n(most.values.items, CHAR_FACTION_KINDS, MOST_FACTION);
    player.Send(tell);
    player.Send(most);
}

static void OnWindows(GamePlayer & player) {
    GameAgent * agent = GameAgentOf(player);
    if (!agent) return;
    agent->level = LevelAt(ExperienceOf(player));
    GameUpdate(*player.instance, CHAR_UPDATE_LEVEL, agent->id, 0, agent->level);
}

void GameGainExperience(GamePlayer & player, u32 amount) {
    constexpr u32 MOST = 10000000;
    const u32     before = ExperienceOf(player), now = std::min(before + amount, MOST);
    const u32     level = LevelAt(now);
    player.character->blocks[BLOCK] = std::to_string(now);
    player.Send(StatTell{.stat = CHAR_STAT_EXPERIENCE, .value = now});
    if (level == LevelAt(before)) return;
    player.Send(StatTell{.stat = CHAR_STAT_LEVEL, .value = level});
    GameAgent * agent = GameAgentOf(player);
    if (!agent) return;
    agent->level = level;
    GameUpdate(*player.instance, CHAR_UPDATE_LEVEL_UP, agent->id, 0, level);
    GameTellAttribs(player);
}

static void OnDeath(GameInstance & instance, GameAgent & agent) {
    constexpr u32 A_LEVEL = 120;
    if (agent.team != GAME_TEAM_BEASTS) return;
    for (GamePlayer * player : instance.players)
        if (player->isInside) GameGainExperience(*player, A_LEVEL * agent.level);
}

static void DoExperience(GamePlayer & player, const std::string & amount) {
    GameGainExperience(player, static_cast<u32>(std::clamp(std::atoi(amount.c_str()), 0, 1000000)));
}
static const GameCommand COMMANDS[] = {{"experience", "AMOUNT: you gain it", DoExperience}};
const PeerTopic          PEER_CHCLISTAT = {
             .commands = COMMANDS, .onView = OnView, .onWindows = OnWindows, .onDeath = OnDeath};
