/*
 * Reads the signed list of files and answers lookups in it. The data is a header, the entries and
 * a signature over both. Load checks size, signature and entries on local copies before it changes
 * a member, so a failed call keeps the previous index usable. Find and the duplicate links rely on
 * what Load has established.
 */
#include "net/filecli/fileindex.h"
#include "base/crypt/cptapi.h"
#include "base/crypt/cptsha.h"
#include <algorithm>

// Ids must rise strictly, which rules out duplicates and lets Find use a binary search.
static bool AreEntriesValid(const TArray<FileIndexEntry> & entries) {
    constexpr u32 MAX_FILE_BYTES = 256 << 20;
    for (u32 i = 0; i < entries.Count(); ++i)
        if (entries[i].set > FILE_SET_ON_DEMAND || entries[i].bytes > MAX_FILE_BYTES ||
            (i && entries[i].id <= entries[i - 1].id))
            return false;
    return true;
}

static i32 CompareContent(const FileIndexEntry & a, const FileIndexEntry & b) {
    return MemCmp(a.hash, b.hash, sizeof(a.hash));
}

// Builds one ring per content. For hashes B, A, B, A the sorted order is 1, 3, 0, 2, which gives
// the links 1 to 3 to 1 and 0 to 2 to 0. Comparing positions on equal hashes makes each ring run
// upwards.
static void LinkDuplicates(const TArray<FileIndexEntry> & entries, TArray<u32> * nextDuplicates) {
    TArray<u32> sortedEntries;
    nextDuplicates->SetCount(entries.Count());
    for (u32 i = 0; i < entries.Count(); ++i) sortedEntries.Add(i);
    std::sort(sortedEntries.begin(), sortedEntries.end(), [&](u32 a, u32 b) {
        const i32 order = CompareContent(entries[a], entries[b]);
        return order ? order < 0 : a < b;
    });
    // Files with the same hash are now adjacent. Each links to the next one, and the last to the first.
    for (u32 firstDuplicate = 0, i = 0; i < sortedEntries.Count(); ++i) {
        const bool isLast = i + 1 == sortedEntries.Count() ||
                            CompareContent(entries[sortedEntries[i]], entries[sortedEntries[i + 1]]);
        (*nextDuplicates)[sortedEntries[i]] = sortedEntries[isLast ? firstDuplicate : i + 1];
        if (isLast) firstDuplicate = i + 1;
    }
}

bool FileIndex::Load(u32 bytes, const void * data, const RsaKey & releaseKey) {
    const auto * source = static_cast<const u8 *>(data);
    FileIndexHeader header;
    u8 digest[SHA256_DIGEST_BYTES], signature[RSA_BYTES];
    // Keeps contentBytes from wrapping, and the header readable.
    if (bytes < sizeof(header) + RSA_BYTES) return false;
    const u32 contentBytes = bytes - RSA_BYTES;
    MemCopy(&header, source, sizeof(header));
    // Computed in 64 bits, so a huge entryCount cannot wrap to a matching size.
    if (contentBytes != sizeof(header) + u64{header.entryCount} * sizeof(FileIndexEntry)) return false;
    Sha256Info sha;
    Sha256Init(&sha);
    Sha256Update(&sha, contentBytes, source);
    Sha256Final(&sha, digest);
    MemCopy(signature, source + contentBytes, sizeof(signature));
    if (!SignatureIsValid(releaseKey, digest, signature)) return false;

    TArray<FileIndexEntry> entries;
    entries.SetCount(header.entryCount);
    MemCopy(entries.Data(), source + sizeof(header), contentBytes - sizeof(header));
    if (!AreEntriesValid(entries)) return false;
    m_header = header;
    m_entries.Swap(entries);
    LinkDuplicates(m_entries, &m_nextDuplicates);
    m_bytes.Clear();
    m_bytes.AddArray(source, bytes);
    // The digest leaves out the signature, so the version depends on the header and entries alone.
    m_version = MemLoad<u32>(digest);
    return true;
}

u32 FileIndex::Find(u32 fileId) const {
    const auto found = std::lower_bound(m_entries.begin(), m_entries.end(), fileId,
                                        [](const FileIndexEntry & entry, u32 id) { return entry.id < id; });
    return found != m_entries.end() && found->id == fileId ? static_cast<u32>(found - m_entries.begin())
                                                           : NONE;
}

u64 FileIndex::Number() const {
    // The entry of the index itself holds no content hash: its first eight bytes are the release
    // number.
    const u32 entryIndex = Find(FILE_ID_OF_INDEX);
    return entryIndex == NONE ? 0 : MemLoad<u64>(m_entries[entryIndex].hash);
}
