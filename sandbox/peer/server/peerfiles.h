// peerfiles.h - the file server: the sandbox's content, and a signed index of it (net/const/filemsg.h).
//
// The content is a folder with a file for each id, and the list that the builder wrote beside it. The index is a file, too:
// the maker has signed it (release/main.cpp), and his key lies on no server. Tests are maker and server in one: they put
// files of their own there, offer a program, and spoil what is sent.
#pragma once
#include "net/const/filemsg.h"
#include "sandbox/peer/peerlistener.h"

enum PeerFileFault : u32 {
    PEER_FILE_INTACT,
    PEER_FILE_WRONG_BYTES,  // one of them
    PEER_FILE_WRONG_SIZE,
    PEER_FILE_TRUNCATED,    // then the connection ends
    PEER_FILE_OTHER,        // one that nobody has asked for, in its place
    PEER_FILE_MISSING,      // an error
    PEER_FILE_STALLED,      // half of it, and nothing more on this connection
    PEER_FILE_EXTRA_INDEX,  // before it the index once more, as it is now
};

class PeerFiles {
public:
    // The list is read again when there is another index. releaseKey: signs one whenever somebody asks; null: `index` is
    // a file with that of the maker, and `program` the client that it names.
    PeerFiles(const PeerKey * releaseKey, const std::string & folder, const std::string & list,
              const std::string & index = {}, const std::string & program = {})
        : m_key(releaseKey), m_folder(folder), m_list(list), m_index(index) {
        m_program.path = program;
    }

    // The one before is then a version to start from.
    void Put(u32 id, std::vector<u8> data, FileSet set = FILE_SET_BASE);
    void Remove(u32 id);
    void SetProgram(u32 build, std::vector<u8> image);
    void Corrupt(u32 id, PeerFileFault fault, u32 times = 1) {
        m_faults[id] = {fault, times};
    }  // as it is sent next
    void CorruptIndex(bool on) { m_isIndexSpoiled = on; }  // after it was signed
    std::vector<u8> GetIndex();                            // as clients get it
    std::vector<u8> GetHash(u32 id);                       // empty: there is no such file

    FilePacking packing = FILE_PACKING_RAW;  // of what is not sent as a delta
    u32 sentFiles = 0;                       // since somebody last set it to 0
    bool isHeard = false;                    // the last one: all of it has arrived
    u64 number = 0;                          // of the index; 0: the time at which the content was built
    u32 bytesPerSecond = 0;                  // to who connects from now on; 0: as many as he takes

    bool OnBytes(PeerClient & client, const u8 * data, usize bytes);
    void OnWritable(PeerClient & client);

private:
    using Bytes = std::vector<u8>;
    struct File {
        Bytes data;        // of one that was put here
        std::string path;  // else it lies there
        Bytes older;       // version
        u32 bytes = 0;
        Bytes hash;
        FileSet set = FILE_SET_BASE;
    };
    struct Link;  // one client

    void ReadList();
    bool OnPacket(PeerClient & client, Link & link, const FileMsg & packet, const u8 * body);
    void SendIndex(PeerClient & client, Link & link);
    bool Begin(PeerClient & client, Link & link);  // the next file; false: none is wanted
    const File * Find(u32 id) const;

    const PeerKey * const m_key;
    std::map<u32, File> m_files;
    File m_program;
    u32 m_build = 0;
    struct Fault {
        PeerFileFault fault;
        u32 times;  // still to come
    };
    std::map<u32, Fault> m_faults;
    bool m_isIndexSpoiled = false;
    const std::string m_folder, m_list, m_index;
    i64 m_listTime = 0;
};
