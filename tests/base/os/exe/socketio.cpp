/*
 * Tests the socket functions against a real server on the loopback address. Peer serves its
 * connections on one thread with poll, and a Client follows one connection from the other side:
 * Notify finds the Client through the user value, and OnNotify records data and counts events.
 * Callbacks run on other threads, and set isOver last, so a test must call Await before it
 * compares the plain vectors of a Client.
 */
#include "base/os/exe/exethread.h"
#include "base/os/exe/ops.h"
#include "testlib/test.h"
#include <algorithm>
#include <arpa/inet.h>
#include <cstring>
#include <memory>
#include <poll.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

// A server on the loopback address. The first byte of a connection selects its behaviour. It reads and writes in
// pieces of random size.
class Peer {
public:
    static constexpr u8 ECHO = 'e';
    static constexpr u8 GIVE = 'g';   // sends GIVEN bytes and closes at once
    static constexpr u8 RESET = 'r';  // resets the connection
    static constexpr u32 GIVEN = 300000;

    Peer() {
        m_listener = socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in addr = Address(0);
        socklen_t bytes = sizeof(addr);
        // Port 0 lets the system choose a free port, which getsockname then reads back. It stays
        // in network byte order all the way into m_addr.
        bind(m_listener, reinterpret_cast<sockaddr *>(&addr), bytes);
        getsockname(m_listener, reinterpret_cast<sockaddr *>(&addr), &bytes);
        listen(m_listener, 600);
        m_addr = {NET_ADDR_IPV4, addr.sin_port, addr.sin_addr.s_addr, {}};
        // Started last, because Run uses the listener at once.
        m_thread = std::thread([this] { Run(); });
    }
    ~Peer() {
        // Wakes the poll and makes accept4 fail, which ends Run. The descriptor is closed after
        // the join, so the thread cannot use a closed one.
        shutdown(m_listener, SHUT_RDWR);
        m_thread.join();
        close(m_listener);
    }
    const NetAddr & Addr() const { return m_addr; }
    // Expects the port in network byte order. The address is converted here, the port is not.
    static sockaddr_in Address(u16 port) {
        sockaddr_in addr = {};
        addr.sin_family = AF_INET;
        addr.sin_port = port;
        addr.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        return addr;
    }

private:
    struct Connection {
        int fd;
        std::vector<u8> unsent;
        bool isStarted = false;
        bool isEnding = false;
    };

    void Run() {
        std::vector<Connection> connections;
        for (;;) {
            // The listener has entry 0, so connection i is found at polls[i + 1].
            std::vector<pollfd> polls = {{m_listener, POLLIN, 0}};
            // POLLOUT is requested only while data is unsent. A socket is writable nearly all the
            // time, so poll would otherwise return at once, again and again.
            for (const Connection & one : connections)
                polls.push_back(
                    {one.fd, static_cast<short>(one.unsent.empty() ? POLLIN : POLLIN | POLLOUT), 0});
            poll(polls.data(), polls.size(), -1);
            // Runs backwards, so that erasing a connection does not shift those still to be
            // visited, and the indices keep matching polls. New connections have no entry yet and
            // are added after this loop.
            for (usize i = connections.size(); i--;)
                if (polls[i + 1].revents && !Serve(connections[i])) {
                    close(connections[i].fd);
                    connections.erase(connections.begin() + static_cast<iptr>(i));
                }
            if (!polls[0].revents) continue;
            const int fd = accept4(m_listener, nullptr, nullptr, SOCK_NONBLOCK);
            if (fd < 0) break;
            connections.push_back({fd, {}});
        }
        for (const Connection & one : connections) close(one.fd);
    }

