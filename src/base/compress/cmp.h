// cmp.h - lossless compression for stored files, downloads and messages.
//
// The encoder chooses between two methods. "Dictionary" finds repeats within the last 32 KiB of the data itself.
// "Delta" also copies from an older copy of the same data, if the caller has one and its size is within a factor of
// two. Decompressing a delta needs exactly the same older copy.
//
// The format contains no size, checksum or signature. The caller stores the uncompressed size, and treats data of
// exactly that size as uncompressed. Use a CRC-32 where damage must be detected: some damaged streams decompress to
// wrong bytes without an error.
//
// Thread-safe: calls share no state.
#pragma once
#include "host/types.h"

// Compresses source into output, which must have space for sourceBytes and must not overlap the inputs. If
// outputBytes becomes equal to sourceBytes, the output is an uncompressed copy; otherwise it is smaller. flags: 0.
void CmpCompress(void * output, u32 * outputBytes, const void * source, u32 sourceBytes,
                 const void * oldData = nullptr, u32 oldBytes = 0, u32 flags = 0);

// Fills the whole output. False: the data is damaged, and the content of the output is undefined. compressedBytes
// must not exceed outputBytes.
bool CmpDecompress(void * output, u32 outputBytes, const void * compressed, u32 compressedBytes,
                   const void * oldData = nullptr, u32 oldBytes = 0);
