// socket.h - non-blocking TCP connections over IPv4, and polling of many sockets.
//
// Addresses and ports are in network byte order. After a failure, HostError returns one of the codes below.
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
    HOST_SOCKET_FAILED = 10107,  // all other errors
};

struct HostSocketAddr {
    u32 address;
    u16 port;
};

// Sizes of the system's buffers; 0: default.
HostSocket HostSocketOpen(u32 sendBytes = 0, u32 receiveBytes = 0);
void HostSocketClose(HostSocket socket);
HostSocket HostSocketListen(u16 port);  // accepts connections from this machine only; port in host byte order
HostSocket HostSocketAccept(HostSocket listener);  // NONE: no connection is waiting
// False with HOST_SOCKET_WOULD_BLOCK: connecting.
bool HostSocketConnect(HostSocket socket, HostSocketAddr addr);
bool HostSocketGetPeer(HostSocket socket, HostSocketAddr * addr);
u32 HostSocketTakeError(HostSocket socket);  // error since the last call; 0: none
void HostSocketShutdown(HostSocket socket);  // closes both directions
void HostSocketSetNoDelay(HostSocket socket, bool on);

// Return the number of bytes transferred. Send: fewer than requested if the system's buffer is full. Receive: 0 after
// the peer has closed the connection. -1: error.
i32 HostSocketSend(HostSocket socket, const void * data, u32 bytes);
i32 HostSocketReceive(HostSocket socket, void * buffer, u32 bytes);

// --- waiting ---

struct HostPoller;

enum HostPollFlags : u32 {
    HOST_POLL_READ = 1,   // data or the end of the connection can be received
    HOST_POLL_WRITE = 2,  // data can be sent, or connecting has finished
};
struct HostPollEvent {
    u32 key;
    u32 flags;
};

HostPoller * HostPollerCreate();
void HostPollerDestroy(HostPoller * poller);
// Level-triggered: an event is reported again while its condition holds.
bool HostPollerAdd(HostPoller * poller, HostSocket socket, u32 key, u32 flags);
// False: the socket is not in the poller.
bool HostPollerChange(HostPoller * poller, HostSocket socket, u32 key, u32 flags);
void HostPollerRemove(HostPoller * poller, HostSocket socket);
// 0: HostPollerWake was called.
u32 HostPollerWait(HostPoller * poller, HostPollEvent * events, u32 capacity);
void HostPollerWake(HostPoller * poller);

// Waits for one socket. False: timeout.
bool HostSocketWait(HostSocket socket, u32 flags, u32 ms);

// --- names ---

// Returns the number of IPv4 addresses, in the order of the name server's reply. Blocks until the name server
// replies.
u32 HostLookupName(const char * name, u32 * addresses, u32 capacity);
