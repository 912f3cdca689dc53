// From the login into the game and out of it, and the same once more without any server.
#include "client.h"
#include <sys/wait.h>
#include <unistd.h>

// What the client knows at the end of a session.
static std::string State() {
    std::string state;
    CharacterSummary one;
    const auto add = [&](const char16_t * text) {
        for (; *text; ++text) state += static_cast<char>(*text);
        state += '/';
    };
    for (u32 i = 0; GcGetCharacter(i, &one); ++i) add(one.name), state += std::to_string(one.deletion);
    if (GcGetCharacterByName(nullptr, &one)) add(one.name);
    char16_t account[ACCOUNT_NAME_CHARS];
    GcGetAccountName(account, ArrayLength(account));
    add(account);
    for (const Notice & notice : Client::Notices())
        state += std::to_string(notice.code) + ":" + std::to_string(notice.Result()) + " ";
    return state;
}

// Each step begins when its notice comes, so that a playback takes the same ones at the same places.
static void PlayThrough() {
    static const auto play = [](const EventHdr *, const void * data) {
        const auto * event = static_cast<const EventApp *>(data);
        const u32 result = event->bytes ? MemLoad<u32>(event + 1) : 0;
        switch (event->code) {
        case GC_EVENT_TERRITORY:
            GcLoginPortal(u"player@sandbox.invalid", u"sandbox", nullptr, nullptr);
            break;
        case GC_EVENT_LOGIN: GcDeleteCharacter(u"Josk Tarrow"); break;
        case GC_EVENT_DELETE: GcPlayCharacter(u"Sorrel Vane"); break;
        case GC_EVENT_PLAY: GcTravel({}); break;
        case GC_EVENT_TRAVEL: {
            const auto travel = MemLoad<GcTravelReply>(event + 1);
            GcEnterGame(travel.server, travel.tokenA, travel.tokenB);
            break;
        }
        default:
            EXPECT_EQ(result, event->code == GC_EVENT_FRIENDS || event->code < 5 ? result : 0u)
                << event->code;
            break;
        }
    };
    EventSetHandler(EVENT_APP, play, -1);
}

static std::string s_state;

static void Live(const char16_t * recordFile) {
    TestPeer peer;
    Client::atCreation = PlayThrough;
    Client::atEnd = [] { s_state = State(); };
    Client client(peer.Address(), recordFile);

    ASSERT_TRUE(Client::Until([] { return GcGetGameConnection() && GcFriendsAvailable(); }));
    ASSERT_TRUE(Client::Until([&] {
        u32 last, average;
        f32 load;
        GcGetPingStats(&last, &average);
        GcGetServerCpu(&load);
        return load > 0 && last < 1000;
    }));
    peer.Run([&] { EXPECT_TRUE(peer.IsPlaying(*peer.Player().FindCharacter(u"Sorrel Vane"))); });
    client.Quit();
}

TEST(GcGame, RecordedSessionPlaysBackWithoutServer) {
    const TestFolder folder;
    const std::u16string path = ToProgramPath(folder.File("session.rec"));
    int results[2];
    ASSERT_EQ(pipe(results), 0);
    if (const pid_t child = fork(); !child) {
        Live(path.c_str());
        const bool isWhole =
            write(results[1], s_state.data(), s_state.size()) == static_cast<ssize_t>(s_state.size());
        _exit(!isWhole || testing::Test::HasFailure());
    } else {
        int status;
        waitpid(child, &status, 0);
        ASSERT_EQ(status, 0);
    }
    char state[4096] = {};
    const ssize_t bytes = read(results[0], state, sizeof(state) - 1);
    ASSERT_GT(bytes, 50);

    Client::atCreation = PlayThrough;
    Client::atEnd = [] { s_state = State(); };
    Client played(u"", path.c_str(), true);
    while (Client::IsUp()) Client::Pump();
    EXPECT_EQ(s_state, state);
    const std::vector<u8> file = TestReadFile(folder.File("session.rec"));
    std::string text(reinterpret_cast<const char *>(file.data()), file.size());
    std::erase(text, '\0');  // narrow and wide letters alike
    for (usize at; (at = text.find("@sandbox.invalid")) != text.npos;) text.erase(at, 16);
    EXPECT_EQ(text.find("sandbox"), text.npos) << "his password";
}

TEST(GcGame, EachEndIsReportedOnce) {
    TestPeer peer;
    Client client(peer.Address());
    GcTravelReply place;
    const auto enter = [&] {
        Client::Do([&] { GcEnterGame(place.server, place.tokenA, place.tokenB); });
        EXPECT_EQ(Client::Next(GC_EVENT_GAME_CONNECTED).Result(), 0u);
    };
    const auto inGame = [&](void (*act)(PeerClient &)) {
        peer.Run([&] {
            if (!peer.Listener().Clients().empty()) act(peer.Listener().Clients().back());
        });
        return Client::Next(GC_EVENT_GAME_ENDED).Result();
    };
    Client::Login();
    Client::Do([] { GcPlayCharacter(u"Sorrel Vane"); });
    EXPECT_EQ(Client::Next(GC_EVENT_PLAY).Result(), 0u);
    Client::Do([] { GcTravel({}); });
    place = Client::Next(GC_EVENT_TRAVEL).As<GcTravelReply>();

    enter();
    EXPECT_EQ(inGame([](PeerClient & one) { one.Reset(); }), NET_CONNECTION_LOST);
    enter();
    EXPECT_EQ(inGame([](PeerClient & one) { one.wire.SendEncoded({0xFF, 0xFF}); }), NET_CONNECTION_LOST);
    enter();
    Client::Do([&] { GcEnterGame(place.server, place.tokenA, place.tokenB); });  // leaves the previous one
    EXPECT_EQ(Client::Next(GC_EVENT_GAME_ENDED).Result(), 0u);
    EXPECT_EQ(Client::Next(GC_EVENT_GAME_CONNECTED).Result(), 0u);
    Client::Do([] { GcDisconnect(); });
    EXPECT_EQ(Client::Next(GC_EVENT_GAME_ENDED).Result(), 0u);
    Client::Do([] { EXPECT_EQ(GcGetGameConnection(), nullptr); });

    enter();
    peer.Run([&] { peer.Listener().Clients().back().sendNotBeforeMs = ~u64{0}; });
    Client::Wait(40000);
    EXPECT_EQ(Client::Next(GC_EVENT_GAME_ENDED).Result(), NET_CONNECTION_LOST);
    NetAddr nobody;
    AddrFromString(&nobody, u"127.0.0.1", TestFreePort());
    Client::Do([&] { GcEnterGame(nobody, 1, 2); });
    EXPECT_EQ(Client::Next(GC_EVENT_GAME_ENDED).Result(), NET_NO_CONNECTION);
}
