// arspace.h - allocates the free space of an archive file.
//
// Allocation is best fit, in whole blocks. Space that a change frees cannot be reused immediately, since the last
// commit on disk still refers to it. It stays reserved until the next commit is durable. So after a power cut at any
// time, all data that the disk refers to is intact.
//
//     ArchiveSpaceFreeAfterCommit    a change replaces or deletes an extent
//     ArchiveSpaceBeginCommit        the commit being written no longer refers to it
//     ArchiveSpaceEndCommit          that commit is on disk: the extent can be reused
#pragma once
#include "base/archive/btree.h"
#include "base/rtl/array.h"

struct ArchiveExtent {
    u64 offset;
    u64 size;
};

struct ArchiveSpace {
    u32 blockSize = 0;
    u64 end = 0;     // end of the last extent; the space after it is free and not recorded
    BTree bySize;    // free extents before `end`; adjacent ones are merged
    BTree byOffset;  // the same extents
    TArray<ArchiveExtent> freedSinceCommit;  // freed since the last commit began
    TArray<ArchiveExtent> freedByCommit;     // freed by the commit that is being written

    u64 RoundUpToBlocks(u64 bytes) const { return (bytes + blockSize - 1) & ~u64{blockSize - 1}; }
};

void ArchiveSpaceInit(ArchiveSpace * space, u32 blockSize);  // marks all space as free; can be called again
void ArchiveSpaceDestroy(ArchiveSpace * space);

// While opening: marks an extent as used, in ascending order of offsets. False: it overlaps the previous one.
bool ArchiveSpaceAddUsed(ArchiveSpace * space, u64 offset, u32 bytes);

// Reserves all free space before fileEnd until the next commit is durable.
void ArchiveSpaceReserveFreeUntilCommit(ArchiveSpace * space, u64 fileEnd);

u64 ArchiveSpaceAlloc(ArchiveSpace * space, u32 bytes);
void ArchiveSpaceFreeAfterCommit(ArchiveSpace * space, u64 offset, u32 bytes);
void ArchiveSpaceBeginCommit(ArchiveSpace * space);
void ArchiveSpaceEndCommit(ArchiveSpace * space);
