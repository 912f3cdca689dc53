// testcombat.h - a lone player with foes and companions.
#pragma once
#include "sandbox/peer/game/hero/gamefollow.h"
#include "tests/sandbox/peer/testplayer.h"

constexpr u32 HIGH_HEALTH = 100000;  // health that nobody loses during a test

inline GameAgent & AddToughWolf(TestPlayer & client, f32 distance) {
    GameAgent & wolf = AddWolf(client, distance);
    wolf.maxHealth = HIGH_HEALTH;
    return wolf;
}

// A lone player in an explorable area, where monsters only defend themselves.
class ServerCombatTest : public testing::Test {
protected:
    ServerCombatTest() { game.areMonstersPassive = true; }

    PeerGame game;
    TestPlayer client{game, u"Maren Tal", 6};
    GameInstance & instance = *client.player.instance;
    GameAgent & playerAgent = client.GetAgent();
};

inline GameAgent & AddFollower(TestPlayer & client, u32 profession) {
    GameAgent agent = GameMakeNpc(CLASS_GUARD, u"Alden Frew", {});
    agent.skillBar = GameMakeStartingSkillBar(profession);
    return GameAddFollower(client.player, agent);
}
