#include "engine/text/textcache.h"
#include "base/rtl/log.h"

static constexpr u32 FORGET_MS = 60000;

TextStored TextFile::Get(TextId id) const {
    const u32 index = id - first;
    if (index >= starts.Count()) return {};
    const u8 * record = data.Data() + starts[index];
    return {MemLoad<TextRecord>(record), record + sizeof(TextRecord)};
}

void CTextCache::SetDownload(TextDownloadProc download, u32 stringsPerFile) {
    m_download = download;
    m_stringsPerFile = stringsPerFile;
}

void CTextCache::SetFiles(TextLanguage language, u32 count, const u32 * fileIds) {
    if (!VERIFY(language < TEXT_LANGUAGE_COUNT && !m_files[language] && m_stringsPerFile)) return;
    m_files[language] = std::make_unique<TextFile[]>(count);
    m_fileCounts[language] = count;
    for (u32 i = 0; i < count; ++i) {
        TextFile & file = m_files[language][i];
        file.fileId = fileIds[i];
        file.first = i * m_stringsPerFile;
        file.language = language;
    }
}

TextFile * CTextCache::Find(TextLanguage language, TextId id) {
    const u32 index = m_stringsPerFile ? id / m_stringsPerFile : 0;
    return index < m_fileCounts[language] ? &m_files[language][index] : nullptr;
}

void CTextCache::Need(TextFile * file) {
    file->usedMs = m_nowMs;
    if (file->isLoaded) {
        if (m_loaded.Tail() != file) m_loaded.LinkTail(file);
        return;
    }
    if (m_wanted.IsLinked(file)) return;
    m_wanted.LinkTail(file);
    file->waitedMs = 0;
    if (m_download && !file->isRequested) m_download(file->fileId);
    file->isRequested = true;
    TryOpen(file);
    TryRead(file);  // what the system has in memory is there already
}

void CTextCache::TryOpen(TextFile * file) { file->reading = FileOpenId(file->fileId, FILE_OPEN_READ); }

bool CTextCache::TryRead(TextFile * file) {
    if (!file->reading || !FileIsLoaded(file->reading)) return false;
    Read(file);
    m_loaded.LinkTail(file);
    return true;
}

// A missing file is looked for often at first, for it may be just arriving, then a few times a second.
static bool IsTimeToLook(u32 formerMs, u32 nowMs) {
    constexpr u32 EAGER_MS = 256, EAGER_STEP_MS = 32, STEP_MS = 128;
    const u32 step = formerMs <= EAGER_MS ? EAGER_STEP_MS : STEP_MS;
    return formerMs / step != nowMs / step;
}

void CTextCache::Update(u32 ms, TextWaiters * served) {
    m_nowMs += ms;
    ForgetUnused();
    for (TextFile * file : m_wanted) {
        const u32 formerMs = file->waitedMs;
        file->waitedMs += ms;
        if (!file->reading && IsTimeToLook(formerMs, file->waitedMs)) TryOpen(file);
        if (TryRead(file)) served->Splice(file->waiters);
    }
}

void CTextCache::ForgetUnused() {
    while (TextFile * file = m_loaded.Head()) {
        if (m_nowMs - file->usedMs <= FORGET_MS) return;
        m_loaded.Unlink(file);
        file->isLoaded = false;
        file->data.SetAlloc(0);
        file->starts.SetAlloc(0);
    }
}

static bool IsSound(const TextRecord & record, u32 bytesLeft) {
    const bool isEmpty = record.bytes == sizeof(record);
    return record.bytes >= sizeof(record) && record.bytes <= bytesLeft && record.bits <= 16 &&
           (record.bits || isEmpty);
}

// What lies before a damaged record can be read; the rest reads as empty.
void CTextCache::Read(TextFile * file) {
    u32 bytes = 0;
    const void * content = FileLock(file->reading, &bytes);
    file->data.SetAlloc(bytes);
    file->data.AddArray(static_cast<const u8 *>(content), bytes);
    FileUnlock(file->reading, content);
    HandleClose(std::exchange(file->reading, nullptr));
    file->isLoaded = true;
    file->usedMs = m_nowMs;

    file->starts.SetAlloc(m_stringsPerFile);
    for (u32 at = 0; file->starts.Count() < m_stringsPerFile;) {
        const u32 left = bytes - at;
        const auto record =
            left >= sizeof(TextRecord) ? MemLoad<TextRecord>(file->data.Data() + at) : TextRecord{};
        if (!IsSound(record, left)) {
            LogMsg(LOG_ERROR, "Invalid text string file data at language %u string %u", u32{file->language},
                   file->first + file->starts.Count());
            return;
        }
        file->starts.Add(at);
        at += record.bytes;
    }
}
