// Recovers the intact parts of a damaged entry table or directory.
//
// A wrong checksum shows that a table is damaged, but not where. Most fields of an entry can be verified by reading
// its stream, and the two tables can be compared with each other. Disks lose whole pages, so all records that share a
// page with a damaged one are dropped, too: nothing verifies a stream number or a file id. For the same reason a
// table in which no damaged record is found is not trusted. One of the two tables must be intact.
//
// A single wrong byte loses nothing: its correct value can be computed from the checksum.
#include "base/archive/arstore.h"
#include "base/rtl/crc.h"

template <class T>
static bool IsZero(const T & record) {
    static constexpr T ZERO = {};
    return !MemCmp(&record, &ZERO, sizeof(T));
}

struct CrcByteChanges {  // how each byte value changes the CRC, if only zeros precede it
    u32 changeFromByte[256];
    u8 byteFromTopOfChange[256];  // the byte value, by the highest byte of its change

    CrcByteChanges() {
        for (u32 i = 0; i < 256; ++i) {
            const u8 bytes[] = {static_cast<u8>(i), 0};
            changeFromByte[i] = Crc32(0, bytes, 1) ^ Crc32(0, bytes + 1, 1);
            byteFromTopOfChange[changeFromByte[i] >> 24] = bytes[0];
        }
    }
};

// Corrects the single byte whose change explains the difference between the checksums. False: no byte among the
// suspects explains it, or more than one.
template <class T, class IsSuspect>
static bool RepairSingleByte(TArray<T> * records, u32 crcDifference, const IsSuspect & isSuspect) {
    const CrcByteChanges crcChanges;
    u8 * bytes = reinterpret_cast<u8 *>(records->Data());
    u8 * damagedByte = nullptr;
    u8 correction = 0;
    if (!crcDifference) return false;
    // Undoes the CRC step by step, from the end of the table back to the damaged byte.
    for (usize byteOffset = usize{records->Count()} * sizeof(T); byteOffset--;) {
        const u8 byte = crcChanges.byteFromTopOfChange[crcDifference >> 24];
        if (crcDifference == crcChanges.changeFromByte[byte] &&
            isSuspect(byteOffset / sizeof(T), byteOffset % sizeof(T))) {
            if (damagedByte) return false;
            damagedByte = bytes + byteOffset;
            correction = byte;
        }
        crcDifference = (crcDifference ^ crcChanges.changeFromByte[byte]) << 8 | byte;
    }
    if (damagedByte) *damagedByte ^= correction;
    return damagedByte;
}

// Clears all records, starting at firstRecord, that share a page with a damaged one. False: there is no damaged one.
template <class T>
static bool ClearDamagedPages(TArray<T> * records, u64 offset, const TArray<u8> & isDamaged,
                              u32 firstRecord = 0) {
    const u64 tablePage = offset / ARCHIVE_PAGE_BYTES;
    const auto getPage = [&](u64 byteOffset) {
        return (offset + byteOffset) / ARCHIVE_PAGE_BYTES - tablePage;
    };
    const auto getFirstPage = [&](u32 i) { return getPage(u64{i} * sizeof(T)); };
    const auto getLastPage = [&](u32 i) { return getPage(u64{i} * sizeof(T) + sizeof(T) - 1); };
    bool hasDamage = false;
    TArray<u8> damagedPages;
    damagedPages.SetCountZero(static_cast<u32>(getLastPage(records->Count() - 1) + 1));
    for (u32 i = firstRecord; i < records->Count(); ++i)
        if (isDamaged[i]) damagedPages[getFirstPage(i)] = damagedPages[getLastPage(i)] = hasDamage = true;
    for (u32 i = firstRecord; i < records->Count(); ++i)
        if (damagedPages[getFirstPage(i)] || damagedPages[getLastPage(i)]) (*records)[i] = {};
    return hasDamage;
}

// --- the entry table ---

static bool IsPlausibleEntry(const ArchiveStore * store, const MftEntry & entry) {
    if (!(entry.flags & FLAG_ENTRY_USED)) return IsZero(entry);
    return entry.flags <= FLAGS_FILE_START && entry.extraBytes <= entry.size &&
           !(entry.offset % store->header.blockSize) && (entry.size || !entry.offset);
}

