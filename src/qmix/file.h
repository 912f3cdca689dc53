// file.h - the source of a sound's bytes: a file on disk, memory, callbacks or a server.
//
// Files are read through a buffer of one block. A stream has two buffers: a thread fills one while the other is read.
// Only one thread may read at a time; any thread may call Cancel.
#pragma once
#include "base/os/system/lock.h"
#include "qmix/qmix.h"
#include "qmix/thread.h"
#include <string>
#include <vector>

namespace qmix {

class Metadata;

enum FileOrigin : u32 {
    FILE_BEGIN,
    FILE_CURRENT,
    FILE_END
};
constexpr u32 FILE_LENGTH_UNKNOWN = ~0u;
constexpr u32 FILE_BLOCK_BYTES = 2048;

class File {
public:
    virtual ~File() {}  // every derived class calls Close in its own destructor

    // Call once. length: size of the memory, or maximum length of the file; 0: all. key: descrambles each byte; null:
    // none.
    AudioResult Open(const void * name, u32 length, bool wide = false, const char * key = nullptr);
    void Close();   // waits for a read in progress
    void Cancel();  // from any thread: aborts a blocking read
    // RESULT_FILE_END: fewer bytes were available; *bytesRead are valid.
    AudioResult Read(void * buffer, u32 bytes, u32 * bytesRead);
    AudioResult Seek(i64 offset, FileOrigin origin = FILE_BEGIN);  // clamps to the end
    u32 Tell() const { return m_position - m_start; }
    u32 GetLength() const { return m_length; }
    void SetStart(u32 bytes);  // offset of the new start; earlier bytes become inaccessible
    AudioResult EnableDoubleBuffer(u32 bytes);
    u32 GetPercentBuffered() const;
    bool IsStarving() const { return m_isStarving; }  // the reader is waiting for data
    bool WouldBlock(u32 bytes);                       // the bytes are not buffered yet
    bool IsSeekable() const { return m_seekable; }
    const u8 * GetInMemory(u32 position) const {  // null: the file is not in memory, or scrambled
        const u8 * const data = GetMemory();
        return data && m_key.empty() ? data + m_start + position : nullptr;
    }

    virtual Metadata * GetTags() { return nullptr; }

protected:
    // length: in: as passed to Open; out: as found.
    virtual AudioResult OnOpen(const void * name, bool wide, u32 * length) = 0;
    virtual void OnClose() = 0;
    virtual AudioResult OnRead(void * buffer, u32 bytes, u32 * bytesRead) = 0;
    virtual AudioResult OnSeek(u32 position) = 0;
    virtual void OnCancel() {}
    virtual const u8 * GetMemory() const { return nullptr; }

    bool m_seekable = true;

private:
    struct Buffer {
        std::vector<u8> bytes;
        u32 start = 0;        // offset in the underlying file
        u32 filledBytes = 0;  // number of valid bytes
    };
    const Buffer * FindBuffer(u32 position) const;
    AudioResult EnsureBuffered();  // for the current position
    AudioResult FillBuffer(Buffer * buffer, u32 sourcePosition);
    AudioResult ReadUnbuffered(void * buffer, u32 bytes, u32 * bytesRead);
    void ReadAhead();
    void WaitForFill();
    void Descramble(u8 * bytes, u32 count) const;

    bool m_isOpen = false;
    u32 m_length = 0;  // from m_start on
    u32 m_rawLength = 0;
    u32 m_position = 0;  // reading position in the underlying file
    u32 m_start = 0;
    std::vector<u8> m_key;
    Buffer m_buffers[2];
    u32 m_bufferCount = 1;
    u32 m_nextBuffer = 0;                  // next buffer to be filled
    std::atomic<u32> m_sourcePosition{0};  // position of the next OnRead
    AudioResult m_result = RESULT_OK;      // result of the last fill
    std::atomic<bool> m_cancelled{false};
    std::atomic<bool> m_isStarving{false};
    // The thread is filling the next buffer, and uses the underlying file.
    std::atomic<bool> m_isFilling{false};
    HostEvent m_filledEvent;
    ThreadObj m_thread;
};

File * FileCreateDisk();
File * FileCreateMemory(bool copyData = false);  // the name is the data
File * FileCreateUser(const AudioFileCallbacks & callbacks);
struct HttpProxy {
    std::string host;  // empty: none
    u16 port = 0;
    std::string credentials;  // name:password
};
File * FileCreateNet(const HttpProxy & proxy);
bool FileIsUrl(const void * name, bool wide);

}  // namespace qmix
