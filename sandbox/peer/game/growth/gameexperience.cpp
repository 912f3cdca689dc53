// Experience and points. All players who helped to defeat a monster get the same experience.
#include "qv/char/chsummary.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/chclistat.h"
#include "sandbox/peer/game/combat/gamefight.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/hero/gamefollow.h"
#include "sandbox/peer/game/hero/gamehero.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "sandbox/peer/server/peeraccount.h"
#include <algorithm>
#include <cstdlib>

static const char SAVE_KEY_EXPERIENCE[] = "experience";
constexpr u32 MAX_POINTS = 10000;  // that a character can have of each kind

static u32 GetExperience(const GamePlayer & player) {  // PvP characters start at the highest level
    const auto & saveData = player.character->saveData;
    const u32 initialExperience =
        saveData.contains(SAVE_KEY_IS_PVP) ? CharLevelGetExperience(CHAR_MAX_LEVEL) : 0;
    const auto savedExperience = saveData.find(SAVE_KEY_EXPERIENCE);
    return std::max(initialExperience,
                    savedExperience == saveData.end()
                        ? 0
                        : static_cast<u32>(std::strtoul(savedExperience->second.c_str(), nullptr, 10)));
}
// The level of a character who has earned the next one, but is still fighting. Saved, because the character may leave
// during the fight.
static const char SAVE_KEY_HELD_LEVEL[] = "held level";
static u32 GetUncappedLevel(const GamePlayer & player) {
    const u32 heldLevel = GameGetSavedNumber(player.character->saveData, SAVE_KEY_HELD_LEVEL);
    return heldLevel ? heldLevel : CharGetExperienceStep(GetExperience(player));
}

u32 GameGetLevel(const GamePlayer & player) { return std::min(GetUncappedLevel(player), CHAR_MAX_LEVEL); }

// While a level is held, clients show the old one with a full bar.
static u32 GetShownExperience(const GamePlayer & player) {
    const u32 experience = GetExperience(player), level = GetUncappedLevel(player);
    return level < CHAR_MAX_LEVEL ? std::min(experience, CharLevelGetExperience(level + 1) - 1) : experience;
}

// --- points

// Levels give skill points, matches reward points, and monsters in the southern world faction points.
static std::string GetSpentKey(u32 stat) { return "spent" + std::to_string(stat); }
static std::string GetEarnedKey(u32 stat) { return "earned" + std::to_string(stat); }
static GameSaveData & GetSaveData(const GamePlayer & player, u32 stat) {
    return stat == CHAR_STAT_REWARD_POINTS && player.account ? player.account->saveData
                                                             : player.character->saveData;
}

u32 GameGetSpentPoints(const GamePlayer & player, u32 stat) {
    return GameGetSavedNumber(GetSaveData(player, stat), GetSpentKey(stat));
}

static u32 GetTotalPoints(const GamePlayer & player, u32 stat) {
    constexpr u32 INITIAL_SKILL_POINTS = 4;
    const u32 levelPoints =
        stat == CHAR_STAT_SKILL_POINTS ? INITIAL_SKILL_POINTS + GetUncappedLevel(player) : 0;
    return levelPoints + GameGetSavedNumber(GetSaveData(player, stat), GetEarnedKey(stat));
}

u32 GameGetAvailablePoints(const GamePlayer & player, u32 stat) {
    const u32 totalPoints = GetTotalPoints(player, stat);
    return totalPoints - std::min(GameGetSpentPoints(player, stat), totalPoints);
}

static void SendPoints(GamePlayer & player, u32 stat) {
    const u32 totalStat = stat + 1;  // each kind of available points is followed by its total
    player.Send(StatMsg{.stat = totalStat, .value = GetTotalPoints(player, stat)});
    player.Send(StatMsg{.stat = stat, .value = GameGetAvailablePoints(player, stat)});
}
static void BroadcastPoints(GamePlayer & player, u32 stat) {
    SendPoints(player, stat);
    if (stat == CHAR_STAT_REWARD_POINTS)
        for (GamePlayer * other : GameGetStorageSharers(player)) SendPoints(*other, stat);
}

