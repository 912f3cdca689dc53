// grtexdecode.h - what the bytes of a picture's file become, unpacked and decoded on the workers.
//
// The thread that builds frames starts with all files that have been read, and takes each picture when it is needed:
// the first one from its own hands, if no worker was free for it.
#pragma once
#include "base/archive/file.h"
#include "engine/gr/img/img.h"

struct GrFilePicture {
    void * bits = nullptr;  // levels or faces in one heap block; null: the file holds no such picture
    GrFormat format = GR_FORMATS;
    Coord2u dims = {};
    u32 levels = 0;
    u32 fileBytes = 0;
};
using GrFileDecodeProc = void (*)(const void * data, u32 bytes, GrFilePicture * picture);

GrFilePicture GrFileDecode(HFile file, GrFileDecodeProc decode);  // here and now; waits for the file

class GrFileDecoding;
// The file stays open until it is taken.
GrFileDecoding * GrFileDecodingStart(HFile file, GrFileDecodeProc decode);
GrFilePicture GrFileDecodingTake(GrFileDecoding * decoding);  // once; waits for it
