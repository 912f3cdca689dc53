// cmpdecode.h - the decoders for the two methods. The caller has already read the method (cmpformat.h).
#pragma once
#include "base/compress/cmpio.h"

// Both fill the output from start to end. False: the data is damaged.
bool CmpDecodeDict(CmpBitReader reader, u8 * start, u8 * end);
bool CmpDecodeDelta(CmpBitReader reader, u8 * start, u8 * end, const u8 * oldData, u32 oldBytes);
