// client.h - the client's connections in an event loop that the test runs, with a clock that only the test advances.
#pragma once
#include "base/os/system/exetime.h"
#include "base/rtl/time.h"
#include "engine/event/event.h"
#include "host/system/thread.h"
#include "net/services/netconfig.h"
#include "qv/net/cli/gc.h"
#include "qv/state/topic.h"
#include "sandbox/peer/server/peer.h"
#include "testlib/manualpump.h"
#include "testlib/path.h"
#include <cstring>
#include <map>
#include <stdexcept>

struct ClientEvent {
    u32 code;
    std::vector<u8> record;

    u32 Result() const { return MemLoad<u32>(record.data()); }
    template <class Record>
    Record As() const {
        Record result = {};
        EXPECT_EQ(record.size(), sizeof(result));
        std::memcpy(&result, record.data(), std::min(record.size(), sizeof(result)));
        return result;
    }
};

class TestPeer : public Peer {  // trustedKey: the only key that the client trusts; null: this server's
public:
    explicit TestPeer(const char16_t * trustedKey = nullptr) : Peer({.keyFolder = "build/check"}) {
        const std::u16string keyText = trustedKey ? trustedKey : u"";
        const std::string narrowText(keyText.begin(), keyText.end());
        Trust(trustedKey ? "[Auth]\nServerKey = " + narrowText + "\n" : GetConfig());
    }
    void Trust(const std::string & config) {
        TestWriteFile(m_folder.File("Qv.ini"), config.data(), config.size());
        NetConfigSetPath(ToProgramPath(m_folder.File("Qv.ini")).c_str());
    }
    std::u16string Address() const { return u"127.0.0.1:" + ToDecimal(GetPort()); }
    PeerAccount & Player() { return *Accounts().Find("player@sandbox.invalid"); }  // on its own thread

    static std::u16string ToDecimal(u32 number) {
        const std::string text = std::to_string(number);
        return {text.begin(), text.end()};
    }

private:
    TestFolder m_folder;
};

// Each process can create only one client.
class Client {
public:
    // recordFile: written when the client ends; for a playback, it is read instead.
    explicit Client(const std::u16string & authServer, const char16_t * recordFile = nullptr,
                    bool isPlayback = false) {
        static constexpr ExeTimeSource CLOCK = {[] { return static_cast<u32>(s_clockMs); },
                                                [] { return TIME_EPOCH + s_clockMs * TIME_UNITS_PER_MS; },
                                                [] { return s_clockMs * 1000000; }, 1000000000};
        ExeTimeSetSource(&CLOCK);
        BlockWorkers();
        GcSetAuthServer(authServer.c_str());
        s_isRunning = isPlayback ? EventContextCreatePlayback(OnCreate, recordFile)
                                 : EventContextCreateInteractive(OnCreate, 0, nullptr, recordFile);
        if (!s_isRunning)
            throw std::logic_error("each process can create only one client: run the test alone");
        EventSetEndHook([] { s_isRunning = false; });
    }
    ~Client() { Quit(); }

    void Quit() {
        if (s_isRunning) EventQuit();
        while (s_isRunning) Pump();
    }
    static void Pump(u32 ms = 1) {
        s_clockMs += ms;
        PumpEvents();
    }
    static bool WaitUntil(const std::function<bool()> & condition) {
        return TestUntil([&] {
            bool isFulfilled = false;
            Run([&] { isFulfilled = condition(); });
            return isFulfilled;
        });
    }
    static void Run(const std::function<void()> & task) {  // on the client's thread, between events
        s_task = task;
        while (s_task && s_isRunning) Pump();
    }
    static void AdvanceClock(u32 ms) {  // only for the client
        for (u32 elapsedMs = 0; elapsedMs < ms; elapsedMs += 100) {
            HostSleep(1);  // the servers use the real clock
            Pump(100);
        }
    }

    // Returns the next event with this code, and discards all earlier ones.
    static ClientEvent WaitForEvent(u32 code) {
        ClientEvent result = {code, std::vector<u8>(4, 0xFF)};
        EXPECT_TRUE(WaitUntil([&] {
            while (!s_pendingEvents.empty()) {
                const ClientEvent event = s_pendingEvents.front();
                s_pendingEvents.erase(s_pendingEvents.begin());
                if (event.code != code) continue;
                result = event;
                return true;
            }
            return false;
        })) << "no event "
            << code;
        return result;
    }
    static void Login(const char16_t * account = u"player@sandbox.invalid",
                      const char16_t * password = u"sandbox") {
        Run([=] { GcLoginPortal(account, password, nullptr, nullptr); });
    }
    static std::vector<ClientEvent> & PendingEvents() { return s_pendingEvents; }
    static bool IsRunning() { return s_isRunning; }

    static inline std::function<void()> onQuit;  // before the client shuts down
    static inline std::function<void()> onCreate;

private:
    static void OnCreate(const EventHdr *, const void *) {
        GcInitialize(6112);
        TopicsRegister();
        EventSetHandler(EVENT_TICK, [](const EventHdr *, const void *) {
            if (const auto task = std::exchange(s_task, nullptr)) task();
        });
        EventSetHandler(EVENT_APP, [](const EventHdr *, const void * data) {
            const auto * event = static_cast<const EventApp *>(data);
            const auto * record = reinterpret_cast<const u8 *>(event + 1);
            if (event->code > 4) s_pendingEvents.push_back({event->code, {record, record + event->bytes}});
        });
        EventSetHandler(EVENT_QUIT, [](const EventHdr *, const void *) {
            if (onQuit) onQuit();
            GcShutdown();
        });
        if (onCreate) onCreate();
    }

    static inline std::atomic<u64> s_clockMs = 1000;
    static inline bool s_isRunning;
    static inline std::function<void()> s_task;
    static inline std::vector<ClientEvent> s_pendingEvents;
};
