// filemsg.h - the protocol between client and file server, in packets over a connection of its own.
//
// A packet is {u8 sequence, u8 type, u16 length} and its body; the length includes this header. Both sides number
// their packets 0, 1 ... 255, 0. The client's first byte is therefore 0, by which a server with one port for all
// services recognises this protocol. A gap in the numbers, an unknown type or an invalid length ends the connection.
// Numbers are little-endian.
//
//     client                         server
//     HELLO {build}            ->    INDEX {total bytes, piece} ...          until it is complete
//     REQUEST {id, version}    ->    HEADER {...}, DATA {piece} ...          or ERROR {id, code}
//     ACK {bytes}              ->                                            so many bytes of DATA have been handled
//
// A client that has an index first requests FILE_ID_OF_INDEX with the version of that index (without the signature),
// and then sends HELLO. If its index is current, the server sends an INDEX of 0 bytes. The request itself is answered
// by ERROR, because other servers treat it as a request for a file.
//
// A client may request any number of files at once; they are sent one after the other, in that order. The server
// never sends more than FILE_WINDOW_BYTES of DATA ahead of the acknowledgements.
//
// The index lists all published files with their hashes, and the newest program. It is signed with the release key
// (net/services/seal.h) on the publisher's own machine, not on a server. So clients only accept published files,
// regardless of the server that sends them. The number of the index increases with each release, so that a server
// cannot send clients an old index.
#pragma once
#include "host/types.h"

enum FilePacketType : u8 {
    FILE_PACKET_HELLO = 1,
    FILE_PACKET_REQUEST = 2,
    FILE_PACKET_HEADER = 3,
    FILE_PACKET_DATA = 4,
    FILE_PACKET_ACK = 5,
    FILE_PACKET_ERROR = 6,
    FILE_PACKET_INDEX = 7,
};
constexpr u32 FILE_PACKET_MAX_BYTES = 16384;
constexpr u32 FILE_WINDOW_BYTES = 1 << 20;
constexpr u32 FILE_HASH_BYTES = 32;    // SHA-256
constexpr u32 FILE_ID_OF_PROGRAM = 0;  // requests the program that the index names
// The entry with this id contains the number of the index in place of a hash. Without the entry, the number is 0.
constexpr u32 FILE_ID_OF_INDEX = 12;

enum FilePacking : u8 {
    FILE_PACKING_RAW,
    FILE_PACKING_DICTIONARY,  // base/compress/cmp.h
    FILE_PACKING_DELTA,       // the same, relative to the version that the client has named
};
enum FileServerError : u32 {
    FILE_SERVER_NO_FILE = 1,
};

#pragma pack(push, 1)
struct FileMsg {
    u8 sequence;
    u8 type;
    u16 length;
};
struct FileMsgHello {
    u32 build;  // build number of the client
};
struct FileMsgRequest {
    u32 id;
    u32 version;  // version of the client's file: the first four bytes of its hash; 0: send the complete file
};
struct FileMsgHeader {
    u32 id;
    u8 packing;
    u32 storedBytes;  // total size of the DATA packets
    u32 unpackedBytes;
};
struct FileMsgAck {
    u32 bytes;
};
struct FileMsgError {
    u32 id;
    u32 code;
};
struct FileMsgIndexPiece {  // followed by a part of the index
    u32 indexBytes;
};

// The index: this header, the entries sorted by id, and the signature of both.
struct FileIndexHeader {
    u32 build;  // build number of the newest program; none is offered if programBytes is 0
    u32 programBytes;
    u8 programHash[FILE_HASH_BYTES];
    u32 entryCount;
};
enum FileSet : u8 {
    FILE_SET_START,      // required to start the game
    FILE_SET_BASE,       // needed by every player sooner or later
    FILE_SET_ON_DEMAND,  // needed only in certain places of the game
    FILE_SETS,
};
// Side streams are published as separate files; their ids combine file id and stream. All clients download them at
// the start.
constexpr u32 FILE_SIDE_ID_STRIDE = 1 << 26;  // larger than all file ids
constexpr u32 FILE_SIDE_STREAMS = 32;
inline constexpr u32 FileSideStreamId(u32 fileId, u32 stream) {
    return fileId + stream * FILE_SIDE_ID_STRIDE;
}

struct FileIndexEntry {
    u32 id;
    u32 bytes;                 // size of the unpacked file
    u8 hash[FILE_HASH_BYTES];  // SHA-256 of the unpacked file
    u8 set;                    // FileSet
};
#pragma pack(pop)
static_assert(sizeof(FileIndexHeader) == 44 && sizeof(FileIndexEntry) == 41);
