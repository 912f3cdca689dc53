// profile.h - CPU load of the library's threads, and a server that sends it to profiling tools.
//
// The server listens on the loopback address, for systems started with AUDIO_INIT_PROFILER. A tool subscribes to
// packets by kind and interval, and receives the DSP graph and the CPU loads. Every packet begins with a
// ProfileHeader. AudioSystemUpdate serves the connections, on its caller's thread.
#pragma once
#include "base/os/system/lock.h"
#include "host/system/socket.h"
#include "qmix/qmix.h"
#include <memory>
#include <string>
#include <vector>

namespace qmix {

class SystemI;

class ProfileTimer {  // percentage of time that a thread is busy, as a decaying average
public:
    void Start();
    void Stop();
    void Pause();  // excludes the time until Resume
    void Resume();
    f32 GetPercent() const { return m_percent; }

private:
    std::atomic<f32> m_percent{0};
    // All times are in ticks of HostCounter.
    u64 m_start = 0;
    u64 m_lastStop = 0;
    u64 m_pauseStart = 0;
    u64 m_pausedTicks = 0;
    f64 m_period = 0;
    f64 m_busy = 0;
};

enum ProfileKind : u8 {
    PROFILE_SUBSCRIBE,  // from the tool
    PROFILE_GRAPH,
    PROFILE_CPU_LOAD = 3
};

struct ProfileHeader {
    u32 bytes;  // including this header
    u32 ms;     // time since the server started
    u8 kind;
    u8 subkind;
    u16 unused;
};
static_assert(sizeof(ProfileHeader) == 12);

// A kind of packets that a tool has subscribed to.
struct ProfileSubscription {
    u8 kind;
    u8 subkind;
    u32 intervalMs;
    u32 lastSentMs;
};
// Updates the subscriptions by the packets of a tool, which are untrusted. Returns the number of bytes consumed;
// below 0: invalid, close the connection.
i32 ProfileReadSubscriptions(const u8 * data, u32 bytes, std::vector<ProfileSubscription> * subscriptions);

class Profiler {  // shared by all systems
public:
    static AudioResult GetOrCreate(u16 port, std::shared_ptr<Profiler> * profiler);
    ~Profiler();
    void Update(SystemI * system, u32 elapsedMs);

private:
    struct Client {
        HostSocket socket;
        std::vector<ProfileSubscription> subscriptions;
        std::string receiveBuffer;
        std::string sendBuffer;
        bool closed = false;
    };
    void Receive(Client * client);
    void Flush(Client * client);
    void Send(ProfileKind kind, const std::string & body);
    void SendGraph(SystemI * system);

    CritSect m_lock;
    HostSocket m_socket = HostSocket::NONE;
    std::vector<Client> m_clients;
    u32 m_timeMs = 0;
    u32 m_sinceSendMs = 50;
};

}  // namespace qmix
