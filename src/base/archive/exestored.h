// exestored.h - a stream as the archive stores it: packed where that is worth it, with a trailer that says how.
//
// The trailer holds records {u16 length, u16 type, data}. Type 0x8001 holds the unpacked size of compressed content;
// types below 0x8000 are skipped; any other makes the stream unreadable.
//
// Any thread may call. Each gives a buffer of its own, and leaves the other as it is: it may be on its way to the disk.
#pragma once
#include "base/archive/exeio.h"

// Compressed when that saves more than the trailer takes.
ExeBuffer * StoredPack(const void * data, u32 bytes);
ExeBuffer * StoredUnpack(ExeBuffer * stored);
ExeBuffer * StoredCorrupt();  // what stands for content that cannot be read
