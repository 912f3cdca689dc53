// What a character has done, and where he may travel: every place that he has been to.
#include "qv/char/chcliprogress.h"
#include "qv/char/chclistat.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/chcliprogress.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gamemission.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

static const char BLOCK[] = "progress";

namespace {

struct Done {
    static constexpr Topic TOPIC = TOPIC_CHCLIPROGRESS;

    u32 sets[PROGRESS_SETS][PROGRESS_WORDS] = {};

    u32 Get(u32 set, u32 index, u32 bits) const {
        const u32 bit = index * bits;
        return sets[set][bit / 32] >> bit % 32 & ((1u << bits) - 1);
    }
    void Set(u32 set, u32 index, u32 bits, u32 value) {
        const u32 bit = index * bits;
        u32 & word = sets[set][bit / 32];
        word = (word & ~(((1u << bits) - 1) << bit % 32)) | value << bit % 32;
    }
};

}  // namespace

static void Tell(GamePlayer & player, u32 set) {
    ProgressSetMsg tell = {.set = set};
    tell.words.count = PROGRESS_WORDS;
    std::memcpy(tell.words.items, player.states.Get<Done>().sets[set], sizeof(tell.words.items));
    player.Send(tell);
}
static void Save(GamePlayer & player) {
    const Done & done = player.states.Get<Done>();
    player.character->saveData[BLOCK].assign(reinterpret_cast<const char *>(done.sets), sizeof(done.sets));
}

static void OnView(GamePlayer & player) {
    Done & done = player.states.Get<Done>();
    const std::string & saved = player.character->saveData[BLOCK];
    if (saved.size() == sizeof(done.sets)) {
        std::memcpy(done.sets, saved.data(), sizeof(done.sets));
        for (u32 map = 0; map < MISSIONS; ++map)  // older servers gave everybody an aim here, a medal there
            if (!done.Get(PROGRESS_PRIMARY, map, 1) || !done.Get(PROGRESS_MEDALS, map, 2))
                done.Set(PROGRESS_PRIMARY, map, 1, 0), done.Set(PROGRESS_MEDALS, map, 2, 0);
        const u32 medal = done.Get(PROGRESS_HARD_MEDALS, GAME_BREAKWATER_OUTPOST, 2);
        if (medal &&
            !done.Get(PROGRESS_MEDALS, GAME_BREAKWATER_OUTPOST, 2))  // they counted only the way he went
            GameCompleteMission(player, GAME_BREAKWATER_OUTPOST, medal);
    } else {
        for (u32 map = 0; map < MISSIONS; ++map)
            done.Set(PROGRESS_UNLOCKED, map, 1,
                     ConstMissionGet(map).type != MISSION_TYPE_HIDDEN &&
                         !std::ranges::count(MAPS_WITHOUT_TRAVEL, map));
    }
    done.Set(PROGRESS_UNLOCKED, player.instance->place.map, 1, 1);
    Save(player);
    for (u32 set = 0; set < PROGRESS_SETS; ++set) Tell(player, set);
    const bool isThere =
        player.instance->place.map == GAME_BREAKWATER_OUTPOST;  // elsewhere it changes nothing
    player.Send(ProgressModesMsg{.hasHardMode = isThere && GameMayGoHard(player)});
}

static void DoPlace(GamePlayer & player, const std::string & arguments) {
    const u32 map = static_cast<u32>(std::strtoul(arguments.c_str(), nullptr, 10));
    if (map >= MISSIONS) return;
    player.states.Get<Done>().Set(PROGRESS_UNLOCKED, map, 1, 1);
    Save(player);
    Tell(player, PROGRESS_UNLOCKED);
}
bool GameMayGoHard(const GamePlayer & player) { return GameGetLevel(player) == CHAR_MAX_LEVEL; }
void GameCompleteMission(GamePlayer & player, u32 map, u32 medal, bool isHard) {
    Done & done = player.states.Get<Done>();
    const ProgressSet primary = isHard ? PROGRESS_HARD_PRIMARY : PROGRESS_PRIMARY,
                      secondary = isHard ? PROGRESS_HARD_SECONDARY : PROGRESS_SECONDARY,
                      medals = isHard ? PROGRESS_HARD_MEDALS : PROGRESS_MEDALS;
    done.Set(primary, map, 1, medal > 0);
    done.Set(secondary, map, 1, medal > 1);
    done.Set(medals, map, 2, medal);
    Save(player);
    for (const u32 set : {primary, secondary, medals}) Tell(player, set);
}
void GameReachLandmark(GamePlayer & player, u32 map) {
    if (player.states.Get<Done>().Get(PROGRESS_PRIMARY, map, 1)) return;
    for (const bool isHard : {false, true}) GameCompleteMission(player, map, 1, isHard);
}

// Nobody withstands him any more where so many have fallen to him and his friends.
static void OnDeath(GameInstance & instance, GameAgent & agent) {
    constexpr u32 ENOUGH = 40;
    const u32 map = instance.place.map;
    if (agent.team != GAME_TEAM_MONSTERS || agent.player || !GameIsExplorable(map)) return;
    for (GamePlayer * player : GameGetRewardedPlayers(instance, agent)) {
        const std::string block = "felled" + std::to_string(map);
        const u32 felled = GameGetSavedNumber(player->character->saveData, block) + 1;
        if (felled > ENOUGH) continue;
        player->character->saveData[block] = std::to_string(felled);
        if (felled < ENOUGH) continue;
        player->states.Get<Done>().Set(PROGRESS_CLEARED, map, 1, 1);
        Save(*player);
        Tell(*player, PROGRESS_CLEARED);
    }
}

static void DoComplete(GamePlayer & player, const std::string & arguments) {
    constexpr u32 BEST = 3;
    u32 map = 0, medal = 1;
    sscanf(arguments.c_str(), "%u %u", &map, &medal);
    if (map < MISSIONS && medal <= BEST) GameCompleteMission(player, map, medal);
}

static const GameCommand COMMANDS[] = {
    {"place", "MAP: lets you travel there", DoPlace},
    {"complete", "MAP MEDAL: completes this mission with a medal", DoComplete}};
const PeerTopic PEER_CHCLIPROGRESS = {.commands = COMMANDS, .onView = OnView, .onDeath = OnDeath};
