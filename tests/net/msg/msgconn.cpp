// Connections over real sockets to a listener on this machine.
#include "net/msg/msgconn.h"
#include "base/os/system/exetime.h"
#include "base/os/system/lock.h"
#include "base/rtl/product.h"
#include "host/system/clock.h"
#include "host/system/thread.h"
#include "net/const/gamemsg.h"
#include "net/const/netresult.h"
#include "net/services/netconfig.h"
#include "sandbox/peer/peerlistener.h"
#include "testlib/path.h"
#include <algorithm>
#include <arpa/inet.h>
#include <netdb.h>
#include <sys/socket.h>
#include <unistd.h>

// Replaces the system's name service with a few fixed host names.
int getaddrinfo(const char * name, const char *, const addrinfo *, addrinfo ** found) {
    // The caller keeps pointers into the result after the return, so the entries are static.
    static sockaddr_in s_addrs[2] = {};
    static addrinfo s_found[2] = {};
    for (u32 i = 0; i < 2; ++i) {
        s_addrs[i].sin_addr.s_addr = inet_addr(i ? "127.0.0.1" : "127.0.0.2");
        s_found[i].ai_addr = reinterpret_cast<sockaddr *>(&s_addrs[i]);
    }
    s_found[0].ai_next = &s_found[1];
    *found = &s_found[std::string_view(name) == "two" ? 0 : 1];
    return std::string_view(name) == "nobody" ? EAI_NONAME : 0;
}
// Has to be replaced as well, because the system's version would try to free the static entries.
void freeaddrinfo(addrinfo *) noexcept {}

struct EchoMsg {
    MSG_ID(40);
    MSG_U32(value);
    MSG_BYTES(data, 400);
};

// --- events from the socket thread

struct Event {
    u32 code;
    std::vector<u8> data;
};
// Guards s_events, which the socket thread fills and the test thread empties. s_recording needs no
// lock, as Post does not touch it.
static CritSect s_lock;
static std::vector<Event> s_events, s_recording;

// The callback for MsgConnOpen. It copies the data, because HandleEvents processes the event later
// and on the test's thread.
static void Post(u32 code, const void * data, u32 bytes) {
    const auto * first = static_cast<const u8 *>(data);
    CritSectGuard guard(&s_lock);
    EXPECT_LE(bytes, MSGCONN_MAX_EVENT_BYTES);
    s_events.push_back({code, {first, first + bytes}});
}

static MsgConn * HandleEvents() {  // returns the connection of the last event
    std::vector<Event> events;
    {
        CritSectGuard guard(&s_lock);
        // Takes the whole list and gives up the lock before any handler runs. Post is not held up
        // meanwhile, and a handler may close its connection.
        events.swap(s_events);
    }
    MsgConn * conn = nullptr;
    for (const Event & event : events) {
        conn = MsgConnHandleEvent(event.code, event.data.data(), static_cast<u32>(event.data.size()));
        s_recording.push_back(event);
    }
    return conn;
}

// --- client and server

static std::vector<u32> s_received;
static MsgConn * s_closeInHandler;
// Stores the sum of value and count, so a wrong length is noticed as well as a wrong value.
static bool OnEcho(const EchoMsg & message) {
    s_received.push_back(message.value + message.data.count);
    // The pointer is cleared before the close, so only one message closes the connection.
    if (s_closeInHandler) MsgConnClose(std::exchange(s_closeInHandler, nullptr));
    return true;
}
static constexpr MsgDef SENT[] = {MsgSent<EchoMsg>(), MsgSent<GameEnterRequest>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnEcho>()};

class Echo : public PeerService {  // returns all messages, and disconnects after value 0
public:
    // The limit is copied with each message, so a test can change it while the listener runs.
    // Close comes after Send, so the message with value 0 is returned too.
    void OnMessage(PeerClient & client, const PeerMessage & message) override {
        client.maxSendBytes = maxSendBytes;
        if (const auto * echo = message.As<EchoMsg>()) {
            client.Send(*echo);
            if (!echo->value) client.Close();
            isBusy = echo->value == BUSY;
        }
    }
    // Blocks the listener until the test clears isBusy. A test that sends BUSY must clear it
    // before the fixture is destroyed, or this loop never ends.
    void OnTimeElapsed(u32) override {
        while (isBusy) HostSleep(1);
    }