    bool Serve(Connection & one) {
        u8 buffer[5000];
        // Stops reading while 100000 bytes or more are unsent, which slows the sender down. The -1
        // is treated like a read that found nothing.
        const ssize_t bytes =
            one.unsent.size() < 100000 ? recv(one.fd, buffer, 1 + m_random.Below(sizeof(buffer)), 0) : -1;
        // The other side has closed its direction, so the connection ends here, even if data is
        // unsent.
        if (bytes == 0) return false;
        if (bytes > 0) {
            // Only the first byte of a connection selects the behaviour. Later data is echoed
            // whatever it contains, and so is the first byte of an echo connection.
            const u8 kind = one.isStarted ? ECHO : buffer[0];
            one.isStarted = true;
            if (kind == RESET) {
                // Lingering for zero seconds turns the close in Run into a reset, which the other
                // side sees as an error.
                const linger now = {1, 0};
                setsockopt(one.fd, SOL_SOCKET, SO_LINGER, &now, sizeof(now));
                return false;
            }
            if (kind == GIVE) {
                one.unsent.assign(GIVEN, 'x');
                one.isEnding = true;
            } else {
                one.unsent.insert(one.unsent.end(), buffer, buffer + bytes);
            }
        }
        // Is 0 if nothing is unsent, and send is then skipped. Otherwise between 1 and 20000 bytes
        // go out, as far as available.
        const usize part = std::min<usize>(one.unsent.size(), 1 + m_random.Below(20000));
        const ssize_t sent = part ? send(one.fd, one.unsent.data(), part, MSG_NOSIGNAL) : 0;
        // A full socket buffer gives -1. The data then stays for the next round.
        if (sent > 0) one.unsent.erase(one.unsent.begin(), one.unsent.begin() + sent);
        // A GIVE connection is closed once its last byte is handed to the system. The others go
        // on.
        return !one.isEnding || !one.unsent.empty();
    }

    int m_listener;
    NetAddr m_addr;
    std::thread m_thread;
    TestRandom m_random;
};

// The owner of one connection. It records the data, and checks the order of the notifications.
struct Client {
    // Begins with the byte that selects the behaviour, so it equals what an echo must return.
    std::vector<u8> sent;
    std::vector<u8> received;
    u32 consumeLimit = SOCKET_RECEIVE_BYTES;  // 0: leaves everything unread
    std::atomic<u32> connected{0};
    std::atomic<u32> failed{0};
    std::atomic<u32> disconnected{0};
    std::atomic<u32> written{0};
    std::atomic<bool> isOver{false};
    bool refuses = false;
    TestRandom random;

    // The address of this object travels as user data, so a Client must not move or be destroyed
    // before its connection is over.
    void Connect(const NetAddr & addr, u8 kind, u32 * id = nullptr) {
        u32 ownId;
        sent = {kind};
        IoSocketConnect(id ? id : &ownId, addr, Notify, reinterpret_cast<uptr>(this), &kind, 1, 65535, 65535);
    }
    void Await() const {
        while (!isOver) HostSleep(1);
    }

    static bool Notify(IoSocket * socket, u32 code, IoSocketBlock * block, uptr * user) {
        // The outcome of the connect brings the user data. Storing it in *user lets the later
        // notifications of this socket find the Client, so this must precede the cast below.
        if (code == SOCKET_CONNECTED || code == SOCKET_CONNECT_FAILED) *user = block->connect.userData;
        return reinterpret_cast<Client *>(*user)->OnNotify(socket, code, block);
    }
    bool OnNotify(IoSocket * socket, u32 code, IoSocketBlock * block) {
        switch (code) {
        case SOCKET_CONNECT_FAILED:
            EXPECT_FALSE(socket);
            ++failed;
            isOver = true;
            return true;
        case SOCKET_CONNECTED:
            ++connected;
            EXPECT_EQ(block->connect.firstByte, sent[0]);
            if (sent[0] == Peer::ECHO && !refuses) SendAll(socket);
            // False refuses the connection. The owner still gets SOCKET_DISCONNECTED afterwards,
            // where the socket is closed.
            return !refuses;
        case SOCKET_RECEIVED: return OnReceived(socket, &block->data);
        case SOCKET_WRITE_DONE: written += block->data.bytes; return true;
        case SOCKET_DISCONNECTED:
            ++disconnected;
            IoSocketClose(socket);
            // Set after the close, because the waiting test may destroy this object as soon as it
            // sees it.
            isOver = true;
            return true;
        }
        ADD_FAILURE() << "code " << code;
        return false;
    }
    void SendAll(IoSocket * socket) {  // in pieces, the first one before the socket is marked as connected
        const usize total = 1 + random.Below(150000);
        // The total is a lower bound, since the last part is not cut: 149999 bytes may still be
        // followed by a part of 30000.
        while (sent.size() < total) {
            std::vector<u8> part(1 + random.Below(30000));
            random.Fill(part.data(), part.size());
            sent.insert(sent.end(), part.begin(), part.end());
            EXPECT_TRUE(ExeOpsGet().socketWriteNotify(socket, part.data(), static_cast<u32>(part.size()), 0));
        }
    }
    bool OnReceived(IoSocket * socket, IoSocketDataBlock * data) {
        EXPECT_LE(data->bytes, SOCKET_RECEIVE_BYTES);
        // Consumes at least enough to make room for more data.
        const u32 minBytes = data->bytes == SOCKET_RECEIVE_BYTES && consumeLimit ? 1 : 0;
        // Takes a random amount, often less than offered, so that the rest must be offered again
        // with later data. A full buffer gives up at least 1 byte, and a limit of 0 takes nothing.
        data->consumed =
            std::min(minBytes + random.Below(data->bytes + 1), std::min(data->bytes, consumeLimit));
        const u8 * const bytes = static_cast<const u8 *>(data->data);
        received.insert(received.end(), bytes, bytes + data->consumed);
        // Consumes everything near the end, since no more data arrives that would cause another notification.
        if (sent[0] == Peer::ECHO && received.size() + data->bytes - data->consumed == sent.size()) {
            // With 1000 bytes sent, 600 received and 400 of this block left over, nothing more
            // will arrive. The rest is taken now, and the connection can end.
            received.insert(received.end(), bytes + data->consumed, bytes + data->bytes);
            data->consumed = data->bytes;
            IoSocketDisconnect(socket);
        }
        // The server closes after its last byte, so what is left over here might not be offered
        // again. Taking it makes the total exactly GIVEN.
        if (sent[0] == Peer::GIVE && consumeLimit && data->consumed < data->bytes) {
            received.insert(received.end(), bytes + data->consumed, bytes + data->bytes);
            data->consumed = data->bytes;
        }
        return true;
    }
};

