#include "net/diaglib/diagnosis.h"
#include "base/os/exe/dnslookup.h"
#include "base/os/exe/exethread.h"
#include "base/os/system/ansi.h"
#include "base/os/system/exetime.h"
#include "base/os/system/sysinfo.h"
#include "base/rtl/product.h"
#include "base/rtl/str.h"
#include "base/services/dnsname.h"
#include "host/system/file.h"
#include "host/system/socket.h"
#include "host/system/system.h"
#include "net/msg/msg.h"
#include "net/services/handshake.h"
#include "net/services/netconfig.h"
#include <algorithm>
#include <cstdarg>
#include <cstdio>

static constexpr u32 TIMEOUT_MS = 10000;

const char * DiagGetName(DiagStep step) {
    static constexpr const char * NAMES[DIAG_STEPS] = {"Internet connection", "Server names",
                                                       "File server",         "Login server",
                                                       "Round-trip time",     "Download speed"};
    return NAMES[step];
}

static std::string FormatAddr(const NetAddr & addr) {
    char16_t text[32];
    AddrToString(addr, text, ArrayLength(text), ADDR_FORMAT_PORT);
    return {text, text + StrLen(text)};
}

Diagnosis::Diagnosis(const char16_t * authServer) {
    if (AddrFromString(&m_loginAddr, authServer, NetConfigGetClientPort()))
        m_filesAddr = m_loginAddr;  // a server set by the user has one port for all services
    else
        m_loginAddr = {};
    m_thread = ThreadCreate(RunTests, this, u"Diagnosis");
}

Diagnosis::~Diagnosis() {
    m_isStopping = true;
    m_wake.Set();
    ExeThreadWaitAndClose(m_thread);
}

u32 Diagnosis::RunTests(void * diagnosis) {
    using TestProc = void (Diagnosis::*)();
    static constexpr TestProc TESTS[DIAG_STEPS] = {&Diagnosis::TestInternet,   &Diagnosis::TestNameLookup,
                                                   &Diagnosis::TestFileServer, &Diagnosis::TestLoginServer,
                                                   &Diagnosis::TestRoundTrips, &Diagnosis::TestDownload};
    auto * self = static_cast<Diagnosis *>(diagnosis);
    for (u32 step = 0; step < DIAG_STEPS && !self->m_isStopping; ++step) {
        self->SetResult(static_cast<DiagStep>(step), DiagState::RUNNING, "...");
        (self->*TESTS[step])();
    }
    if (self->m_connection) self->m_connection->Close();
    self->m_isDone = true;
    return 0;
}

void Diagnosis::SetResult(DiagStep step, DiagState state, const char * format, ...) {
    char text[200];
    va_list args;
    va_start(args, format);
    std::vsnprintf(text, sizeof(text), format, args);
    va_end(args);
    const CritSectGuard guard(&m_lock);
    m_results[step] = {state, text};
}

DiagResult Diagnosis::GetResult(DiagStep step) {
    const CritSectGuard guard(&m_lock);
    return m_results[step];
}

std::string Diagnosis::GetReport() {
    static constexpr const char * STATES[] = {"not tested", "not finished", "passed", "FAILED"};
    std::string report = "Network diagnostics, build " + std::to_string(ProductGetBuild()) + "\r\n\r\n";
    for (u32 step = 0; step < DIAG_STEPS; ++step) {
        const DiagResult result = GetResult(static_cast<DiagStep>(step));
        report += DiagGetName(static_cast<DiagStep>(step));
        report += ": ";
        report += STATES[static_cast<u32>(result.state)];
        if (result.state >= DiagState::PASSED) report += ". " + result.text;
        report += "\r\n";
    }
    return report;
}

template <class Condition>
bool Diagnosis::WaitUntil(u32 timeoutMs, Condition condition) {
    constexpr u32 CHECK_INTERVAL_MS = 50;
    const u32 startMs = ExeTimeGetMs();
    while (!condition()) {
        const u32 waitedMs = ExeTimeGetMs() - startMs;
        if (m_isStopping || waitedMs >= timeoutMs) return false;
        m_wake.Wait(std::min(timeoutMs - waitedMs, CHECK_INTERVAL_MS));
    }
    return true;
}

// --- the steps ---------------------------------------------------------------------------------------

void Diagnosis::TestInternet() {
    constexpr u32 LOOPBACK_NETWORK = 127;  // loopback addresses: 127.x.x.x
    bool isOnline, isModem;
    if (m_loginAddr.family && (m_loginAddr.address & 0xFF) == LOOPBACK_NETWORK)
        return SetResult(DIAG_CONNECTION, DiagState::PASSED, "Not needed: the server is on this machine.");
    if (!HostIsOnline(&isOnline) || !OsGetInternetConnected(&isModem))
        SetResult(DIAG_CONNECTION, DiagState::PASSED, "Unknown: this system does not report it.");
    else if (isOnline)
        SetResult(DIAG_CONNECTION, DiagState::PASSED, isModem ? "Connected by modem." : "Connected.");
    else
        SetResult(DIAG_CONNECTION, DiagState::FAILED, "This computer is not connected to the internet.");
}

