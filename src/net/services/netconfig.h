// netconfig.h - the keys of the servers and of the publisher, which the client trusts.
//
// The publisher's values are in base/rtl/product.cpp. A text file beside the program, Qv.ini, overrides them:
//
//     [Auth]
//     ServerKey = 512 hexadecimal digits (net/services/seal.h)
//     [File]
//     ReleaseKey = the same
//     ClientPort = 6112
//
// Keys are never read from the data archive or from a server. The file is read once, so a running game keeps its
// servers when another start changes the file.
#pragma once
#include "net/services/seal.h"

bool NetConfigGetServerKey(RsaKey * key);   // false: no key is set, and no server is trusted
bool NetConfigGetReleaseKey(RsaKey * key);  // false: no key is set, and nothing is downloaded
u16 NetConfigGetClientPort();

// Replaces Qv.ini, for programs that are not installed (sandbox, tests).
void NetConfigSetPath(const char16_t * path);
