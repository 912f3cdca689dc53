#include "engine/map/services/mschunk.h"

bool MsChunkReadNext(MsReader * reader, u32 * tag, MsReader * body) {
    MsReader at = *reader;
    const u32 found = at.Get<u8>();
    *body = at.Part(at.Get<u32>());
    if (!at.IsGood()) return false;
    *tag = found;
    *reader = at;
    return true;
}

bool MsChunkRead(MsReader * reader, u32 tag, MsReader * body) {
    MsReader at = *reader;
    u32 found;
    if (!MsChunkReadNext(&at, &found, body) || found != tag) return false;
    *reader = at;
    return true;
}

bool MsTagRead(MsReader * reader, u32 tag) {
    MsReader at = *reader;
    if (at.Get<u8>() != tag || !at.IsGood()) return false;
    *reader = at;
    return true;
}

u32 MsChunkWriteBegin(TArray<u8> * output, u32 tag) {
    MsTagWrite(output, tag);
    MsWrite(output, u32{0});
    return output->Count() - sizeof(u32);
}

void MsChunkWriteEnd(TArray<u8> * output, u32 place) {
    const u32 begin = place + sizeof(u32);
    if (!VERIFY(begin <= output->Count())) return;
    MemStore(output->Data() + place, output->Count() - begin);
}

void MsChunkWrite(TArray<u8> * output, u32 tag, const void * body, u32 bytes) {
    const u32 place = MsChunkWriteBegin(output, tag);
    output->AddArray(static_cast<const u8 *>(body), bytes);
    MsChunkWriteEnd(output, place);
}

void MsTagWrite(TArray<u8> * output, u32 tag) {
    if (VERIFY(tag < 256)) output->Add(static_cast<u8>(tag));
}
