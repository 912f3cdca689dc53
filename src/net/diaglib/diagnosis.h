// diagnosis.h - tests each part of the connection to the servers, on a thread of its own.
//
// Each step ends after a timeout, and the owner can end the diagnosis at any time without waiting for one.
#pragma once
#include "base/os/system/lock.h"
#include "host/system/thread.h"
#include "net/filecli/fileconnection.h"
#include "net/filecli/fileindex.h"
#include <string>

enum DiagStep : u32 {
    DIAG_CONNECTION,
    DIAG_NAME_LOOKUP,
    DIAG_FILE_SERVER,
    DIAG_LOGIN,
    DIAG_ROUND_TRIPS,
    DIAG_DOWNLOAD,
    DIAG_STEPS,
};
const char * DiagGetName(DiagStep step);

enum class DiagState : u8 {
    WAITING,
    RUNNING,
    PASSED,
    FAILED,
};
struct DiagResult {
    DiagState state = DiagState::WAITING;
    std::string text;
};

class Diagnosis {
public:
    explicit Diagnosis(const char16_t * authServer);
    ~Diagnosis();
    Diagnosis(const Diagnosis &) = delete;

    DiagResult GetResult(DiagStep step);
    bool IsDone() const { return m_isDone; }
    std::string GetReport();  // the results so far, as text

private:
    static u32 RunTests(void * diagnosis);
    void SetResult(DiagStep step, DiagState state, const char * format, ...)
        __attribute__((format(printf, 4, 5)));
    template <class Condition>
    bool WaitUntil(u32 timeoutMs, Condition condition);  // false: timeout, or the diagnosis is ending

    void TestInternet();
    void TestNameLookup();
    bool LookUpServer(const char16_t * prefix, NetAddr * addr);
    void TestFileServer();
    void TestLoginServer();
    void TestRoundTrips();
    void TestDownload();

    CritSect m_lock;  // protects m_results
    DiagResult m_results[DIAG_STEPS];

    std::atomic<bool> m_isStopping{false};
    std::atomic<bool> m_isDone{false};
    HostEvent m_wake;
    HostThread * m_thread;

    // --- the diagnosis thread
    NetAddr m_loginAddr = {};  // family 0: unknown
    NetAddr m_filesAddr = {};
    FileConnection * m_connection = nullptr;
    FileIndex m_index;
    bool m_isIndexValid = false;
};
