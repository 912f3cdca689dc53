// cmp.h - the lossless compression of stored files, downloads and messages.
//
// Two methods, chosen by the encoder: "dictionary" finds repeats in the last 32 KiB of the data
// itself; "delta" also copies from an older copy of the same data, when one is at hand and its size
// is within a factor of two. Whoever unpacks a delta needs the very same older copy.
//
// The format carries neither size nor checksum nor mark. The caller stores the unpacked size, takes
// equal sizes as "stored raw", and checks a CRC-32 where damage must not pass: some damaged streams
// unpack to wrong bytes.
//
// Any thread; nothing is shared between calls.
#pragma once
#include "host/types.h"

// Packs source into output, which has room for sourceBytes and overlaps neither input. outputBytes
// becomes less than sourceBytes, or equal to it: then the output is a plain copy. flags: 0.
void CmpCompress(void * output, u32 * outputBytes, const void * source, u32 sourceBytes,
                 const void * older = nullptr, u32 olderBytes = 0, u32 flags = 0);

// Fills the whole output. False when the data is damaged; what the output then holds is of no use.
// compressedBytes is at most outputBytes.
bool CmpDecompress(void * output, u32 outputBytes, const void * compressed, u32 compressedBytes,
                   const void * older = nullptr, u32 olderBytes = 0);