TEST(SocketIo, EchoesAllDataOnManyConnections) {
    static constexpr u32 BATCH = 50;
    Peer peer;
    for (u32 batch = 0; batch < 10; ++batch) {
        std::vector<std::unique_ptr<Client>> clients;
        for (u32 i = 0; i < BATCH; ++i) {
            clients.push_back(std::make_unique<Client>());
            // Gives each client its own sequence: client 7 of batch 3 uses the seed plus 157.
            clients.back()->random = TestRandom(TestSeed() + batch * BATCH + i);
            clients.back()->Connect(peer.Addr(), Peer::ECHO);
        }
        for (const auto & client : clients) {
            client->Await();
            EXPECT_EQ(client->received, client->sent);
            // The first byte goes out with the connect and is not reported as written, hence the
            // 1.
            EXPECT_EQ(client->written + 1, client->sent.size());
            EXPECT_EQ(client->connected, 1u);
            EXPECT_EQ(client->disconnected, 1u);
            EXPECT_EQ(client->failed, 0u);
        }
    }
}

// The game writes on its own thread, faster than the connection sends. Unsent data keeps its order.
TEST(SocketIo, WritesFromOtherThreadKeepOrder) {
    // Passes the socket from the callback to the test thread. It becomes null at the disconnect,
    // which ends the loop that writes.
    static std::atomic<IoSocket *> s_socket;
    static std::atomic<usize> s_echoed;
    static std::vector<u8> s_sent(4'000'000);
    constexpr usize MAX_BYTES_AHEAD = 400'000;
    constexpr u32 SMALL_BUFFER = 8192;
    const auto notify = [](IoSocket * socket, u32 code, IoSocketBlock * block, uptr *) {
        if (code == SOCKET_CONNECTED) s_socket = socket;
        if (code == SOCKET_DISCONNECTED) s_socket = nullptr;
        if (code != SOCKET_RECEIVED) return true;
        const u32 bytes = block->data.consumed = block->data.bytes;
        // The length is checked first, so that the comparison stays inside s_sent, and s_echoed
        // advances only if the bytes match. The result is false after a mismatch and after the
        // last byte, which ends the connection.
        return bytes <= s_sent.size() - s_echoed &&
               !std::memcmp(block->data.data, &s_sent[s_echoed], bytes) &&
               (s_echoed += bytes) < s_sent.size();
    };
    Peer peer;
    TestRandom random;
    u32 id;
    random.Fill(s_sent.data(), s_sent.size());
    // The connect sends no data of its own here, so the first byte written must select the echo.
    s_sent[0] = Peer::ECHO;
    IoSocketConnect(&id, peer.Addr(), notify, 0, nullptr, 0, SMALL_BUFFER, 0);
    while (!s_socket) HostSleep(1);
    // A copy, because s_socket is cleared at the disconnect but the socket must still be closed at
    // the end.
    IoSocket * const socket = s_socket;
    IoSocketSetNagle(socket, false);
    for (usize at = 0; s_socket;) {
        const u32 bytes = static_cast<u32>(std::min<usize>(1 + random.Below(30000), s_sent.size() - at));
        // Pauses when everything is written, or when more than 400000 bytes await their echo. A
        // write that is refused leaves at unchanged and is tried again with a new size.
        if (!bytes || at > s_echoed + MAX_BYTES_AHEAD)
            HostSleep(1);
        else if (IoSocketWrite(socket, &s_sent[at], bytes))
            at += bytes;
    }
    EXPECT_EQ(s_echoed, s_sent.size());
    // The socket is disconnected but not yet closed, so the call is allowed and must fail.
    EXPECT_FALSE(IoSocketWrite(socket, "late", 4));
    IoSocketClose(socket);
}

