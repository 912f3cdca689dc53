// textcache.h - the string files of each language, and the texts that wait for them.
//
// A string file contains the sentences of `stringsPerFile` consecutive ids, one record each. It is loaded when one of
// them is first needed, and unloaded after a minute without use. A file that is not in the archive is requested from
// the download client once, and then retried periodically.
//
// Record: {u16 bytes including this header, u16 base, u8 bits, u8 unused}, then the text: UTF-16 with base 0 and 16
// bits, else codes of `bits` bits, lowest bit first (textpack.h).
#pragma once
#include "base/archive/file.h"
#include "base/rtl/list.h"
#include "engine/text/text.h"
#include <memory>

struct TextRecord {
    u16 bytes = 0;
    u16 base = 0;
    u8 bitsPerChar = 0;
    u8 unused = 0;
};
static_assert(sizeof(TextRecord) == 6);

struct TextPackedSentence {  // one sentence of a string file
    TextRecord record;
    const u8 * payload = nullptr;
    u32 PayloadBytes() const { return record.bytes ? record.bytes - u32{sizeof(record)} : 0; }
};

struct TextWaiter {
    TLink waiterLink;
};
using TextWaiters = TList<TextWaiter, &TextWaiter::waiterLink>;

struct TextFile {
    u32 fileId = 0;
    u32 firstId = 0;
    TextLanguage language = TEXT_ENGLISH;
    bool isLoaded = false;
    bool isRequested = false;  // from the download client
    HFile openFile = nullptr;  // null unless the file is being read
    u32 waitedMs = 0;
    u32 lastUseMs = 0;
    TArray<u8> data;
    TArray<u32> recordOffsets;  // incomplete if the file is damaged
    TextWaiters waiters;
    TLink link;

    ~TextFile() { HandleCloseSafe(openFile); }
    TextPackedSentence GetSentence(TextId id) const;  // empty if the file lacks the sentence
};

class CTextCache {
public:
    void SetDownloadFunc(TextDownloadProc download, u32 stringsPerFile);
    void SetFiles(TextLanguage language, u32 count, const u32 * fileIds);

    TextFile * FindFile(TextLanguage language, TextId id);  // null: no such sentence
    void RequestFile(TextFile * file);  // marks the file as used, and loads it if necessary

    // readyWaiters: receives the texts whose file has been loaded.
    void Update(u32 ms, TextWaiters * readyWaiters);

private:
    using Files = TList<TextFile, &TextFile::link>;

    void TryOpen(TextFile * file);
    bool TryRead(TextFile * file);  // false: the file is not available yet
    void LoadRecords(TextFile * file);
    void UnloadUnused();

    TextDownloadProc m_download = nullptr;
    u32 m_stringsPerFile = 0;
    u32 m_nowMs = 0;
    u32 m_fileCounts[TEXT_LANGUAGE_COUNT] = {};
    std::unique_ptr<TextFile[]> m_files[TEXT_LANGUAGE_COUNT];
    Files m_loadedFiles;  // sorted by last use, the oldest first
    Files m_pendingFiles;
};
