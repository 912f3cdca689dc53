// cmpdict.h - the two encoders: they write everything behind the method (cmpformat.h).
//
// Which matches are found and taken, and where a block ends, is fixed: the same input gives the same
// stream on every machine and in every release, so that packed files can be compared.
#pragma once
#include "base/compress/cmpio.h"

void CmpEncodeDict(CmpBitWriter * writer, const u8 * source, u32 bytes);
void CmpEncodeDelta(CmpBitWriter * writer, const u8 * source, u32 bytes, const u8 * older, u32 olderBytes);
