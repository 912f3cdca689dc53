// Completed missions, cleared areas, and the locations that a character can travel to.
#include "qv/char/chcliprogress.h"
#include "qv/char/chclistat.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/chcliprogress.h"
#include "sandbox/peer/game/combat/gamefight.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/mission/gamemission.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

static const char SAVE_KEY_PROGRESS[] = "progress";
static constexpr u32 BITS_PER_FLAG = 1, BITS_PER_MEDAL = 2;  // per map

namespace {

struct Progress {
    static constexpr Topic TOPIC = TOPIC_CHCLIPROGRESS;

    u32 sets[PROGRESS_SETS][PROGRESS_WORDS] = {};

    u32 GetValue(u32 set, u32 index, u32 bitsPerValue) const {
        const u32 firstBit = index * bitsPerValue;
        return sets[set][firstBit / 32] >> firstBit % 32 & ((1u << bitsPerValue) - 1);
    }
    void SetValue(u32 set, u32 index, u32 bitsPerValue, u32 value) {
        const u32 firstBit = index * bitsPerValue;
        u32 & word = sets[set][firstBit / 32];
        word = (word & ~(((1u << bitsPerValue) - 1) << firstBit % 32)) | value << firstBit % 32;
    }
};

}  // namespace

static void SendProgressSet(GamePlayer & player, u32 set) {
    ProgressSetMsg msg = {.set = set};
    msg.words.count = PROGRESS_WORDS;
    std::memcpy(msg.words.items, player.states.Get<Progress>().sets[set], sizeof(msg.words.items));
    player.Send(msg);
}
static void SaveProgress(GamePlayer & player) {
    const Progress & progress = player.states.Get<Progress>();
    player.character->saveData[SAVE_KEY_PROGRESS].assign(reinterpret_cast<const char *>(progress.sets),
                                                         sizeof(progress.sets));
}

static void OnMapLoaded(GamePlayer & player) {
    Progress & progress = player.states.Get<Progress>();
    const std::string & savedData = player.character->saveData[SAVE_KEY_PROGRESS];
    if (savedData.size() == sizeof(progress.sets)) {
        std::memcpy(progress.sets, savedData.data(), sizeof(progress.sets));
        // Older versions set only one of the two, for all maps: remove such entries.
        for (u32 map = 0; map < MAP_COUNT; ++map)
            if (!progress.GetValue(PROGRESS_PRIMARY, map, BITS_PER_FLAG) ||
                !progress.GetValue(PROGRESS_MEDALS, map, BITS_PER_MEDAL)) {
                progress.SetValue(PROGRESS_PRIMARY, map, BITS_PER_FLAG, 0);
                progress.SetValue(PROGRESS_MEDALS, map, BITS_PER_MEDAL, 0);
            }
        // Older versions only saved the medal of the selected difficulty.
        const u32 medal = progress.GetValue(PROGRESS_HARD_MEDALS, GAME_BREAKWATER_OUTPOST, BITS_PER_MEDAL);
        if (medal && !progress.GetValue(PROGRESS_MEDALS, GAME_BREAKWATER_OUTPOST, BITS_PER_MEDAL))
            GameCompleteMission(player, GAME_BREAKWATER_OUTPOST, medal);
    } else {
        for (u32 map = 0; map < MAP_COUNT; ++map)
            progress.SetValue(PROGRESS_UNLOCKED, map, BITS_PER_FLAG,
                              ConstMissionGet(map).type != MISSION_TYPE_HIDDEN &&
                                  !std::ranges::count(MAPS_WITHOUT_TRAVEL, map));
    }
    progress.SetValue(PROGRESS_UNLOCKED, player.instance->key.map, BITS_PER_FLAG, 1);
    for (u32 chapter = 1; chapter < CHAPTERS; ++chapter)  // some are newer than the character
        progress.SetValue(PROGRESS_UNLOCKED, GameGetFirstTown(chapter), BITS_PER_FLAG, 1);
    SaveProgress(player);
    for (u32 set = 0; set < PROGRESS_SETS; ++set) SendProgressSet(player, set);
    // Only this mission has a hard mode.
    const bool isAtMission = player.instance->key.map == GAME_BREAKWATER_OUTPOST;
    player.Send(ProgressModesMsg{.hasHardMode = isAtMission && GameCanChooseHardMode(player)});
}

