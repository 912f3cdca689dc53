// arformat.h - the records of an archive file, as they lie on disk.
//
//     block 0      ArchiveHeader: where the entry table of the last commit is
//     anywhere     the entry table (MFT): one MftEntry a stored stream, the first 16 reserved
//     anywhere     the directory: DirRecords, file id -> the file's first entry
//     anywhere     the streams
//
// Everything but the header starts at a multiple of the block size and never overlaps. A file's entries form
// a chain: the first entry, then its other streams, the newest first. Several file ids may name one first
// entry. Nothing is recorded about free space: it is what no entry covers.
#pragma once
#include "host/types.h"

struct ArchiveHeader {
    u32 signature;
    u32 headerSize;
    u32 blockSize;
    u32 headerCrc;  // of the three fields before
    u64 mftOffset;  // from here on rewritten by every commit, as one write inside one sector
    u32 mftSize;
    u32 flags;
};
static_assert(sizeof(ArchiveHeader) == 32);

constexpr u32 HEADER_SIGNATURE = 0x1A4C5632;  // "2VL" 0x1A, to which the program's id is added
constexpr u32 HEADER_SIZE = sizeof(ArchiveHeader);
constexpr u32 HEADER_CRC_BYTES = 12;
constexpr u32 HEADER_TAIL = 16;  // offset of the part that commits rewrite

constexpr u32 HEADER_FLAG_MODIFICATION_IN_PROGRESS = 1;  // tells people only; opening does not need it
constexpr u32 HEADER_FLAG_CHECK_REQUESTED = 2;           // the next open checks every stream

constexpr u32 ARCHIVE_BLOCK_SIZE = 512;  // of archives made here
constexpr u32 ARCHIVE_BLOCK_SIZE_MAX = 65536;

struct MftEntry {
    u64 offset;      // 0 for an empty stream
    u32 size;        // stored bytes, trailer included
    u16 extraBytes;  // the trailer's part of them
    u8 flags;
    u8 stream;
    u32 nextStream;  // the next entry of the file, 0 at the end
    u32 crc;         // of the stored bytes, 0 for an empty stream
};
static_assert(sizeof(MftEntry) == 24);

constexpr u32 ARCHIVE_MAX_STREAMS = 256;  // of a file at most

constexpr u8 FLAG_ENTRY_USED = 1;
constexpr u8 FLAG_FIRST_STREAM = 2;
// Of a file's first entry, and of the reserved ones.
constexpr u8 FLAGS_FIRST = FLAG_ENTRY_USED | FLAG_FIRST_STREAM;

enum MftIndex : u32 {  // the reserved entries
    INDEX_DESCRIPTOR = 0,
    INDEX_HEADER = 1,
    INDEX_DIRECTORY = 2,
    INDEX_MFT = 3,
    INDEX_FIRST_FILE = 16,
};

struct MftDescriptor {  // entry 0
    u32 signature;
    u32 commitCounter;  // never 0 after a commit
    u32 reserved;
    u32 entryCount;
    u32 reserved2[2];
};
static_assert(sizeof(MftDescriptor) == sizeof(MftEntry));

constexpr u32 MFT_SIGNATURE = 0x1A74664D;  // "Mft" 0x1A

struct DirRecord {
    u32 fileId;  // 0: a free record
    u32 mftIndex;
};
static_assert(sizeof(DirRecord) == 8);
