// dnslookup.h - resolves host names to IPv4 addresses asynchronously.
//
// Each lookup calls its procedure exactly once, on the lookup thread: with the addresses in the order of the DNS
// answer, or with none if the name is unknown, the lookup was cancelled, or the program is ending. Cancelling never
// waits for a name server: a late answer is ignored.
//
// A name can include a port: "host:7000".
#pragma once
#include "base/os/system/netaddr.h"

using ExeLookupProc = void (*)(void * userData, const char16_t * name, u32 count, const NetAddr * addrs);

void ExeLookupStart(u32 * cancelId, ExeLookupProc proc, const char16_t * name, u32 defaultPort,
                    void * userData);
void ExeLookupCancel(ExeLookupProc proc, u32 cancelId);  // 0: cancels all lookups with this procedure
void ExeLookupShutdown(u32 timeoutMs);                   // during process exit