TEST(SocketIo, ReportsDisconnectOnce) {
    Peer peer;
    // Each row ends in one disconnect, whichever side causes it. The last column tells how much
    // data the owner must have taken by then.
    struct {
        const char * what;
        u8 kind;
        u32 consumeLimit;
        bool refuses;
        usize received;
    } const cases[] = {
        {"data followed at once by a close", Peer::GIVE, SOCKET_RECEIVE_BYTES, false, Peer::GIVEN},
        {"reset", Peer::RESET, SOCKET_RECEIVE_BYTES, false, 0},
        {"owner who leaves the buffer full", Peer::GIVE, 0, false, 0},
        {"owner who refuses", Peer::ECHO, SOCKET_RECEIVE_BYTES, true, 0},
    };
    for (const auto & test : cases) {
        Client client;
        client.consumeLimit = test.consumeLimit;
        client.refuses = test.refuses;
        client.Connect(peer.Addr(), test.kind);
        client.Await();
        EXPECT_EQ(client.received.size(), test.received) << test.what;
        EXPECT_EQ(client.connected, 1u) << test.what;
        EXPECT_EQ(client.disconnected, 1u) << test.what;
    }
}

TEST(SocketIo, ReportsFailedConnectOnce) {
    const sockaddr_in closed = Peer::Address(htons(TestFreePort()));
    const NetAddr refusing = {NET_ADDR_IPV4, closed.sin_port, closed.sin_addr.s_addr, {}};
    const NetAddr broadcast = {NET_ADDR_IPV4, closed.sin_port, 0xFFFFFFFF, {}};  // fails at once
    Client clients[2];
    clients[0].Connect(refusing, Peer::ECHO);
    clients[1].Connect(broadcast, Peer::ECHO);
    for (const Client & client : clients) client.Await();

    // A listener with a full queue does not answer, so connecting hangs until the outcome is queried.
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in addr = Peer::Address(0);
    socklen_t bytes = sizeof(addr);
    bind(listener, reinterpret_cast<sockaddr *>(&addr), bytes);
    getsockname(listener, reinterpret_cast<sockaddr *>(&addr), &bytes);
    listen(listener, 0);
    const NetAddr silent = {NET_ADDR_IPV4, addr.sin_port, addr.sin_addr.s_addr, {}};
    int fillers[4];
    for (int & filler : fillers) {
        // Nonblocking, because some of these connects get no answer once the queue is full.
        filler = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
        connect(filler, reinterpret_cast<sockaddr *>(&addr), sizeof(addr));
    }
    pollfd full = {listener, POLLIN, 0};
    // Returns when a first filler is in the queue. It is never accepted, so it keeps its place.
    EXPECT_EQ(poll(&full, 1, -1), 1);
    Client hanging[3];
    u32 ids[3];
    for (u32 i = 0; i < 3; ++i) hanging[i].Connect(silent, Peer::ECHO, &ids[i]);
    // Gives up just the connect with this id, so the first client must still be waiting
    // afterwards.
    IoSocketFlushConnect(Client::Notify, ids[1]);
    hanging[1].Await();
    EXPECT_FALSE(hanging[0].isOver);
    // An id of 0 gives up the remaining connects of this callback. The second call finds them
    // already given up, and must not report them again.
    IoSocketFlushConnect(Client::Notify, 0);
    IoSocketFlushConnect(Client::Notify, 0);
    for (const Client & client : hanging) client.Await();
    // Leaves time for a wrong second report to arrive before the counts are checked.
    HostSleep(20);
    for (const Client & client : clients) EXPECT_EQ(client.failed, 1u);
    for (const Client & client : hanging) EXPECT_EQ(client.failed, 1u);
    Client last;  // shutdown also closes sockets that are still connecting
    last.Connect(silent, Peer::ECHO);
    ExeIoShutdown();
    // Shutdown closes the pending socket without notifying its owner.
    EXPECT_FALSE(last.isOver);
    for (const int filler : fillers) close(filler);
    close(listener);
}
