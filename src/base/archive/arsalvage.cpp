// What is left of a damaged entry table or directory.
//
// A wrong checksum tells that a table is damaged, not where. Most of an entry is proved by the stream that it
// describes, and the two tables by each other. Disks lose whole pages: what shares one with a record that is
// found wrong goes too, since a stream's number, or a file's id, is proved by nothing. For the same reason a
// table in which nothing is found is not trusted. One of the two tables must be whole.
//
// A single wrong byte costs nothing: the checksum tells what it was.
#include "base/archive/arstore.h"
#include "base/rtl/crc.h"

template <class T>
static bool IsZero(const T & record) {
    static constexpr T ZERO = {};
    return !MemCmp(&record, &ZERO, sizeof(T));
}

struct CrcSteps {  // what a byte does to the checksum of what follows zeros
    u32 steps[256];
    u8 byHighest[256];  // the byte, by the highest one of its step

    CrcSteps() {
        for (u32 i = 0; i < 256; ++i) {
            const u8 bytes[] = {static_cast<u8>(i), 0};
            steps[i] = Crc32(0, bytes, 1) ^ Crc32(0, bytes + 1, 1);
            byHighest[steps[i] >> 24] = bytes[0];
        }
    }
};

// Sets right the one byte among the suspects whose change explains the difference of the checksums. It is
// followed backwards, from the end of the table to the byte where it began. False: there is none, or several.
template <class T, class IsSuspect>
static bool MendByte(TArray<T> * records, u32 difference, const IsSuspect & isSuspect) {
    const CrcSteps crc;
    u8 * bytes = reinterpret_cast<u8 *>(records->Data());
    u8 * wrong = nullptr;
    u8 change = 0;
    if (!difference) return false;
    for (usize at = usize{records->Count()} * sizeof(T); at--;) {
        const u8 byte = crc.byHighest[difference >> 24];
        if (difference == crc.steps[byte] && isSuspect(at / sizeof(T), at % sizeof(T))) {
            if (wrong) return false;
            wrong = bytes + at;
            change = byte;
        }
        difference = (difference ^ crc.steps[byte]) << 8 | byte;
    }
    if (wrong) *wrong ^= change;
    return wrong;
}

// Clears the records, from the one given on, that lie in a page with a damaged one. False: there is none.
template <class T>
static bool DropPages(TArray<T> * records, u32 from, u64 offset, const TArray<u8> & damaged) {
    const u64 firstPage = offset / ARCHIVE_PAGE_BYTES;
    const auto pageOf = [&](u64 at) { return (offset + at) / ARCHIVE_PAGE_BYTES - firstPage; };
    const auto begin = [&](u32 i) { return pageOf(u64{i} * sizeof(T)); };
    const auto end = [&](u32 i) { return pageOf(u64{i} * sizeof(T) + sizeof(T) - 1); };
    bool found = false;
    TArray<u8> pages;
    pages.SetCountZero(static_cast<u32>(end(records->Count() - 1) + 1));
    for (u32 i = from; i < records->Count(); ++i)
        if (damaged[i]) pages[begin(i)] = pages[end(i)] = found = true;
    for (u32 i = from; i < records->Count(); ++i)
        if (pages[begin(i)] || pages[end(i)]) (*records)[i] = {};
    return found;
}

// --- the entry table ---

static bool IsPossible(const ArchiveStore * store, const MftEntry & entry) {
    if (!(entry.flags & FLAG_ENTRY_USED)) return IsZero(entry);
    return entry.flags <= FLAGS_FIRST && entry.extraBytes <= entry.size &&
           !(entry.offset % store->header.blockSize) && (entry.size || !entry.offset);
}

// Drops files that miss one of their streams, link by link. False: there is none.
static bool DropBrokenChains(ArchiveStore * store) {
    TArray<MftEntry> & entries = store->entries;
    const u32 count = entries.Count();
    bool found = false;
    bool changed = true;
    for (u32 pass = 0; changed && pass < ARCHIVE_MAX_STREAMS; ++pass) {
        TArray<u8> reached;  // 2: more than once
        reached.SetCountZero(count);
        for (u32 i = INDEX_FIRST_FILE; i < count; ++i)
            if (const u32 next = entries[i].nextStream; next < count)
                reached[next] = static_cast<u8>(std::min(reached[next] + 1, 2));
        changed = false;
        for (u32 i = INDEX_FIRST_FILE; i < count; ++i) {
            const u32 next = entries[i].nextStream;
            const u32 wanted = entries[i].flags == FLAGS_FIRST ? 0 : 1;
            const bool follows = !next || (next >= INDEX_FIRST_FILE && next < count && reached[next] == 1 &&
                                           entries[next].flags == FLAG_ENTRY_USED);
            if (IsZero(entries[i]) || (reached[i] == wanted && follows)) continue;
            entries[i] = {};
            changed = found = true;
        }
    }
    return found;
}

// The end of the table may be missing.
static bool ReadEntries(ArchiveStore * store, u64 offset, u32 bytes, u32 * present) {
    constexpr u32 MISSING_MOST = 16;  // times the file: it held the table once
    if (bytes > TABLE_BYTES_MAX || bytes / MISSING_MOST > store->fileSize) return false;
    *present = static_cast<u32>(std::min<u64>(bytes, store->fileSize - offset));
    store->entries.Clear();
    store->entries.SetCountZero(bytes / sizeof(MftEntry));
    return ArchiveReadNow(store, offset, store->entries.Data(), *present) &&
           ArchiveReservedAreSound(store, offset, bytes);
}

