// grtexdecode.h - decodes image files on the worker threads.
//
// The rendering thread starts a task for each file that has been read, and gets the image when it is needed. If no
// worker has begun the task by then, the rendering thread decodes the image itself.
#pragma once
#include "base/archive/file.h"
#include "engine/gr/img/img.h"

struct GrFileImage {
    void * bits = nullptr;  // ImgBits or ImgCubeBits in one heap block; null: the file has no valid image
    GrFormat format = GR_FORMATS;
    Coord2u dims = {};
    u32 levels = 0;
    u32 fileBytes = 0;
};
using GrFileDecodeProc = void (*)(const void * data, u32 bytes, GrFileImage * image);

GrFileImage GrFileDecode(HFile file, GrFileDecodeProc decode);  // on the calling thread; waits for the file

class GrFileDecodeTask;
// Keep the file open until GrFileDecodeFinish, which waits for the image and destroys the task.
GrFileDecodeTask * GrFileDecodeStart(HFile file, GrFileDecodeProc decode);
GrFileImage GrFileDecodeFinish(GrFileDecodeTask * task);
