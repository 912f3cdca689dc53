// peerlistener.h - accepts connections on one port, and serves them on one thread.
//
// The service is only called on that thread, so it needs no lock. Other threads use Run. Only the user who has
// started the servers can connect, and root.
//
// A client whose first byte is 0 exchanges raw bytes instead of messages: it uses the file server.
//
// The listener has its own clock. After the first call of Advance, only further calls move it: tests control the
// time.
#pragma once
#include "sandbox/peer/peerwire.h"
#include <functional>
#include <list>
#include <mutex>
#include <thread>

class PeerClient {
public:
    PeerClient(int socket, const PeerKey & key, const PeerMessageTable & table)
        : wire(key, table), m_socket(socket) {}

    template <class Record>
    void Send(const Record & record) {
        wire.Send(record);
    }
    void SendBytes(const void * data, usize bytes);
    usize GetUnsentBytes() const { return m_sendBuffer.size() - m_sendOffset; }
    void Close() { m_isClosing = true; }  // after everything has been sent
    void Reset() { m_isClosing = m_isReset = true; }
    bool IsClosing() const { return m_isClosing; }

    PeerWire wire;
    std::shared_ptr<void> session;  // owned by the service
    usize maxSendBytes = 0;         // per send call; 0: no limit
    u32 bytesPerSecond = 0;         // 0: no limit
    u32 delayMs = 0;                // latency of everything that is sent,
    u32 jitterMs = 0;               // plus a random part below this
    u64 sendNotBeforeMs = 0;        // simulated pause in sending
    u64 blockedUntilMs = 0;         // simulated interruption in both directions
    u32 idleMs = 0;                 // used by the service: time since the last message

private:
    friend class PeerListener;
    struct DelayedOutput {
        u64 dueMs;
        std::vector<u8> data;
    };
    enum Kind {
        UNKNOWN,
        MESSAGES,
        RAW_BYTES,
    };

    int m_socket;
    Kind m_kind = UNKNOWN;
    std::deque<DelayedOutput> m_delayedOutput;
    std::vector<u8> m_sendBuffer;
    usize m_sendOffset = 0;  // first unsent byte of m_sendBuffer
    u64 m_lastSendMs = 0;
    bool m_isClosing = false;
    bool m_isReset = false;
};

class PeerService {
public:
    virtual ~PeerService() = default;
    virtual void OnHandshakeDone(PeerClient &) {}
    virtual void OnMessage(PeerClient & client, const PeerMessage & message) = 0;
    virtual bool OnRawBytes(PeerClient &, const u8 *, usize) { return false; }  // false ends the connection
    virtual void OnAllSent(PeerClient &) {}                                     // everything has been sent
    virtual void OnDisconnected(PeerClient &) {}
    virtual void OnTimeElapsed(u32) {}  // elapsed milliseconds
};

class PeerListener {
public:
    // port: 0 selects a free one. table: the messages that clients may send before their protocol is known.
    PeerListener(PeerService * service, const PeerKey & key, const PeerMessageTable & table, u16 port = 0);
    ~PeerListener();
    PeerListener(const PeerListener &) = delete;
    PeerListener & operator=(const PeerListener &) = delete;

    u16 GetPort() const { return m_port; }
    void Start();                                  // connections that were opened earlier are served now, too
    void Run(const std::function<void()> & call);  // on the listener's thread; returns when it is done
    // Moves the clock, and sends what that causes. From the first call on, the clock only moves this way.
    void Advance(u32 ms);
    u64 GetTimeMs() const { return m_nowMs; }
    std::list<PeerClient> & Clients() { return m_clients; }  // only on the listener's thread

private:
    void RunLoop();
    void AdvanceClock();
    void Accept();
    bool Receive(PeerClient & client);
    bool ReceiveMessages(PeerClient & client, const u8 * data, usize bytes);
    usize TakeSendQuota(PeerClient & client) const;  // returns the bytes that may be sent now
    bool Send(PeerClient & client);
    void SendAll();
    void BufferDueOutput(PeerClient & client);
    void Disconnect(std::list<PeerClient>::iterator client);
    void Wake();

    PeerService * m_service;
    const PeerKey & m_key;
    const PeerMessageTable & m_table;
    int m_listenSocket;
    int m_wakeEvent;
    u16 m_port;
    u64 m_nowMs = 0;
    u64 m_lastMachineMs = 0;
    bool m_isClockManual = false;

    std::list<PeerClient> m_clients;
    std::mutex m_callsLock;
    std::vector<std::function<void()>> m_pendingCalls;
    bool m_isStopping = false;
    std::thread m_thread;
};
