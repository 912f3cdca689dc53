// textcache.h - the string files of each language, and who waits for them.
//
// A string file holds the sentences of `stringsPerFile` consecutive ids, one record each. It is read when one of
// them is first needed, and forgotten when none was needed for a minute. A file that is not in the archive is asked
// of the download client once, then looked for again and again.
//
// Record: {u16 bytes with this header, u16 base, u8 bits, u8 unused}, then the text: plain UTF-16 with base 0 and
// 16 bits, else codes of `bits` bits, lowest first (textpack.h).
#pragma once
#include "base/archive/file.h"
#include "base/rtl/list.h"
#include "engine/text/text.h"
#include <memory>

struct TextRecord {
    u16 bytes = 0;
    u16 base = 0;
    u8 bits = 0;
    u8 unused = 0;
};
static_assert(sizeof(TextRecord) == 6);

struct TextStored {  // one sentence as it lies in its file
    TextRecord record;
    const u8 * payload = nullptr;
    u32 Bytes() const { return record.bytes ? record.bytes - u32{sizeof(record)} : 0; }
};

struct TextWaiter {
    TLink waiterLink;
};
using TextWaiters = TList<TextWaiter, &TextWaiter::waiterLink>;

struct TextFile {
    u32 fileId = 0;
    u32 first = 0;  // the id of its first sentence
    TextLanguage language = TEXT_ENGLISH;
    bool isLoaded = false;
    bool isRequested = false;  // of the download client
    HFile reading = nullptr;
    u32 waitedMs = 0;
    u32 usedMs = 0;
    TArray<u8> data;
    TArray<u32> starts;  // of its records; fewer than there should be when it is damaged
    TextWaiters waiters;
    TLink link;

    ~TextFile() { HandleCloseSafe(reading); }
    TextStored Get(TextId id) const;  // empty for those that it lacks
};

class CTextCache {
public:
    void SetDownload(TextDownloadProc download, u32 stringsPerFile);
    void SetFiles(TextLanguage language, u32 count, const u32 * fileIds);

    TextFile * Find(TextLanguage language, TextId id);  // null: there is no such sentence
    void Need(TextFile * file);                         // it is being used, or wanted

    void Update(u32 ms, TextWaiters * served);  // moves there who waited for a file that has come

private:
    using Files = TList<TextFile, &TextFile::link>;

    void TryOpen(TextFile * file);
    bool TryRead(TextFile * file);  // false: it has not come yet
    void Read(TextFile * file);
    void ForgetUnused();

    TextDownloadProc m_download = nullptr;
    u32 m_stringsPerFile = 0;
    u32 m_nowMs = 0;
    u32 m_fileCounts[TEXT_LANGUAGE_COUNT] = {};
    std::unique_ptr<TextFile[]> m_files[TEXT_LANGUAGE_COUNT];
    Files m_loaded;  // the one used last comes last
    Files m_wanted;
};