// Removes files with a missing or wrongly linked stream. Each pass can break further links. False: all files are
// complete.
static bool DropBrokenChains(ArchiveStore * store) {
    TArray<MftEntry> & entries = store->entries;
    const u32 count = entries.Count();
    bool hasDropped = false;
    bool hasChanged = true;
    for (u32 pass = 0; hasChanged && pass < ARCHIVE_MAX_STREAMS; ++pass) {
        TArray<u8> references;  // number of links to each entry; 2: more than one
        references.SetCountZero(count);
        for (u32 i = INDEX_FIRST_FILE; i < count; ++i)
            if (const u32 next = entries[i].nextStream; next < count)
                references[next] = static_cast<u8>(std::min(references[next] + 1, 2));
        hasChanged = false;
        for (u32 i = INDEX_FIRST_FILE; i < count; ++i) {
            const u32 next = entries[i].nextStream;
            const u32 expectedReferences = entries[i].flags == FLAGS_FILE_START ? 0 : 1;
            const bool isNextValid =
                !next || (next >= INDEX_FIRST_FILE && next < count && references[next] == 1 &&
                          entries[next].flags == FLAG_ENTRY_USED);
            if (IsZero(entries[i]) || (references[i] == expectedReferences && isNextValid)) continue;
            entries[i] = {};
            hasChanged = hasDropped = true;
        }
    }
    return hasDropped;
}

// Reads a table whose end may be cut off.
static bool ReadEntries(ArchiveStore * store, u64 offset, u32 bytes, u32 * presentBytes) {
    // The file once contained the whole table, so it cannot be much smaller.
    constexpr u32 MAX_TABLE_TO_FILE_RATIO = 16;
    if (bytes > MAX_TABLE_BYTES || bytes / MAX_TABLE_TO_FILE_RATIO > store->fileSize) return false;
    *presentBytes = static_cast<u32>(std::min<u64>(bytes, store->fileSize - offset));
    store->entries.Clear();
    store->entries.SetCountZero(bytes / sizeof(MftEntry));
    return ArchiveReadNow(store, offset, store->entries.Data(), *presentBytes) &&
           ArchiveHasValidReservedEntries(store, offset, bytes);
}

// Damaged sizes could make the streams cover the file many times. Allows them to cover it twice.
static bool IsTotalStreamSizePlausible(const ArchiveStore * store) {
    u64 bytes = 0;
    for (const MftEntry & entry : store->entries)
        if (ArchiveIsInFile(store, entry.offset, entry.size)) bytes += entry.size;
    return bytes <= 2 * store->fileSize;
}

static u32 GetCrcDifference(const ArchiveStore * store) {
    return ArchiveMftCrc(store->entries) ^ store->entries[INDEX_MFT].crc;
}

static bool RepairStreamFields(ArchiveStore * store) {
    // Only these two fields may be wrong: reading the streams has verified all others.
    return RepairSingleByte(
        &store->entries, GetCrcDifference(store), [](usize entryIndex, usize fieldOffset) {
            return entryIndex >= INDEX_FIRST_FILE &&
                   (fieldOffset == offsetof(MftEntry, stream) ||
                    fieldOffset / sizeof(u16) == offsetof(MftEntry, extraBytes) / sizeof(u16));
        });
}

static bool RepairOrDropEntries(ArchiveStore * store, u64 offset, u32 presentBytes) {
    if (!IsTotalStreamSizePlausible(store)) return false;
    TArray<u8> isDamaged = ArchiveFindDamagedStreams(store, CHECK_AFTER_SEARCH);
    for (u32 i = INDEX_FIRST_FILE; i < isDamaged.Count(); ++i)
        isDamaged[i] |=
            !IsPlausibleEntry(store, store->entries[i]) || (i + 1) * sizeof(MftEntry) > presentBytes;
    if (RepairSingleByte(&store->entries, GetCrcDifference(store),
                         [&](usize i, usize) { return isDamaged[i]; }))
        return true;
    const bool hasDropped = ClearDamagedPages(&store->entries, offset, isDamaged, INDEX_FIRST_FILE);
    return DropBrokenChains(store) || hasDropped;
}

