// file.h - the bytes behind a sound: on the disk, in memory, from the caller or from a server.
//
// A file is read through a buffer of one block. For a stream it has two, and a thread of its own fills the one
// while the other is read. One thread reads at a time; Cancel comes from any.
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
    virtual ~File() {}  // after Close, which every kind calls itself

    // Once. length: of memory, or as much as is to be seen; 0: all. key: each byte is descrambled by it; null: none.
    AudioResult Open(const void * name, u32 length, bool wide, const char * key = nullptr);
    void Close();   // waits for what is being read
    void Cancel();  // from any thread: ends a read that waits
    // RESULT_FILE_END when fewer came than were asked for; these are there.
    AudioResult Read(void * buffer, u32 bytes, u32 * bytesRead);
    AudioResult Seek(i64 offset, FileOrigin origin = FILE_BEGIN);  // behind the end: to the end
    u32 Tell() const { return m_position - m_start; }
    u32 GetLength() const { return m_length; }
    void SetStart(u32 bytes);  // counted as Seek does; what lies before is never seen
    AudioResult EnableDoubleBuffer(u32 bytes);
    u32 GetPercentBuffered() const;
    bool IsStarving() const { return m_starving; }  // the reader waits for the thread
    bool WouldBlock(u32 bytes);                     // so many are not there yet
    bool IsSeekable() const { return m_seekable; }
    const u8 * FindInMemory(u32 position) const {  // null: it lies elsewhere
        const u8 * const data = GetMemory();
        return data && m_key.empty() ? data + m_start + position : nullptr;
    }

    virtual Metadata * GetTags() { return nullptr; }

protected:
    // length: comes with what Open was given, leaves with what there is.
    virtual AudioResult OnOpen(const void * name, bool wide, u32 * length) = 0;
    virtual void OnClose() = 0;
    virtual AudioResult OnRead(void * buffer, u32 bytes, u32 * bytesRead) = 0;
    virtual AudioResult OnSeek(u32 position) = 0;
    virtual void OnCancel() {}
    virtual const u8 * GetMemory() const { return nullptr; }

    bool m_seekable = true;

private:
    struct Part {  // of the buffer
        std::vector<u8> bytes;
        u32 start = 0;  // in the device's bytes
        u32 fill = 0;
    };
    const Part * FindPart(u32 position) const;
    AudioResult EnsureBuffered();  // the byte at the position is in the buffer
    AudioResult FillPart(Part * part, u32 from);
    AudioResult ReadUnbuffered(void * buffer, u32 bytes, u32 * bytesRead);
    void ReadAhead();
    void WaitForFill();
    void Descramble(u8 * bytes, u32 count) const;

    bool m_open = false;
    u32 m_length = 0;  // from the start on
    u32 m_rawLength = 0;
    u32 m_position = 0;  // of the reader, in the device's bytes
    u32 m_start = 0;
    std::vector<u8> m_key;
    Part m_parts[2];
    u32 m_partCount = 1;
    u32 m_nextPart = 0;                    // that is filled next
    std::atomic<u32> m_devicePosition{0};  // where the device reads on
    AudioResult m_result = RESULT_OK;      // of the last fill
    std::atomic<bool> m_cancelled{false};
    std::atomic<bool> m_starving{false};
    std::atomic<bool> m_filling{false};  // the thread has the next part and the device
    HostEvent m_filled;
    ThreadObj m_thread;
};

File * FileCreateDisk();
File * FileCreateMemory(bool copies);  // the name is the data
File * FileCreateUser(const AudioFileCallbacks & callbacks);
struct HttpProxy {
    std::string host;  // empty: none
    u16 port = 0;
    std::string credentials;  // name:password
};
File * FileCreateNet(const HttpProxy & proxy);
bool FileIsUrl(const void * name, bool wide);

}  // namespace qmix
