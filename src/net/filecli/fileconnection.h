// fileconnection.h - a connection to a file server: what was asked for arrives whole, or the connection ends.
//
// Arrivals wait until they are taken; the event is set when there is one. The server is told to go on as soon as what
// waits is little enough. Nothing here looks into files: sizes alone are checked against what was asked for.
#pragma once
#include "host/system/thread.h"
#include "net/const/filemsg.h"
#include "net/services/netlink.h"
#include <vector>

struct FileArrival {
    enum Kind : u32 {
        INDEX,  // without data: the one that the server was told of
        FILE,
        MISSING,  // the server does not have it
        ENDED,    // the last one
    };
    Kind kind = ENDED;
    FileMsgHeader header = {};
    std::vector<u8> data;  // as it was stored
};

class FileConnection : public NetLink {  // any thread
public:
    // Host: null for the address alone. It connects by itself, and asks for the index. Once it is closed, the event is
    // not set any more. known: the version of the index that the server need not tell; 0: none.
    static FileConnection * Open(const char16_t * host, const NetAddr & addr, u32 build, HostEvent * wake,
                                 u32 known = 0);

    std::atomic<u64> receivedBytes{0};
    std::atomic<u32> partBytes{0};  // of the file that is not whole yet

    virtual void Request(u32 fileId, u32 version, u32 unpackedBytes) = 0;  // they come in this order
    virtual bool Take(FileArrival * arrival) = 0;                          // false: nothing has come
};
