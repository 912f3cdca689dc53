#include "sandbox/peer/peerlistener.h"
#include <algorithm>
#include <arpa/inet.h>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <future>
#include <netinet/tcp.h>
#include <poll.h>
#include <sstream>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

static u64 MachineMs() {
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    return static_cast<u64>(std::chrono::duration_cast<std::chrono::milliseconds>(now).count());
}

PeerListener::PeerListener(PeerService * service, const PeerKey & key, const PeerMessageTable & table,
                           u16 port)
    : m_service(service), m_key(key), m_table(table),
      m_listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)), m_wake(eventfd(0, EFD_CLOEXEC)) {
    const int yes = 1;
    sockaddr_in addr = {};
    socklen_t bytes = sizeof(addr);
    addr.sin_family = AF_INET;
    addr.sin_port = htons(port);
    addr.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    setsockopt(m_listener, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof(yes));
    const bool isOpen =
        !bind(m_listener, reinterpret_cast<sockaddr *>(&addr), bytes) && !listen(m_listener, 64);
    getsockname(m_listener, reinterpret_cast<sockaddr *>(&addr), &bytes);
    m_port = isOpen ? ntohs(addr.sin_port) : 0;
}

void PeerListener::Serve() {
    m_machineMs = MachineMs();
    m_thread = std::thread([this] { Main(); });
}

PeerListener::~PeerListener() {
    Run([this] { m_isEnding = true; });
    m_thread.join();
    for (auto client = m_clients.begin(); client != m_clients.end();) End(client++);
    close(m_listener);
    close(m_wake);
}

void PeerListener::Wake() {
    const u64 one = 1;
    (void)!write(m_wake, &one, sizeof(one));
}

void PeerListener::Run(const std::function<void()> & order) {
    if (std::this_thread::get_id() == m_thread.get_id()) return order();
    std::promise<void> done;
    {
        const std::lock_guard guard(m_lock);
        m_orders.push_back([&] {
            order();
            done.set_value();
        });
    }
    Wake();
    done.get_future().wait();
}

void PeerListener::Advance(u32 ms) {
    Run([=, this] {
        m_isByHand = true;
        m_nowMs += ms;
        m_service->OnTime(ms);
        SendAll();
    });
}

void PeerListener::PassTime() {
    constexpr u64 MOST_MS = 1000;  // who was stopped, as by a debugger, goes on where he was, as clients do
    const u64 now = MachineMs(), passed = std::min(now - std::exchange(m_machineMs, now), MOST_MS);
    if (m_isByHand || !passed) return;
    m_nowMs += passed;
    m_service->OnTime(static_cast<u32>(passed));
}

void PeerListener::Main() {
    constexpr int STEP_MS = 10;
    while (!m_isEnding) {
        std::vector<pollfd> polls = {{m_wake, POLLIN, 0}, {m_listener, POLLIN, 0}};
        for (const PeerClient & client : m_clients) {
            const bool isWaiting = client.GetUnsentBytes() && !client.bytesPerSecond;
            polls.push_back({client.m_socket,
                             static_cast<short>((m_nowMs < client.silentUntilMs ? 0 : POLLIN) |
                                                (isWaiting ? POLLOUT : 0)),
                             0});
        }
        poll(polls.data(), polls.size(), STEP_MS);

        auto one = polls.begin() + 2;
        for (auto client = m_clients.begin(); one != polls.end(); ++one) {
            const auto current = client++;
            if (one->revents & ~POLLOUT && !Receive(*current)) End(current);
        }
        if (polls[1].revents) Accept();
        if (polls[0].revents) {
            u64 count;
            std::vector<std::function<void()>> orders;
            (void)!read(m_wake, &count, sizeof(count));
            {
                const std::lock_guard guard(m_lock);
                orders.swap(m_orders);
            }
            for (const auto & order : orders) order();
        }
        SendAll();  // nobody's answer waits for what the time brings
        PassTime();
        SendAll();
    }
}

static std::string ToTableText(const sockaddr_in & addr) {  // "0100007F:17E0"
    char text[16];
    std::snprintf(text, sizeof(text), "%08X:%04X", addr.sin_addr.s_addr, ntohs(addr.sin_port));
    return text;
}

// Whether another user of this machine has connected: the key and the first accounts' password are no secret to him. A
// line of the system's tables has a number, both addresses, state, queues, timer, repetitions and the user.
static bool IsStranger(const sockaddr_in & theirs, const sockaddr_in & ours) {
    const std::string from = ToTableText(theirs), to = ToTableText(ours);
    for (const char * table : {"/proc/net/tcp", "/proc/net/tcp6"}) {
        std::ifstream in(table);
        for (std::string line; std::getline(in, line);) {
            std::string local, remote, other;
            uid_t user = 0;
            std::istringstream(line) >> other >> local >> remote >> other >> other >> other >> other >> user;
            if (local.ends_with(from) && remote.ends_with(to)) return user && user != getuid();
        }
    }
    return false;
}

