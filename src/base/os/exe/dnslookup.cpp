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

// The name servers are asked on a thread of the host, one for each lookup, because such a question cannot be
// taken back. It shares the question with the lookup, and the last of the two frees it.

static constexpr u32 NAME_CHARS = 128;
static constexpr u32 ADDRESSES = 64;
static constexpr u32 LONGEST_NAME = 253;  // that a name server knows

struct Question {
    std::atomic<u32> references;
    std::atomic<bool> isAnswered;
    char name[LONGEST_NAME + 1];
    u32 count;
    u32 addresses[ADDRESSES];
};

struct Lookup {
    TLink link;
    u32 cancelId;
    ExeLookupProc proc;
    void * user;
    u32 port;
    bool isCancelled;
    Question * question;  // null: it failed before it was asked
    char16_t name[NAME_CHARS];
};

static CritSect s_lock;  // over the list, the ids and the thread
static TList<Lookup, &Lookup::link> s_lookups;
static u32 s_lastCancelId = 1;
static HostThread * s_thread;
static HostEvent s_wake;
static std::atomic<bool> s_isEnding;

static void QuestionRelease(Question * question) {
    if (question && --question->references == 0) delete question;
}

static u32 AskMain(void * param) {
    Question * const question = static_cast<Question *>(param);
    question->count = HostLookupName(question->name, question->addresses, ADDRESSES);
    question->isAnswered = true;
    s_wake.Set();
    QuestionRelease(question);
    return 0;
}

// Null when the name cannot be asked for as it stands: a part of it would be another host.
static Question * Ask(const char16_t * name, u32 * port) {
    const char16_t * const colon = StrChr(name, ':');
    const u32 length = colon ? static_cast<u32>(colon - name) : StrLen(name);
    char16_t host[LONGEST_NAME + 2];
    char narrow[sizeof(host) * 2];
    const u32 ownPort = colon ? StrToUnsigned(colon + 1, nullptr, 0) : 0;
    if (!length || length > LONGEST_NAME || ownPort > 65535) return nullptr;
    if (ownPort) *port = ownPort;
    StrCopy(host, name, length + 1);
    if (StrWideToAnsi(narrow, host, sizeof(narrow)) > LONGEST_NAME) return nullptr;

    Question * const question = new Question{};
    question->references = 2;
    StrCopyA(question->name, narrow, sizeof(question->name));
    HostThread * const thread = HostThreadCreate(AskMain, question, "ExeLookupAsk");
    if (thread) {
        HostThreadClose(thread);
        return question;
    }
    delete question;
    return nullptr;
}

// --- the lookup thread ---

static bool IsOver(const Lookup * lookup) {
    return lookup->isCancelled || s_isEnding || !lookup->question || lookup->question->isAnswered;
}

static Lookup * TakeOver() {  // the first one that is over
    CritSectGuard guard(&s_lock);
    for (Lookup * lookup : s_lookups)
        if (IsOver(lookup)) {
            lookup->link.Unlink();
            return lookup;
        }
    return nullptr;
}

static void Complete(Lookup * lookup) {
    NetAddr addrs[ADDRESSES];
    const bool hasAnswer = !lookup->isCancelled && lookup->question && lookup->question->isAnswered;
    const u32 count = hasAnswer ? lookup->question->count : 0;
    for (u32 i = 0; i < count; ++i) {
        addrs[i] = {NET_ADDR_IPV4, 0, lookup->question->addresses[i], {}};
        AddrSetPort(lookup->port, &addrs[i]);
    }
    lookup->proc(lookup->user, lookup->name, count, count ? addrs : nullptr);
    QuestionRelease(lookup->question);
    delete lookup;
    ExeIoPerfAdd(IOPERF_LOOKUPS, -1);
}

static u32 LookupMain(void *) {
    bool isLast = false;
    while (!isLast) {
        isLast = s_isEnding;  // then one more round completes the rest
        while (Lookup * const lookup = TakeOver()) Complete(lookup);
        if (!isLast) s_wake.Wait(HOST_INFINITE);
    }
    return 0;
}

// --- callers ---

void ExeLookupStart(u32 * cancelId, ExeLookupProc proc, const char16_t * name, u32 defaultPort, void * user) {
    ASSERT(proc);
    ASSERT(name);
    ExeIoInit();
    ExeIoPerfAdd(IOPERF_LOOKUPS, 1);
    ExeIoPerfAdd(IOPERF_LOOKUPS_STARTED, 1);
    Lookup * const lookup = new Lookup{{}, 0, proc, user, defaultPort, false, nullptr, {}};
    StrCopy(lookup->name, name, NAME_CHARS);
    lookup->question = Ask(name, &lookup->port);
    {
        CritSectGuard guard(&s_lock);
        if (!s_thread) {
            s_isEnding = false;
            s_thread = ThreadCreate(LookupMain, nullptr, u"ExeLookup");
        }
        s_lastCancelId += 2;  // odd, so never 0
        lookup->cancelId = s_lastCancelId;
        *cancelId = s_lastCancelId;
        s_lookups.LinkTail(lookup);
    }
    s_wake.Set();
}

void ExeLookupCancel(ExeLookupProc proc, u32 cancelId) {
    {
        CritSectGuard guard(&s_lock);
        for (Lookup * lookup : s_lookups)
            if (lookup->proc == proc && (!cancelId || lookup->cancelId == cancelId))
                lookup->isCancelled = true;
    }
    s_wake.Set();
}

void ExeLookupShutdown(u32 ms) {
    if (!s_thread) return;
    s_isEnding = true;
    s_wake.Set();
    ExeThreadWaitAndClose(s_thread, ms);
    s_thread = nullptr;
}
