// jpeg.h - writes a picture as JPEG.
#pragma once
#include "host/types.h"

using HostJpegWriteProc = void (*)(void * user, const u8 * data, usize bytes);

// Pixels of 4 bytes, blue first, the last one ignored; rows from the top without padding. The file comes in
// pieces. False for sides above 65500, which the format does not know.
bool HostJpegEncode(const u8 * pixels, Coord2u dims, u32 quality, HostJpegWriteProc write, void * user);
