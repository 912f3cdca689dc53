// dnslookup.h - IPv4 addresses of host names, without waiting for the name servers.
//
// Each lookup ends in exactly one call of its procedure, on the lookup thread: with the addresses in the order
// of the answer, or with none when the name is unknown, the lookup was cancelled, or the program ends. Nobody
// ever waits for a name server: what a cancelled lookup still learns is thrown away.
//
// A name may carry its own port: "host:7000".
#pragma once
#include "base/os/system/netaddr.h"

using ExeLookupProc = void (*)(void * user, const char16_t * name, u32 count, const NetAddr * addrs);

void ExeLookupStart(u32 * cancelId, ExeLookupProc proc, const char16_t * name, u32 defaultPort, void * user);
void ExeLookupCancel(ExeLookupProc proc, u32 cancelId);  // 0: all of this procedure
void ExeLookupShutdown(u32 ms);                          // at exit
