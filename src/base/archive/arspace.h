// arspace.h - the free space of an archive file.
//
// Space is handed out by best fit, in whole blocks. What a change frees is not free yet: the last commit on
// disk still refers to it. It waits until the commit that drops it is durable, so that a power cut at any
// moment finds every byte that the disk refers to in place.
//
//     ArchiveSpaceDefer          a change replaces or deletes an extent
//     ArchiveSpaceBeginCommit    the commit now being written no longer refers to it
//     ArchiveSpaceEndCommit      ... and is on disk: the extent may be used again
#pragma once
#include "base/archive/btree.h"
#include "base/rtl/array.h"

struct ArchiveExtent {
    u64 offset;
    u64 size;
};

struct ArchiveSpace {
    u32 blockSize = 0;
    u64 end = 0;     // one past the highest extent; what lies behind is not recorded
    BTree bySize;    // free extents below the end, apart from each other,
    BTree byOffset;  // in two orders
    TArray<ArchiveExtent> deferred;
    TArray<ArchiveExtent> inFlight;

    u64 Round(u64 bytes) const { return (bytes + blockSize - 1) & ~u64{blockSize - 1}; }
};

void ArchiveSpaceInit(ArchiveSpace * space, u32 blockSize);  // nothing is in use; also anew
void ArchiveSpaceDestroy(ArchiveSpace * space);

// While opening: what is in use, in the order of the offsets. False: it overlaps the one before.
bool ArchiveSpaceAddUsed(ArchiveSpace * space, u64 offset, u32 bytes);

// Nothing below that end of the file is handed out before the next commit is durable.
void ArchiveSpaceHold(ArchiveSpace * space, u64 fileEnd);

u64 ArchiveSpaceAlloc(ArchiveSpace * space, u32 bytes);
void ArchiveSpaceDefer(ArchiveSpace * space, u64 offset, u32 bytes);
void ArchiveSpaceBeginCommit(ArchiveSpace * space);
void ArchiveSpaceEndCommit(ArchiveSpace * space);
