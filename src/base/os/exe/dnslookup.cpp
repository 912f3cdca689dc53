#include "base/os/exe/dnslookup.h"
#include "base/os/exe/exethread.h"
#include "base/os/exe/ops.h"
#include "base/os/system/ansi.h"
#include "base/os/system/lock.h"
#include "base/rtl/list.h"
#include "base/rtl/mem.h"
#include "base/rtl/str.h"
#include "host/system/socket.h"
#include <algorithm>

// Each lookup queries the name servers on its own thread, because the system call cannot be cancelled. The thread
// shares the query with the lookup; the last one to finish frees it.

static constexpr u32 NAME_CHARS = 128;
static constexpr u32 MAX_ADDRESSES = 64;
static constexpr u32 MAX_HOST_NAME_CHARS = 253;  // limit of the DNS protocol

struct DnsQuery {
    std::atomic<u32> references;
    std::atomic<bool> isAnswered;
    char name[MAX_HOST_NAME_CHARS + 1];
    u32 count;
    u32 addresses[MAX_ADDRESSES];
};

struct Lookup {
    TLink link;
    u32 cancelId;
    ExeLookupProc proc;
    void * userData;
    u32 port;
    bool isCancelled;
    DnsQuery * query;  // null: the query could not be started
    char16_t name[NAME_CHARS];
};

static CritSect s_lock;  // guards the list, the ids and the thread
static TList<Lookup, &Lookup::link> s_lookups;
static u32 s_lastCancelId = 1;
static HostThread * s_thread;
static HostEvent s_wakeEvent;
static std::atomic<bool> s_isShuttingDown;

static void ReleaseQuery(DnsQuery * query) {
    if (query && --query->references == 0) delete query;
}

static u32 QueryMain(void * param) {
    DnsQuery * const query = static_cast<DnsQuery *>(param);
    query->count = HostLookupName(query->name, query->addresses, MAX_ADDRESSES);
    query->isAnswered = true;
    s_wakeEvent.Set();
    ReleaseQuery(query);
    return 0;
}

// Returns null if the name is invalid. Names that are too long must not be shortened: that would be another host.
static DnsQuery * StartQuery(const char16_t * name, u32 * port) {
    const char16_t * const colon = StrChr(name, ':');
    const u32 length = colon ? static_cast<u32>(colon - name) : StrLen(name);
    char16_t host[MAX_HOST_NAME_CHARS + 2];
    char narrowName[sizeof(host) * 2];
    const u32 explicitPort = colon ? StrToUnsigned(colon + 1, nullptr, STR_BASE_FROM_PREFIX) : 0;
    if (!length || length > MAX_HOST_NAME_CHARS || explicitPort > 65535) return nullptr;
    if (explicitPort) *port = explicitPort;
    StrCopy(host, name, length + 1);
    if (StrWideToAnsi(narrowName, host, sizeof(narrowName)) > MAX_HOST_NAME_CHARS) return nullptr;

    DnsQuery * const query = new DnsQuery{};
    query->references = 2;  // the lookup and the thread
    StrCopyA(query->name, narrowName, sizeof(query->name));
    HostThread * const thread = HostThreadCreate(QueryMain, query, "ExeLookupAsk");
    if (thread) {
        HostThreadClose(thread);
        return query;
    }
    delete query;
    return nullptr;
}

// --- the lookup thread ---

static bool IsFinished(const Lookup * lookup) {
    return lookup->isCancelled || s_isShuttingDown || !lookup->query || lookup->query->isAnswered;
}

static Lookup * TakeFinishedLookup() {  // removes the first finished lookup from the list
    CritSectGuard guard(&s_lock);
    for (Lookup * lookup : s_lookups)
        if (IsFinished(lookup)) {
            lookup->link.Unlink();
            return lookup;
        }
    return nullptr;
}

static void CompleteLookup(Lookup * lookup) {
    NetAddr addrs[MAX_ADDRESSES];
    const bool hasAnswer = !lookup->isCancelled && lookup->query && lookup->query->isAnswered;
    const u32 count = hasAnswer ? lookup->query->count : 0;
    for (u32 i = 0; i < count; ++i) {
        addrs[i] = {NET_ADDR_IPV4, 0, lookup->query->addresses[i], {}};
        AddrSetPort(lookup->port, &addrs[i]);
    }
    lookup->proc(lookup->userData, lookup->name, count, count ? addrs : nullptr);
    ReleaseQuery(lookup->query);
    delete lookup;
    ExeIoPerfAdd(IOPERF_LOOKUPS, -1);
}

static u32 LookupMain(void *) {
    bool isLastPass = false;
    while (!isLastPass) {
        isLastPass = s_isShuttingDown;  // the last pass completes all remaining lookups
        while (Lookup * const lookup = TakeFinishedLookup()) CompleteLookup(lookup);
        if (!isLastPass) s_wakeEvent.Wait(HOST_INFINITE);
    }
    return 0;
}

// --- public functions ---

void ExeLookupStart(u32 * cancelId, ExeLookupProc proc, const char16_t * name, u32 defaultPort,
                    void * userData) {
    ASSERT(proc);
    ASSERT(name);
    ExeIoInit();
    ExeIoPerfAdd(IOPERF_LOOKUPS, 1);
    ExeIoPerfAdd(IOPERF_LOOKUPS_STARTED, 1);
    Lookup * const lookup = new Lookup{.link = {},
                                       .cancelId = 0,
                                       .proc = proc,
                                       .userData = userData,
                                       .port = defaultPort,
                                       .isCancelled = false,
                                       .query = nullptr,
                                       .name = {}};
    StrCopy(lookup->name, name, NAME_CHARS);
    lookup->query = StartQuery(name, &lookup->port);
    {
        CritSectGuard guard(&s_lock);
        if (!s_thread) {
            s_isShuttingDown = false;
            s_thread = ThreadCreate(LookupMain, nullptr, u"ExeLookup");
        }
        s_lastCancelId += 2;  // always odd, so it is never 0
        lookup->cancelId = s_lastCancelId;
        *cancelId = s_lastCancelId;
        s_lookups.LinkTail(lookup);
    }
    s_wakeEvent.Set();
}

void ExeLookupCancel(ExeLookupProc proc, u32 cancelId) {
    {
        CritSectGuard guard(&s_lock);
        for (Lookup * lookup : s_lookups)  // cancelId 0: all lookups of this callback
            if (lookup->proc == proc && (!cancelId || lookup->cancelId == cancelId))
                lookup->isCancelled = true;
    }
    s_wakeEvent.Set();
}

void ExeLookupShutdown(u32 timeoutMs) {
    if (!s_thread) return;
    s_isShuttingDown = true;
    s_wakeEvent.Set();
    ExeThreadWaitAndClose(s_thread, timeoutMs);
    s_thread = nullptr;
}