static void RunUnlockMapCommand(GamePlayer & player, const std::string & arguments) {
    const u32 map = static_cast<u32>(std::strtoul(arguments.c_str(), nullptr, 10));
    if (map >= MAP_COUNT) return;
    player.states.Get<Progress>().SetValue(PROGRESS_UNLOCKED, map, BITS_PER_FLAG, 1);
    SaveProgress(player);
    SendProgressSet(player, PROGRESS_UNLOCKED);
}
bool GameCanChooseHardMode(const GamePlayer & player) { return GameGetLevel(player) == CHAR_MAX_LEVEL; }
void GameCompleteMission(GamePlayer & player, u32 map, u32 medal, GameMissionMode mode) {
    const bool isHardMode = mode == GAME_HARD_MODE;
    Progress & progress = player.states.Get<Progress>();
    const ProgressSet primary = isHardMode ? PROGRESS_HARD_PRIMARY : PROGRESS_PRIMARY,
                      secondary = isHardMode ? PROGRESS_HARD_SECONDARY : PROGRESS_SECONDARY,
                      medals = isHardMode ? PROGRESS_HARD_MEDALS : PROGRESS_MEDALS;
    progress.SetValue(primary, map, BITS_PER_FLAG, medal > 0);
    progress.SetValue(secondary, map, BITS_PER_FLAG, medal > 1);
    progress.SetValue(medals, map, BITS_PER_MEDAL, medal);
    SaveProgress(player);
    for (const u32 set : {primary, secondary, medals}) SendProgressSet(player, set);
}
void GameReachLandmark(GamePlayer & player, u32 map) {
    if (player.states.Get<Progress>().GetValue(PROGRESS_PRIMARY, map, BITS_PER_FLAG)) return;
    constexpr u32 MEDAL = 1;
    for (const GameMissionMode mode : {GAME_NORMAL_MODE, GAME_HARD_MODE})
        GameCompleteMission(player, map, MEDAL, mode);
}

// An area is cleared when the player's party has defeated enough monsters there.
static void OnDeath(GameInstance & instance, GameAgent & agent) {
    constexpr u32 KILLS_TO_CLEAR = 40;
    const u32 map = instance.key.map;
    if (!GameIsMonster(agent) || !GameIsExplorable(map)) return;
    for (GamePlayer * player : GameGetRewardedPlayers(instance, agent)) {
        const std::string saveKey = "felled" + std::to_string(map);
        const u32 kills = GameGetSavedNumber(player->character->saveData, saveKey) + 1;
        if (kills > KILLS_TO_CLEAR) continue;
        player->character->saveData[saveKey] = std::to_string(kills);
        if (kills < KILLS_TO_CLEAR) continue;
        player->states.Get<Progress>().SetValue(PROGRESS_CLEARED, map, BITS_PER_FLAG, 1);
        SaveProgress(*player);
        SendProgressSet(*player, PROGRESS_CLEARED);
    }
}

static void RunCompleteCommand(GamePlayer & player, const std::string & arguments) {
    constexpr u32 BEST_MEDAL = 3;
    u32 map = 0, medal = 1;
    sscanf(arguments.c_str(), "%u %u", &map, &medal);
    if (map < MAP_COUNT && medal <= BEST_MEDAL) GameCompleteMission(player, map, medal);
}

static const GameCommand COMMANDS[] = {
    {"place", "MAP: lets you travel there", RunUnlockMapCommand},
    {"complete", "MAP MEDAL: completes this mission with a medal", RunCompleteCommand}};
const PeerTopic PEER_CHCLIPROGRESS = {.commands = COMMANDS, .onMapLoaded = OnMapLoaded, .onDeath = OnDeath};
