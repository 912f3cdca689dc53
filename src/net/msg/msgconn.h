// msgconn.h - connections to the game's servers, for whoever opens and closes them.
//
// A connection is made, enciphered and deciphered on the socket thread; messages are handled on the event
// thread. What happens comes over as events: the owner's procedure is called on the socket thread with plain
// bytes, and brings them to the event thread, where MsgConnHandleEvent does the rest. Since those bytes are all that
// the program ever hears of a server, a recorded session replays without one: a playback opens its connections
// without a procedure, and nothing is sent.
//
//     MsgConnOpen -> MSGCONN_CONNECTED -> MSGCONN_RECEIVED ... -> MSGCONN_DISCONNECTED
//                 -> MSGCONN_FAILED
//
// After MsgConnClose nothing more is heard of a connection. It has no time limits: the owner has.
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
    MSGCONN_MODE_ENCRYPTED,  // messages go in both directions
    MSGCONN_MODE_ENDED,      // by the server, the line, or a message that nobody understands
};

constexpr u32 MSGCONN_MAX_EVENT_BYTES = 4096;  // the most that one event has

using MsgConnPostProc = void (*)(u32 code, const void * data, u32 bytes);

// host: a name, tried at each of its addresses, or null for the address. user goes to the handlers.
MsgConn * MsgConnOpen(u32 protocol, u32 owner, const char16_t * host, const NetAddr & addr,
                      MsgConnPostProc post, uptr user);
void MsgConnClose(MsgConn * conn);  // also from a handler; null is ignored
// Now and then while it connects: leaves an address that does not answer.
void MsgConnTryNextAddr(MsgConn * conn);

void MsgConnShutdown();  // at the program's end, when all are closed: waits for their sockets

// Gives the connection that the event was about, null when it is closed.
MsgConn * MsgConnHandleEvent(u32 code, const void * data, u32 bytes);

MsgConnMode MsgConnGetMode(const MsgConn * conn);
u32 MsgConnGetResult(const MsgConn * conn);            // a NetResult: why it has ended
const NetAddr & MsgConnGetAddr(const MsgConn * conn);  // of the server; zero while connecting

void MsgConnFlush(MsgConn * conn, u32 ms = 0);  // sends what has waited for that long

// Sealed to the server's key and this connection; appends. False: it does not stand, or is played back.
bool MsgConnSeal(MsgConn * conn, const void * data, u32 bytes, TArray<u8> * blocks);
