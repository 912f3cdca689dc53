#include "tools/compile/mdlwrite.h"
#include "base/services/riff.h"

static void WriteChunk(HRiff riff, u32 chunk, const void * records, usize bytes) {
    TArray<u8> * content = RiffWriteChunkBegin(riff, chunk);
    content->AddArray(reinterpret_cast<const u8 *>(&MDL_VERSION), sizeof(MDL_VERSION));
    content->AddArray(static_cast<const u8 *>(records), static_cast<u32>(bytes));
    RiffWriteChunkEnd(riff, chunk);
}

const char * MdlFileWrite(const MdlFile & file, TArray<u8> * output) {
    if (const char * error = MdlFileCheck(file)) return error;
    const HRiff riff = RiffCreate(RIFF_TYPE_MODEL);
    WriteChunk(riff, MDL_CHUNK_HEADER, &file.header, sizeof(file.header));
    MdlForEachArray(file, [riff](u32 chunk, const auto & array) {
        if (!array.IsEmpty())
            WriteChunk(riff, chunk, array.Data(), usize{array.Count()} * sizeof(*array.Data()));
    });
    RiffSave(riff, output);
    HandleClose(riff);
    return nullptr;
}
