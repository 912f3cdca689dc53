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

static u64 GetMachineMs() {
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    return static_cast<u64>(std::chrono::duration_cast<std::chrono::milliseconds>(now).count());
}

PeerListener::PeerListener(PeerService * service, const PeerKey & key, const PeerMessageTable & table,
                           u16 port)
    : m_service(service), m_key(key), m_table(table),
      m_listenSocket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)), m_wakeEvent(eventfd(0, EFD_CLOEXEC)) {
    const int enable = 1;
    sockaddr_in addr = {};
    socklen_t bytes = sizeof(addr);
    addr.sin_family = AF_INET;
    addr.sin_port = htons(port);
    addr.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    setsockopt(m_listenSocket, SOL_SOCKET, SO_REUSEADDR, &enable, sizeof(enable));
    const bool isOpen =
        !bind(m_listenSocket, reinterpret_cast<sockaddr *>(&addr), bytes) && !listen(m_listenSocket, 64);
    getsockname(m_listenSocket, reinterpret_cast<sockaddr *>(&addr), &bytes);
    m_port = isOpen ? ntohs(addr.sin_port) : 0;
}

void PeerListener::Start() {
    m_lastMachineMs = GetMachineMs();
    m_thread = std::thread([this] { RunLoop(); });
}

PeerListener::~PeerListener() {
    Run([this] { m_isStopping = true; });
    m_thread.join();
    for (auto client = m_clients.begin(); client != m_clients.end();) Disconnect(client++);
    close(m_listenSocket);
    close(m_wakeEvent);
}

void PeerListener::Wake() {
    const u64 increment = 1;
    (void)!write(m_wakeEvent, &increment, sizeof(increment));
}

void PeerListener::Run(const std::function<void()> & call) {
    if (std::this_thread::get_id() == m_thread.get_id()) return call();
    std::promise<void> done;
    {
        const std::lock_guard guard(m_callsLock);
        m_pendingCalls.push_back([&] {
            call();
            done.set_value();
        });
    }
    Wake();
    done.get_future().wait();
}

void PeerListener::Advance(u32 ms) {
    Run([=, this] {
        m_isClockManual = true;
        m_nowMs += ms;
        m_service->OnTimeElapsed(ms);
        SendAll();
    });
}

void PeerListener::AdvanceClock() {
    // After the process was stopped, for example by a debugger, time continues as if it had not passed. Clients do
    // the same.
    constexpr u64 MAX_STEP_MS = 1000;
    const u64 nowMs = GetMachineMs(),
              elapsedMs = std::min(nowMs - std::exchange(m_lastMachineMs, nowMs), MAX_STEP_MS);
    if (m_isClockManual || !elapsedMs) return;
    m_nowMs += elapsedMs;
    m_service->OnTimeElapsed(static_cast<u32>(elapsedMs));
}

void PeerListener::RunLoop() {
    constexpr int POLL_TIMEOUT_MS = 10;
    while (!m_isStopping) {
        std::vector<pollfd> polls = {{m_wakeEvent, POLLIN, 0}, {m_listenSocket, POLLIN, 0}};
        for (const PeerClient & client : m_clients) {
            const bool hasOutput = client.GetUnsentBytes() && !client.bytesPerSecond;
            polls.push_back({client.m_socket,
                             static_cast<short>((m_nowMs < client.blockedUntilMs ? 0 : POLLIN) |
                                                (hasOutput ? POLLOUT : 0)),
                             0});
        }
        poll(polls.data(), polls.size(), POLL_TIMEOUT_MS);

        auto pollEntry = polls.begin() + 2;
        for (auto client = m_clients.begin(); pollEntry != polls.end(); ++pollEntry) {
            const auto current = client++;
            if (pollEntry->revents & ~POLLOUT && !Receive(*current)) Disconnect(current);
        }
        if (polls[1].revents) Accept();
        if (polls[0].revents) {
            u64 count;
            std::vector<std::function<void()>> calls;
            (void)!read(m_wakeEvent, &count, sizeof(count));
            {
                const std::lock_guard guard(m_callsLock);
                calls.swap(m_pendingCalls);
            }
            for (const auto & call : calls) call();
        }
        SendAll();  // before the clock advances: timers must not delay replies
        AdvanceClock();
        SendAll();
    }
}

static std::string FormatAddress(const sockaddr_in & addr) {  // such as "0100007F:17E0"
    char text[16];
    std::snprintf(text, sizeof(text), "%08X:%04X", addr.sin_addr.s_addr, ntohs(addr.sin_port));
    return text;
}

// Other users of this machine are refused, because they could read the key and know the passwords of the first
// accounts. Columns of the tables: number, both addresses, state, queues, timer, retransmissions, user.
static bool IsFromOtherUser(const sockaddr_in & clientAddress, const sockaddr_in & ownAddress) {
    const std::string from = FormatAddress(clientAddress), to = FormatAddress(ownAddress);
    for (const char * table : {"/proc/net/tcp", "/proc/net/tcp6"}) {
        std::ifstream in(table);
        for (std::string line; std::getline(in, line);) {
            std::string local, remote, ignored;
            uid_t user = 0;
            // The columns: number, local address, remote address, state, queues, timer, retransmissions, user.
            std::istringstream(line) >> ignored >> local >> remote >> ignored >> ignored >> ignored >>
                ignored >> user;
            if (local.ends_with(from) && remote.ends_with(to)) return user && user != getuid();
        }
    }
    return false;
}

