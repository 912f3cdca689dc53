#include "qmix/profile.h"
#include "host/system/clock.h"
#include "host/system/file.h"
#include "qmix/system.h"
#include <algorithm>
#include <cstring>

namespace qmix {

void ProfileTimer::Start() { m_start = HostCounter(); }

void ProfileTimer::Pause() { m_pauseStart = HostCounter(); }

void ProfileTimer::Resume() { m_paused += HostCounter() - m_pauseStart; }

void ProfileTimer::Stop() {
    constexpr f64 KEPT = 0.95;
    const u64 now = HostCounter();
    m_period = static_cast<f64>(now - m_lastStop) + KEPT * m_period;
    m_busy = static_cast<f64>(now - m_start - m_paused) + KEPT * m_busy;
    m_lastStop = now;
    m_paused = 0;
    m_percent = m_period > 0 ? static_cast<f32>(100 * m_busy / m_period) : 0;
}

i32 ProfileReadSubscriptions(const u8 * data, u32 bytes, std::vector<ProfileSubscription> * wishes) {
    constexpr u32 MOST_BYTES = 16384, MOST_WISHES = 32, WISH_BYTES = 6;
    u32 at = 0;
    ProfileHeader header;
    while (bytes - at >= sizeof(header)) {
        std::memcpy(&header, data + at, sizeof(header));
        if (header.bytes < sizeof(header) || header.bytes > MOST_BYTES) return -1;
        if (header.bytes > bytes - at) break;  // the rest is on its way
        const u8 * const body = data + at + sizeof(header);
        at += header.bytes;
        if (header.kind != PROFILE_SUBSCRIBE || header.subkind || header.bytes < sizeof(header) + WISH_BYTES)
            continue;
        ProfileSubscription wish = {body[0], body[1], 0, 0};
        std::memcpy(&wish.intervalMs, body + 2, 4);
        std::erase_if(*wishes, [&](const ProfileSubscription & w) {
            return w.kind == wish.kind && w.subkind == wish.subkind;
        });
        if (wish.intervalMs && wishes->size() < MOST_WISHES) wishes->push_back(wish);
    }
    return static_cast<i32>(at);
}

AudioResult Profiler::Get(u16 port, std::shared_ptr<Profiler> * profiler) {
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
        const i32 got = HostSocketReceive(client->socket, buffer, sizeof(buffer));
        if (got <= 0) {
            client->closed |= !got || HostError() != HOST_SOCKET_WOULD_BLOCK;
            return;
        }
        client->received.append(buffer, static_cast<usize>(got));
        const i32 used = ProfileReadSubscriptions(reinterpret_cast<const u8 *>(client->received.data()),
                                                  static_cast<u32>(client->received.size()), &client->wishes);
        if (used < 0) {
            client->closed = true;
            return;
        }
        client->received.erase(0, static_cast<usize>(used));
    }
}

void Profiler::Flush(Client * client) {
    if (client->sending.empty()) return;
    const i32 sent =
        HostSocketSend(client->socket, client->sending.data(), static_cast<u32>(client->sending.size()));
    if (sent < 0)
        client->closed = true;
    else
        client->sending.erase(0, static_cast<usize>(sent));
}

// Who does not read what he asked for misses packets.
void Profiler::Send(ProfileKind kind, const std::string & body) {
    constexpr usize MOST_WAITING = 1 << 20;
    const ProfileHeader header = {static_cast<u32>(sizeof(header) + body.size()), m_ms, kind, 0, 0};
    for (Client & client : m_clients) {
        const auto wish = std::ranges::find(client.wishes, static_cast<u8>(kind), &ProfileSubscription::kind);
        if (wish == client.wishes.end() || wish->subkind || client.sending.size() > MOST_WAITING) continue;
        if (wish->sentMs && m_ms - wish->sentMs < wish->intervalMs) continue;
        wish->sentMs = std::max(m_ms, 1u);
        client.sending.append(reinterpret_cast<const char *>(&header), sizeof(header));
        client.sending += body;
    }
}

// Depth first from where all sound ends. A unit that several read comes as often, its own inputs once.
void Profiler::SendGraph(SystemI * system) {
    struct Record {
        u32 id;
        char name[32];
        u32 inputs;
        u8 active;
        u32 processes;
    } __attribute__((packed));
    static_assert(sizeof(Record) == 45);
    std::string body;
    std::vector<DSPI *> left = {system->graph.head};
    std::vector<u32> seen;
    const CritSectGuard guard(&system->graph.lock);
    system->graph.ApplyChanges();
    while (!left.empty()) {
        DSPI * const unit = left.back();
        left.pop_back();
        Record record = {unit->GetId(), {}, unit->GetInputCount(), unit->IsActive(), unit->HasProcess()};
        std::strncpy(record.name, unit->GetName(), sizeof(record.name) - 1);
        body.append(reinterpret_cast<const char *>(&record), sizeof(record));
        if (std::ranges::find(seen, record.id) != seen.end()) continue;
        seen.push_back(record.id);
        for (u32 i = record.inputs; i--;) {
            DSPI * input = nullptr;
            if (!unit->GetInput(i, &input)) left.push_back(input);
        }
    }
    Send(PROFILE_GRAPH, body);
}

void Profiler::Update(SystemI * system, u32 elapsedMs) {
    constexpr u32 TICK = 50;
    const CritSectGuard guard(&m_lock);
    m_ms += elapsedMs;
    m_sinceTick += elapsedMs;
    if (m_sinceTick < TICK) return;
    m_sinceTick = 0;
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
        Flush(&client);
        if (client.closed) HostSocketClose(client.socket);
    }
    std::erase_if(m_clients, [](const Client & client) { return client.closed; });
}

}  // namespace qmix
