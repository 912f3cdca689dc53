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

static constexpr u32 PATIENCE_MS = 10000;

const char * DiagGetName(DiagStep step) {
    static constexpr const char * NAMES[DIAG_STEPS] = {"Internet connection", "Names of the servers",
                                                       "File server",         "Login server",
                                                       "Round trips",         "Download"};
    return NAMES[step];
}

static std::string ToText(const NetAddr & addr) {
    char16_t text[32];
    AddrToString(addr, text, ArrayLength(text), ADDR_FORMAT_PORT);
    return {text, text + StrLen(text)};
}

Diagnosis::Diagnosis(const char16_t * authServer) {
    if (AddrFromString(&m_login, authServer, NetConfigGetClientPort()))
        m_files = m_login;  // one port for everything
    else
        m_login = {};
    m_thread = ThreadCreate(Run, this, u"Diagnosis");
}

Diagnosis::~Diagnosis() {
    m_isEnding = true;
    m_wake.Set();
    ExeThreadWaitAndClose(m_thread);
}

u32 Diagnosis::Run(void * diagnosis) {
    using Try = void (Diagnosis::*)();
    static constexpr Try TRIES[DIAG_STEPS] = {&Diagnosis::TryConnection, &Diagnosis::TryNames,
                                              &Diagnosis::TryFiles,      &Diagnosis::TryLogin,
                                              &Diagnosis::TryRoundTrips, &Diagnosis::TryDownload};
    auto * self = static_cast<Diagnosis *>(diagnosis);
    for (u32 step = 0; step < DIAG_STEPS && !self->m_isEnding; ++step) {
        self->Set(static_cast<DiagStep>(step), DiagState::RUNNING, "...");
        (self->*TRIES[step])();
    }
    if (self->m_line) self->m_line->Close();
    self->m_isDone = true;
    return 0;
}

void Diagnosis::Set(DiagStep step, DiagState state, const char * format, ...) {
    char text[200];
    va_list args;
    va_start(args, format);
    std::vsnprintf(text, sizeof(text), format, args);
    va_end(args);
    const CritSectGuard guard(&m_lock);
    m_results[step] = {state, text};
}

DiagResult Diagnosis::Get(DiagStep step) {
    const CritSectGuard guard(&m_lock);
    return m_results[step];
}

std::string Diagnosis::GetReport() {
    static constexpr const char * STATES[] = {"not tried", "not finished", "good", "BAD"};
    std::string report = "Network diagnostics, build " + std::to_string(ProductGetBuild()) + "\r\n\r\n";
    for (u32 step = 0; step < DIAG_STEPS; ++step) {
        const DiagResult result = Get(static_cast<DiagStep>(step));
        report += DiagGetName(static_cast<DiagStep>(step));
        report += ": ";
        report += STATES[static_cast<u32>(result.state)];
        if (result.state >= DiagState::GOOD) report += ". " + result.text;
        report += "\r\n";
    }
    return report;
}

template <class Condition>
bool Diagnosis::Await(u32 ms, Condition condition) {
    const u32 startMs = ExeTimeGetMs();
    while (!condition()) {
        const u32 waitedMs = ExeTimeGetMs() - startMs;
        if (m_isEnding || waitedMs >= ms) return false;
        m_wake.Wait(std::min(ms - waitedMs, 50u));
    }
    return true;
}

// --- the steps --------------------------------------------------------------------------------------

void Diagnosis::TryConnection() {
    constexpr u32 THIS_MACHINE = 127;  // begins its own addresses
    bool isOnline, byModem;
    if (m_login.family && (m_login.address & 0xFF) == THIS_MACHINE)
        return Set(DIAG_CONNECTION, DiagState::GOOD, "Not needed: the server is on this machine.");
    if (!HostIsOnline(&isOnline) || !OsGetInternetConnected(&byModem))
        Set(DIAG_CONNECTION, DiagState::GOOD, "This machine does not tell.");
    else if (isOnline)
        Set(DIAG_CONNECTION, DiagState::GOOD, byModem ? "By modem." : "This machine is connected.");
    else
        Set(DIAG_CONNECTION, DiagState::BAD, "This machine is not connected.");
}

