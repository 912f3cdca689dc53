// peerlistener.h - the port that clients connect to: one thread, any number of connections.
//
// The owner's service is called on that thread alone, so it needs no lock; who wants something of it from
// elsewhere passes it to Run. Only this machine can connect.
#pragma once
#include "sandbox/peer/peerwire.h"
#include <functional>
#include <list>
#include <mutex>
#include <thread>

class PeerClient {
public:
    PeerClient(int socket, const PeerKey & key, const PeerTable & table)
        : wire(key, table), m_socket(socket) {}

    template <class Record>
    void Send(const Record & record) {
        wire.Send(record);
    }
    void Close() { m_isClosing = true; }  // when all has been sent
    void Reset() { m_isClosing = m_isReset = true; }

    PeerWire              wire;
    std::shared_ptr<void> session;         // the service's
    usize                 pieceBytes = 0;  // what goes out at once; 0: all

private:
    friend class PeerListener;
    int             m_socket;
    std::vector<u8> m_unsent;
    bool            m_isClosing = false;
    bool            m_isReset = false;
};

class PeerService {
public:
    virtual ~PeerService() = default;
    virtual void OnReady(PeerClient &) {}  // the handshake is over
    virtual void OnMessage(PeerClient & client, const PeerMessage & message) = 0;
    virtual void OnEnd(PeerClient &) {}
};

class PeerListener {
public:
    // port 0: the system chooses one. table: what clients of any protocol send.
    PeerListener(PeerService * service, const PeerKey & key, const PeerTable & table, u16 port = 0);
    ~PeerListener();
    PeerListener(const PeerListener &) = delete;
    PeerListener & operator=(const PeerListener &) = delete;

    u16  GetPort() const { return m_port; }
    void Run(const std::function<void()> & order);  // on the listener's thread; returns when it is done
    std::list<PeerClient> & Clients() { return m_clients; }  // for the service and for orders

private:
    void Main();
    void Accept();
    bool Receive(PeerClient & client);
    bool Send(PeerClient & client);
    void End(std::list<PeerClient>::iterator client);
    void Wake();

    PeerService *     m_service;
    const PeerKey &   m_key;
    const PeerTable & m_table;
    int               m_listener;
    int               m_wake;
    u16               m_port;

    std::list<PeerClient>              m_clients;
    std::mutex                         m_lock;
    std::vector<std::function<void()>> m_orders;
    bool                               m_isEnding = false;
    std::thread                        m_thread;
};