bool Diagnosis::LookUpServer(const char16_t * prefix, NetAddr * addr) {
    constexpr u32 POLL_INTERVAL_MS = 25;  // between two checks for cancellation
    struct Answer {
        HostEvent doneEvent;  // the last access by the look-up thread: `answer` may be destroyed afterwards
        NetAddr addr = {};
    } answer;
    constexpr ExeLookupProc ON_LOOKUP = [](void * userData, const char16_t *, u32 count,
                                           const NetAddr * addrs) {
        auto & result = *static_cast<Answer *>(userData);
        if (count) result.addr = addrs[0];
        result.doneEvent.Set();
    };
    char16_t host[256];
    u32 id;
    constexpr u32 NUMBER = 1, SUB_NUMBER = 1;
    DnsNameBuild(PRODUCT_DOMAIN_SERVICE, prefix, NUMBER, SUB_NUMBER, ArrayLength(host), host,
                 DNS_NAME_ABSOLUTE);
    ExeLookupStart(&id, ON_LOOKUP, host, NetConfigGetClientPort(), &answer);
    for (u32 waitedMs = 0; !answer.doneEvent.Wait(POLL_INTERVAL_MS); waitedMs += POLL_INTERVAL_MS) {
        if (!m_isStopping && waitedMs < TIMEOUT_MS) continue;
        ExeLookupCancel(ON_LOOKUP, id);
        answer.doneEvent.Wait(HOST_INFINITE);  // a cancelled look-up calls ON_LOOKUP immediately
        break;
    }
    *addr = answer.addr;
    return addr->family != 0;
}

void Diagnosis::TestNameLookup() {
    if (m_loginAddr.family)
        return SetResult(DIAG_NAME_LOOKUP, DiagState::PASSED, "Not needed: the server is %s.",
                         FormatAddr(m_loginAddr).c_str());
    const u32 startMs = ExeTimeGetMs();
    const bool hasLoginServer = LookUpServer(u"Auth", &m_loginAddr),
               hasFileServer = LookUpServer(u"File", &m_filesAddr);
    if (hasLoginServer && hasFileServer)
        SetResult(DIAG_NAME_LOOKUP, DiagState::PASSED, "Login %s, files %s, found in %u ms.",
                  FormatAddr(m_loginAddr).c_str(), FormatAddr(m_filesAddr).c_str(), ExeTimeGetMs() - startMs);
    else
        SetResult(DIAG_NAME_LOOKUP, DiagState::FAILED, "The address of the %s server cannot be found.",
                  hasLoginServer ? "file" : "login");
}

void Diagnosis::TestFileServer() {
    if (!m_filesAddr.family)
        return SetResult(DIAG_FILE_SERVER, DiagState::FAILED, "The server's address is unknown.");
    const u32 startMs = ExeTimeGetMs();
    FileServerEvent event;
    RsaKey key;
    m_connection = FileConnection::Open(nullptr, m_filesAddr, ProductGetBuild(), &m_wake);
    bool hasReply;  // The index is long. While bytes arrive, a slow connection is no failure.
    do {
        hasReply = WaitUntil(TIMEOUT_MS, [&] { return m_connection->TakeEvent(&event); });
    } while (!hasReply && !m_isStopping && m_connection->receivedBytes.exchange(0));
    if (!hasReply || event.kind != FileServerEvent::INDEX)
        return SetResult(DIAG_FILE_SERVER, DiagState::FAILED, "The server does not respond.");
    const u32 responseMs = ExeTimeGetMs() - startMs;
    if (!NetConfigGetReleaseKey(&key))
        return SetResult(DIAG_FILE_SERVER, DiagState::FAILED, "Responds, but this game has no release key.");
    m_isIndexValid = m_index.Load(static_cast<u32>(event.data.size()), event.data.data(), key);
    if (m_isIndexValid)
        SetResult(DIAG_FILE_SERVER, DiagState::PASSED, "Received the list of %u files in %u ms.",
                  m_index.Count(), responseMs);
    else
        SetResult(DIAG_FILE_SERVER, DiagState::FAILED,
                  "The file list is not signed by the game's publisher.");
}

namespace {
struct Socket {
    HostSocket socket = HostSocketOpen();
    ~Socket() {
        if (socket != HostSocket::NONE) HostSocketClose(socket);
    }
};
}  // namespace