// Whether the streams can be read in reasonable time: a damaged size may cover the file once more, not more.
static bool MayReadAll(const ArchiveStore * store) {
    u64 bytes = 0;
    for (const MftEntry & entry : store->entries)
        if (ArchiveIsInFile(store, entry.offset, entry.size)) bytes += entry.size;
    return bytes <= 2 * store->fileSize;
}

static u32 CrcDifference(const ArchiveStore * store) {
    return ArchiveMftCrc(store->entries) ^ store->entries[INDEX_MFT].crc;
}

static bool MendStreamNumber(ArchiveStore * store) {
    return MendByte(&store->entries, CrcDifference(store), [](usize i, usize byte) {
        return i >= INDEX_FIRST_FILE && (byte == offsetof(MftEntry, stream) ||
                                         byte / sizeof(u16) == offsetof(MftEntry, extraBytes) / sizeof(u16));
    });
}

static bool DropDamagedEntries(ArchiveStore * store, u64 offset, u32 present) {
    if (!MayReadAll(store)) return false;
    TArray<u8> damaged = ArchiveFindDamaged(store, true);
    for (u32 i = INDEX_FIRST_FILE; i < damaged.Count(); ++i)
        damaged[i] |= !IsPossible(store, store->entries[i]) || (i + 1) * sizeof(MftEntry) > present;
    if (MendByte(&store->entries, CrcDifference(store), [&](usize i, usize) { return damaged[i]; }))
        return true;
    const bool found = DropPages(&store->entries, INDEX_FIRST_FILE, offset, damaged);
    return DropBrokenChains(store) || found;
}

// --- the directory ---

static bool HasNameWithoutFile(const ArchiveStore * store) {
    for (const DirRecord & record : store->directory.records)
        if (record.fileId && !ArchiveIsFile(store, record.mftIndex)) return true;
    return false;
}

struct Names {
    TArray<u8> damaged;  // by record: it names no file
    TArray<u8> ofFile;   // by entry: 2 for several
    u32 wrong = 0;       // records that name no file
    u32 nameless = 0;    // files
};

static Names CountNames(const ArchiveStore * store) {
    const TArray<DirRecord> & records = store->directory.records;
    Names names;
    names.damaged.SetCountZero(records.Count());
    names.ofFile.SetCountZero(store->entries.Count());
    for (u32 i = 0; i < records.Count(); ++i) {
        const u32 index = records[i].mftIndex;
        names.damaged[i] = records[i].fileId ? !ArchiveIsFile(store, index) : index != 0;
        names.wrong += names.damaged[i];
        if (!names.damaged[i] && index)
            names.ofFile[index] = static_cast<u8>(std::min(names.ofFile[index] + 1, 2));
    }
    for (u32 i = INDEX_FIRST_FILE; i < store->entries.Count(); ++i)
        names.nameless += ArchiveIsFile(store, i) && !names.ofFile[i];
    return names;
}

// A wrong byte in a record makes an id that nobody gave, or takes the name from one file; that one is then
// wrong, or another file has two.
static bool MendName(ArchiveStore * store, const Names & names) {
    TArray<DirRecord> * records = &store->directory.records;
    const MftEntry & entry = store->entries[INDEX_DIRECTORY];
    if (names.wrong > 1 || names.nameless > 1) return false;
    return MendByte(records, Crc32(0, records->Data(), entry.size) ^ entry.crc, [&](usize i, usize byte) {
        if (names.wrong) return names.damaged[i] != 0;
        return names.nameless ? names.ofFile[(*records)[i].mftIndex] > 1 : byte < sizeof(DirRecord::fileId);
    });
}

// Where files have no name, none of the names that others have twice is trusted.
static bool DropDamagedNames(ArchiveStore * store) {
    const Names names = CountNames(store);
    if (MendName(store, names)) return true;
    if (!names.wrong && !names.nameless) return false;
    DropPages(&store->directory.records, 0, store->entries[INDEX_DIRECTORY].offset, names.damaged);
    for (DirRecord & record : store->directory.records)
        if (names.ofFile[record.mftIndex] > 1) record = {};
    return true;
}

// --- both ---

bool ArchiveSalvageTables(ArchiveStore * store, u64 offset, u32 bytes) {
    u32 present;
    if (!ReadEntries(store, offset, bytes, &present)) return false;
    const bool entriesAreWhole = !CrcDifference(store);
    bool namesAreWhole;
    bool found = !entriesAreWhole && DropDamagedEntries(store, offset, present);
    store->entries[INDEX_MFT].size = present;  // it stays until the next commit has taken its place
    if (!ArchiveIndexEntries(store) || !ArchiveReadDirectory(store, &namesAreWhole)) return false;
    if (entriesAreWhole)
        found = !namesAreWhole && DropDamagedNames(store);
    else
        found = namesAreWhole && (found || HasNameWithoutFile(store) || MendStreamNumber(store));
    if (!found || !ArchiveDirectoryIndex(&store->directory, store->entries.Count())) return false;
    ArchiveMatchDirectory(store);
    return true;
}
