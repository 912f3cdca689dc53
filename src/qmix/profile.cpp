/*
 * Measures what share of the time timed work takes, and sends these loads and the mixing graph to
 * tools connected over a socket. Profiler::Update drives the network side under m_lock: it accepts
 * a client, reads subscriptions, queues packets in each client's send buffer and flushes the
 * buffers. An error on a client's socket only marks that client as closed; Update removes it at
 * the end, so no loop loses an element halfway. The timers are separate, and their percentages are
 * merely read when a packet is built.
 */
#include "qmix/profile.h"
#include "host/system/clock.h"
#include "host/system/file.h"
#include "qmix/system.h"
#include <algorithm>
#include <cstring>

namespace qmix {

void ProfileTimer::Start() { m_start = HostCounter(); }

void ProfileTimer::Pause() { m_pauseStart = HostCounter(); }

// Adds the time since the last Pause, so the two must come in pairs, between Start and Stop.
// Several pairs add up.
void ProfileTimer::Resume() { m_pausedTicks += HostCounter() - m_pauseStart; }

// The period runs from one Stop to the next and so includes idle time, while the busy time is that
// since Start without the pauses. With a steady 2 ms of work every 10 ms, the sums approach 40 and
// 200 ms, which gives 20 percent.
void ProfileTimer::Stop() {
    constexpr f64 DECAY = 0.95;
    const u64 now = HostCounter();
    // Sums in which earlier intervals count less and less.
    m_period = static_cast<f64>(now - m_lastStop) + DECAY * m_period;
    m_busy = static_cast<f64>(now - m_start - m_pausedTicks) + DECAY * m_busy;
    m_lastStop = now;
    m_pausedTicks = 0;
    m_percent = m_period > 0 ? static_cast<f32>(100 * m_busy / m_period) : 0;
}

// Returns how many bytes were used, or -1 if a packet has an impossible size. An incomplete packet
// at the end is not counted, so the caller must keep it and pass it again with more data.
i32 ProfileReadSubscriptions(const u8 * data, u32 bytes, std::vector<ProfileSubscription> * subscriptions) {
    constexpr u32 MAX_PACKET_BYTES = 16384, MAX_SUBSCRIPTIONS = 32, SUBSCRIPTION_BYTES = 6;
    u32 offset = 0;
    ProfileHeader header;
    // offset never exceeds bytes, because a packet is checked to be complete before it is skipped;
    // the unsigned difference cannot wrap.
    while (bytes - offset >= sizeof(header)) {
        std::memcpy(&header, data + offset, sizeof(header));
        // The lower limit also guarantees progress: a size of 0 would leave offset where it is and
        // loop forever.
        if (header.bytes < sizeof(header) || header.bytes > MAX_PACKET_BYTES) return -1;  // invalid
        if (header.bytes > bytes - offset) break;  // the rest has not arrived yet
        const u8 * const body = data + offset + sizeof(header);
        offset += header.bytes;
        // Other packets are ignored, but offset is already past them.
        if (header.kind != PROFILE_SUBSCRIBE || header.subkind ||
            header.bytes < sizeof(header) + SUBSCRIPTION_BYTES)
            continue;
        ProfileSubscription subscription = {body[0], body[1], 0, 0};
        std::memcpy(&subscription.intervalMs, body + 2, 4);
        // A new subscription replaces the one of the same kind and subkind, and an interval of 0
        // just removes it. Erasing first means that changing an interval works even when the list
        // is full.
        std::erase_if(*subscriptions, [&](const ProfileSubscription & existing) {
            return existing.kind == subscription.kind && existing.subkind == subscription.subkind;
        });
        if (subscription.intervalMs && subscriptions->size() < MAX_SUBSCRIPTIONS)
            subscriptions->push_back(subscription);
    }
    return static_cast<i32>(offset);
}

// All callers share one profiler, which lives as long as one of them holds it. The port matters
// only when it is created; the lock keeps two threads from both creating one.
AudioResult Profiler::GetOrCreate(u16 port, std::shared_ptr<Profiler> * profiler) {
    static CritSect s_lock;
    static std::weak_ptr<Profiler> s_profiler;
    const CritSectGuard guard(&s_lock);
    *profiler = s_profiler.lock();
    if (*profiler) return RESULT_OK;
    const HostSocket socket = HostSocketListen(port);
    if (socket == HostSocket::NONE) return RESULT_SOCKET_FAILED;
    *profiler = std::make_shared<Profiler>();
    (*profiler)->m_socket = socket;
    s_profiler = *profiler;
    return RESULT_OK;
}

Profiler::~Profiler() {
    for (const Client & client : m_clients) HostSocketClose(client.socket);
    HostSocketClose(m_socket);
}

void Profiler::Receive(Client * client) {
    char buffer[4096];
    for (;;) {
        const i32 bytesRead = HostSocketReceive(client->socket, buffer, sizeof(buffer));
        if (bytesRead <= 0) {
            // A result of 0 means that the other side has closed the connection. A negative one is
            // normal if there is just nothing more to read.
            client->closed |= !bytesRead || HostError() != HOST_SOCKET_WOULD_BLOCK;
            return;
        }
        client->receiveBuffer.append(buffer, static_cast<usize>(bytesRead));
        const i32 consumed =
            ProfileReadSubscriptions(reinterpret_cast<const u8 *>(client->receiveBuffer.data()),
                                     static_cast<u32>(client->receiveBuffer.size()), &client->subscriptions);
        if (consumed < 0) {
            client->closed = true;
            return;
        }
        client->receiveBuffer.erase(0, static_cast<usize>(consumed));
    }
}

void Profiler::Flush(Client * client) {
    if (client->sendBuffer.empty()) return;
    const i32 sent = HostSocketSend(client->socket, client->sendBuffer.data(),
                                    static_cast<u32>(client->sendBuffer.size()));
    // A partial send is normal: the unsent rest stays in the buffer for the next call.
    if (sent < 0)
        client->closed = true;
    else
        client->sendBuffer.erase(0, static_cast<usize>(sent));
}

// Tools that read too slowly miss packets.
void Profiler::Send(ProfileKind kind, const std::string & body) {
    // The limit is tested before a packet is added, so packets are left out whole and the tool can
    // still parse the stream. The buffer may exceed the limit by one packet.
    constexpr usize MAX_UNSENT_BYTES = 1 << 20;
    const ProfileHeader header = {static_cast<u32>(sizeof(header) + body.size()), m_timeMs, kind, 0, 0};
    for (Client & client : m_clients) {
        const auto subscription =
            std::ranges::find(client.subscriptions, static_cast<u8>(kind), &ProfileSubscription::kind);
        if (subscription == client.subscriptions.end() || subscription->subkind ||
            client.sendBuffer.size() > MAX_UNSENT_BYTES)
            continue;
        if (subscription->lastSentMs && m_timeMs - subscription->lastSentMs < subscription->intervalMs)
            continue;
        // 0 stands for never sent, so a packet sent at time 0 is noted as 1.
        subscription->lastSentMs = std::max(m_timeMs, 1u);
        client.sendBuffer.append(reinterpret_cast<const char *>(&header), sizeof(header));
        client.sendBuffer += body;
    }
}

// Lists the graph depth first, from its head. A unit with several readers is listed once per reader, its inputs only
// once.
void Profiler::SendGraph(SystemI * system) {
    // Sent as raw bytes, hence packed: 4 + 32 + 4 + 1 + 4 = 45.
    struct Record {
        u32 id;
        char name[32];
        u32 inputCount;
        u8 active;
        u32 hasProcess;
    } __attribute__((packed));
    static_assert(sizeof(Record) == 45);
    std::string body;
    std::vector<DSPI *> stack = {system->graph.head};
    std::vector<u32> visited;
    const CritSectGuard guard(&system->graph.lock);
    system->graph.ApplyChanges();
    while (!stack.empty()) {
        DSPI * const unit = stack.back();
        stack.pop_back();
        Record record = {unit->GetId(), {}, unit->GetInputCount(), unit->IsActive(), unit->HasProcess()};
        // The record starts zeroed and at most 31 characters are copied, so the name always ends
        // with a zero.
        std::strncpy(record.name, unit->GetName(), sizeof(record.name) - 1);
        body.append(reinterpret_cast<const char *>(&record), sizeof(record));
        if (std::ranges::find(visited, record.id) != visited.end()) continue;
        visited.push_back(record.id);
        // Pushed in reverse, so that input 0 is popped, and listed, first.
        for (u32 i = record.inputCount; i--;) {
            DSPI * input = nullptr;
            if (!unit->GetInput(i, &input)) stack.push_back(input);
        }
    }
    Send(PROFILE_GRAPH, body);
}

void Profiler::Update(SystemI * system, u32 elapsedMs) {
    constexpr u32 SEND_INTERVAL_MS = 50;
    const CritSectGuard guard(&m_lock);
    m_timeMs += elapsedMs;
    m_sinceSendMs += elapsedMs;
    // Time adds up over calls: with 20 ms per call, every third call gets past here, at 60 ms.
    if (m_sinceSendMs < SEND_INTERVAL_MS) return;
    m_sinceSendMs = 0;
    const HostSocket socket = HostSocketAccept(m_socket);
    if (socket != HostSocket::NONE) m_clients.push_back({socket, {}, {}, {}});
    for (Client & client : m_clients) Receive(&client);
    if (!m_clients.empty()) {
        const f32 loads[] = {system->mixTimer.GetPercent(), system->streamTimer.GetPercent(),
                             system->updateTimer.GetPercent()};
        Send(PROFILE_CPU_LOAD, {reinterpret_cast<const char *>(loads), sizeof(loads)});
        SendGraph(system);
    }
    for (Client & client : m_clients) {
        // Closed sockets are released here, while the client is still in the list; the entries are
        // erased only afterwards.
        Flush(&client);
        if (client.closed) HostSocketClose(client.socket);
    }
    std::erase_if(m_clients, [](const Client & client) { return client.closed; });
}

}  // namespace qmix
