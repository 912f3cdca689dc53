// Rewards of quests and matches. Medals are only shown by commands, since the sandbox has no missions that award
// them.
#include "qv/state/msg/chclireward.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/item/gameitems.h"
#include <cstdlib>

static const CodedChar * EncodePlain(const char16_t * text) {
    return TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}});
}

void GameGiveReward(GamePlayer & player, const std::u16string & reason, u32 experience, u32 gold) {
    // Each line: a medal, experience, skill points, gold.
    RewardMsg msg = {
        .kind = REWARD_EARNED_LOGGED, .notes = {}, .lines = {1, {{REWARD_NO_MEDAL, {experience, 0, gold}}}}};
    GameCopyText(msg.notes, EncodePlain(reason.c_str()));
    player.Send(msg);
    GameGainExperience(player, experience);
    GameSetGold(player, GameGetInventory(player).gold + gold);
}

void GameGiveMissionReward(GamePlayer & player, const std::u16string & reason, u32 experience) {
    constexpr u32 PRIMARY_GOAL = 1;
    // Each line: a medal, experience, skill points, gold.
    RewardMsg msg = {.kind = REWARD_MISSION,
                     .newGoals = PRIMARY_GOAL,
                     .notes = {},
                     .lines = {1, {{REWARD_NO_MEDAL, {experience, 0, 0}}}}};
    GameCopyText(msg.notes, EncodePlain(reason.c_str()));
    player.Send(msg);
    GameGainExperience(player, experience);
}

static void RunRewardCommand(GamePlayer & player, const std::string & kind) {
    constexpr u32 BOTH_GOALS_MASK = 3;
    RewardMsg msg = {.kind = REWARD_EARNED_LOGGED,
                     .notes = {},
                     .lines = {1, {{REWARD_NO_MEDAL, {500, 2, 0}}}}};  // experience, skill points, gold
    GameCopyText(msg.notes, EncodePlain(u"The lanterns on the north quay are burning again."));
    if (kind == "medal") {
        msg.kind = REWARD_MEDAL;
        msg.medal = 2;
        msg.lines = {2, {{1, {1000, 1, 0}}, {2, {1500, 1, 200}}}};  // two medals
    } else if (kind == "mission") {
        msg.kind = REWARD_MISSION;
        msg.newGoals = BOTH_GOALS_MASK;
    } else if (kind == "progress") {
        msg.kind = REWARD_PROGRESS;
    }
    player.Send(msg);
}

static void RunAnnounceCommand(GamePlayer & player, const std::string &) {
    AnnouncementMsg msg = {};
    GameCopyText(msg.text,
                 EncodePlain(u"The Lantern Fair begins tonight at the well. Bring a candle, and someone to "
                             u"hold it.\n\nThere will be cider, a race across the roofs, and Bram Oddly with "
                             u"the long version of his story. The wardens ask everyone to keep the north "
                             u"gate shut after dark: the wolves like the smell of honey cake as much as we "
                             u"do.\n\nWhoever finds the harbour master's hat may keep what is under it."));
    player.Send(msg);
}

static const GameCommand COMMANDS[] = {
    {"reward", "shows a reward; KIND: medal, mission or progress", RunRewardCommand},
    {"announce", "shows an announcement in a window", RunAnnounceCommand}};
const PeerTopic PEER_CHCLIREWARD = {.commands = COMMANDS};
