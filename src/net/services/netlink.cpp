/*
 * Runs one connection from look-up to end. Start queues a single address or begins a look-up that
 * fills m_addrs; ConnectToNextAddr then takes one address per attempt, and OnSocket calls it again
 * after a failure. When no address is left or the socket disconnects, EndAndRelease reports the
 * end and drops the connection's reference, while Close drops the owner's. Whichever comes last
 * deletes the object.
 */
#include "net/services/netlink.h"
#include "base/os/exe/dnslookup.h"
#include "base/os/system/exetime.h"
#include <utility>

void NetLink::Start(const char16_t * host, const NetAddr & addr) {
    CritSectGuard guard(&m_lock);
    ++m_references;  // until EndAndRelease
    if (host) return ExeLookupStart(&m_lookupId, OnLookup, host, AddrGetPort(addr), this);
    m_addrs.Add(addr);
    ConnectToNextAddr();
}

void NetLink::OnLookup(void * userData, const char16_t *, u32 count, const NetAddr * addrs) {
    auto * link = static_cast<NetLink *>(userData);
    bool isConnecting;
    {
        CritSectGuard guard(&link->m_lock);
        link->m_lookupId = 0;
        while (count) link->m_addrs.Add(addrs[--count]);  // reversed: the last one is tried first
        isConnecting = link->ConnectToNextAddr();
    }
    // Outside the block above, because the release may delete the link and the guard must leave
    // its m_lock before that. A link closed during the look-up also ends here.
    if (!isConnecting) link->EndAndRelease();
}

// Must be called with m_lock held: the socket thread then cannot report the socket before its id is known.
bool NetLink::ConnectToNextAddr() {
    m_socketId = 0;
    if (m_isClosed || m_addrs.IsEmpty()) return false;
    m_addr = m_addrs.Pop();
    m_connectStartMs = ExeTimeGetMs();
    IoSocketConnect(&m_socketId, m_addr, OnSocket, reinterpret_cast<uptr>(this));
    return true;
}

void NetLink::EndAndRelease() {
    OnEnded();
    Release();
}

bool NetLink::OnSocket(IoSocket * socket, u32 code, IoSocketBlock * block, uptr * userData) {
    // The connect reports carry the link in their block. Storing it as the socket's user data lets
    // the later reports find it.
    if (code == SOCKET_CONNECTED || code == SOCKET_CONNECT_FAILED) *userData = block->connect.userData;
    auto * link = reinterpret_cast<NetLink *>(*userData);
    switch (code) {
    case SOCKET_CONNECT_FAILED: {
        CritSectEnter(&link->m_lock);
        const bool isConnecting = link->ConnectToNextAddr();
        CritSectLeave(&link->m_lock);
        if (!isConnecting) link->EndAndRelease();
        return true;
    }
    case SOCKET_CONNECTED: {
        CritSectEnter(&link->m_lock);
        link->m_socket = socket;
        CritSectLeave(&link->m_lock);
        // Otherwise small packets wait for the acknowledgement of earlier ones.
        IoSocketSetNagle(socket, false);
        link->m_addr = block->connect.peer;
        return link->OnConnected();
    }
    case SOCKET_RECEIVED:
        block->data.consumed = block->data.bytes;
        return link->OnReceived(block->data.bytes, static_cast<const u8 *>(block->data.data));
    case SOCKET_DISCONNECTED: {
        CritSectEnter(&link->m_lock);
        link->m_socket = nullptr;
        link->m_socketId = 0;
        CritSectLeave(&link->m_lock);
        IoSocketClose(socket);
        link->EndAndRelease();
        return true;
    }
    default: return true;
    }
}

bool NetLink::TryNextAddr() {
    constexpr i32 TIMEOUT_MS = 5000;
    CritSectGuard guard(&m_lock);
    // Nothing to do once connected, while no attempt is running, or without another address to
    // turn to.
    if (m_socket || !m_socketId || m_addrs.IsEmpty() ||
        ExeTimeDiff(ExeTimeGetMs(), m_connectStartMs) < TIMEOUT_MS)
        return false;
    IoSocketFlushConnect(OnSocket, m_socketId);  // fails this attempt; OnSocket then tries the next address
    return true;
}

void NetLink::Close() {
    u32 lookupId;
    {
        CritSectGuard guard(&m_lock);
        m_isClosed = true;
        lookupId = m_lookupId;
        if (m_socket)
            IoSocketDisconnect(m_socket);
        else if (m_socketId)
            IoSocketFlushConnect(OnSocket, m_socketId);  // cancels the attempt to connect
    }
    // Uses the copied id, so that the call runs without m_lock, which OnLookup takes.
    if (lookupId) ExeLookupCancel(OnLookup, lookupId);
    Release();
}
