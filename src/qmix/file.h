// file.h - the bytes behind a sound: on the disk, in memory, from the caller or from a server.
//
// A file is read through a buffer of one block. For a stream it has two, and a thread fills the one while the
// other is read.
#pragma once
#include "qmix/qmix.h"

namespace qmix {

class Metadata;

enum FileOrigin : u32 {
    FILE_BEGIN,
    FILE_CURRENT,
    FILE_BACK
};
constexpr u32 FILE_LENGTH_UNKNOWN = ~0u;

class File {
public:
    virtual ~File() {}

    AudioResult Open(const void * name, u32 lengthHint, bool wide);
    void        Close();   // waits for what is being read
    void        Cancel();  // from any thread: ends a read that waits
    // RESULT_FILE_END when fewer came than were asked for; these are there.
    AudioResult Read(void * buffer, u32 bytes, u32 * bytesRead);
    AudioResult Seek(i64 offset, FileOrigin origin = FILE_BEGIN);
    u32         Tell() const;
    u32         GetLength() const { return m_length; }
    void        SetStart(u32 bytes);  // what lies before is never seen
    AudioResult EnableDoubleBuffer(u32 bytes);
    u32         GetPercentBuffered() const;
    bool        IsStarving() const;  // the reader waits for the thread

    virtual Metadata * GetTags() { return nullptr; }

protected:
    virtual AudioResult OnOpen(const void * name, bool wide, u32 * length) = 0;
    virtual void        OnClose() = 0;
    virtual AudioResult OnRead(void * buffer, u32 bytes, u32 * bytesRead) = 0;
    virtual AudioResult OnSeek(u32 position) = 0;
    virtual void        OnCancel() {}

    SystemI * m_system = nullptr;
    u32       m_length = 0;
    bool      m_seekable = true;

private:
    struct Buffer;
    Buffer * m_buffer = nullptr;
    u32      m_position = 0;
    u32      m_start = 0;
};

File * FileCreateDisk(SystemI * system);
File * FileCreateMemory(SystemI * system);  // the name is the data
File * FileCreateUser(SystemI * system, const AudioFileCallbacks & callbacks);
File * FileCreateNet(SystemI * system);

}  // namespace qmix
