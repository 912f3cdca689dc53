#include "net/filecli/fileindex.h"
#include "base/crypt/cptapi.h"
#include "base/crypt/cptsha.h"
#include <algorithm>

static bool IsSound(const TArray<FileIndexEntry> & rows) {
    constexpr u32 MOST_BYTES = 256 << 20;  // of a file
    for (u32 i = 0; i < rows.Count(); ++i)
        if (rows[i].set > FILE_SET_ON_DEMAND || rows[i].bytes > MOST_BYTES ||
            (i && rows[i].id <= rows[i - 1].id))
            return false;
    return true;
}

static i32 CompareContent(const FileIndexEntry & a, const FileIndexEntry & b) {
    return MemCmp(a.hash, b.hash, sizeof(a.hash));
}

// Each leads to the next one with the same hash, and the last to the first.
static void LinkTwins(const TArray<FileIndexEntry> & rows, TArray<u32> * twins) {
    TArray<u32> sorted;
    twins->SetCount(rows.Count());
    for (u32 i = 0; i < rows.Count(); ++i) sorted.Add(i);
    std::sort(sorted.begin(), sorted.end(), [&](u32 a, u32 b) {
        const i32 order = CompareContent(rows[a], rows[b]);
        return order ? order < 0 : a < b;
    });
    for (u32 first = 0, i = 0; i < sorted.Count(); ++i) {
        const bool isLast = i + 1 == sorted.Count() || CompareContent(rows[sorted[i]], rows[sorted[i + 1]]);
        (*twins)[sorted[i]] = sorted[isLast ? first : i + 1];
        if (isLast) first = i + 1;
    }
}

bool FileIndex::Load(u32 bytes, const void * data, const RsaKey & releaseKey) {
    const auto * index = static_cast<const u8 *>(data);
    FileIndexHeader header;
    u8 digest[SHA256_DIGEST_BYTES], signature[RSA_BYTES];
    if (bytes < sizeof(header) + RSA_BYTES) return false;
    const u32 content = bytes - RSA_BYTES;
    MemCopy(&header, index, sizeof(header));
    if (content != sizeof(header) + u64{header.rows} * sizeof(FileIndexEntry)) return false;
    Sha256Info sha;
    Sha256Init(&sha);
    Sha256Update(&sha, content, index);
    Sha256Final(&sha, digest);
    MemCopy(signature, index + content, sizeof(signature));
    if (!SignatureIsValid(releaseKey, digest, signature)) return false;

    TArray<FileIndexEntry> rows;
    rows.SetCount(header.rows);
    MemCopy(rows.Data(), index + sizeof(header), content - sizeof(header));
    if (!IsSound(rows)) return false;
    m_header = header;
    m_rows.Swap(rows);
    LinkTwins(m_rows, &m_twins);
    m_bytes.Clear();
    m_bytes.AddArray(index, bytes);
    m_version = MemLoad<u32>(digest);
    return true;
}

u32 FileIndex::Find(u32 fileId) const {
    const auto found =
        std::lower_bound(m_rows.begin(), m_rows.end(), fileId,
                         [](const FileIndexEntry & row, u32 wanted) { return row.id < wanted; });
    return found != m_rows.end() && found->id == fileId ? static_cast<u32>(found - m_rows.begin()) : NONE;
}

u64 FileIndex::Number() const {
    const u32 row = Find(FILE_ID_OF_INDEX);
    return row == NONE ? 0 : MemLoad<u64>(m_rows[row].hash);
}
