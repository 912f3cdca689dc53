// client.h - the servers' client in an event loop that the test runs, on a clock that only the test moves.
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

struct Notice {  // an event of the client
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

class TestPeer : public Peer {  // the program trusts it, or the owner of another key
public:
    explicit TestPeer(const char16_t * trusted = nullptr) : Peer({.keyFolder = "build/check"}) {
        const std::u16string wide = trusted ? trusted : u"";
        const std::string other(wide.begin(), wide.end());
        Trust(trusted ? "[Auth]\nServerKey = " + other + "\n" : GetConfig());
    }
    void Trust(const std::string & config) {
        TestWriteFile(m_folder.File("Qv.ini"), config.data(), config.size());
        NetConfigSetPath(ToProgramPath(m_folder.File("Qv.ini")).c_str());
    }
    std::u16string Address() const { return u"127.0.0.1:" + Digits(GetPort()); }
    PeerAccount & Player() { return *Accounts().Find("player@sandbox.invalid"); }  // on its own thread

    static std::u16string Digits(u32 number) {
        const std::string text = std::to_string(number);
        return {text.begin(), text.end()};
    }

private:
    TestFolder m_folder;
};

// A process has one client, once.
class Client {
public:
    // recordFile: written when the client ends. play: read instead.
    explicit Client(const std::u16string & authServer, const char16_t * recordFile = nullptr,
                    bool play = false) {
        static constexpr ExeTimeSource CLOCK = {[] { return static_cast<u32>(s_clockMs); },
                                                [] { return TIME_EPOCH + s_clockMs * TIME_UNITS_PER_MS; },
                                                [] { return s_clockMs * 1000000; }, 1000000000};
        ExeTimeSetSource(&CLOCK);
        BlockWorkers();
        GcSetAuthServer(authServer.c_str());
        s_isUp = play ? EventContextCreatePlayback(OnCreate, recordFile)
                      : EventContextCreateInteractive(OnCreate, 0, nullptr, recordFile);
        if (!s_isUp) throw std::logic_error("this process has had its client: run the test alone");
        EventSetEndHook([] { s_isUp = false; });
    }
    ~Client() { Quit(); }

    void Quit() {
        if (s_isUp) EventQuit();
        while (s_isUp) Pump();
    }
    static void Pump(u32 ms = 1) {
        s_clockMs += ms;
        PumpEvents();
    }
    static bool Until(const std::function<bool()> & condition) {
        return TestUntil([&] {
            bool isTrue = false;
            Do([&] { isTrue = condition(); });
            return isTrue;
        });
    }
    static void Do(const std::function<void()> & order) {  // on the client's thread, between its events
        s_order = order;
        while (s_order && s_isUp) Pump();
    }
    static void Wait(u32 ms) {  // as far as the client can tell
        for (u32 passed = 0; passed < ms; passed += 100) {
            HostSleep(1);  // the servers live on another clock
            Pump(100);
        }
    }

    // The next notice with this code; those before it are forgotten.
    static Notice Next(u32 code) {
        Notice found = {code, std::vector<u8>(4, 0xFF)};
        EXPECT_TRUE(Until([&] {
            while (!s_notices.empty()) {
                const Notice notice = s_notices.front();
                s_notices.erase(s_notices.begin());
                if (notice.code != code) continue;
                found = notice;
                return true;
            }
            return false;
        })) << "no notice "
            << code;
        return found;
    }
    static void Login(const char16_t * account = u"player@sandbox.invalid",
                      const char16_t * password = u"sandbox") {
        Do([=] { GcLoginPortal(account, password, nullptr, nullptr); });
    }
    static std::vector<Notice> & Notices() { return s_notices; }
    static bool IsUp() { return s_isUp; }

    static inline std::function<void()> atEnd;  // before the client shuts down
    static inline std::function<void()> atCreation;

private:
    static void OnCreate(const EventHdr *, const void *) {
        GcInitialize(6112);
        TopicsRegister();
        EventSetHandler(EVENT_TICK, [](const EventHdr *, const void *) {
            if (const auto order = std::exchange(s_order, nullptr)) order();
        });
        EventSetHandler(EVENT_APP, [](const EventHdr *, const void * data) {
            const auto * event = static_cast<const EventApp *>(data);
            const auto * record = reinterpret_cast<const u8 *>(event + 1);
            if (event->code > 4) s_notices.push_back({event->code, {record, record + event->bytes}});
        });
        EventSetHandler(EVENT_QUIT, [](const EventHdr *, const void *) {
            if (atEnd) atEnd();
            GcShutdown();
        });
        if (atCreation) atCreation();
    }

    static inline std::atomic<u64> s_clockMs = 1000;
    static inline bool s_isUp;
    static inline std::function<void()> s_order;
    static inline std::vector<Notice> s_notices;
};