    static constexpr u32 BUSY = 1000;  // blocks the next OnTimeElapsed
    std::atomic<u32> maxSendBytes{0};
    std::atomic<bool> isBusy{false};
};

class MsgConnTest : public testing::Test {
protected:
    // The listener starts last, when the channel, the message table and the trusted key are ready.
    MsgConnTest() : m_listener(&m_echo, m_key, m_table) {
        MsgChannelRegister(MSG_PROTOCOL_GAME, 0, SENT, ArrayLength(SENT), RECEIVED, ArrayLength(RECEIVED));
        m_table.Add<EchoMsg>();
        m_table.Add<GameEnterRequest>();
        Trust(m_key);
        s_received.clear();
        s_recording.clear();
        m_listener.Start();
    }
    ~MsgConnTest() override {
        MsgChannelUnregister(MSG_PROTOCOL_GAME, 0);
        MsgConnShutdown();
        NetConfigSetPath(u"");
    }
    // Writes the public key into the configuration file that connections take the server key from.
    // Another call replaces the key, so a test can switch to a wrong one and back.
    void Trust(const PeerKey & key) {
        const std::u16string text = u"[Auth]\nServerKey = " + key.GetPublicKeyText() + u"\n";
        const std::string narrow(text.begin(), text.end());
        TestWriteFile(m_folder.File("Qv.ini"), narrow.data(), narrow.size());
        NetConfigSetPath(ToProgramPath(m_folder.File("Qv.ini")).c_str());
    }
    NetAddr Addr() const {
        NetAddr addr;
        AddrFromString(&addr, u"127.0.0.1", m_listener.GetPort());
        return addr;
    }
    // Without a host the connection goes straight to Addr(). With one, getaddrinfo above supplies
    // the addresses, and the port is still the one in Addr().
    MsgConn * Open(const char16_t * host = nullptr) {
        return MsgConnOpen(MSG_PROTOCOL_GAME, 0, host, Addr(), Post, 0);
    }
    // Handles the waiting events before each look at the mode, because handling events is what
    // advances it.
    static bool IsIn(const MsgConn * conn, MsgConnMode mode) {
        return TestUntil([&] { return HandleEvents(), MsgConnGetMode(conn) == mode; });
    }

    TestFolder m_folder;
    PeerKey m_key;
    PeerMessageTable m_table;
    Echo m_echo;
    // Declared after the service, key and table it was given, so it is destroyed before them.
    PeerListener m_listener;
};

TEST_F(MsgConnTest, MessagesAreEchoed) {
    for (const u32 maxSendBytes : {0, 1, 7}) {
        m_echo.maxSendBytes = maxSendBytes;
        s_received.clear();
        MsgConn * conn = Open(maxSendBytes ? u"one" : nullptr);
        MsgSend(conn, EchoMsg{.value = 99});  // discarded, because the connection is not encrypted yet
        ASSERT_TRUE(IsIn(conn, MSGCONN_MODE_ENCRYPTED));
        EXPECT_TRUE(AddrEqual(MsgConnGetAddr(conn), Addr()));
        std::vector<u32> sentValues;
        // Counts down from 39 to 0. OnEcho stores value + value * 10, so 39 comes back as 429.
        // Value 0 must be the last one, because the server disconnects after it, which leads to
        // the end mode and the result below.
        for (u32 value = 40; value--;) {
            EchoMsg message = {.value = value};
            message.data.count = value * 10;
            MsgSend(conn, message);
            sentValues.push_back(value * 11);
        }
        MsgConnFlush(conn);
        ASSERT_TRUE(IsIn(conn, MSGCONN_MODE_ENDED));
        EXPECT_EQ(s_received, sentValues);
        EXPECT_EQ(MsgConnGetResult(conn), NET_CONNECTION_LOST);
        MsgConnClose(conn);
    }
}