// --- the directory ---

static bool HasIdWithoutFile(const ArchiveStore * store) {
    for (const DirRecord & record : store->directory.records)
        if (record.fileId && !ArchiveIsFile(store, record.mftIndex)) return true;
    return false;
}

struct IdCounts {
    TArray<u8> isDamaged;   // by record: whether it refers to no file
    TArray<u8> idsPerFile;  // by entry: the number of ids; 2: more than one
    u32 recordsWithoutFile = 0;
    u32 filesWithoutId = 0;
};

static IdCounts CountIds(const ArchiveStore * store) {
    const TArray<DirRecord> & records = store->directory.records;
    IdCounts ids;
    ids.isDamaged.SetCountZero(records.Count());
    ids.idsPerFile.SetCountZero(store->entries.Count());
    for (u32 i = 0; i < records.Count(); ++i) {
        const u32 index = records[i].mftIndex;
        ids.isDamaged[i] = records[i].fileId ? !ArchiveIsFile(store, index) : index != 0;
        ids.recordsWithoutFile += ids.isDamaged[i];
        if (!ids.isDamaged[i] && index)
            ids.idsPerFile[index] = static_cast<u8>(std::min(ids.idsPerFile[index] + 1, 2));
    }
    for (u32 i = INDEX_FIRST_FILE; i < store->entries.Count(); ++i)
        ids.filesWithoutId += ArchiveIsFile(store, i) && !ids.idsPerFile[i];
    return ids;
}

// A single wrong byte either makes an unknown id, or moves an id away from its file: then the record refers to no
// file, or to a file that has another id.
static bool RepairId(ArchiveStore * store, const IdCounts & ids) {
    TArray<DirRecord> * records = &store->directory.records;
    const MftEntry & entry = store->entries[INDEX_DIRECTORY];
    if (ids.recordsWithoutFile > 1 || ids.filesWithoutId > 1) return false;
    return RepairSingleByte(records, Crc32(0, records->Data(), entry.size) ^ entry.crc,
                            [&](usize recordIndex, usize fieldOffset) {
                                // The wrong byte is in the record without a file, or in one of two ids of the same
                                // file, or else in the id of any record.
                                if (ids.recordsWithoutFile) return ids.isDamaged[recordIndex] != 0;
                                return ids.filesWithoutId
                                           ? ids.idsPerFile[(*records)[recordIndex].mftIndex] > 1
                                           : fieldOffset < sizeof(DirRecord::fileId);
                            });
}

// If some files have lost their ids, those of files with several ids are not trusted either.
static bool RepairOrDropIds(ArchiveStore * store) {
    const IdCounts ids = CountIds(store);
    if (RepairId(store, ids)) return true;
    if (!ids.recordsWithoutFile && !ids.filesWithoutId) return false;
    ClearDamagedPages(&store->directory.records, store->entries[INDEX_DIRECTORY].offset, ids.isDamaged);
    for (DirRecord & record : store->directory.records)
        if (ids.idsPerFile[record.mftIndex] > 1) record = {};
    return true;
}

// --- both tables ---

bool ArchiveSalvageTables(ArchiveStore * store, u64 offset, u32 bytes) {
    u32 presentBytes;
    if (!ReadEntries(store, offset, bytes, &presentBytes)) return false;
    const bool areEntriesIntact = !GetCrcDifference(store);
    bool isDirectoryIntact;
    bool hasRepaired = !areEntriesIntact && RepairOrDropEntries(store, offset, presentBytes);
    // The truncated table is in use until the next commit has replaced it.
    store->entries[INDEX_MFT].size = presentBytes;
    if (!ArchiveIndexEntries(store) || !ArchiveReadDirectory(store, &isDirectoryIntact)) return false;
    if (areEntriesIntact)
        hasRepaired = !isDirectoryIntact && RepairOrDropIds(store);
    else
        hasRepaired =
            isDirectoryIntact && (hasRepaired || HasIdWithoutFile(store) || RepairStreamFields(store));
    if (!hasRepaired || !ArchiveDirectoryBuildIndex(&store->directory, store->entries.Count())) return false;
    ArchiveRemoveOrphans(store);
    return true;
}
