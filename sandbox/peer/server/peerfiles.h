// peerfiles.h - the file server: the sandbox's content and its signed index (net/const/filemsg.h).
//
// The content is a folder with one file per id, and the builder's list. Normally the publisher has signed the index
// (release/main.cpp), and no server has the private key. In tests the server signs it: they add files, offer a
// program, and simulate faults.
#pragma once
#include "net/const/filemsg.h"
#include "sandbox/peer/peerlistener.h"

enum PeerFileFault : u32 {
    PEER_FILE_INTACT,
    PEER_FILE_WRONG_BYTES,  // one byte differs
    PEER_FILE_WRONG_SIZE,
    PEER_FILE_TRUNCATED,    // then the connection ends
    PEER_FILE_OTHER,        // another file than requested
    PEER_FILE_MISSING,      // the server reports an error
    PEER_FILE_STALLED,      // sends half of the file, then nothing
    PEER_FILE_EXTRA_INDEX,  // sends the current index again before the file
};

class PeerFiles {
public:
    // releaseKey: signs an index for each request. Null: `index` is the path of a signed one, and `program` that of
    // the client that it names. The list is read again when the index has changed.
    PeerFiles(const PeerKey * releaseKey, const std::string & folder, const std::string & list,
              const std::string & index = {}, const std::string & program = {})
        : m_releaseKey(releaseKey), m_folder(folder), m_listPath(list), m_indexPath(index) {
        m_program.path = program;
    }

    // Clients may have the previous data of the file, and then receive only the difference.
    void Put(u32 id, std::vector<u8> data, FileSet set = FILE_SET_BASE);
    void Remove(u32 id);
    void SetProgram(u32 build, std::vector<u8> image);
    // The next transfers of the file have this fault.
    void Corrupt(u32 id, PeerFileFault fault, u32 times = 1) { m_faults[id] = {fault, times}; }
    void CorruptIndex(bool isCorrupt) { m_isIndexCorrupt = isCorrupt; }  // after signing
    std::vector<u8> GetIndex();                                          // as clients receive it
    std::vector<u8> GetHash(u32 id);                                     // empty if the file does not exist

    FilePacking packing = FILE_PACKING_RAW;  // of files that are not sent as a difference
    u32 sentFileCount = 0;                   // tests reset it
    bool isLastFileReceived = false;         // the client has acknowledged the complete file
    u64 indexNumber = 0;                     // 0: the time when the content was built
    u32 bytesPerSecond = 0;                  // for new connections; 0: no limit

    bool OnRawBytes(PeerClient & client, const u8 * data, usize bytes);
    void OnAllSent(PeerClient & client);

private:
    using Bytes = std::vector<u8>;
    struct File {
        Bytes data;        // only of files that were added by Put
        std::string path;  // of all other files
        Bytes previousData;
        u32 bytes = 0;
        Bytes hash;
        FileSet set = FILE_SET_BASE;
    };
    struct Download;  // state of one connection

    void ReadList();
    bool OnPacket(PeerClient & client, Download & download, const FileMsg & packet, const u8 * body);
    void SendIndex(PeerClient & client, Download & download);
    bool BeginNextFile(PeerClient & client, Download & download);  // returns false if no file is requested
    const File * Find(u32 id) const;

    const PeerKey * const m_releaseKey;
    std::map<u32, File> m_files;
    File m_program;
    u32 m_build = 0;
    struct Fault {
        PeerFileFault fault;
        u32 remaining;
    };
    std::map<u32, Fault> m_faults;
    bool m_isIndexCorrupt = false;
    const std::string m_folder, m_listPath, m_indexPath;
    i64 m_listTime = 0;
};