void PeerListener::Accept() {
    sockaddr_in theirs = {}, ours = {};
    socklen_t theirBytes = sizeof(theirs), ourBytes = sizeof(ours);
    const int yes = 1, client = accept4(m_listener, reinterpret_cast<sockaddr *>(&theirs), &theirBytes,
                                        SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (client < 0) return;
    getsockname(client, reinterpret_cast<sockaddr *>(&ours), &ourBytes);
    if (IsStranger(theirs, ours)) {
        static bool s_isTold = false;
        if (!std::exchange(s_isTold, true))
            std::fputs("Another user of this machine wanted to play here: these servers are yours alone.\n",
                       stderr);
        close(client);
        return;
    }
    setsockopt(client, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof(yes));
    m_clients.emplace_back(client, m_key, m_table);
}

bool PeerListener::Receive(PeerClient & client) {
    u8 buffer[65536];
    const ssize_t bytes = recv(client.m_socket, buffer, sizeof(buffer), 0);
    if (bytes <= 0) return bytes < 0 && errno == EAGAIN;
    if (client.m_kind == PeerClient::UNKNOWN)
        client.m_kind = buffer[0] ? PeerClient::MESSAGES : PeerClient::BYTES;
    return client.m_kind == PeerClient::BYTES ? m_service->OnBytes(client, buffer, static_cast<usize>(bytes))
                                              : ReceiveMessages(client, buffer, static_cast<usize>(bytes));
}

bool PeerListener::ReceiveMessages(PeerClient & client, const u8 * data, usize bytes) {
    const bool wasReady = client.wire.IsEnciphered();
    const bool isSound = client.wire.Receive(data, bytes);
    if (client.wire.HasRefused()) client.Close();
    if (!wasReady && client.wire.IsEnciphered()) m_service->OnReady(client);
    PeerMessage message;
    while (!client.m_isClosing && client.wire.Next(&message)) m_service->OnMessage(client, message);
    return isSound;
}

void PeerClient::SendBytes(const void * data, usize bytes) {
    const auto * first = static_cast<const u8 *>(data);
    m_unsent.insert(m_unsent.end(), first, first + bytes);
}

void PeerListener::Collect(PeerClient & client) {  // what can leave now
    const std::vector<u8> output = client.wire.TakeOutput();
    const u32 jitter = client.jitterMs ? static_cast<u32>(rand()) % client.jitterMs : 0;
    const u64 before = client.m_late.empty() ? 0 : client.m_late.back().dueMs;
    const u64 due = std::max({before, client.heldUntilMs, m_nowMs + client.delayMs + jitter});
    if (!output.empty()) client.m_late.push_back({due, output});
    if (m_nowMs < client.silentUntilMs) return;
    for (; !client.m_late.empty() && client.m_late.front().dueMs <= m_nowMs; client.m_late.pop_front())
        client.SendBytes(client.m_late.front().data.data(), client.m_late.front().data.size());
}

usize PeerListener::GetRoom(PeerClient & client) const {
    constexpr u64 MOST_MS = 100;  // what was not used up then is lost
    const usize most = client.pieceBytes ? client.pieceBytes : ~usize{0};
    if (!client.bytesPerSecond) return most;
    const u64 ms = std::min(MOST_MS, m_nowMs - std::exchange(client.m_sentMs, m_nowMs));
    return std::min<usize>(most, ms * client.bytesPerSecond / 1000);
}

bool PeerListener::Send(PeerClient & client) {
    constexpr usize MOST_UNSENT = 16 << 20;  // for who does not listen any more
    Collect(client);
    if (client.m_isReset) {
        const linger now = {1, 0};
        setsockopt(client.m_socket, SOL_SOCKET, SO_LINGER, &now, sizeof(now));
        return false;
    }
    const usize unsent = client.GetUnsentBytes(), most = std::min(unsent, GetRoom(client));
    const ssize_t sent =
        most ? send(client.m_socket, client.m_unsent.data() + client.m_sent, most, MSG_NOSIGNAL) : 0;
    if (sent < 0) return errno == EAGAIN && unsent < MOST_UNSENT;
    client.m_sent += static_cast<usize>(sent);
    if (client.GetUnsentBytes()) return true;
    client.m_unsent.clear();
    client.m_sent = 0;
    if (client.m_kind == PeerClient::BYTES) m_service->OnWritable(client);
    return !client.m_isClosing || client.GetUnsentBytes() || !client.m_late.empty();
}

void PeerListener::SendAll() {
    for (auto client = m_clients.begin(); client != m_clients.end();) {
        const auto current = client++;
        if (!Send(*current)) End(current);
    }
}

void PeerListener::End(std::list<PeerClient>::iterator client) {
    m_service->OnEnd(*client);
    close(client->m_socket);
    m_clients.erase(client);
}
