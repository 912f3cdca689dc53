// socketio.h - the socket operations behind the table in ops.h. Other modules call the functions in ops.h, which also
// documents them.
#pragma once
#include "base/os/exe/ops.h"

u32 SocketIoConnect(u32 * socketId, const NetAddr & addr, IoSocketNotifyProc notifyProc, uptr userData,
                    const void * data, u32 bytes, u32 sendBytes, u32 receiveBytes);
void SocketIoFlushConnect(IoSocketNotifyProc notifyProc, u32 socketId);
bool SocketIoWrite(IoSocket * socket, const void * data, u32 bytes);
bool SocketIoWriteNotify(IoSocket * socket, const void * data, u32 bytes, uptr userData);
void SocketIoDisconnect(IoSocket * socket);
void SocketIoClose(IoSocket * socket);
void SocketIoSetNagle(IoSocket * socket, bool on);

void SocketIoShutdown();  // ends the socket thread during process exit
