// The game server must survive any sequence of messages.
#include "qv/state/msg/comm.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "tests/sandbox/peer/testclient.h"

// Makes an encoded message with complete fields. Their values are random, or taken from `likelyValues`: existing ids.
static std::vector<u8> MakeRandomMessage(const GameHandler & handler, TestRandom & random,
                                         const std::vector<u32> & likelyValues) {
    std::vector<u8> wire = {static_cast<u8>(handler.messageId), static_cast<u8>(handler.messageId >> 8)};
    const auto append = [&](u32 value, u32 bytes) {
        for (; bytes--; value >>= 8) wire.push_back(static_cast<u8>(value));
    };
    for (u32 field = 1; field < handler.definitionSize; ++field) {
        const u32 word = handler.definition[field], type = word & 15, maxCount = word >> 8;
        const bool hasCount = type == MSG_FIELD_TEXT || type == MSG_FIELD_BYTES || type == MSG_FIELD_ARRAY;
        u32 bytes = type == MSG_FIELD_INTEGER || type == MSG_FIELD_BLOCK ? maxCount : 4 * std::max(type, 1u);
        if (hasCount) {
            const u32 count = random.Below(random.OneIn(4) ? maxCount : std::min(maxCount, 8u));
            append(count, 2);
            bytes = type == MSG_FIELD_BYTES ? count : count << (word >> 4 & 15);
        }
        for (u32 partBytes; bytes; bytes -= partBytes) {
            partBytes = std::min(bytes, 4u);
            const u32 randomValue = random.OneIn(2) ? random.Below(100) : static_cast<u32>(random.Next());
            append(random.OneIn(2) ? randomValue
                                   : likelyValues[random.Below(static_cast<u32>(likelyValues.size()))],
                   partBytes);
        }
    }
    return wire;
}

TEST(GameServer, SurvivesRandomMessages) {
    constexpr u32 STEPS = 6000, MAPS[] = {5, 6, 7, 62, 64};
    // The last one is an observer.
    constexpr const char16_t * NAMES[] = {u"Sorrel Vane", u"Ilsa Wend", u"Cass Undry"};
    Peer peer({.keyFolder = TestPeerKeyFolder()});
    TestRandom random;
    PeerMessageTable table;
    std::vector<GameHandler> handlers;
    std::vector<std::string> commands;
    PeerGame::AddMessages(&table);
    for (const PeerTopic * topic : PEER_TOPICS) {
        handlers.insert(handlers.end(), topic->handlers.begin(), topic->handlers.end());
        for (const GameCommand & command : topic->commands) commands.push_back(command.name);
    }
    const auto pickRandom = [&](const auto & list) -> auto & {
        return list[random.Below(static_cast<u32>(std::size(list)))];
    };
    std::unique_ptr<GamePlayer> players[std::size(NAMES)];
    const auto enterGame = [&](u32 playerIndex) {
        auto player = std::make_unique<GamePlayer>();
        player->peer = &peer;
        player->account = peer.Accounts().FindOwner(NAMES[playerIndex]);
        player->character = player->account->FindCharacter(NAMES[playerIndex]);
        player->isObserver = player->account->role == PEER_ROLE_OBSERVER;
        player->sendBytes = [](const std::vector<u8> &) {};
        peer.Game().Enter(player.get(), {.map = pickRandom(MAPS)});
        if (!random.OneIn(4)) peer.Game().SendWorld(player.get());
        return player;
    };
    const auto sendRandomMessage = [&](GamePlayer & player) {
        PeerMessage message;
        std::vector<u32> likelyValues = {player.agentId, std::bit_cast<u32>(300.0f), std::bit_cast<u32>(NAN)};
        for (const GameItem & item : GameGetInventory(player).items) likelyValues.push_back(item.id);
        const std::vector<u8> wire = MakeRandomMessage(pickRandom(handlers), random, likelyValues);
        ASSERT_EQ(PeerDecode(table, wire, &message), static_cast<i64>(wire.size())) << message.id;
        if (random.OneIn(2)) {
            const std::string text = "/" + pickRandom(commands) + " " + std::to_string(random.Below(70));
            ChatSay say = {};
            GameCopyText(say.text, std::u16string(text.begin(), text.end()).c_str());
            message.id = ChatSay::ID;
            message.record.resize(sizeof(say) / sizeof(u32));
            std::memcpy(message.record.data(), &say, sizeof(say));
        }
        peer.Game().Receive(&player, message);
    };
    peer.Advance(1);
    peer.Run([&] {
        for (u32 step = 0; step < STEPS; ++step) {
            const u32 playerIndex = random.Below(std::size(NAMES));
            if (!players[playerIndex]) {
                players[playerIndex] = enterGame(playerIndex);
            } else if (random.OneIn(150)) {
                peer.Game().Leave(players[playerIndex].get());
                players[playerIndex].reset();
            } else if (random.OneIn(4)) {
                for (u32 ticks = random.Below(30); ticks--;) peer.Game().Tick(50);
            } else {
                sendRandomMessage(*players[playerIndex]);
            }
        }
        for (const auto & player : players)
            if (player) peer.Game().Leave(player.get());
    });
}
