// arformat.h - the on-disk format of an archive file.
//
//     block 0      ArchiveHeader: the location of the entry table of the last commit
//     anywhere     the entry table (MFT): one MftEntry per stream; the first 16 are reserved
//     anywhere     the directory: DirRecords, which map a file id to the file's first entry
//     anywhere     the streams
//
// All extents except the header start at a multiple of the block size, and none overlap. The entries of a file form a
// linked list: the first entry, then its other streams, newest first. Several file ids can refer to the same first
// entry. Free space is not recorded: it is all space that no entry covers.
#pragma once
#include "host/types.h"

struct ArchiveHeader {
    u32 signature;
    u32 headerSize;
    u32 blockSize;
    u32 headerCrc;  // CRC of the three fields before it
    // This and all further fields are rewritten by each commit, in one write within one disk sector.
    u64 mftOffset;
    u32 mftSize;
    u32 flags;
};
static_assert(sizeof(ArchiveHeader) == 32);

constexpr u32 HEADER_SIGNATURE = 0x1A4C5632;  // "2VL" 0x1A; the program id is added to it
constexpr u32 HEADER_SIZE = sizeof(ArchiveHeader);
constexpr u32 HEADER_CRC_BYTES = 12;
constexpr u32 HEADER_TAIL = 16;  // offset of the part that commits rewrite

constexpr u32 HEADER_FLAG_MODIFICATION_IN_PROGRESS = 1;  // informational: opening ignores it
constexpr u32 HEADER_FLAG_CHECK_REQUESTED = 2;           // the next open checks every stream

constexpr u32 ARCHIVE_BLOCK_SIZE = 512;  // block size of new archives
constexpr u32 ARCHIVE_BLOCK_SIZE_MAX = 65536;

struct MftEntry {
    u64 offset;      // 0: empty stream
    u32 size;        // stored bytes, including the trailer
    u16 extraBytes;  // size of the trailer
    u8 flags;
    u8 stream;
    u32 nextStream;  // index of the file's next entry; 0: last one
    u32 crc;         // CRC of the stored bytes; 0: empty stream
};
static_assert(sizeof(MftEntry) == 24);

constexpr u32 ARCHIVE_MAX_STREAMS = 256;  // per file

constexpr u8 FLAG_ENTRY_USED = 1;
constexpr u8 FLAG_FIRST_STREAM = 2;
// Flags of a file's first entry, and of the reserved entries.
constexpr u8 FLAGS_FILE_START = FLAG_ENTRY_USED | FLAG_FIRST_STREAM;

enum MftIndex : u32 {  // indices of the reserved entries
    INDEX_DESCRIPTOR = 0,
    INDEX_HEADER = 1,
    INDEX_DIRECTORY = 2,
    INDEX_MFT = 3,
    INDEX_FIRST_FILE = 16,
};

struct MftDescriptor {  // stored in place of entry 0
    u32 signature;
    u32 commitCounter;  // not 0 after the first commit; may wrap around
    u32 reserved;
    u32 entryCount;
    u32 reserved2[2];
};
static_assert(sizeof(MftDescriptor) == sizeof(MftEntry));

constexpr u32 MFT_SIGNATURE = 0x1A74664D;  // "Mft" 0x1A

struct DirRecord {
    u32 fileId;  // 0: unused record
    u32 mftIndex;
};
static_assert(sizeof(DirRecord) == 8);
