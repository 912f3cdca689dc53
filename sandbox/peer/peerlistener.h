// peerlistener.h - the port that clients connect to: one thread, any number of connections.
//
// The owner's service is called on that thread alone, so it needs no lock; who wants something of it from
// elsewhere passes it to Run. Only who has started it can connect, and root.
//
// A client that begins with a 0 wants no messages but bytes: the packets of the file server.
//
// The listener has a clock of its own, which moves with the machine's, or only by Advance: then a test decides when
// time goes by.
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
    usize GetUnsentBytes() const { return m_unsent.size() - m_sent; }  // bytes
    void Close() { m_isClosing = true; }                               // when all has been sent
    void Reset() { m_isClosing = m_isReset = true; }
    bool IsClosing() const { return m_isClosing; }

    PeerWire wire;
    std::shared_ptr<void> session;  // the service's
    usize pieceBytes = 0;           // what goes out at once; 0: all
    u32 bytesPerSecond = 0;         // 0: as many as the line takes
    u32 delayMs = 0;                // until something leaves: this, and up to the next one more
    u32 jitterMs = 0;
    u64 heldUntilMs = 0;    // nothing leaves before
    u64 silentUntilMs = 0;  // the line is: nothing arrives either way
    u32 idleMs = 0;         // the service's: so long it has been waiting for a word of his

private:
    friend class PeerListener;
    struct Late {
        u64 dueMs;
        std::vector<u8> data;
    };
    enum Kind {
        UNKNOWN,
        MESSAGES,
        BYTES,
    };

    int m_socket;
    Kind m_kind = UNKNOWN;
    std::deque<Late> m_late;
    std::vector<u8> m_unsent;
    usize m_sent = 0;  // of these
    u64 m_sentMs = 0;  // when
    bool m_isClosing = false;
    bool m_isReset = false;
};

class PeerService {
public:
    virtual ~PeerService() = default;
    virtual void OnReady(PeerClient &) {}  // the handshake is over
    virtual void OnMessage(PeerClient & client, const PeerMessage & message) = 0;
    virtual bool OnBytes(PeerClient &, const u8 *, usize) { return false; }  // false ends the connection
    virtual void OnWritable(PeerClient &) {}                                 // all bytes have left
    virtual void OnEnd(PeerClient &) {}
    virtual void OnTime(u32) {}  // so many milliseconds have gone by
};

class PeerListener {
public:
    // port 0: the system chooses one. table: what clients of any protocol send.
    PeerListener(PeerService * service, const PeerKey & key, const PeerMessageTable & table, u16 port = 0);
    ~PeerListener();
    PeerListener(const PeerListener &) = delete;
    PeerListener & operator=(const PeerListener &) = delete;

    u16 GetPort() const { return m_port; }
    void Serve();  // from now on; whoever has connected before waits until then
    void Run(const std::function<void()> & order);  // on the listener's thread; returns when it is done
    void Advance(u32 ms);  // from the first call on, time goes by only so; what it brings has left then
    u64 GetTimeMs() const { return m_nowMs; }
    std::list<PeerClient> & Clients() { return m_clients; }  // for the service and for orders

private:
    void Main();
    void PassTime();
    void Accept();
    bool Receive(PeerClient & client);
    bool ReceiveMessages(PeerClient & client, const u8 * data, usize bytes);
    usize GetRoom(PeerClient & client) const;  // bytes that may leave now
    bool Send(PeerClient & client);
    void SendAll();
    void Collect(PeerClient & client);
    void End(std::list<PeerClient>::iterator client);
    void Wake();

    PeerService * m_service;
    const PeerKey & m_key;
    const PeerMessageTable & m_table;
    int m_listener;
    int m_wake;
    u16 m_port;
    u64 m_nowMs = 0;
    u64 m_machineMs = 0;
    bool m_isByHand = false;  // the clock

    std::list<PeerClient> m_clients;
    std::mutex m_lock;
    std::vector<std::function<void()>> m_orders;
    bool m_isEnding = false;
    std::thread m_thread;
};
