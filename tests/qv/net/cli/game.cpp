// A session from the login to the game and its end, then its playback without a server.
#include "client.h"
#include <sys/wait.h>
#include <unistd.h>

// The client's data at the end of a session.
static std::string DescribeState() {
    // The text holds each name with a '/' behind it, each deletion value, and each pending event
    // as "code:result ". A character "Ab" with deletion 0 gives "Ab/0". The live session and the
    // playback both build it, so one comparison covers all of it.
    std::string state;
    CharacterSummary character;
    const auto appendText = [&](const char16_t * text) {
        for (; *text; ++text) state += static_cast<char>(*text);
        state += '/';
    };
    for (u32 i = 0; GcGetCharacter(i, &character); ++i)
        appendText(character.name), state += std::to_string(character.deletion);
    if (GcGetCharacterByName(nullptr, &character)) appendText(character.name);
    char16_t account[ACCOUNT_NAME_CHARS];
    GcGetAccountName(account, ArrayLength(account));
    appendText(account);
    for (const ClientEvent & event : Client::PendingEvents())
        state += std::to_string(event.code) + ":" + std::to_string(event.Result()) + " ";
    return state;
}

// Each event triggers the next step, so that a playback takes the same steps in the same order.
static void StartScript() {
    static const auto handleEvent = [](const EventHdr *, const void * data) {
        const auto * event = static_cast<const EventApp *>(data);
        // The payload follows the header directly. An event without bytes counts as result 0, so
        // nothing is read behind its end.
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
            // Friends events and codes below 5 may have any result: they are compared with
            // themselves, such as 7 with 7. All others that get here must report 0.
            EXPECT_EQ(result, event->code == GC_EVENT_FRIENDS || event->code < 5 ? result : 0u)
                << event->code;
            break;
        }
    };
    EventSetHandler(EVENT_APP, handleEvent, -1);
}

static std::string s_state;

// Returns void because ASSERT_TRUE leaves the function with a plain return. The caller learns of a
// failure from HasFailure.
static void RunLiveSession(const char16_t * recordFile) {
    TestPeer peer;
    Client::onCreate = StartScript;
    Client::onQuit = [] { s_state = DescribeState(); };
    Client client(peer.Address(), recordFile);

    ASSERT_TRUE(Client::WaitUntil([] { return GcGetGameConnection() && GcFriendsAvailable(); }));
    ASSERT_TRUE(Client::WaitUntil([&] {
        u32 lastMs, averageMs;
        f32 load;
        GcGetPingStats(&lastMs, &averageMs);
        GcGetServerCpu(&load);
        return load > 0 && lastMs < 1000;
    }));
    peer.Run([&] { EXPECT_TRUE(peer.IsPlaying(*peer.Player().FindCharacter(u"Sorrel Vane"))); });
    client.Quit();
}

TEST(GcGame, RecordedSessionPlaysBackWithoutServer) {
    const TestFolder folder;
    const std::u16string path = ToProgramPath(folder.File("session.rec"));
    int resultPipe[2];
    ASSERT_EQ(pipe(resultPipe), 0);
    // The live session runs in a child process, so nothing it does to static data reaches the
    // playback in this one. Its state comes back through the pipe, which must exist before the
    // fork.
    if (const pid_t child = fork(); !child) {
        RunLiveSession(path.c_str());
        const bool isComplete =
            write(resultPipe[1], s_state.data(), s_state.size()) == static_cast<ssize_t>(s_state.size());
        // _exit skips the static destructors and exit handlers that the child has inherited from
        // the test program. The code is 0 only if the whole state was written and no check failed.
        _exit(!isComplete || testing::Test::HasFailure());
    } else {
        int status;
        // The pipe is read after the child has ended, so the state must fit into the pipe's
        // buffer. Otherwise the child would block in write, and this wait would not end.
        waitpid(child, &status, 0);
        ASSERT_EQ(status, 0);
    }
    // One byte is not offered to read, so the zeros of the array end the text.
    char state[4096] = {};
    const ssize_t bytes = read(resultPipe[0], state, sizeof(state) - 1);
    // Two empty states would be equal too. This also catches a read that returns -1.
    ASSERT_GT(bytes, 50);

    // The child has set these hooks in its own memory only.
    Client::onCreate = StartScript;
    Client::onQuit = [] { s_state = DescribeState(); };
    Client playback(u"", path.c_str(), true);
    while (Client::IsRunning()) Client::Pump();
    EXPECT_EQ(s_state, state);
    const std::vector<u8> file = TestReadFile(folder.File("session.rec"));
    std::string text(reinterpret_cast<const char *>(file.data()), file.size());
    std::erase(text, '\0');  // finds narrow and wide text
    for (usize match; (match = text.find("@sandbox.invalid")) != text.npos;) text.erase(match, 16);
    EXPECT_EQ(text.find("sandbox"), text.npos) << "the recording must not contain the password";
}

