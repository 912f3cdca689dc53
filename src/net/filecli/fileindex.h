// fileindex.h - what there is to download, as the maker has signed it.
#pragma once
#include "base/rtl/array.h"
#include "net/const/filemsg.h"
#include "net/services/seal.h"

class FileIndex {
public:
    static constexpr u32 NONE = ~0u;

    // False, and it stays as it was: the key's owner has not signed this, or it makes no sense.
    bool Load(u32 bytes, const void * data, const RsaKey & releaseKey);

    const FileIndexHeader & Header() const { return m_header; }
    u32 Count() const { return m_header.rows; }
    const FileIndexEntry & operator[](u32 row) const { return m_rows[row]; }
    u32 Find(u32 fileId) const;
    // With the same content; the last leads to the first.
    u32 NextTwin(u32 row) const { return m_twins[row]; }
    u64 Number() const;                                   // FILE_ID_OF_INDEX
    u32 Version() const { return m_version; }             // FileMsgRequest; 0 without any
    const TArray<u8> & Bytes() const { return m_bytes; }  // as it was loaded

private:
    FileIndexHeader m_header = {};
    TArray<FileIndexEntry> m_rows;
    TArray<u32> m_twins;
    TArray<u8> m_bytes;
    u32 m_version = 0;
};
