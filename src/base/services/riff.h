// riff.h - chunk files: the container of most structured content.
//
// Maps, models, missions, terrain textures, sound scripts and music are chunk files: a signature, a type
// byte, and chunks back to back, each an id, a byte count and the bytes. The container opens such a block
// of memory, gives out chunks by id, builds new ones, and saves the whole as a block again. It reads and
// writes no files.
//
//     if (RiffGetType(bytes, data) != RIFF_TYPE_MAP) return 0;
//     HRiff        riff = RiffOpen(RIFF_OPEN_NO_COPY, bytes, data);
//     const void * props = RiffLockChunk(riff, CHUNK_PROPS, &propBytes);
//
// The format has no alignment: what lies in a chunk is read with MemLoad. A container belongs to one
// thread; HandleClose releases it.
#pragma once
#include "base/rtl/array.h"
#include "base/rtl/handle.h"

enum RiffType : u32 {
    RIFF_TYPE_INVALID = 0,
    RIFF_TYPE_MAP = 1,
    RIFF_TYPE_MODEL = 2,
    RIFF_TYPE_CLIENT_MAP = 3,  // as it is downloaded, or prepared
    RIFF_TYPE_MISSION = 4,
    RIFF_TYPE_TERRAIN_TEXTURE = 7,
    RIFF_TYPE_SOUND_SCRIPT = 8,
    RIFF_TYPES = 9,
};

constexpr u32 RIFF_OPEN_NO_COPY = 1;   // the block stays the caller's, and outlives the container
constexpr u32 RIFF_CREATE_WRITE = 2;   // chunks may be written, also again
constexpr u32 RIFF_CREATE_APPEND = 4;  // chunks may be written once

HANDLE_TYPE(HRiff);

u32 RiffGetType(u32 bytes, const void * data);            // RIFF_TYPE_INVALID: no chunk file
HRiff RiffOpen(u32 flags, u32 bytes, const void * data);  // null: no chunk file
HRiff RiffCreate(u32 type);                               // empty, to be written

// Null when there is no such chunk, when it is empty, or when it is being written.
const void * RiffLockChunk(HRiff riff, u32 id, u32 * bytes = nullptr);
void RiffUnlockChunk(HRiff riff, u32 id);

// The array is the caller's to fill until the end of the writing; then it is the chunk's content.
TArray<u8> * RiffWriteChunkBegin(HRiff riff, u32 id);
void RiffWriteChunkEnd(HRiff riff, u32 id);

void RiffSave(HRiff riff, TArray<u8> * output);  // appends; chunks in the order in which they came

// Walks texts packed one behind the other in a chunk: gives the one at the cursor and moves on, or null
// when no terminator lies before the end.
const char * StrNextInBlockA(const char ** cursor, const char * end);