bool GameSpendPoints(GamePlayer & player, u32 stat, u32 points) {
    const u32 spentPoints = GameGetSpentPoints(player, stat);
    if (points > GameGetAvailablePoints(player, stat)) return false;
    GetSaveData(player, stat)[GetSpentKey(stat)] = std::to_string(spentPoints + points);
    BroadcastPoints(player, stat);
    return true;
}

void GameEarnPoints(GamePlayer & player, u32 stat, u32 points) {
    const u32 availablePoints = GameGetAvailablePoints(player, stat);
    if (availablePoints >= MAX_POINTS) return;
    GameSaveData & saveData = GetSaveData(player, stat);
    // Accounts of an older version may have spent more than they ever had.
    const u32 totalPoints = GetTotalPoints(player, stat);
    if (GameGetSpentPoints(player, stat) > totalPoints)
        saveData[GetSpentKey(stat)] = std::to_string(totalPoints);
    saveData[GetEarnedKey(stat)] = std::to_string(GameGetSavedNumber(saveData, GetEarnedKey(stat)) +
                                                  std::min(points, MAX_POINTS - availablePoints));
    BroadcastPoints(player, stat);
}

static void OnMapLoaded(GamePlayer & player) {
    AllStatsMsg msg = {.values = {CHAR_STATS, {}}};
    StatFactionMaxMsg maxMsg = {.values = {CHAR_FACTION_KINDS, {}}};
    msg.values.items[CHAR_STAT_EXPERIENCE] = GetShownExperience(player);
    msg.values.items[CHAR_STAT_LEVEL] = GameGetLevel(player);
    std::fill_n(maxMsg.values.items, CHAR_FACTION_KINDS, MAX_POINTS);
    player.Send(msg);
    player.Send(maxMsg);
    for (const u32 stat : {CHAR_STAT_SKILL_POINTS, CHAR_STAT_REWARD_POINTS, CHAR_STAT_FACTION_A})
        SendPoints(player, stat);
}

// Unlike GameIsInCombat, also true while a foe runs towards its victim, and false soon after the last hit.
static bool IsFighting(GamePlayer & player) {
    constexpr u32 MAX_PAUSE_MS = 5000;  // between two fights
    constexpr f32 NEAR_DISTANCE = 1500;
    const GameAgent * const playerAgent = GameFindPlayerAgent(player);
    if (!playerAgent) return false;
    GameInstance & instance = *player.instance;
    const GameWorld & world = GameGetWorld(instance);
    if (playerAgent->lastCombatMs && world.nowMs - playerAgent->lastCombatMs < MAX_PAUSE_MS) return true;
    return std::ranges::any_of(world.agents, [&](const auto & idAndAgent) {
        const GameAgent & attacker = idAndAgent.second;
        const GameAgent * const target = GameFindAgent(instance, attacker.order.targetId);
        return target && GameIsFoe(attacker, *target) &&
               (GameIsInSameGroup(instance, *playerAgent, attacker) ||
                GameIsInSameGroup(instance, *playerAgent, *target)) &&
               GameGetDistance(instance, *playerAgent, attacker) < NEAR_DISTANCE;
    });
}

// For the character selection. Clients do the same when they leave a map, but not if they are killed.
static void SaveLevelInSummary(const GamePlayer & player) {
    PeerCharacter * const character =
        player.account ? player.account->FindCharacter(player.character->name) : nullptr;
    CharSummary summary;
    if (!character ||
        !CharSummaryRead(static_cast<u32>(character->summary.size()), character->summary.data(), &summary))
        return;
    summary.level = GameGetLevel(player);
    u8 bytes[CHARACTER_SUMMARY_BYTES];
    character->summary.assign(bytes, bytes + CharSummaryWrite(summary, bytes));
}

