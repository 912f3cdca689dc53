// filemsg.h - what client and file server say to each other, in packets over a connection of its own.
//
// A packet is {u8 sequence, u8 type, u16 length} and its body; the length counts all of it. Either side numbers its
// packets 0, 1 ... 255, 0: the client's first byte is 0, by which a server with one port for everything knows what he
// wants. A gap, and a length or type that is none, end the connection. Numbers have their lowest byte first.
//
//     client                         server
//     HELLO {build}            ->    INDEX {bytes of all, piece} ...         until it is whole
//     REQUEST {id, version}    ->    HEADER {...}, DATA {piece} ...          or ERROR {id, code}
//     NEXT {bytes}             ->                                            that much of DATA has been dealt with
//
// Who knows an index asks for FILE_ID_OF_INDEX before he says hello, with its version (without the signature). If it is still
// the present one, he is told one of 0 bytes. The question itself is answered with an error: to other servers it is one for a
// file like any other.
//
// Any number of files may be asked for at once; they come one after the other, in that order. The server is never more
// than FILE_WINDOW_BYTES of DATA ahead of the client.
//
// The index names all files that there are, with their hashes, and the newest program. It is signed with the release
// key (net/services/seal.h), where no server is: whoever that is, the client takes only what the maker has published. Its
// number grows with each one, so that nobody can bring back a previous one.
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
constexpr u32 FILE_ID_OF_PROGRAM = 0;  // in a request: the program that the index names
// Its row has the index's number in the place of a hash; without one it is 0.
constexpr u32 FILE_ID_OF_INDEX = 12;

enum FilePacking : u8 {
    FILE_PACKING_RAW,
    FILE_PACKING_DICTIONARY,  // base/compress/cmp.h
    FILE_PACKING_DELTA,       // the same, with the version that the client has said he has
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
    u32 build;  // of the client
};
struct FileMsgRequest {
    u32 id;
    u32 version;  // of what the client has: the first four bytes of its hash; 0: nothing, or the whole file is wanted
};
struct FileMsgHeader {
    u32 id;
    u8 packing;
    u32 storedBytes;    // that come as DATA
    u32 unpackedBytes;  // unpacked
};
struct FileMsgAck {
    u32 bytes;
};
struct FileMsgError {
    u32 id;
    u32 code;
};
struct FileMsgIndexPiece {  // and as much of the index as the packet holds
    u32 indexBytes;
};

// The index: this, the rows, sorted by id, and the signature over both.
struct FileIndexHeader {
    u32 build;  // of the newest program; no program is offered when its size is 0
    u32 programBytes;
    u8 programHash[FILE_HASH_BYTES];
    u32 rows;
};
enum FileSet : u8 {
    FILE_SET_START,      // nothing works without them
    FILE_SET_BASE,       // every player needs them some day
    FILE_SET_ON_DEMAND,  // only who goes there does
    FILE_SETS,
};
// A side stream of a file is published as one more file: its id is made of both. Clients have all of them from the start.
constexpr u32 FILE_SIDE_ID_STRIDE = 1 << 26;  // above all ids of files
constexpr u32 FILE_SIDE_STREAMS = 32;
inline constexpr u32 FileSideStreamId(u32 fileId, u32 stream) {
    return fileId + stream * FILE_SIDE_ID_STRIDE;
}

struct FileIndexEntry {
    u32 id;
    u32 bytes;                 // unpacked, as the hash
    u8 hash[FILE_HASH_BYTES];  // files with the same hash are one file
    u8 set;                    // FileSet
};
#pragma pack(pop)
static_assert(sizeof(FileIndexHeader) == 44 && sizeof(FileIndexEntry) == 41);