bool Diagnosis::Find(const char16_t * prefix, NetAddr * addr) {
    constexpr u32 LOOK_MS = 25;  // how often the end is looked for
    struct Answer {
        HostEvent isThere;  // the last that the look-up's thread touches: the rest may be gone then
        NetAddr addr = {};
    } answer;
    constexpr ExeLookupProc TAKE = [](void * user, const char16_t *, u32 count, const NetAddr * addrs) {
        auto & result = *static_cast<Answer *>(user);
        if (count) result.addr = addrs[0];
        result.isThere.Set();
    };
    char16_t host[256];
    u32 id;
    DnsNameBuild(PRODUCT_DOMAIN_SERVICE, prefix, 1, 1, ArrayLength(host), host, DNS_NAME_ABSOLUTE);
    ExeLookupStart(&id, TAKE, host, NetConfigGetClientPort(), &answer);
    for (u32 waitedMs = 0; !answer.isThere.Wait(LOOK_MS); waitedMs += LOOK_MS) {
        if (!m_isEnding && waitedMs < PATIENCE_MS) continue;
        ExeLookupCancel(TAKE, id);
        answer.isThere.Wait(HOST_INFINITE);  // it is told at once
        break;
    }
    *addr = answer.addr;
    return addr->family != 0;
}

void Diagnosis::TryNames() {
    if (m_login.family)
        return Set(DIAG_NAME_LOOKUP, DiagState::GOOD, "Not needed: the server is %s.",
                   ToText(m_login).c_str());
    const u32 startMs = ExeTimeGetMs();
    const bool isLogin = Find(u"Auth", &m_login), areFiles = Find(u"File", &m_files);
    if (isLogin && areFiles)
        Set(DIAG_NAME_LOOKUP, DiagState::GOOD, "Login %s, files %s, found in %u ms.", ToText(m_login).c_str(),
            ToText(m_files).c_str(), ExeTimeGetMs() - startMs);
    else
        Set(DIAG_NAME_LOOKUP, DiagState::BAD, "The name of the %s server is not known here.",
            isLogin ? "file" : "login");
}

void Diagnosis::TryFiles() {
    if (!m_files.family) return Set(DIAG_FILE_SERVER, DiagState::BAD, "Its address is not known.");
    const u32 startMs = ExeTimeGetMs();
    FileArrival index;
    RsaKey key;
    m_line = FileConnection::Open(nullptr, m_files, ProductGetBuild(), &m_wake);
    bool hasCome;  // it is long: a slow line takes its time
    do {
        hasCome = Await(PATIENCE_MS, [&] { return m_line->Take(&index); });
    } while (!hasCome && !m_isEnding && m_line->receivedBytes.exchange(0));
    if (!hasCome || index.kind != FileArrival::INDEX)
        return Set(DIAG_FILE_SERVER, DiagState::BAD, "It does not answer.");
    const u32 ms = ExeTimeGetMs() - startMs;
    if (!NetConfigGetReleaseKey(&key))
        return Set(DIAG_FILE_SERVER, DiagState::BAD, "It answers, but no release key is set here.");
    m_isIndexGood = m_index.Load(static_cast<u32>(index.data.size()), index.data.data(), key);
    if (m_isIndexGood)
        Set(DIAG_FILE_SERVER, DiagState::GOOD, "It offers %u files after %u ms.", m_index.Count(), ms);
    else
        Set(DIAG_FILE_SERVER, DiagState::BAD, "What it offers is not signed by the game's maker.");
}

namespace {
struct Socket {
    HostSocket socket = HostSocketOpen(0, 0);
    ~Socket() {
        if (socket != HostSocket::NONE) HostSocketClose(socket);
    }
};
}  // namespace

