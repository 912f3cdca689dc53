// crc.h - the CRC-32 of zlib and PNG.
//
// The archive checks its header, its directory and every stream with it; the download client checks unpacked files.
// Ranges can be chained: Crc32(Crc32(0, a), b) is the CRC of a followed by b.
#pragma once
#include "host/types.h"

u32 Crc32(u32 previousCrc, const void * data, usize bytes);  // previousCrc: 0 for the first range
