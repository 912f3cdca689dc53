// Start and end of the servers' client, and the events of its two connections.
//
// Events of the socket thread are posted as application events. At the end of the program, posted events are no
// longer dispatched: a copy is stored here, so that the last replies of a server are still handled.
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
static constexpr u32 MAX_SAVE_MS = 1000;

struct ConnEvent {
    u32 code;
    std::vector<u8> data;
};

static EventContext * s_context;               // null: GcInitialize was not called
static NetAddr s_authAddr;                     // empty: use the built-in server
static CritSect s_lock;                        // protects s_waitingEvents
static std::deque<ConnEvent> s_waitingEvents;  // oldest first
static u32 s_lastTimerMs;                      // previous call of OnTimer
static u32 s_clockMs;

// --- events ---

static void StoreAndPostEvent(u32 code, const void * data, u32 bytes) {  // runs on the socket thread
    const auto * begin = static_cast<const u8 *>(data);
    const CritSectGuard guard(&s_lock);
    s_waitingEvents.push_back({code, {begin, begin + bytes}});
    EventPost(s_context, EVENT_IS_RECORDED, code, data, bytes);
}

MsgConnPostProc GcGetPostProc() { return EventIsPlayback() ? nullptr : StoreAndPostEvent; }

void GcPostEvent(u32 event, const void * record, u32 bytes) {
    if (s_context) EventPost(s_context, EVENT_IS_RECORDED, event, record, bytes);
}

static void HandleConnEvent(u32 code, const void * data, u32 bytes) {
    const MsgConn * conn = MsgConnHandleEvent(code, data, bytes);
    if (!conn) return;
    if (GcIsLoginConn(conn))
        GcLoginOnConnEvent(code);
    else if (GcIsGameConn(conn))
        GcGameOnConnEvent(code);
}

static void OnAppEvent(const EventHdr *, const void * data) {
    const auto * event = static_cast<const EventApp *>(data);
    if (!event->code || event->code >= MSGCONN_CODES) return;
    {
        const CritSectGuard guard(&s_lock);
        if (!s_waitingEvents.empty()) s_waitingEvents.pop_front();  // empty in a playback
    }
    HandleConnEvent(event->code, event + 1, event->bytes);
}

u32 GcGetClockMs() { return s_clockMs; }
bool GcHasTimedOut(u32 sinceMs, u32 timeoutMs) { return s_clockMs - sinceMs >= timeoutMs; }

static void AdvanceClock() {
    constexpr u32 MAX_STEP_MS = 1000;
    const u32 nowMs = TimeGetMs();
    s_clockMs += std::min(nowMs - std::exchange(s_lastTimerMs, nowMs), MAX_STEP_MS);
}

static void OnTimer(const EventHdr *, const void *) {
    AdvanceClock();
    GcLoginOnTimer();
    GcGameOnTimer();
    EventSetTimer(TIMER_SECONDS, OnTimer, nullptr);
}

static void OnClockSet(const EventHdr *, const void *) { GcLoginReconnect(); }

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

static void SetLoginServer(u16 clientPort) {
    constexpr u32 SERVER_NUMBER = 1, SUB_NUMBER = 1;
    char16_t host[256] = {};
    NetAddr addr = s_authAddr;
    if (!addr.family) {
        const u32 flags = ParamGetFlag(PARAM_FLAG_FQDN) ? DNS_NAME_ABSOLUTE : 0;
        DnsNameBuild(PRODUCT_DOMAIN_SERVICE, u"Auth", SERVER_NUMBER, SUB_NUMBER, ArrayLength(host), host,
                     flags);
        addr.family = NET_ADDR_IPV4;
        AddrSetPort(clientPort, &addr);
    }
    GcLoginSetServer(host, addr);
}

bool GcInitialize(u16 clientPort) {
    if (!VERIFY(!s_context)) return true;
    s_context = EventContextGetActive();
    if (!ParamGetFlag(PARAM_FLAG_NO_FQDN)) ParamSetFlag(PARAM_FLAG_FQDN, true);
    GcSessionRegisterMessages();
    GcCharactersRegisterMessages();
    GcShopRegisterMessages();
    GcGameRegisterMessages();
    EventSetHandler(EVENT_APP, OnAppEvent);
    EventSetHandler(EVENT_CLOCK_SET, OnClockSet);
    EventSetTimer(TIMER_SECONDS, OnTimer, nullptr);
    SetLoginServer(clientPort);
    GcLoginConnect();
    return true;
}

// --- end ---

static void HandleWaitingEvents() {
    std::deque<ConnEvent> events;
    {
        const CritSectGuard guard(&s_lock);
        events.swap(s_waitingEvents);
    }
    for (const ConnEvent & event : events)
        HandleConnEvent(event.code, event.data.data(), static_cast<u32>(event.data.size()));
}

// Waits until the server has confirmed the preferences, which were sent just before.
static void WaitForSaving() {
    HandleWaitingEvents();
    GcTransactionsRun();
    for (u32 ms = 0; GcTransactionsAreSaving() && ms < MAX_SAVE_MS; ++ms) {
        ExeSleep(1);
        HandleWaitingEvents();
    }
}

void GcShutdown() {
    if (!s_context) return;
    if (!EventIsPlayback()) WaitForSaving();
    GcLogout();
    GcTransactionsFinishAll(NET_CANCELLED);
    GcGameClose();
    GcLoginClose();
    MsgConnShutdown();
    EventRemoveHandler(EVENT_APP, OnAppEvent);
    EventRemoveHandler(EVENT_CLOCK_SET, OnClockSet);
    EventKillTimer(OnTimer, nullptr);
    MsgChannelUnregister(MSG_PROTOCOL_GAME, MSG_DEFAULT_OWNER);
    MsgChannelUnregister(MSG_PROTOCOL_LOGIN, MSG_DEFAULT_OWNER);
    s_waitingEvents.clear();
    s_context = nullptr;
}
