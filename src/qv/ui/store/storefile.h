// storefile.h - downloads textures of products when a page first needs them.
//
// A page polls StoreFileRequest until the file is available, or waits for the broadcast StoreFileReady. The store's
// window prefetches the files of categories.
#pragma once
#include "host/types.h"

bool StoreFileRequest(u32 fileId);  // true: available. File 0 never is
void StoreFilePrefetchCategory(u32 category);
void StoreFileCacheClear();
