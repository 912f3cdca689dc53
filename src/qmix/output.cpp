#include "qmix/output.h"
#include <algorithm>

namespace qmix {

AudioGuid GuidFromName(const char * name) {
    constexpr u64 FNV_OFFSET_BASIS = 0xCBF29CE484222325, FNV_PRIME = 0x100000001B3;
    u64 hash = FNV_OFFSET_BASIS;
    for (; *name; ++name) hash = (hash ^ static_cast<u8>(*name)) * FNV_PRIME;
    return {static_cast<u32>(hash), static_cast<u16>(hash >> 32), static_cast<u16>(hash >> 48), {}};
}

AudioResult RingLock(void * ring, u32 ringBytes, u32 offset, u32 length, RingPieces * pieces) {
    // Locks nothing: only splits the range where the ring ends.
    *pieces = {};
    if (offset >= ringBytes) return RESULT_BAD_ARGUMENT;
    u8 * const start = static_cast<u8 *>(ring);
    pieces->data1 = start + offset;
    pieces->length1 = std::min(length, ringBytes - offset);
    pieces->length2 = std::min(length - pieces->length1, offset);  // does not overlap the first piece
    if (pieces->length2) pieces->data2 = start;
    return RESULT_OK;
}

}  // namespace qmix
