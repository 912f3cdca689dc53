/*
 * Keeps the free extents before `end` in two trees: one sorted by size, to find the best fit, and
 * one by offset, to find neighbours to merge. Both must hold the same extents, so single extents
 * are added and removed in both at once. Freed space waits in freedSinceCommit, then in
 * freedByCommit, until ReleaseExtent returns it to the trees or lowers `end`.
 */
#include "base/archive/arspace.h"

template <class T>
static i32 CompareValues(T a, T b) {
    // A difference of two u64 values could lose its sign when narrowed to i32.
    return (a > b) - (a < b);
}

static i32 CompareOffset(const void * key, const void * record, uptr) {
    return CompareValues(static_cast<const ArchiveExtent *>(key)->offset,
                         static_cast<const ArchiveExtent *>(record)->offset);
}

static i32 CompareSize(const void * key, const void * record, uptr) {
    const i32 order = CompareValues(static_cast<const ArchiveExtent *>(key)->size,
                                    static_cast<const ArchiveExtent *>(record)->size);
    constexpr uptr NO_USER_DATA = 0;
    // Extents of equal size must remain distinct keys, or a removal could hit the wrong one. Among
    // equal sizes, ArchiveSpaceAlloc thus takes the lowest offset.
    return order ? order : CompareOffset(key, record, NO_USER_DATA);
}

// Compares the key's offset with the end of the record.
static i32 CompareEnd(const void * key, const void * record, uptr) {
    const auto * extent = static_cast<const ArchiveExtent *>(record);
    // Works on the tree sorted by offset, because free extents do not overlap: their ends ascend
    // in the same order.
    return CompareValues(static_cast<const ArchiveExtent *>(key)->offset, extent->offset + extent->size);
}

static void AddFreeExtent(ArchiveSpace * space, const ArchiveExtent & extent) {
    ASSERT(extent.size && extent.size == space->RoundUpToBlocks(extent.size));
    BTreeInsert(&space->bySize, &extent);
    BTreeInsert(&space->byOffset, &extent);
}

// By value, because removing the record frees it.
static void RemoveFreeExtent(ArchiveSpace * space, ArchiveExtent extent) {
    BTreeRemove(&space->bySize, &extent);
    BTreeRemove(&space->byOffset, &extent);
}

// No free extent touches the end of the used space: it is removed, and the end is lowered instead.
static void ShrinkEnd(ArchiveSpace * space, u64 end) {
    space->end = end;
    BTreeIter iter;
    const auto last = static_cast<const ArchiveExtent *>(BTreeIterLast(&iter, &space->byOffset));
    BTreeIterRelease(&iter);
    if (!last || last->offset + last->size != end) return;
    // One step is enough: free extents are merged, so the one before cannot touch the new end.
    space->end = last->offset;
    RemoveFreeExtent(space, *last);
}

// Merges with both neighbours. If {0x1000, 0x1000} and {0x3000, 0x1000} are free, releasing
// {0x2000, 0x1000} gives {0x1000, 0x2000} first, then {0x1000, 0x3000}.
static void ReleaseExtent(ArchiveSpace * space, ArchiveExtent extent) {
    if (extent.offset + extent.size == space->end) return ShrinkEnd(space, extent.offset);
    if (const void * previousRecord = BTreeFind(&space->byOffset, &extent, CompareEnd)) {
        const ArchiveExtent previousExtent = *static_cast<const ArchiveExtent *>(previousRecord);
        RemoveFreeExtent(space, previousExtent);
        extent = {previousExtent.offset, previousExtent.size + extent.size};
    }
    const ArchiveExtent following = {extent.offset + extent.size, 0};
    if (const void * nextRecord = BTreeFind(&space->byOffset, &following, CompareOffset)) {
        const ArchiveExtent nextExtent = *static_cast<const ArchiveExtent *>(nextRecord);
        RemoveFreeExtent(space, nextExtent);
        extent.size += nextExtent.size;
    }
    AddFreeExtent(space, extent);
}

void ArchiveSpaceInit(ArchiveSpace * space, u32 blockSize) {
    ArchiveSpaceDestroy(space);
    // Must be a power of two, since RoundUpToBlocks makes a mask of it.
    space->blockSize = blockSize;
    space->end = 0;
    BTreeInit(&space->bySize, CompareSize, sizeof(ArchiveExtent));
    BTreeInit(&space->byOffset, CompareOffset, sizeof(ArchiveExtent));
    space->freedSinceCommit.Clear();
    space->freedByCommit.Clear();
}

void ArchiveSpaceDestroy(ArchiveSpace * space) {
    BTreeDestroy(&space->bySize);
    BTreeDestroy(&space->byOffset);
}

bool ArchiveSpaceAddUsed(ArchiveSpace * space, u64 offset, u32 bytes) {
    if (offset < space->end) return false;
    if (offset > space->end) AddFreeExtent(space, {space->end, offset - space->end});
    space->end = offset + space->RoundUpToBlocks(bytes);
    return true;
}

// Leaves both trees empty and the end not below fileEnd, so allocations are appended to the file
// until the next ArchiveSpaceEndCommit releases the reserved extents.
void ArchiveSpaceReserveFreeUntilCommit(ArchiveSpace * space, u64 fileEnd) {
    BTreeIter iter;
    for (auto * extent = BTreeIterLast(&iter, &space->byOffset); extent; extent = BTreeIterPrev(&iter))
        space->freedByCommit.Add(*static_cast<const ArchiveExtent *>(extent));
    BTreeIterRelease(&iter);
    BTreeClear(&space->byOffset);
    BTreeClear(&space->bySize);
    const u64 end = space->RoundUpToBlocks(fileEnd);
    if (end <= space->end) return;
    space->freedByCommit.Add({space->end, end - space->end});
    space->end = end;
}

u64 ArchiveSpaceAlloc(ArchiveSpace * space, u32 bytes) {
    const u64 size = space->RoundUpToBlocks(bytes);
    // With offset 0, the lower bound is the first extent that is large enough. In blocks of 0x200,
    // 0x500 bytes need 0x600; a free extent of 0x1000 leaves 0xA00 behind them.
    const ArchiveExtent minimum = {0, size};
    const void * smallestFit = BTreeLowerBound(&space->bySize, &minimum);
    if (!smallestFit) {
        const u64 offset = space->end;
        space->end += size;
        return offset;
    }
    const ArchiveExtent extent = *static_cast<const ArchiveExtent *>(smallestFit);
    RemoveFreeExtent(space, extent);
    if (extent.size > size) AddFreeExtent(space, {extent.offset + size, extent.size - size});
    return extent.offset;
}

void ArchiveSpaceFreeAfterCommit(ArchiveSpace * space, u64 offset, u32 bytes) {
    space->freedSinceCommit.Add({offset, space->RoundUpToBlocks(bytes)});
}

void ArchiveSpaceBeginCommit(ArchiveSpace * space) {
    // Appends, because ArchiveSpaceReserveFreeUntilCommit may have put extents into this list
    // already.
    space->freedByCommit.AddArray(space->freedSinceCommit.Data(), space->freedSinceCommit.Count());
    space->freedSinceCommit.Clear();
}

void ArchiveSpaceEndCommit(ArchiveSpace * space) {
    for (const ArchiveExtent & extent : space->freedByCommit) ReleaseExtent(space, extent);
    space->freedByCommit.Clear();
}
