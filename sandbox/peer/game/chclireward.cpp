// What is won by quests and matches. Medals and missions are won by command: no rule of the sandbox's gives them.
#include "qv/state/msg/chclireward.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamemission.h"
#include <cstdlib>

static const CodedChar * Words(const char16_t * text) { return TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}}); }

void GameReward(GamePlayer & player, const std::u16string & why, u32 experience, u32 gold) {
    RewardMsg tell = {
        .kind = REWARD_EARNED_LOGGED, .notes = {}, .lines = {1, {{REWARD_NO_MEDAL, {experience, 0, gold}}}}};
    GameCopyText(tell.notes, Words(why.c_str()));
    player.Send(tell);
    GameGainExperience(player, experience);
    GameSetGold(player, GameGetInventory(player).gold + gold);
}

void GameRewardMission(GamePlayer & player, const std::u16string & why, u32 experience) {
    constexpr u32 BOTH_AIMS = 3;
    RewardMsg tell = {.kind = REWARD_MISSION,
                      .newGoals = BOTH_AIMS,
                      .notes = {},
                      .lines = {1, {{REWARD_NO_MEDAL, {experience, 0, 0}}}}};
    GameCopyText(tell.notes, Words(why.c_str()));
    player.Send(tell);
    GameGainExperience(player, experience);
}

static void DoReward(GamePlayer & player, const std::string & kind) {
    constexpr u32 BOTH_AIMS = 3;
    RewardMsg tell = {.kind = REWARD_EARNED_LOGGED,
                      .notes = {},
                      .lines = {1, {{REWARD_NO_MEDAL, {500, 2, 0}}}}};  // experience, skill points, gold
    GameCopyText(tell.notes, Words(u"The lanterns of the north quay burn again."));
    if (kind == "medal") {
        tell.kind = REWARD_MEDAL;
        tell.medal = 2;
        tell.lines = {2, {{1, {1000, 1, 0}}, {2, {1500, 1, 200}}}};
    } else if (kind == "mission") {
        tell.kind = REWARD_MISSION;
        tell.newGoals = BOTH_AIMS;
    } else if (kind == "progress") {
        tell.kind = REWARD_PROGRESS;
    }
    player.Send(tell);
}

static void DoAnnounce(GamePlayer & player, const std::string &) {
    AnnouncementMsg tell = {};
    GameCopyText(
        tell.text,
        Words(u"The Lantern Fair begins tonight at the well. Bring a candle, and somebody to hold it.\n\n"
              u"There will be cider, a race across the roofs, and Bram Oddly with the long version of his "
              u"story. The wardens ask everybody to keep the north gate shut after dark: the wolves like the "
              u"smell of honey cake as much as we do.\n\nWho finds the harbour master's hat may keep what is "
              u"under it."));
    player.Send(tell);
}

static const GameCommand COMMANDS[] = {
    {"reward", "shows a reward; KIND: medal, mission or progress", DoReward},
    {"announce", "shows an announcement in a window", DoAnnounce}};
const PeerTopic PEER_CHCLIREWARD = {.commands = COMMANDS};
