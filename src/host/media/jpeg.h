// jpeg.h - writes images as JPEG.
#pragma once
#include "host/types.h"

using HostJpegWriteProc = void (*)(void * userData, const u8 * data, usize bytes);

// pixels: 4 bytes each, blue first, the fourth ignored; top row first, without padding. The procedure receives the
// file in parts. False: a side has more than 65500 pixels, the format's limit.
bool HostJpegEncode(const u8 * pixels, Coord2u dims, u32 quality, HostJpegWriteProc write, void * userData);