TEST(GcGame, EachEndIsReportedOnce) {
    TestPeer peer;
    Client client(peer.Address());
    GcTravelReply travelReply;
    const auto enterGame = [&] {
        Client::Run([&] { GcEnterGame(travelReply.server, travelReply.tokenA, travelReply.tokenB); });
        EXPECT_EQ(Client::WaitForEvent(GC_EVENT_GAME_CONNECTED).Result(), 0u);
    };
    // Ends the newest connection from the server's side and returns the result that the client
    // reports for it.
    const auto getGameEndResult = [&](void (*disconnect)(PeerClient &)) {
        peer.Run([&] {
            if (!peer.Listener().Clients().empty()) disconnect(peer.Listener().Clients().back());
        });
        return Client::WaitForEvent(GC_EVENT_GAME_ENDED).Result();
    };
    Client::Login();
    Client::Run([] { GcPlayCharacter(u"Sorrel Vane"); });
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_PLAY).Result(), 0u);
    Client::Run([] { GcTravel({}); });
    // One reply serves for every entry below: its tokens are used again without another travel
    // request.
    travelReply = Client::WaitForEvent(GC_EVENT_TRAVEL).As<GcTravelReply>();

    enterGame();
    EXPECT_EQ(getGameEndResult([](PeerClient & connection) { connection.Reset(); }), NET_CONNECTION_LOST);
    enterGame();
    EXPECT_EQ(getGameEndResult([](PeerClient & connection) { connection.wire.SendEncoded({0xFF, 0xFF}); }),
              NET_CONNECTION_LOST);
    enterGame();
    // Entering a game leaves the previous one.
    Client::Run([&] { GcEnterGame(travelReply.server, travelReply.tokenA, travelReply.tokenB); });
    // Leaving on purpose has result 0, unlike the losses above. The same applies to GcDisconnect.
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_GAME_ENDED).Result(), 0u);
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_GAME_CONNECTED).Result(), 0u);
    Client::Run([] { GcDisconnect(); });
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_GAME_ENDED).Result(), 0u);
    Client::Run([] { EXPECT_EQ(GcGetGameConnection(), nullptr); });

    enterGame();
    // The largest u64 is a time that does not come: the connection stays open, but the server is
    // silent until the client gives up.
    peer.Run([&] { peer.Listener().Clients().back().sendNotBeforeMs = ~u64{0}; });
    Client::AdvanceClock(40000);
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_GAME_ENDED).Result(), NET_CONNECTION_LOST);
    NetAddr unusedAddress;
    AddrFromString(&unusedAddress, u"127.0.0.1", TestFreePort());
    // Without a connection there is no GC_EVENT_GAME_CONNECTED. The failed attempt is reported as
    // an end, with a result of its own.
    Client::Run([&] { GcEnterGame(unusedAddress, 1, 2); });
    EXPECT_EQ(Client::WaitForEvent(GC_EVENT_GAME_ENDED).Result(), NET_NO_CONNECTION);
}
