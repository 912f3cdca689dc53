// netlink.h - base class of connections to servers: looks up a host name, and tries its addresses until one connects.
//
// The virtual functions are called on the look-up and the socket thread, one at a time. OnEnded is the last call.
//
// The owner creates the object, calls Start once, and ends with Close. The object deletes itself once it is closed
// and its socket has ended.
#pragma once
#include "base/os/exe/ops.h"
#include "base/os/system/lock.h"
#include "base/rtl/array.h"

class NetLink {
public:
    NetLink(const NetLink &) = delete;

    void Start(const char16_t * host, const NetAddr & addr);  // host: null to connect to addr
    void Close();                                             // also ends the connection
    // To be called regularly while connecting: leaves an address that has not answered for some seconds, and tries
    // the next. False: it is too early, or there is no other address.
    bool TryNextAddr();

protected:
    NetLink() = default;
    virtual ~NetLink() = default;

    // Return false to end the connection. OnReceived must handle all bytes.
    virtual bool OnConnected() = 0;
    virtual bool OnReceived(u32 bytes, const u8 * data) = 0;
    virtual void OnEnded() = 0;  // also called if no address could be connected

    // m_lock must be held:
    bool IsClosed() const { return m_isClosed; }
    bool Write(const void * data, u32 bytes) { return m_socket && IoSocketWrite(m_socket, data, bytes); }

    CritSect m_lock;      // protects data that the owner's calls share with the socket thread
    NetAddr m_addr = {};  // address of the server, or the last one tried; socket thread only

private:
    static void OnLookup(void * userData, const char16_t * name, u32 count, const NetAddr * addrs);
    static bool OnSocket(IoSocket * socket, u32 code, IoSocketBlock * block, uptr * userData);

    bool ConnectToNextAddr();
    void EndAndRelease();
    void Release() {
        if (!--m_references) delete this;
    }

    std::atomic<u32> m_references{1};  // one for the owner, and after Start one for the connection
    bool m_isClosed = false;
    u32 m_lookupId = 0;
    u32 m_socketId = 0;
    u32 m_connectStartMs = 0;  // start of the current attempt
    IoSocket * m_socket = nullptr;
    TArray<NetAddr> m_addrs;  // not tried yet; the next one is last
};
