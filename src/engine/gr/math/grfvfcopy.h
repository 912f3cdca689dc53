// grfvfcopy.h - vertices whose parts only change places, for the conversion in grfvf.h.
//
// Between the usual formats they are streamed: the destination is written in whole vectors, each put together from
// where the source keeps its words, no word twice. All else goes part by part.
#pragma once
#include "engine/gr/grtypes.h"

// Parts that the source lacks become zero. Only the words of `count` vertices are read and written.
void GrFvfCopy(u8 * dest, GrFvf destFvf, const u8 * source, GrFvf sourceFvf, u32 count);
