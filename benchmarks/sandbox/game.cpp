// The sandbox's game server, which shares the CPU with the client.
#include "bench.h"
#include "engine/agent/agent.h"
#include "net/msg/msgcodec.h"
#include "qv/char/chcli.h"
#include "qv/state/topic.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include <chrono>

// 200 walking characters, and one client that receives all their movements.
BENCH(GameTick) {
    // 2000 ticks of 50 ms are 100 seconds of game time. With 2 ms wanted per tick, the target is
    // 500 ticks per second.
    constexpr u32 WALKERS = 200, TICKS = 2000, TICK_MS = 50;
    constexpr f64 TARGET_SECONDS = 0.002;
    PeerGame game;
    GameCharacter character;
    GamePlayer player;
    usize receivedBytes = 0;
    player.character = &character;
    // Counts the bytes instead of sending them, so the game's work is measured without a network.
    player.sendBytes = [&](const std::vector<u8> & data) { receivedBytes += data.size(); };
    game.Enter(&player, {.map = 5});
    game.SendWorld(&player);
    // The crowd goes into the player's instance, so the player has to enter first.
    GameAddCrowd(*player.instance, WALKERS);
    const auto start = std::chrono::steady_clock::now();
    for (u32 tick = 0; tick < TICKS; ++tick) {
        // An agent that has arrived gets a new destination, so the crowd never comes to rest.
        // Agent 30 at tick 12 walks to x = 1110 % 1000 = 110 and y = 1092 % 1000 = 92.
        for (auto & [id, agent] : GameGetWorld(*player.instance).agents)
            if (agent.waypoints.empty())
                GameWalkTo(*player.instance, agent,
                           {static_cast<f32>(id * 37 % 1000), static_cast<f32>(tick * 91 % 1000)});
        game.Tick(TICK_MS);
    }
    const std::chrono::duration<f64> seconds = std::chrono::steady_clock::now() - start;
    DoNotOptimize(receivedBytes);
    BenchReport("game_ticks_of_200_per_s", TICKS / seconds.count(), 1 / TARGET_SECONDS, 1);
    game.Leave(&player);
}

// A client decodes and stores all messages about 200 characters and 500 items when it enters a map, in at most a quarter of a frame.
BENCH(CharEntry) {
    constexpr u32 PEOPLE = 200, ITEMS = 500, ROUNDS = 20;
    constexpr f64 TARGET_SECONDS = 0.25 * 0.016;
    // The server runs first and its messages are recorded here. The rounds below then replay them,
    // so only the client's side is measured.
    std::vector<std::vector<u8>> messages;
    {
        PeerGame game;
        GameCharacter character;
        GamePlayer player;
        player.character = &character;
        player.sendBytes = [&](const std::vector<u8> & data) {
            // A message starts with its number, low byte first: 0x34 0x12 is 0x1234.
            const u32 number = data[0] | data[1] << 8;
            for (const Topic topic : {TOPIC_CHCLI, TOPIC_ITCLI, TOPIC_ITCLIINV})
                if (number - TopicMsgId(topic, 0) < 64) return messages.push_back(data);
            // Other messages are kept only when their number is below 0x40. The rest are dropped.
            if (number < 0x40) messages.push_back(data);
        };
        game.Enter(&player, {.map = 5});
        GameAddCrowd(*player.instance, PEOPLE);
        GameInventory & has = GameGetInventory(player);  // fills the character's bags
        for (u32 slot = 0; slot < ITEM_BAGS; ++slot) has.AddBag(slot, 25, 0);
        // Fills bag after bag with 25 items each, 20 bags in all. Item 30 lies in bag 1, slot 5,
        // and has the definition GAME_ITEM_SWORD + 10.
        for (u32 item = 0; item < ITEMS; ++item)
            has.items.push_back({.id = GameNewItemId(),
                                 .def = GAME_ITEM_SWORD + item % 20,
                                 .bag = item / 25,
                                 .slot = item % 25});
        // Sent only now, when the crowd and the items exist.
        game.SendWorld(&player);
        game.Leave(&player);
    }
    PropContextSet(PropContextCreate(PROP_CONTEXT_INTERACTIVE));
    TopicsRegister();
    CharCliStart();
    AgentSetWorldBounds({-6000, -6000, 6000, 6000});
    MsgDecoder decoder;
    f64 bestSeconds = 1e9;
    for (u32 round = 0; round < ROUNDS; ++round) {
        const auto start = std::chrono::steady_clock::now();
        for (const auto & data : messages)
            decoder.Receive(*MsgChannelFind(MSG_PROTOCOL_GAME, 0), static_cast<u32>(data.size()), data.data(),
                            0);
        // The fastest of the 20 rounds counts.
        bestSeconds = std::min(bestSeconds,
                               std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count());
        // Removes what the round has stored, outside the measured time, so the next round also
        // starts without agents and topics.
        AgentRemoveAll();
        TopicsClear();
    }
    BenchReport("entries_of_200_characters_500_items_per_s", 1 / bestSeconds, 1 / TARGET_SECONDS, 1);
}
