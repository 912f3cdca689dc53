// diagnosis.h - the steps of the network's diagnosis, on a thread of their own.
//
// Each waits for what is slow, but not for ever, and none keeps its owner waiting when he ends it.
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
    GOOD,
    BAD,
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

    DiagResult Get(DiagStep step);
    bool IsDone() const { return m_isDone; }
    std::string GetReport();  // of what is known by now

private:
    static u32 Run(void * diagnosis);
    void Set(DiagStep step, DiagState state, const char * format, ...) __attribute__((format(printf, 4, 5)));
    template <class Condition>
    bool Await(u32 ms, Condition condition);  // false: it did not come

    void TryConnection();
    void TryNames();
    bool Find(const char16_t * prefix, NetAddr * addr);
    void TryFiles();
    void TryLogin();
    void TryRoundTrips();
    void TryDownload();

    CritSect m_lock;  // over the results
    DiagResult m_results[DIAG_STEPS];

    std::atomic<bool> m_isEnding{false};
    std::atomic<bool> m_isDone{false};
    HostEvent m_wake;
    HostThread * m_thread;

    // The thread's own
    NetAddr m_login = {};  // without a family: not known
    NetAddr m_files = {};
    FileConnection * m_line = nullptr;
    FileIndex m_index;
    bool m_isIndexGood = false;
};