void PeerListener::Accept() {
    sockaddr_in clientAddress = {}, ownAddress = {};
    socklen_t clientAddressBytes = sizeof(clientAddress), ownAddressBytes = sizeof(ownAddress);
    const int enable = 1, client = accept4(m_listenSocket, reinterpret_cast<sockaddr *>(&clientAddress),
                                           &clientAddressBytes, SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (client < 0) return;
    getsockname(client, reinterpret_cast<sockaddr *>(&ownAddress), &ownAddressBytes);
    if (IsFromOtherUser(clientAddress, ownAddress)) {
        static bool s_hasWarned = false;
        if (!std::exchange(s_hasWarned, true))
            std::fputs("Another user of this machine wanted to play here: these servers are yours alone.\n",
                       stderr);
        close(client);
        return;
    }
    setsockopt(client, IPPROTO_TCP, TCP_NODELAY, &enable, sizeof(enable));
    m_clients.emplace_back(client, m_key, m_table);
}

bool PeerListener::Receive(PeerClient & client) {
    u8 buffer[65536];
    const ssize_t bytes = recv(client.m_socket, buffer, sizeof(buffer), 0);
    if (bytes <= 0) return bytes < 0 && errno == EAGAIN;
    if (client.m_kind == PeerClient::UNKNOWN)  // downloads of files begin with packet 0
        client.m_kind = buffer[0] ? PeerClient::MESSAGES : PeerClient::RAW_BYTES;
    return client.m_kind == PeerClient::RAW_BYTES
               ? m_service->OnRawBytes(client, buffer, static_cast<usize>(bytes))
               : ReceiveMessages(client, buffer, static_cast<usize>(bytes));
}

bool PeerListener::ReceiveMessages(PeerClient & client, const u8 * data, usize bytes) {
    const bool wasEncrypted = client.wire.IsEncrypted();
    const bool isValid = client.wire.Receive(data, bytes);
    if (client.wire.HasRefused()) client.Close();
    if (!wasEncrypted && client.wire.IsEncrypted()) m_service->OnHandshakeDone(client);
    PeerMessage message;
    while (!client.m_isClosing && client.wire.NextMessage(&message)) m_service->OnMessage(client, message);
    return isValid;
}

void PeerClient::SendBytes(const void * data, usize bytes) {
    const auto * source = static_cast<const u8 *>(data);
    m_sendBuffer.insert(m_sendBuffer.end(), source, source + bytes);
}

void PeerListener::BufferDueOutput(PeerClient & client) {
    const std::vector<u8> output = client.wire.TakeOutput();
    const u32 jitterMs = client.jitterMs ? static_cast<u32>(rand()) % client.jitterMs : 0;
    const u64 previousDueMs = client.m_delayedOutput.empty() ? 0 : client.m_delayedOutput.back().dueMs;
    const u64 dueMs = std::max({previousDueMs, client.sendNotBeforeMs, m_nowMs + client.delayMs + jitterMs});
    if (!output.empty()) client.m_delayedOutput.push_back({dueMs, output});
    if (m_nowMs < client.blockedUntilMs) return;
    for (; !client.m_delayedOutput.empty() && client.m_delayedOutput.front().dueMs <= m_nowMs;
         client.m_delayedOutput.pop_front())
        client.SendBytes(client.m_delayedOutput.front().data.data(),
                         client.m_delayedOutput.front().data.size());
}

usize PeerListener::TakeSendQuota(PeerClient & client) const {
    constexpr u64 MAX_BURST_MS = 100;  // of unused bandwidth
    const usize maxBytes = client.maxSendBytes ? client.maxSendBytes : ~usize{0};
    if (!client.bytesPerSecond) return maxBytes;
    const u64 elapsedMs = std::min(MAX_BURST_MS, m_nowMs - std::exchange(client.m_lastSendMs, m_nowMs));
    return std::min<usize>(maxBytes, elapsedMs * client.bytesPerSecond / 1000);
}

bool PeerListener::Send(PeerClient & client) {
    constexpr usize MAX_UNSENT_BYTES = 16 << 20;  // for a client that has stopped reading
    BufferDueOutput(client);
    if (client.m_isReset) {
        const linger resetOnClose = {1, 0};
        setsockopt(client.m_socket, SOL_SOCKET, SO_LINGER, &resetOnClose, sizeof(resetOnClose));
        return false;
    }
    const usize unsentBytes = client.GetUnsentBytes(),
                maxBytes = std::min(unsentBytes, TakeSendQuota(client));
    const ssize_t sentBytes =
        maxBytes
            ? send(client.m_socket, client.m_sendBuffer.data() + client.m_sendOffset, maxBytes, MSG_NOSIGNAL)
            : 0;
    if (sentBytes < 0) return errno == EAGAIN && unsentBytes < MAX_UNSENT_BYTES;
    client.m_sendOffset += static_cast<usize>(sentBytes);
    if (client.GetUnsentBytes()) return true;
    client.m_sendBuffer.clear();
    client.m_sendOffset = 0;
    if (client.m_kind == PeerClient::RAW_BYTES) m_service->OnAllSent(client);
    return !client.m_isClosing || client.GetUnsentBytes() || !client.m_delayedOutput.empty();
}

void PeerListener::SendAll() {
    for (auto client = m_clients.begin(); client != m_clients.end();) {
        const auto current = client++;
        if (!Send(*current)) Disconnect(current);
    }
}

void PeerListener::Disconnect(std::list<PeerClient>::iterator client) {
    m_service->OnDisconnected(*client);
    close(client->m_socket);
    m_clients.erase(client);
}
