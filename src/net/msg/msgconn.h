// msgconn.h - opens and closes connections to the game's servers.
//
// Connecting, encryption and decryption run on the socket thread; messages are handled on the event thread. The
// owner's MsgConnPostProc is called on the socket thread with events and decrypted bytes. It must pass them to the
// event thread, and there to MsgConnHandleEvent. These events are all that the program receives from a server, so a
// recorded session can be played back without one: a playback opens its connections without a procedure, and sends
// nothing.
//
//     MsgConnOpen -> MSGCONN_CONNECTED -> MSGCONN_RECEIVED ... -> MSGCONN_DISCONNECTED
//                 -> MSGCONN_FAILED
//
// After MsgConnClose no event of the connection is handled. Timeouts are up to the owner.
#pragma once
#include "base/os/system/netaddr.h"
#include "base/rtl/array.h"
#include "net/msg/msg.h"

enum MsgConnCode : u32 {
    MSGCONN_CONNECTED = 1,
    MSGCONN_FAILED = 2,
    MSGCONN_DISCONNECTED = 3,
    MSGCONN_RECEIVED = 4,
    MSGCONN_CODES = 5,
};

enum MsgConnMode : u32 {
    MSGCONN_MODE_CONNECTING,
    MSGCONN_MODE_ENCRYPTED,  // messages can be sent and received
    MSGCONN_MODE_ENDED,      // by the server, a network error or a malformed message
};

constexpr u32 MSGCONN_MAX_EVENT_BYTES = 4096;  // maximum size of an event

using MsgConnPostProc = void (*)(u32 code, const void * data, u32 bytes);

// host: null to connect to addr; otherwise each address of the host is tried. user: passed to the handlers.
MsgConn * MsgConnOpen(u32 protocol, u32 owner, const char16_t * host, const NetAddr & addr,
                      MsgConnPostProc post, uptr userData);
void MsgConnClose(MsgConn * conn);  // handlers may call it, too; null is ignored
// To be called regularly while connecting: tries the next address if this one does not answer.
void MsgConnTryNextAddr(MsgConn * conn);

void MsgConnShutdown();  // at exit, after all connections are closed: waits for their sockets

// Returns the event's connection, or null if it is closed.
MsgConn * MsgConnHandleEvent(u32 code, const void * data, u32 bytes);

MsgConnMode MsgConnGetMode(const MsgConn * conn);
u32 MsgConnGetResult(const MsgConn * conn);            // NetResult: why it has ended
const NetAddr & MsgConnGetAddr(const MsgConn * conn);  // address of the server; zero while connecting

void MsgConnFlush(MsgConn * conn, u32 minAgeMs = 0);  // sends buffered messages that are at least this old

// Encrypts the data with the server's public key, for this connection only, and appends it to blocks. False: not
// connected, or a playback.
bool MsgConnSeal(MsgConn * conn, const void * data, u32 bytes, TArray<u8> * blocks);