// As far as the proof that it is the game's server; nobody logs in.
void Diagnosis::TryLogin() {
    RsaKey key;
    if (!m_login.family) return Set(DIAG_LOGIN, DiagState::BAD, "Its address is not known.");
    if (!NetConfigGetServerKey(&key)) return Set(DIAG_LOGIN, DiagState::BAD, "No server key is set here.");
    const u32 startMs = ExeTimeGetMs();
    const Socket line;
    TArray<u8> output;
    Handshake handshake(MSG_PROTOCOL_LOGIN, key, &output);
    u8 buffer[1024];

    HostSocketAddr peer;
    HostSocketConnect(line.socket, {m_login.address, m_login.port});
    const auto isConnected = [&] { return HostSocketGetPeer(line.socket, &peer); };
    const auto Pause = [&] {
        HostSleep(1);
        return !m_isEnding && ExeTimeGetMs() - startMs < PATIENCE_MS && !HostSocketTakeError(line.socket);
    };
    while (!isConnected())
        if (!Pause()) return Set(DIAG_LOGIN, DiagState::BAD, "It does not answer.");
    for (HandshakeStep step = HandshakeStep::MORE; step != HandshakeStep::DONE;) {
        if (output.Count()) HostSocketSend(line.socket, output.Data(), output.Count());
        output.Clear();
        const i32 bytes = HostSocketReceive(line.socket, buffer, sizeof(buffer));
        if (bytes < 0 && HostError() == HOST_SOCKET_WOULD_BLOCK && Pause()) continue;
        u32 used;
        if (bytes > 0) step = handshake.Receive(static_cast<u32>(bytes), buffer, &used, &output);
        if (bytes <= 0 || step == HandshakeStep::FAILED)
            return Set(DIAG_LOGIN, DiagState::BAD, "It answers, but does not prove to be the game's own.");
    }
    Set(DIAG_LOGIN, DiagState::GOOD, "It has proved who it is after %u ms.", ExeTimeGetMs() - startMs);
}

// Asks for a file that is not there: nothing is quicker to answer.
void Diagnosis::TryRoundTrips() {
    constexpr u32 TRIPS = 10;
    if (!m_isIndexGood) return Set(DIAG_ROUND_TRIPS, DiagState::BAD, "Not without the file server.");
    u32 nothing = ~0u;
    while (m_index.Find(nothing) != FileIndex::NONE) --nothing;
    u32 shortest = ~0u, longest = 0, sum = 0;
    for (u32 trip = 0; trip < TRIPS; ++trip) {
        const u32 startMs = ExeTimeGetMs();
        FileArrival arrival;
        m_line->Request(nothing, 0, 0);
        if (!Await(PATIENCE_MS, [&] { return m_line->Take(&arrival); }) ||
            arrival.kind != FileArrival::MISSING)
            return Set(DIAG_ROUND_TRIPS, DiagState::BAD, "Only %u of %u came back.", trip, TRIPS);
        const u32 ms = ExeTimeGetMs() - startMs;
        shortest = std::min(shortest, ms);
        longest = std::max(longest, ms);
        sum += ms;
    }
    Set(DIAG_ROUND_TRIPS, DiagState::GOOD, "%u of %u in %u ms each, from %u to %u.", TRIPS, TRIPS,
        sum / TRIPS, shortest, longest);
}

// Files of a middle size: a slow line has brought some of them when the time is over. Nothing is kept.
void Diagnosis::TryDownload() {
    constexpr u32 MEASURE_MS = 4000, MOST_BYTES = 16 << 20, MOST_FILE_BYTES = 64 << 10;
    if (Get(DIAG_ROUND_TRIPS).state != DiagState::GOOD)
        return Set(DIAG_DOWNLOAD, DiagState::BAD, "Not without the file server.");
    u32 asked = 0, came = 0;
    u64 bytes = 0;
    for (u32 row = 0, most = 0; row < m_index.Count() && most < MOST_BYTES; ++row) {
        if (!m_index[row].bytes || m_index[row].bytes > MOST_FILE_BYTES) continue;
        most += m_index[row].bytes;
        m_line->Request(m_index[row].id, 0, m_index[row].bytes);
        ++asked;
    }
    const u32 startMs = ExeTimeGetMs();
    bool isCut = false;
    Await(MEASURE_MS, [&] {
        FileArrival arrival;
        while (!isCut && m_line->Take(&arrival)) {
            isCut = arrival.kind == FileArrival::ENDED;
            bytes += arrival.data.size();
            ++came;
        }
        return isCut || came == asked;
    });
    const u64 ms = std::max(ExeTimeGetMs() - startMs, 1u);
    if (isCut || !bytes)
        Set(DIAG_DOWNLOAD, DiagState::BAD, isCut ? "The connection was cut." : "Nothing comes.");
    else
        Set(DIAG_DOWNLOAD, DiagState::GOOD, "%u KB a second.", static_cast<u32>(bytes * 1000 / 1024 / ms));
}
