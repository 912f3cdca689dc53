// storefile.h - the pictures of products, which are fetched when somebody first wants to see them.
//
// A page asks for a file, and again later until it is there, or waits for StoreFileReady. The window prefetches what the
// open pages will want. Each file is asked for once, as long as the shop is open.
#pragma once
#include "host/types.h"

bool StoreFileRequest(u32 file);  // true: it is there. 0 never is
void StoreFilePrefetch(u32 category);
void StoreFileCacheClear();  // when the shop closes