// Call it when the experience has reached the next level, or after the last one, the next skill point.
static void RaiseLevel(GamePlayer & player) {
    const u32 oldUncappedLevel = GetUncappedLevel(player);
    player.character->saveData.erase(SAVE_KEY_HELD_LEVEL);
    const u32 level = GameGetLevel(player);
    const bool isNewLevel = oldUncappedLevel < CHAR_MAX_LEVEL;
    player.Send(StatMsg{.stat = CHAR_STAT_EXPERIENCE, .value = GetShownExperience(player)});
    if (isNewLevel) player.Send(StatMsg{.stat = CHAR_STAT_LEVEL, .value = level});
    SaveLevelInSummary(player);
    if (isNewLevel && level == CHAR_MAX_LEVEL)
        GameSendSystemText(player, "You can now play Breakwater on hard difficulty. Travel there, then "
                                   "select \"Hard\" in the party window.");
    SendPoints(player, CHAR_STAT_SKILL_POINTS);
    if (!isNewLevel) GameSendSystemText(player, "You have gained a skill point.");
    GameAgent * agent = isNewLevel ? GameFindPlayerAgent(player) : nullptr;
    if (!agent) return;
    agent->level = level;
    GameSendUpdate(*player.instance, CHAR_UPDATE_LEVEL_UP, agent->id, GAME_NO_OTHER, level);
    GameApplyEquipment(*player.instance, *agent, GameGetOutfit(player));
    GameSendAttributes(player);
    GameLevelUpHeroes(player);
    GameLevelUpHenchmen(player);
}

void GameGainExperience(GamePlayer & player, u32 amount) {
    constexpr u32 MAX_EXPERIENCE = 1000000000;
    const u32 oldUncappedLevel = GetUncappedLevel(player),
              experience = std::min(GetExperience(player) + std::min(amount, MAX_EXPERIENCE), MAX_EXPERIENCE);
    GameSaveData & saveData = player.character->saveData;
    saveData[SAVE_KEY_EXPERIENCE] = std::to_string(experience);
    const bool hasNextLevel = CharGetExperienceStep(experience) != oldUncappedLevel;
    // Hold the level: clients react to the first one with a window, which would distract from the next attacker.
    if (hasNextLevel) saveData[SAVE_KEY_HELD_LEVEL] = std::to_string(oldUncappedLevel);
    player.Send(StatMsg{.stat = CHAR_STAT_EXPERIENCE, .value = GetShownExperience(player)});
    player.Send(CharNumberMsg{.agent = player.agentId, .kind = CHAR_NUMBER_GAIN, .number = amount});
    if (!hasNextLevel) return;
    if (oldUncappedLevel >= CHAR_MAX_LEVEL || !IsFighting(player)) RaiseLevel(player);
}

static void OnTick(GameInstance & instance, u32) {
    for (GamePlayer * player : instance.players) {
        const GameAgent * const agent = player->hasLoadedMap ? GameFindPlayerAgent(*player) : nullptr;
        if (agent && player->character->saveData.contains(SAVE_KEY_HELD_LEVEL) &&
            !GameHasSpawnProtection(instance, *agent) && !IsFighting(*player))
            RaiseLevel(*player);
    }
}

static void OnDeath(GameInstance & instance, GameAgent & agent) {
    constexpr u32 EXPERIENCE_PER_LEVEL = 120, POINTS_PER_LEVEL = 50;
    if (!GameIsMonster(agent)) return;  // matches have their own rewards
    const bool givesFactionPoints = ConstMissionGet(instance.key.map).flags & MISSION_SHOWS_FACTION;
    for (GamePlayer * player : GameGetRewardedPlayers(instance, agent)) {
        GameGainExperience(*player, EXPERIENCE_PER_LEVEL * agent.level);
        if (givesFactionPoints) GameEarnPoints(*player, CHAR_STAT_FACTION_A, POINTS_PER_LEVEL * agent.level);
    }
}

static void RunExperienceCommand(GamePlayer & player, const std::string & amount) {
    GameGainExperience(player, static_cast<u32>(std::clamp(std::atoi(amount.c_str()), 0, 1000000)));
}
static void RunPointsCommand(GamePlayer & player, const std::string & amount) {
    for (const u32 stat : {CHAR_STAT_REWARD_POINTS, CHAR_STAT_FACTION_A})
        GameEarnPoints(player, stat,
                       static_cast<u32>(std::clamp(std::atoi(amount.c_str()), 0, int{MAX_POINTS})));
}
static const GameCommand COMMANDS[] = {
    {"experience", "AMOUNT: gives you experience", RunExperienceCommand},
    {"points", "AMOUNT: gives you reward points and faction points, up to 10,000", RunPointsCommand}};
const PeerTopic PEER_CHCLISTAT = {
    .commands = COMMANDS, .onMapLoaded = OnMapLoaded, .onDeath = OnDeath, .onTick = OnTick};
