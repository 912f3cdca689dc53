// riff.h - chunk files: the container format of most structured content.
//
// Maps, models, missions, terrain textures, sound scripts and music are chunk files. They have a signature, a type
// byte, and a sequence of chunks, each with an id, a byte count and its data. This module works in memory: it parses
// a block, provides access to chunks by id, creates new chunks, and saves all of them to a new block.
//
//     if (RiffGetType(bytes, data) != RIFF_TYPE_MAP) return 0;
//     HRiff        riff = RiffOpen(RIFF_OPEN_NO_COPY, bytes, data);
//     const void * props = RiffLockChunk(riff, CHUNK_PROPS, &propBytes);
//
// Chunks are not aligned: read their data with MemLoad. Not thread-safe. Release a container with HandleClose.
#pragma once
#include "base/rtl/array.h"
#include "base/rtl/handle.h"

enum RiffType : u32 {
    RIFF_TYPE_INVALID = 0,
    RIFF_TYPE_MAP = 1,
    RIFF_TYPE_MODEL = 2,
    RIFF_TYPE_CLIENT_MAP = 3,  // the form in which maps are downloaded and loaded
    RIFF_TYPE_MISSION = 4,
    RIFF_TYPE_TERRAIN_TEXTURE = 7,
    RIFF_TYPE_SOUND_SCRIPT = 8,
    RIFF_TYPES = 9,
};

constexpr u32 RIFF_OPEN_NO_COPY = 1;   // the caller keeps the block, which must outlive the container
constexpr u32 RIFF_CREATE_WRITE = 2;   // chunks can be written and replaced
constexpr u32 RIFF_CREATE_APPEND = 4;  // each chunk can be written once

HANDLE_TYPE(HRiff);

u32 RiffGetType(u32 bytes, const void * data);            // RIFF_TYPE_INVALID: not a chunk file
HRiff RiffOpen(u32 flags, u32 bytes, const void * data);  // null: not a chunk file
HRiff RiffCreate(u32 type);                               // empty and writable

// Returns null if the chunk does not exist, is empty, or is being written.
const void * RiffLockChunk(HRiff riff, u32 id, u32 * bytes = nullptr);
void RiffUnlockChunk(HRiff riff, u32 id);

// Returns an array for the caller to fill. Its content becomes that of the chunk with RiffWriteChunkEnd.
TArray<u8> * RiffWriteChunkBegin(HRiff riff, u32 id);
void RiffWriteChunkEnd(HRiff riff, u32 id);

// Appends to `output`; chunks are in the order in which they were added.
void RiffSave(HRiff riff, TArray<u8> * output);

// Iterates over consecutive zero-terminated texts in a chunk: returns the text at the cursor and advances, or returns
// null if there is no terminator before `end`.
const char * StrNextInBlockA(const char ** cursor, const char * end);
