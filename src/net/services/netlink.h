// netlink.h - a connection from its name to its end, for whoever speaks a protocol over it.
//
// A name is looked up, and its addresses are tried one after the other until a server answers. All that happens is told
// on the look-up and the socket thread, one call at a time; OnEnded is the last.
//
// The owner makes it, starts it once, and lets go with Close. It deletes itself when both the owner and the line are
// through.
#pragma once
#include "base/os/exe/ops.h"
#include "base/os/system/lock.h"
#include "base/rtl/array.h"

class NetLink {
public:
    NetLink(const NetLink &) = delete;

    void Start(const char16_t * host, const NetAddr & addr);  // host: null for the address alone
    void Close();                                             // the line ends soon, if it has not yet
    // For who waits, now and then: an address that has said nothing for some seconds is left for the next one. False:
    // there is none, or it is not yet time.
    bool TryNextAddr();

protected:
    NetLink() = default;
    virtual ~NetLink() = default;

    // False ends the line. All bytes are taken.
    virtual bool OnConnected() = 0;
    virtual bool OnReceived(u32 bytes, const u8 * data) = 0;
    virtual void OnEnded() = 0;  // or it never came to a connection

    // With the lock held:
    bool IsClosed() const { return m_isClosed; }
    bool Write(const void * data, u32 bytes) { return m_socket && IoSocketWrite(m_socket, data, bytes); }

    CritSect m_lock;      // over whatever the owner's calls share with the line's thread
    NetAddr m_addr = {};  // the line's thread alone: of the server, or what was tried last

private:
    static void OnLookup(void * user, const char16_t * name, u32 count, const NetAddr * addrs);
    static bool OnSocket(IoSocket * socket, u32 code, IoSocketBlock * block, uptr * user);

    bool ConnectNext();
    void End();
    void Release() {
        if (!--m_references) delete this;
    }

    std::atomic<u32> m_references{1};  // the owner's; from Start on also the line's
    bool m_isClosed = false;
    u32 m_lookupId = 0;
    u32 m_socketId = 0;
    u32 m_triedMs = 0;  // when it was made
    IoSocket * m_socket = nullptr;
    TArray<NetAddr> m_addrs;  // not tried yet, the next one last
};
