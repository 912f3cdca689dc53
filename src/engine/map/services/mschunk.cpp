#include "engine/map/services/mschunk.h"

bool MsChunkReadNext(MsReader * reader, u32 * tag, MsReader * body) {
    MsReader nextReader = *reader;
    const u32 foundTag = nextReader.Get<u8>();
    *body = nextReader.TakeReader(nextReader.Get<u32>());
    if (!nextReader.IsGood()) return false;
    *tag = foundTag;
    *reader = nextReader;
    return true;
}

bool MsChunkRead(MsReader * reader, u32 tag, MsReader * body) {
    MsReader nextReader = *reader;
    u32 foundTag;
    if (!MsChunkReadNext(&nextReader, &foundTag, body) || foundTag != tag) return false;
    *reader = nextReader;
    return true;
}

bool MsTagRead(MsReader * reader, u32 tag) {
    MsReader nextReader = *reader;
    if (nextReader.Get<u8>() != tag || !nextReader.IsGood()) return false;
    *reader = nextReader;
    return true;
}

u32 MsChunkWriteBegin(TArray<u8> * output, u32 tag) {
    MsTagWrite(output, tag);
    MsWrite(output, u32{0});
    return output->Count() - sizeof(u32);
}

void MsChunkWriteEnd(TArray<u8> * output, u32 lengthPosition) {
    const u32 begin = lengthPosition + sizeof(u32);
    if (!VERIFY(begin <= output->Count())) return;
    MemStore(output->Data() + lengthPosition, output->Count() - begin);
}

void MsChunkWrite(TArray<u8> * output, u32 tag, const void * body, u32 bytes) {
    const u32 lengthPosition = MsChunkWriteBegin(output, tag);
    output->AddArray(static_cast<const u8 *>(body), bytes);
    MsChunkWriteEnd(output, lengthPosition);
}

void MsTagWrite(TArray<u8> * output, u32 tag) {
    if (VERIFY(tag < 256)) output->Add(static_cast<u8>(tag));
}