// Ends after the handshake, in which the server proves its identity. No login follows.
void Diagnosis::TestLoginServer() {
    RsaKey key;
    if (!m_loginAddr.family)
        return SetResult(DIAG_LOGIN, DiagState::FAILED, "The server's address is unknown.");
    if (!NetConfigGetServerKey(&key))
        return SetResult(DIAG_LOGIN, DiagState::FAILED, "This game has no server key.");
    const u32 startMs = ExeTimeGetMs();
    const Socket connection;
    TArray<u8> output;
    Handshake handshake(MSG_PROTOCOL_LOGIN, key, &output);
    u8 buffer[1024];

    HostSocketAddr peer;
    HostSocketConnect(connection.socket, {m_loginAddr.address, m_loginAddr.port});
    const auto isConnected = [&] { return HostSocketGetPeer(connection.socket, &peer); };
    const auto sleepUnlessFailed = [&] {
        HostSleep(1);
        return !m_isStopping && ExeTimeGetMs() - startMs < TIMEOUT_MS &&
               !HostSocketTakeError(connection.socket);
    };
    while (!isConnected())
        if (!sleepUnlessFailed())
            return SetResult(DIAG_LOGIN, DiagState::FAILED, "The server does not respond.");
    for (HandshakeStep step = HandshakeStep::NEEDS_DATA; step != HandshakeStep::DONE;) {
        if (output.Count()) HostSocketSend(connection.socket, output.Data(), output.Count());
        output.Clear();
        const i32 bytes = HostSocketReceive(connection.socket, buffer, sizeof(buffer));
        if (bytes < 0 && HostError() == HOST_SOCKET_WOULD_BLOCK && sleepUnlessFailed()) continue;
        u32 consumed;
        if (bytes > 0) step = handshake.Receive(static_cast<u32>(bytes), buffer, &consumed, &output);
        if (bytes <= 0 || step == HandshakeStep::FAILED)
            return SetResult(DIAG_LOGIN, DiagState::FAILED, "The server cannot prove its identity.");
    }
    SetResult(DIAG_LOGIN, DiagState::PASSED, "Identity verified in %u ms.", ExeTimeGetMs() - startMs);
}

// Requests a file that does not exist: no request has a shorter reply.
void Diagnosis::TestRoundTrips() {
    constexpr u32 REQUEST_COUNT = 10;
    if (!m_isIndexValid)
        return SetResult(DIAG_ROUND_TRIPS, DiagState::FAILED, "Not tested: an earlier test failed.");
    u32 unknownFileId = ~0u;
    while (m_index.Find(unknownFileId) != FileIndex::NONE) --unknownFileId;
    u32 minMs = ~0u, maxMs = 0, totalMs = 0;
    for (u32 i = 0; i < REQUEST_COUNT; ++i) {
        const u32 startMs = ExeTimeGetMs();
        FileServerEvent event;
        m_connection->Request(unknownFileId);
        if (!WaitUntil(TIMEOUT_MS, [&] { return m_connection->TakeEvent(&event); }) ||
            event.kind != FileServerEvent::MISSING)
            return SetResult(DIAG_ROUND_TRIPS, DiagState::FAILED, "Only %u of %u requests were answered.", i,
                             REQUEST_COUNT);
        const u32 ms = ExeTimeGetMs() - startMs;
        minMs = std::min(minMs, ms);
        maxMs = std::max(maxMs, ms);
        totalMs += ms;
    }
    SetResult(DIAG_ROUND_TRIPS, DiagState::PASSED, "%u of %u answered, %u ms on average (%u to %u ms).",
              REQUEST_COUNT, REQUEST_COUNT, totalMs / REQUEST_COUNT, minMs, maxMs);
}

// Requests files of medium size, so that some are complete at the end even on a slow connection. Nothing is stored.
void Diagnosis::TestDownload() {
    constexpr u32 MEASURE_MS = 4000, MAX_BYTES = 16 << 20, MAX_FILE_BYTES = 64 << 10;
    if (GetResult(DIAG_ROUND_TRIPS).state != DiagState::PASSED)
        return SetResult(DIAG_DOWNLOAD, DiagState::FAILED, "Not tested: an earlier test failed.");
    u32 requestedFiles = 0, receivedFiles = 0;
    u64 bytes = 0;
    for (u32 entryIndex = 0, expectedBytes = 0; entryIndex < m_index.Count() && expectedBytes < MAX_BYTES;
         ++entryIndex) {
        if (!m_index[entryIndex].bytes || m_index[entryIndex].bytes > MAX_FILE_BYTES) continue;
        expectedBytes += m_index[entryIndex].bytes;
        m_connection->Request(m_index[entryIndex].id, m_index[entryIndex].bytes);
        ++requestedFiles;
    }
    const u32 startMs = ExeTimeGetMs();
    bool isDisconnected = false;
    WaitUntil(MEASURE_MS, [&] {
        FileServerEvent event;
        while (!isDisconnected && m_connection->TakeEvent(&event)) {
            isDisconnected = event.kind == FileServerEvent::DISCONNECTED;
            bytes += event.data.size();
            ++receivedFiles;
        }
        return isDisconnected || receivedFiles == requestedFiles;
    });
    const u64 ms = std::max(ExeTimeGetMs() - startMs, 1u);
    if (isDisconnected || !bytes)
        SetResult(DIAG_DOWNLOAD, DiagState::FAILED,
                  isDisconnected ? "The connection was lost." : "No data received.");
    else
        SetResult(DIAG_DOWNLOAD, DiagState::PASSED, "%u KB per second.",
                  static_cast<u32>(bytes * 1000 / 1024 / ms));
}
