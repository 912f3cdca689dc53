// The sandbox's game must leave the processor to the client.
#include "bench.h"
#include "engine/agent/agent.h"
#include "net/msg/msgcodec.h"
#include "qv/char/chcli.h"
#include "qv/state/topic.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamepeople.h"
#include <chrono>

// 200 people, all of them on their way, and one client who hears of each.
BENCH(GameTick) {
    constexpr u32 WALKERS = 200, TICKS = 2000, TICK_MS = 50;
    constexpr f64 WANTED_SECONDS = 0.002;
    PeerGame game;
    GameCharacter character;
    GamePlayer player;
    usize heard = 0;
    player.character = &character;
    player.output = [&](const std::vector<u8> & data) { heard += data.size(); };
    game.Enter(&player, {.map = 5});
    game.Show(&player);
    GameAddCrowd(*player.instance, WALKERS);
    const auto start = std::chrono::steady_clock::now();
    for (u32 tick = 0; tick < TICKS; ++tick) {
        for (auto & [id, agent] : GameGetWorld(*player.instance).agents)
            if (agent.waypoints.empty())
                GameWalkTo(*player.instance, agent,
                           {static_cast<f32>(id * 37 % 1000), static_cast<f32>(tick * 91 % 1000)});
        game.Tick(TICK_MS);
    }
    const std::chrono::duration<f64> seconds = std::chrono::steady_clock::now() - start;
    DoNotOptimize(heard);
    BenchReport("game_ticks_of_200_per_s", TICKS / seconds.count(), 1 / WANTED_SECONDS, 1);
    game.Leave(&player);
}

// What a client is told of 200 characters and 500 items when he enters, through its decoder and its state: a quarter of a
// frame.
BENCH(CharEntry) {
    constexpr u32 PEOPLE = 200, ITEMS = 500, ROUNDS = 20;
    constexpr f64 WANTED_SECONDS = 0.25 * 0.016;
    std::vector<std::vector<u8>> told;
    {
        PeerGame game;
        GameCharacter character;
        GamePlayer player;
        player.character = &character;
        player.output = [&](const std::vector<u8> & data) {
            const u32 number = data[0] | data[1] << 8;
            for (const Topic topic : {TOPIC_CHCLI, TOPIC_ITCLI, TOPIC_ITCLIINV})
                if (number - TopicMsgId(topic, 0) < 64) return told.push_back(data);
            if (number < 0x40) told.push_back(data);
        };
        game.Enter(&player, {.map = 5});
        GameAddCrowd(*player.instance, PEOPLE);
        GameInventory & has = GameGetInventory(player);  // as if he had all of them already
        for (u32 slot = 0; slot < ITEM_BAGS; ++slot) has.AddBag(slot, 25, 0);
        for (u32 item = 0; item < ITEMS; ++item)
            has.things.push_back({.id = GameNewItemId(),
                                  .def = GAME_ITEM_SWORD + item % 20,
                                  .bag = item / 25,
                                  .place = item % 25});
        game.Show(&player);
        game.Leave(&player);
    }
    PropContextSet(PropContextCreate(PROP_CONTEXT_INTERACTIVE));
    TopicsRegister();
    CharCliStart();
    AgentSetWorldBounds({-6000, -6000, 6000, 6000});
    MsgDecoder decoder;
    f64 least = 1e9;
    for (u32 round = 0; round < ROUNDS; ++round) {
        const auto start = std::chrono::steady_clock::now();
        for (const auto & data : told)
            decoder.Receive(*MsgChannelFind(MSG_PROTOCOL_GAME, 0), static_cast<u32>(data.size()), data.data(),
                            0);
        least = std::min(least, std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count());
        AgentRemoveAll();
        TopicsClear();
    }
    BenchReport("entries_of_200_characters_500_items_per_s", 1 / least, 1 / WANTED_SECONDS, 1);
}