TEST_F(MsgConnTest, PlaybackReceivesSameMessages) {
    MsgConn * conn = Open();
    ASSERT_TRUE(IsIn(conn, MSGCONN_MODE_ENCRYPTED));
    for (u32 value : {5, 4, 0}) MsgSend(conn, EchoMsg{.value = value});
    MsgConnFlush(conn);
    ASSERT_TRUE(IsIn(conn, MSGCONN_MODE_ENDED));
    MsgConnClose(conn);

    // Playback opens another connection, whose id is higher by 1. Events begin with that id.
    const std::vector<Event> recording = std::exchange(s_recording, {});
    const std::vector<u32> live = std::exchange(s_received, {});
    // Has no callback, so it gets only the recorded events. It must reach the same end with the
    // same messages, and what it sends meanwhile must change nothing.
    MsgConn * playback = MsgConnOpen(MSG_PROTOCOL_GAME, 0, nullptr, Addr(), nullptr, 0);
    for (const Event & event : recording) {
        Event moved = event;
        // The id is in the first 4 bytes. No further connection may be opened between the two, or
        // the difference would not be 1.
        MemStore(moved.data.data(), MemLoad<u32>(event.data.data()) + 1);
        EXPECT_EQ(MsgConnHandleEvent(moved.code, moved.data.data(), static_cast<u32>(moved.data.size())),
                  playback);
        MsgSend(playback, EchoMsg{.value = 1});
    }
    EXPECT_EQ(s_received, live);
    EXPECT_EQ(MsgConnGetMode(playback), MSGCONN_MODE_ENDED);
    MsgConnClose(playback);
}

TEST_F(MsgConnTest, FailuresReportTheirCause) {
    // The result is read before the close, since the connection must not be used after it.
    const auto result = [](MsgConn * conn) {
        EXPECT_TRUE(IsIn(conn, MSGCONN_MODE_ENDED));
        const u32 error = MsgConnGetResult(conn);
        MsgConnClose(conn);
        return error;
    };
    EXPECT_EQ(result(Open(u"nobody")), NET_NO_CONNECTION);
    // Nobody listens on this port, so the attempt is refused.
    NetAddr silent;
    AddrFromString(&silent, u"127.0.0.1", TestFreePort());
    EXPECT_EQ(result(MsgConnOpen(MSG_PROTOCOL_GAME, 0, nullptr, silent, Post, 0)), NET_NO_CONNECTION);

    const PeerKey otherKey;
    Trust(otherKey);  // the server does not have this key
    EXPECT_EQ(result(Open()), NET_NO_CONNECTION);
    // This file does not exist. Having no key at all is reported differently from having a wrong
    // one.
    NetConfigSetPath(ToProgramPath(m_folder.File("none.ini")).c_str());
    EXPECT_EQ(result(Open()), NET_NO_SERVER_KEY);
    Trust(m_key);

    MsgConn * conn = Open();
    ASSERT_TRUE(IsIn(conn, MSGCONN_MODE_ENCRYPTED));
    // No definition has the id 0xFFFF, so the client cannot decode this message and ends the
    // connection.
    m_listener.Run([&] { m_listener.Clients().back().wire.SendEncoded({0xFF, 0xFF}); });
    EXPECT_EQ(result(conn), NET_CONNECTION_LOST);

    conn = Open();
    ASSERT_TRUE(IsIn(conn, MSGCONN_MODE_ENCRYPTED));
    // The 20 bytes are the two control bytes, 17 characters and the terminator of the literal.
    m_listener.Run([&] { m_listener.Clients().back().SendBytes("\1\0forged and sealed", 20); });
    EXPECT_EQ(result(conn), NET_CONNECTION_LOST);

    conn = Open();
    ASSERT_TRUE(IsIn(conn, MSGCONN_MODE_ENCRYPTED));
    m_listener.Run([&] { m_listener.Clients().back().Reset(); });
    EXPECT_EQ(result(conn), NET_CONNECTION_LOST);
}

