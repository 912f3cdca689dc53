// Chat channels and whispers.
#include "qv/comm/comm.h"
#include "qv/state/msg/comm.h"
#include "tests/sandbox/peer/testplayer.h"

struct Client {  // decodes messages like the real client
    GameCharacter character;
    GamePlayer player;
    std::vector<PeerMessage> received;

    explicit Client(const char16_t * name) : character{name, {}} {
        player.character = &character;
        player.sendBytes = [this](const std::vector<u8> & wire) {
            static const PeerMessageTable TABLE = [] {
                PeerMessageTable table;
                table.Add<ChatNoticeMsg>();
                table.Add<ChatNamedMsg>();
                table.Add<ChatPlayerMsg>();
                return table;
            }();
            PeerMessage message;
            if (PeerDecode(TABLE, wire, &message) == static_cast<i64>(wire.size()))
                received.push_back(message);
        };
    }
    void Say(PeerGame & game, const char16_t * text) {
        ChatSay say = {};
        GameCopyText(say.text, text);
        PeerMessage message;
        message.id = ChatSay::ID;
        message.record.resize(sizeof(say) / 4);
        std::copy_n(reinterpret_cast<const u32 *>(&say), message.record.size(), message.record.begin());
        game.Receive(&player, message);
    }
    u32 TakeMessageCount() { return static_cast<u32>(std::exchange(received, {}).size()); }
};

TEST(ServerChat, ChatReachesChannelMembersOnly) {
    PeerGame game;
    Client maren(u"Maren Tal"), oda(u"Oda Fen"), elsewhere(u"Far Away");
    game.Enter(&maren.player, {.map = 1});
    game.Enter(&oda.player, {.map = 1});
    game.Enter(&elsewhere.player, {.map = 2});
    for (Client * client : {&maren, &oda, &elsewhere}) client->player.hasLoadedMap = true;
    EXPECT_EQ(game.Instances().size(), 2u);
    EXPECT_EQ(oda.player.id, 2u);

    maren.Say(game, u"!hello");
    ASSERT_EQ(oda.received.size(), 1u);
    const auto * line = oda.received[0].As<ChatPlayerMsg>();
    ASSERT_TRUE(line);
    EXPECT_EQ(line->player, 1u);
    EXPECT_EQ(std::u16string(line->text), u"hello");
    EXPECT_EQ(maren.TakeMessageCount() + oda.TakeMessageCount() * 10 + elsewhere.TakeMessageCount() * 100,
              11u);

    for (const char16_t * text : {u"@guild", u"%allies"}) {
        maren.Say(game, text);
        EXPECT_EQ(maren.TakeMessageCount() + oda.TakeMessageCount() * 10 + elsewhere.TakeMessageCount() * 100,
                  1u)
            << "she is in no guild";
    }
    maren.Say(game, u"#party");
    EXPECT_EQ(maren.TakeMessageCount() + oda.TakeMessageCount() * 10 + elsewhere.TakeMessageCount() * 100, 2u)
        << "nobody else is in the party";
    for (Client * client : {&maren, &elsewhere}) client->Say(game, u"/rank 3");
    maren.Say(game, u"@guild");
    EXPECT_EQ(maren.TakeMessageCount() + oda.TakeMessageCount() * 10 + elsewhere.TakeMessageCount() * 100,
              101u);
    maren.Say(game, u"\"far away,psst");
    ASSERT_EQ(elsewhere.received.size(), 1u);
    EXPECT_EQ(std::u16string(elsewhere.received[0].As<ChatNamedMsg>()->name), u"Maren Tal");
    EXPECT_EQ(maren.TakeMessageCount() + oda.TakeMessageCount() * 10 + elsewhere.TakeMessageCount() * 100,
              101u);  // senders receive their own message
    maren.Say(game, u"\"Nobody,psst");
    ASSERT_EQ(maren.received.size(), 1u);
    EXPECT_EQ(maren.received[0].As<ChatNoticeMsg>()->channel, CHAT_WARNING);
    maren.TakeMessageCount();
    maren.Say(game, u"/commands");
    EXPECT_TRUE(std::ranges::any_of(maren.received, [](const PeerMessage & line) {
        return std::u16string_view(line.As<ChatNoticeMsg>()->text).find(u"/gold AMOUNT: ") !=
               std::u16string_view::npos;
    })) << "with its argument";
    EXPECT_NE(std::u16string_view(maren.received.back().As<ChatNoticeMsg>()->text).find(u"/travel"),
              std::u16string_view::npos)
        << "the closed chat only shows the end of the list";
    maren.TakeMessageCount();

    game.Leave(&maren.player);
    maren.Say(game, u"!gone");
    EXPECT_EQ(oda.TakeMessageCount(), 0u);
    game.Leave(&oda.player);
    EXPECT_EQ(game.Instances().size(), 1u);
    game.Leave(&elsewhere.player);
}

TEST(ServerChat, LoneSpeakerIsInformed) {
    constexpr u32 MOOR = 6;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", MOOR);
    const auto countNotices = [&] {
        return CollectMessages<ChatNoticeMsg>(game, client, [&] { client.Say(u"!Are you coming?"); }).size();
    };
    EXPECT_EQ(countNotices(), 1u);
    const TestPlayer otherPlayer(game, u"Oda Fen", MOOR);
    EXPECT_EQ(countNotices(), 0u);
}
