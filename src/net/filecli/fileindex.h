// fileindex.h - the list of published files, signed by the publisher.
#pragma once
#include "base/rtl/array.h"
#include "net/const/filemsg.h"
#include "net/services/seal.h"

class FileIndex {
public:
    static constexpr u32 NONE = ~0u;

    // False if the signature or the content is invalid: the index then stays unchanged.
    bool Load(u32 bytes, const void * data, const RsaKey & releaseKey);

    const FileIndexHeader & Header() const { return m_header; }
    u32 Count() const { return m_header.entryCount; }
    const FileIndexEntry & operator[](u32 entryIndex) const { return m_entries[entryIndex]; }
    u32 Find(u32 fileId) const;
    // The next file with the same content. The last one leads back to the first; a file without duplicates to itself.
    u32 NextDuplicate(u32 entryIndex) const { return m_nextDuplicates[entryIndex]; }
    u64 Number() const;                        // grows with each release; 0: unknown
    u32 Version() const { return m_version; }  // first bytes of its hash, as in FileMsgRequest; 0: no index
    const TArray<u8> & Bytes() const { return m_bytes; }  // with the signature

private:
    FileIndexHeader m_header = {};
    TArray<FileIndexEntry> m_entries;  // sorted by id
    TArray<u32> m_nextDuplicates;
    TArray<u8> m_bytes;
    u32 m_version = 0;
};
