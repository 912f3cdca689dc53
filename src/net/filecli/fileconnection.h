// fileconnection.h - a connection to a file server. Each reply arrives complete, or the connection ends.
//
// Events are queued until the owner takes them, and `wake` is set for each. The server pauses while the queue holds
// too many bytes. Contents are not checked here, only the order and the sizes of the replies.
#pragma once
#include "host/system/thread.h"
#include "net/const/filemsg.h"
#include "net/services/netlink.h"
#include <vector>

struct FileServerEvent {
    enum Kind : u32 {
        INDEX,  // without data: the index that the client named is the current one
        FILE,
        MISSING,       // the server does not have the file
        DISCONNECTED,  // always the last event
    };
    Kind kind = DISCONNECTED;
    FileMsgHeader header = {};
    std::vector<u8> data;  // packed as header.packing says
};

class FileConnection : public NetLink {  // any thread
public:
    // Connects and requests the index. host: null to connect to addr. wake: not used any more once the connection is
    // closed. knownIndexVersion: the server does not send this index again; 0: none.
    static FileConnection * Open(const char16_t * host, const NetAddr & addr, u32 build, HostEvent * wake,
                                 u32 knownIndexVersion = 0);

    std::atomic<u64> receivedBytes{0};  // readers reset it to 0
    std::atomic<u32> partialFileBytes{0};

    // Replies arrive in the order of requests. oldVersion: of the archive's file, which the server can update; 0: none.
    virtual void Request(u32 fileId, u32 unpackedBytes = 0, u32 oldVersion = 0) = 0;
    virtual bool TakeEvent(FileServerEvent * event) = 0;  // false: the queue is empty
};
