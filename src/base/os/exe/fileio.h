// fileio.h - the file operations behind the table in ops.h. Other modules call the functions in ops.h, which also
// documents them.
#pragma once
#include "base/os/exe/ops.h"

IoFile * FileIoOpen(const char16_t * path, IoFileNotifyProc notifyProc, u32 * error, u32 flags,
                    void * userData, u64 * size, u64 * time);
IoFile * FileIoOpenAs(const char16_t * path, IoFileNotifyProc notifyProc, u32 * error, u32 hostFlags,
                      void * userData, u64 * size, u64 * time);
void FileIoClose(IoFile * file, u64 size);
u32 FileIoRead(IoFile * file, u64 offset, void * buffer, u32 bytes, u32 flags, void * userData);
u32 FileIoWrite(IoFile * file, u64 offset, const void * buffer, u32 bytes, u32 flags, void * userData);
u32 FileIoFlush(IoFile * file, u64 size, u32 flags, void * userData);
u32 FileIoNotify(IoFile * file, bool notify, void * userData);
bool FileIoSetTime(IoFile * file, u64 time);

u32 ExeErrorFromWin32();  // converts this thread's HostError to an IoError; logs unknown errors
