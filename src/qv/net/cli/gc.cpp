// Start and end of the servers' client, and the events of its two connections.
//
// What the socket thread hears becomes an application event, and is handled when its turn comes. The program's end
// does not wait for events that are on their way: a copy lies here, so that the last words of a server count.
#include "qv/net/cli/gc.h"
#include "base/os/exe/ops.h"
#include "base/os/system/lock.h"
#include "base/rtl/log.h"
#include "base/rtl/time.h"
#include "base/services/dnsname.h"
#include "engine/event/event.h"
#include "qv/net/cli/gcconn.h"
#include "qv/net/cli/gcshop.h"
#include "qv/param/param.h"
#include <algorithm>
#include <deque>
#include <utility>
#include <vector>

static constexpr f32 TIMER_SECONDS = 0.25f;
static constexpr u32 LAST_WORDS_MS = 1000;

struct ConnEvent {
    u32 code;
    std::vector<u8> data;
};

static EventContext * s_context;         // null: not initialised
static NetAddr s_authAddr;               // empty: the built-in server
static CritSect s_lock;                  // over the next
static std::deque<ConnEvent> s_waiting;  // the oldest first
static u32 s_timerMs;                    // the last time
static u32 s_listenedMs;

// --- events ---

static void Post(u32 code, const void * data, u32 bytes) {  // on the socket thread
    const auto * first = static_cast<const u8 *>(data);
    const CritSectGuard guard(&s_lock);
    s_waiting.push_back({code, {first, first + bytes}});
    EventPost(s_context, false, code, data, bytes);
}

MsgConnPostProc GcGetPostProc() { return EventIsPlayback() ? nullptr : Post; }

void GcPostEvent(u32 event, const void * record, u32 bytes) {
    if (s_context) EventPost(s_context, false, event, record, bytes);
}

static void Handle(u32 code, const void * data, u32 bytes) {
    const MsgConn * conn = MsgConnHandleEvent(code, data, bytes);
    if (!conn) return;
    if (GcLoginOwns(conn))
        GcLoginOnConn(code);
    else if (GcGameOwns(conn))
        GcGameOnConn(code);
}

static void OnAppEvent(const EventHdr *, const void * data) {
    const auto * event = static_cast<const EventApp *>(data);
    if (!event->code || event->code >= MSGCONN_CODES) return;
    {
        const CritSectGuard guard(&s_lock);
        if (!s_waiting.empty()) s_waiting.pop_front();  // a playback has none
    }
    Handle(event->code, event + 1, event->bytes);
}

u32 GcGetListenedMs() { return s_listenedMs; }
bool GcIsSilent(u32 sinceMs, u32 patienceMs) { return s_listenedMs - sinceMs >= patienceMs; }

static void Listen() {
    constexpr u32 LONGEST_MS = 1000;
    const u32 nowMs = TimeGetMs();
    s_listenedMs += std::min(nowMs - std::exchange(s_timerMs, nowMs), LONGEST_MS);
}

static void OnTimer(const EventHdr *, const void *) {
    Listen();
    GcLoginOnTimer();
    GcGameOnTimer();
    EventSetTimer(TIMER_SECONDS, OnTimer, nullptr);
}

static void OnClockSet(const EventHdr *, const void *) { GcLoginRenew(); }

void GcMsgQueueFlush(u32 ms) {
    if (MsgConn * conn = GcLoginGetConn()) MsgConnFlush(conn, ms);
    if (MsgConn * conn = GcGetGameConnection()) MsgConnFlush(conn, ms);
}

// --- start ---

bool GcSetAuthServer(const char16_t * address) {
    constexpr u32 DEFAULT_PORT = 6112;
    NetAddr addr;
    if (!AddrFromString(&addr, address, DEFAULT_PORT)) return false;
    s_authAddr = addr;
    LogMsg(LOG_NOTICE, "AuthSrv (%S)", address);
    return true;
}

bool GcGetAuthServer(NetAddr * addr) {
    *addr = s_authAddr;
    return s_authAddr.family != 0;
}

static void SetServer(u16 clientPort) {
    char16_t host[256] = {};
    NetAddr addr = s_authAddr;
    if (!addr.family) {
        const u32 flags = ParamGetFlag(PARAM_FLAG_FQDN) ? DNS_NAME_ABSOLUTE : 0;
        DnsNameBuild(PRODUCT_DOMAIN_SERVICE, u"Auth", 1, 1, ArrayLength(host), host, flags);
        addr.family = NET_ADDR_IPV4;
        AddrSetPort(clientPort, &addr);
    }
    GcLoginSetServer(host, addr);
}

bool GcInitialize(u16 clientPort) {
    if (!VERIFY(!s_context)) return true;
    s_context = EventContextGetActive();
    if (!ParamGetFlag(PARAM_FLAG_NO_FQDN)) ParamSetFlag(PARAM_FLAG_FQDN, 1);
    GcSessionRegister();
    GcCharactersRegister();
    GcShopRegister();
    GcGameRegister();
    EventSetHandler(EVENT_APP, OnAppEvent);
    EventSetHandler(EVENT_CLOCK_SET, OnClockSet);
    EventSetTimer(TIMER_SECONDS, OnTimer, nullptr);
    SetServer(clientPort);
    GcLoginConnect();
    return true;
}

// --- end ---

static void HandleWaiting() {
    std::deque<ConnEvent> events;
    {
        const CritSectGuard guard(&s_lock);
        events.swap(s_waiting);
    }
    for (const ConnEvent & event : events)
        Handle(event.code, event.data.data(), static_cast<u32>(event.data.size()));
}

// The preferences were handed over a moment ago: without an answer nobody knows that the server has them.
static void SayLastWords() {
    HandleWaiting();
    GcTransactionsRun();
    for (u32 ms = 0; GcTransactionsAreSaving() && ms < LAST_WORDS_MS; ++ms) {
        ExeSleep(1);
        HandleWaiting();
    }
}

void GcShutdown() {
    if (!s_context) return;
    if (!EventIsPlayback()) SayLastWords();
    GcLogout();
    GcTransactionsEnd(NET_CANCELLED);
    GcGameClose();
    GcLoginClose();
    MsgConnShutdown();
    EventRemoveHandler(EVENT_APP, OnAppEvent);
    EventRemoveHandler(EVENT_CLOCK_SET, OnClockSet);
    EventKillTimer(OnTimer, nullptr);
    MsgChannelUnregister(MSG_PROTOCOL_GAME, 0);
    MsgChannelUnregister(MSG_PROTOCOL_LOGIN, 0);
    s_waiting.clear();
    s_context = nullptr;
}
