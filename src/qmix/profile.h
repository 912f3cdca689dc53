// profile.h - how busy the library's threads are, and a server that tells it to tools.
//
// The server listens on the loopback address, for systems that were started with AUDIO_INIT_PROFILER. A tool says what
// it wants to hear, and how often; it gets the graph of units and the loads. Every packet begins with its size, the
// time, its kind and a subkind. The caller of AudioSystemUpdate does the work.
#pragma once
#include "base/os/system/lock.h"
#include "host/system/socket.h"
#include "qmix/qmix.h"
#include <memory>
#include <string>
#include <vector>

namespace qmix {

class SystemI;

class ProfileTimer {  // the share of the time that a thread works; older turns count less and less
public:
    void Start();
    void Stop();
    void Pause();  // between the two: what others do
    void Resume();
    f32 GetPercent() const { return m_percent; }

private:
    std::atomic<f32> m_percent{0};
    u64 m_start = 0;
    u64 m_lastStop = 0;
    u64 m_pauseStart = 0;
    u64 m_paused = 0;
    f64 m_period = 0;
    f64 m_busy = 0;
};

enum ProfileKind : u8 {
    PROFILE_SUBSCRIBE,  // from the tool
    PROFILE_GRAPH,
    PROFILE_CPU_LOAD = 3
};

struct ProfileHeader {
    u32 bytes;  // with this
    u32 ms;
    u8 kind;
    u8 subkind;
    u16 unused;
};
static_assert(sizeof(ProfileHeader) == 12);

// What tools ask for; nothing in it is trusted. Gives the bytes that were used up; below 0: close the connection.
struct ProfileSubscription {
    u8 kind;
    u8 subkind;
    u32 intervalMs;
    u32 sentMs;
};
i32 ProfileReadSubscriptions(const u8 * data, u32 bytes, std::vector<ProfileSubscription> * wishes);

class Profiler {  // one for all systems
public:
    static AudioResult Get(u16 port, std::shared_ptr<Profiler> * profiler);
    ~Profiler();
    void Update(SystemI * system, u32 elapsedMs);

private:
    struct Client {
        HostSocket socket;
        std::vector<ProfileSubscription> wishes;
        std::string received;
        std::string sending;
        bool closed = false;
    };
    void Receive(Client * client);
    void Flush(Client * client);
    void Send(ProfileKind kind, const std::string & body);
    void SendGraph(SystemI * system);

    CritSect m_lock;
    HostSocket m_socket = HostSocket::NONE;
    std::vector<Client> m_clients;
    u32 m_ms = 0;
    u32 m_sinceTick = 50;
};

}  // namespace qmix