// A listener with a full queue does not respond.
TEST_F(MsgConnTest, TriesNextAddressAfterTimeout) {
    sockaddr_in addr = {.sin_family = AF_INET,
                        .sin_port = htons(m_listener.GetPort()),
                        .sin_addr = {inet_addr("127.0.0.2")},
                        .sin_zero = {}};
    const auto * socketAddress = reinterpret_cast<const sockaddr *>(&addr);
    // With a backlog of 0, Linux still queues one connection that nobody accepts. The filler takes
    // that place, so the client's attempt gets no answer instead of a refusal. The port is the
    // real listener's, because the client uses one port for both addresses of "two".
    const int silent = socket(AF_INET, SOCK_STREAM, 0), filler = socket(AF_INET, SOCK_STREAM, 0);
    ASSERT_FALSE(bind(silent, socketAddress, sizeof(addr)) || listen(silent, 0) ||
                 connect(filler, socketAddress, sizeof(addr)));
    // Static, because the lambda in CLOCK has to convert to a plain function pointer and so cannot
    // capture anything.
    static std::atomic<u32> s_skippedMs;
    static constexpr ExeTimeSource CLOCK = {[] { return s_skippedMs + HostClockMs(); }, HostClockUtc,
                                            HostCounter, HOST_COUNTER_FREQUENCY};
    ExeTimeSetSource(&CLOCK);
    MsgConn * conn = Open(u"two");
    EXPECT_TRUE(TestUntil([&] {
        // Each try moves the clock on by another 100 ms, so the timeout passes without a real
        // wait. The source is reset below, before other tests use the clock.
        s_skippedMs += 100;
        MsgConnTryNextAddr(conn);
        return HandleEvents(), MsgConnGetMode(conn) == MSGCONN_MODE_ENCRYPTED;
    }));
    MsgConnClose(conn);
    ExeTimeSetSource(nullptr);
    close(filler);
    close(silent);
}

// The echo has to arrive while the service hangs in OnTimeElapsed, so it must have been sent
// before that call and not after it.
TEST_F(MsgConnTest, RepliesAreNotDelayed) {
    MsgConn * conn = Open();
    ASSERT_TRUE(IsIn(conn, MSGCONN_MODE_ENCRYPTED));
    MsgSend(conn, EchoMsg{.value = Echo::BUSY});
    MsgConnFlush(conn);
    EXPECT_TRUE(TestUntil([] { return HandleEvents(), !s_received.empty(); }));
    m_echo.isBusy = false;
    MsgConnClose(conn);
}

TEST_F(MsgConnTest, ClosedConnectionHandlesNoEvents) {
    TestRandom random;
    for (u32 i = 0; i < 100; ++i) {  // closed at random times, also while connecting
        MsgConn * conn = Open(random.OneIn(4) ? u"one" : nullptr);
        for (u32 iterations = random.Below(2000); iterations; --iterations)
            if (random.OneIn(100)) HandleEvents();
        MsgConnClose(conn);
        // Events of the closed connection may still be queued. They must no longer lead to a
        // connection.
        EXPECT_EQ(HandleEvents(), nullptr);
    }
    MsgConn * conn = Open();
    ASSERT_TRUE(IsIn(conn, MSGCONN_MODE_ENCRYPTED));
    // The first echo closes the connection from within its own handler. Values 2 and 1 must then
    // be dropped, even if they arrived together with 3. The handler has already closed the
    // connection, so the test does not do it again.
    s_closeInHandler = conn;
    for (u32 value : {3, 2, 1}) MsgSend(conn, EchoMsg{.value = value});
    MsgConnFlush(conn);
    EXPECT_TRUE(TestUntil([] { return HandleEvents(), !s_received.empty(); }));
    EXPECT_EQ(s_received, std::vector<u32>({3}));
}

TEST_F(MsgConnTest, SealedDataIsBoundToConnection) {
    MsgConn * conn = Open();
    TArray<u8> blocks;
    // No event has been handled since Open, so the connection is not encrypted yet and sealing
    // must fail.
    EXPECT_FALSE(MsgConnSeal(conn, "secret", 6, &blocks));
    ASSERT_TRUE(IsIn(conn, MSGCONN_MODE_ENCRYPTED));
    ASSERT_TRUE(MsgConnSeal(conn, "secret", 6, &blocks));
    std::vector<u8> label, opened;
    // Decrypting with this session id as the label succeeds only if the client sealed the data
    // with the same one.
    m_listener.Run([&] { label = m_listener.Clients().back().wire.SessionId(); });
    EXPECT_TRUE(m_key.Decrypt(label, blocks.Data(), blocks.Count(), &opened));
    EXPECT_EQ(std::string(opened.begin(), opened.end()), "secret");
    MsgConnClose(conn);
}
