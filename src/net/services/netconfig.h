// netconfig.h - what tells the client whose servers it may trust.
//
// The maker's values stand in base/rtl/product.cpp. A text file beside the program, Qv.ini, overrides them:
//
//     [Auth]
//     ServerKey = 512 hexadecimal digits (net/services/seal.h)
//     [File]
//     ReleaseKey = the same
//     ClientPort = 6112
//
// Neither ever comes out of the data archive or from a server. The file is read once: a game that runs stays with its
// servers when another start puts other keys there.
#pragma once
#include "net/services/seal.h"

bool NetConfigGetServerKey(RsaKey * key);   // false: none is set, so no server is trusted
bool NetConfigGetReleaseKey(RsaKey * key);  // false: nothing is downloaded
u16 NetConfigGetClientPort();

void NetConfigSetPath(const char16_t * path);  // a file elsewhere, for a program that is no installation
