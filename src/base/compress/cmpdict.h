// cmpdict.h - the encoders for the two methods. They write everything after the method (cmpformat.h).
//
// The choice of matches and blocks is deterministic and must not change: the same input results in the same stream on
// all machines and in all releases, so that compressed files can be compared.
#pragma once
#include "base/compress/cmpio.h"

void CmpEncodeDict(CmpBitWriter * writer, const u8 * source, u32 bytes);
void CmpEncodeDelta(CmpBitWriter * writer, const u8 * source, u32 bytes, const u8 * oldData, u32 oldBytes);
