// exestored.h - the stored form of a stream: the content, compressed if that saves space, and a trailer.
//
// The trailer consists of records {u16 length, u16 type, data}. Type 0x8001 contains the unpacked size of compressed
// content. Unknown types below 0x8000 are skipped; any other unknown type makes the stream unreadable.
//
// Any thread may call. The functions return a new buffer and do not change their argument, which may be being written
// to disk.
#pragma once
#include "base/archive/exeio.h"

// Compresses the content if that saves more than the size of the trailer.
ExeBuffer * BufferPack(const void * data, u32 bytes);
ExeBuffer * BufferUnpack(ExeBuffer * stored);
ExeBuffer * BufferCreateCorrupt();  // an empty buffer that represents unreadable content
