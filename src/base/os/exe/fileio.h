// fileio.h - what the operations table does with files. Others call the front in ops.h, which tells how
// files behave.
#pragma once
#include "base/os/exe/ops.h"

IoFile * FileIoOpen(const char16_t * path, IoFileNotifyProc notifyProc, u32 * error, u32 flags, void * user,
                    u64 * size, u64 * time);
IoFile * FileIoOpenAs(const char16_t * path, IoFileNotifyProc notifyProc, u32 * error, u32 hostFlags,
                      void * user, u64 * size, u64 * time);
void FileIoClose(IoFile * file, u64 size);
u32 FileIoRead(IoFile * file, u64 offset, void * buffer, u32 bytes, u32 flags, void * user);
u32 FileIoWrite(IoFile * file, u64 offset, const void * buffer, u32 bytes, u32 flags, void * user);
u32 FileIoFlush(IoFile * file, u64 size, u32 flags, void * user);
u32 FileIoNotify(IoFile * file, bool notify, void * user);
bool FileIoSetTime(IoFile * file, u64 time);

u32 ExeErrorFromWin32();  // the calling thread's last HostError as an IoError; logs what it does not know
