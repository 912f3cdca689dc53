// socket.h - TCP connections over IPv4 that never block, and the wait for all of them at once.
//
// Addresses and ports are as they travel: in network order. HostError holds why a call failed, by the
// numbers below.
#pragma once
#include "host/types.h"

enum class HostSocket : i32 {
    NONE = -1
};

enum HostSocketError : u32 {
    HOST_SOCKET_WOULD_BLOCK = 10035,
    HOST_SOCKET_RESET = 10054,
    HOST_SOCKET_NOT_CONNECTED = 10057,
    HOST_SOCKET_TIMED_OUT = 10060,
    HOST_SOCKET_REFUSED = 10061,
    HOST_SOCKET_UNREACHABLE = 10065,
    HOST_SOCKET_FAILED = 10107,  // what has no number of its own
};

struct HostSocketAddr {
    u32 address;
    u16 port;
};

HostSocket HostSocketOpen(u32 sendBytes, u32 receiveBytes);  // sizes of the system's buffers; 0: its choice
void HostSocketClose(HostSocket socket);
HostSocket HostSocketListen(u16 port);  // for connections from this machine; the port as numbers are
HostSocket HostSocketAccept(HostSocket listener);                // NONE: nobody waits
bool HostSocketConnect(HostSocket socket, HostSocketAddr addr);  // false with WOULD_BLOCK: it is on its way
bool HostSocketGetPeer(HostSocket socket, HostSocketAddr * addr);
u32 HostSocketTakeError(HostSocket socket);  // what went wrong since the last call, 0 for nothing
void HostSocketShutdown(HostSocket socket);  // both directions
void HostSocketSetNoDelay(HostSocket socket, bool on);

// How many bytes went through: less than asked for when the system takes no more now, 0 at the end of what
// the peer sent, -1 for an error.
i32 HostSocketSend(HostSocket socket, const void * data, u32 bytes);
i32 HostSocketReceive(HostSocket socket, void * buffer, u32 bytes);

// --- waiting ---

struct HostPoller;

enum HostPollFlags : u32 {
    HOST_POLL_READ = 1,   // something to receive, the end included
    HOST_POLL_WRITE = 2,  // room to send, or a connect has ended
};
struct HostPollEvent {
    u32 key;
    u32 flags;
};

HostPoller * HostPollerCreate();
void HostPollerDestroy(HostPoller * poller);
// An event comes again as long as its reason lasts.
bool HostPollerAdd(HostPoller * poller, HostSocket socket, u32 key, u32 flags);
// False: not added, or removed.
bool HostPollerChange(HostPoller * poller, HostSocket socket, u32 key, u32 flags);
void HostPollerRemove(HostPoller * poller, HostSocket socket);
u32 HostPollerWait(HostPoller * poller, HostPollEvent * events, u32 capacity);  // 0: somebody called Wake
void HostPollerWake(HostPoller * poller);

// For one socket and a thread that may wait. False: nothing within the time.
bool HostSocketWait(HostSocket socket, u32 flags, u32 ms);

// --- names ---

// The IPv4 addresses of a host in the order of the answer. Takes as long as the name servers do.
u32 HostLookupName(const char * name, u32 * addresses, u32 capacity);
