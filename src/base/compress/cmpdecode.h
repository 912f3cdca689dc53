// cmpdecode.h - the two decoders, for streams whose method has been read (cmpformat.h).
#pragma once
#include "base/compress/cmpio.h"

// Both fill the output from start to end; false when the data is damaged.
bool CmpDecodeDict(CmpBitReader reader, u8 * start, u8 * end);
bool CmpDecodeDelta(CmpBitReader reader, u8 * start, u8 * end, const u8 * older, u32 olderBytes);
