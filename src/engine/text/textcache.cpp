/*
 * Keeps the string files of each language, and decides when they are opened, read and dropped.
 * FindFile maps an id to its file, and RequestFile marks that file as used and puts it into the
 * loaded or the pending list. Update advances the clock, drops stale files, polls the pending ones
 * and hands over the texts that waited for them. SetDownloadFunc must run before SetFiles, which
 * needs the number of sentences per file.
 */
#include "engine/text/textcache.h"
#include "base/rtl/log.h"

static constexpr u32 UNLOAD_DELAY_MS = 60000;

// An id below firstId wraps to a huge index, so the one comparison rejects ids on both sides. The
// payload points into `data`, and is lost when the file is unloaded.
TextPackedSentence TextFile::GetSentence(TextId id) const {
    const u32 index = id - firstId;
    if (index >= recordOffsets.Count()) return {};
    const u8 * record = data.Data() + recordOffsets[index];
    return {MemLoad<TextRecord>(record), record + sizeof(TextRecord)};
}

void CTextCache::SetDownloadFunc(TextDownloadProc download, u32 stringsPerFile) {
    m_download = download;
    m_stringsPerFile = stringsPerFile;
}

void CTextCache::SetFiles(TextLanguage language, u32 count, const u32 * fileIds) {
    // A language can be set only once, since the lists link the TextFile objects in this array.
    if (!VERIFY(language < TEXT_LANGUAGE_COUNT && !m_files[language] && m_stringsPerFile)) return;
    m_files[language] = std::make_unique<TextFile[]>(count);
    m_fileCounts[language] = count;
    for (u32 i = 0; i < count; ++i) {
        TextFile & file = m_files[language][i];
        file.fileId = fileIds[i];
        file.firstId = i * m_stringsPerFile;
        file.language = language;
    }
}

TextFile * CTextCache::FindFile(TextLanguage language, TextId id) {
    // With 1024 sentences per file, id 2050 is in file 2. Before setup the divisor would be 0;
    // index 0 then fails the check below, as no language has files.
    const u32 index = m_stringsPerFile ? id / m_stringsPerFile : 0;
    return index < m_fileCounts[language] ? &m_files[language][index] : nullptr;
}

void CTextCache::RequestFile(TextFile * file) {
    file->lastUseMs = m_nowMs;
    if (file->isLoaded) {
        if (m_loadedFiles.Tail() != file) m_loadedFiles.LinkTail(file);
        return;
    }
    if (m_pendingFiles.IsLinked(file)) return;
    m_pendingFiles.LinkTail(file);
    file->waitedMs = 0;
    if (m_download && !file->isRequested) m_download(file->fileId);
    file->isRequested = true;
    TryOpen(file);
    TryRead(file);  // the file may already be in memory
}

void CTextCache::TryOpen(TextFile * file) { file->openFile = FileOpenId(file->fileId, FILE_OPEN_READ); }

bool CTextCache::TryRead(TextFile * file) {
    if (!file->openFile || !FileIsLoaded(file->openFile)) return false;
    LoadRecords(file);
    m_loadedFiles.LinkTail(file);
    return true;
}

// A missing file is retried often at first, as a download may be about to finish, then a few times per second.
static bool IsRetryDue(u32 previousWaitMs, u32 waitMs) {
    constexpr u32 FAST_PHASE_MS = 256, FAST_INTERVAL_MS = 32, INTERVAL_MS = 128;
    // A retry is due when the wait crosses a multiple of the interval: 40 to 70 ms crosses 64, but
    // 300 to 380 ms crosses no multiple of 128.
    const u32 intervalMs = previousWaitMs <= FAST_PHASE_MS ? FAST_INTERVAL_MS : INTERVAL_MS;
    return previousWaitMs / intervalMs != waitMs / intervalMs;
}

void CTextCache::Update(u32 ms, TextWaiters * readyWaiters) {
    m_nowMs += ms;
    UnloadUnused();
    for (TextFile * file : m_pendingFiles) {
        const u32 previousWaitMs = file->waitedMs;
        file->waitedMs += ms;
        if (!file->openFile && IsRetryDue(previousWaitMs, file->waitedMs)) TryOpen(file);
        if (TryRead(file)) readyWaiters->Splice(file->waiters);
    }
}

void CTextCache::UnloadUnused() {
    while (TextFile * file = m_loadedFiles.Head()) {
        // The list is sorted by last use, so the first recent file ends the search. The unsigned
        // difference stays right when the clock wraps around.
        if (m_nowMs - file->lastUseMs <= UNLOAD_DELAY_MS) return;
        m_loadedFiles.Unlink(file);
        file->isLoaded = false;
        file->data.SetCapacity(0);
        file->recordOffsets.SetCapacity(0);
    }
}

// The minimum size makes each record advance the offset, and rejects the zeroed record that stands
// for a truncated header.
static bool IsValidRecord(const TextRecord & record, u32 bytesLeft) {
    const bool isEmpty = record.bytes == sizeof(record);
    return record.bytes >= sizeof(record) && record.bytes <= bytesLeft && record.bitsPerChar <= 16 &&
           (record.bitsPerChar || isEmpty);
}

// After a damaged record, all further sentences are empty.
void CTextCache::LoadRecords(TextFile * file) {
    u32 bytes = 0;
    const void * fileData = FileLock(file->openFile, &bytes);
    file->data.SetCapacity(bytes);
    file->data.AddArray(static_cast<const u8 *>(fileData), bytes);
    FileUnlock(file->openFile, fileData);
    HandleClose(std::exchange(file->openFile, nullptr));
    file->isLoaded = true;
    file->lastUseMs = m_nowMs;

    file->recordOffsets.SetCapacity(m_stringsPerFile);
    for (u32 offset = 0; file->recordOffsets.Count() < m_stringsPerFile;) {
        // Cannot underflow, as a valid record is never longer than the bytes left.
        const u32 bytesLeft = bytes - offset;
        const auto record =
            bytesLeft >= sizeof(TextRecord) ? MemLoad<TextRecord>(file->data.Data() + offset) : TextRecord{};
        if (!IsValidRecord(record, bytesLeft)) {
            LogMsg(LOG_ERROR, "Invalid text string file data at language %u string %u", u32{file->language},
                   file->firstId + file->recordOffsets.Count());
            return;
        }
        file->recordOffsets.Add(offset);
        offset += record.bytes;
    }
}
