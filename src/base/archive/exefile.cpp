// Ordinary files: their complete content is in memory, and each write replaces all of it.
#include "base/archive/exeio.h"
#include "base/os/system/ansi.h"
#include "base/os/system/path.h"
#include "base/rtl/log.h"
#include "host/system/file.h"

// Two sizes are kept because an unordered shorter write does not shrink the file at once: 40 bytes
// over a file of 100 leave m_diskSize at 100 and m_logicalSize at 40. The difference tells the
// destructor and ExeFileFlush to cut the rest.
class ExeFile : public ExeFileBase {
public:
    explicit ExeFile(const OpenResult & opened)
        : ExeFileBase(opened, ORDINARY_FILE), m_diskSize(opened.size), m_logicalSize(opened.size) {}
    ~ExeFile() override;
    void OnIoComplete(u32 operation, bool success) override;

    void WriteAt(ExeBuffer * buffer, u64 offset, u32 bytes);
    void Truncate(u64 size);

    // Null until the file is opened with FILE_OPEN_READ or written; ExeFileIsLoaded and
    // ExeFileLock need it.
    ExeBuffer * m_buffer = nullptr;
    u64 m_diskSize;     // size on disk after all pending requests
    u64 m_logicalSize;  // size of the current content
    bool m_failed = false;
};

// A file that became shorter is truncated when it is closed, or earlier by an ordered write or a flush.
ExeFile::~ExeFile() {
    BufferRelease(m_buffer);
    if (m_logicalSize < m_diskSize) m_closeSize = m_logicalSize;
}

// Read errors are left to ExeFileLock, which checks the buffer's status. The first other failure
// sets m_failed for good, so ExeFileWrite rejects later writes and the log gets one message.
void ExeFile::OnIoComplete(u32 operation, bool success) {
    if (success || operation == NOTIFY_FILE_READ || m_failed) return;
    m_failed = true;
    LogMsg(LOG_ERROR, "The file '%S' cannot be written", m_path);
}

void ExeFile::WriteAt(ExeBuffer * buffer, u64 offset, u32 bytes) {
    if (!bytes) return;
    m_diskSize = std::max(m_diskSize, offset + bytes);
    Write(buffer, offset, bytes);
}

void ExeFile::Truncate(u64 size) {
    m_diskSize = size;
    Flush(size);
}

ExeFile * ExeFileOpen(const char16_t * fullPath, u32 flags, u32 * error) {
    ExeLockGuard lock;
    ExeFileBase * openFile;
    ExeFileBase::OpenResult openResult;
    ExeThrottle();
    if (!ExeFileBase::FindOrOpen(fullPath, flags, ExeFileBase::ORDINARY_FILE, &openFile, &openResult, error))
        return nullptr;
    ExeFile * file = openFile ? static_cast<ExeFile *>(openFile) : new ExeFile(openResult);
    if (!(flags & FILE_OPEN_READ) || file->m_buffer) return file;
    // Must come before the cast to u32 below. The reference obtained above is given back, since
    // the caller gets no file.
    if (file->m_logicalSize > MAX_BUFFER_BYTES) {
        file->Release();
        *error = FILE_ERROR_BAD_CONTENT;
        return nullptr;
    }
    // Without a buffer, nothing was written through this object yet, so m_logicalSize is still the
    // size found at opening.
    file->m_buffer = BufferCreate(static_cast<u32>(file->m_logicalSize));
    if (file->m_buffer->bytes) file->Read(file->m_buffer);
    return file;
}

void ExeFileRelease(ExeFile * file) {
    ExeLockGuard lock;
    file->Release();
}

bool ExeFileIsLoaded(ExeFile * file) {
    ExeLockGuard lock;
    return file->m_buffer->op != BufferOp::READING;
}

const void * ExeFileLock(ExeFile * file, u32 * bytes) {
    ExeLockGuard lock;
    ASSERT(file->m_buffer);
    ExeBuffer * buffer = file->m_buffer;
    // This reference becomes the caller's lock. It is taken before the wait, which releases the
    // manager lock: a write may then replace m_buffer, so the code below uses the local pointer.
    BufferAddRef(buffer);
    BufferWait(buffer);
    if (buffer->status != BufferStatus::VALID)
        LogMsgAt(LOG_ERROR, __FILE__, __LINE__, "The file '%S' cannot be read", file->m_path);
    *bytes = buffer->bytes;
    return buffer->Data();
}

// Overwrites the existing part only after the new tail is on disk. The requests for one file are performed in order.
static void WriteOrdered(ExeFile * file, ExeBuffer * buffer) {
    // Still the old size, as ExeFileWrite sets m_logicalSize only after this call.
    const u64 previousBytes = file->m_logicalSize;
    const u32 bytes = buffer->bytes;
    if (bytes <= previousBytes) {
        file->WriteAt(buffer, HOST_FILE_START, bytes);
        if (bytes < previousBytes) file->Truncate(bytes);
        return;
    }
    // The new tail first: after a power cut, the file is never without it.
    const u32 overwrittenBytes = static_cast<u32>(previousBytes);
    // Growing from 100 to 150 bytes writes 50 bytes at offset 100, sets the size to 150, then
    // overwrites the first 100. The tail needs its own buffer because WriteAt only takes an offset
    // in the file.
    ExeBuffer * tail = BufferCopy(buffer->Data() + overwrittenBytes, bytes - overwrittenBytes);
    file->WriteAt(tail, previousBytes, tail->bytes);
    BufferRelease(tail);
    if (!overwrittenBytes) return;
    file->Truncate(bytes);  // a flush with a new size also waits for all writes
    file->WriteAt(buffer, HOST_FILE_START, overwrittenBytes);
}

bool ExeFileWrite(ExeFile * file, const void * data, u32 bytes, bool ordered) {
    ExeBuffer * buffer = BufferCopy(data, bytes);
    ExeLockGuard lock;
    ExeThrottle();
    if (file->m_failed || !file->IsWritable()) {
        BufferRelease(buffer);
        return false;
    }
    // Readers that have locked the old buffer keep the old content.
    BufferReplace(&file->m_buffer, buffer);
    if (ordered)
        WriteOrdered(file, buffer);
    else
        file->WriteAt(buffer, HOST_FILE_START, bytes);
    file->m_logicalSize = bytes;
    return true;
}

bool ExeFileFlush(ExeFile * file) {
    ExeLockGuard lock;
    if (file->m_logicalSize < file->m_diskSize)
        file->Truncate(file->m_logicalSize);
    else
        file->Flush();
    // OnIoComplete sets m_failed, so the result is known only after the last notification.
    // Failures of earlier writes count too.
    file->WaitForLastNotification();
    return !file->m_failed;
}

bool ExeFileDelete(const char16_t * fullPath, u32 * error) {
    ExeLockGuard lock;
    *error = FILE_SUCCESS;
    // One lock covers the check and the deletion, so ExeFileOpen cannot open the file in between.
    if (ExeFileBase::IsOpen(fullPath))
        *error = FILE_ERROR_SHARING;
    else if (!PathDeleteFile(fullPath))
        *error = FILE_ERROR_ACCESS;
    return !*error;
}

u64 ExeFileGetTime(ExeFile * file) { return file->Time(); }

// --- text ---

constexpr char16_t BYTE_ORDER_MARK = 0xFEFF;
constexpr char16_t BYTE_ORDER_MARK_SWAPPED = 0xFFFE;

static ExeBuffer * SwapTextBytes(const u8 * text, u32 bytes) {
    // An odd last byte is dropped (7 bytes become 6), so text[i + 1] stays inside the text.
    ExeBuffer * wideText = BufferCreate(bytes & ~1u);
    for (u32 i = 0; i < wideText->bytes; i += 2) {
        wideText->Data()[i] = text[i + 1];
        wideText->Data()[i + 1] = text[i];
    }
    return wideText;
}

static ExeBuffer * ConvertTextToWide(const void * text, u32 bytes) {
    constexpr u32 MAX_BYTES = MAX_BUFFER_BYTES / sizeof(char16_t) - 2;
    bytes = std::min(bytes, MAX_BYTES);  // text that does not fit is cut off
    // Room for one character per byte, the mark and a terminator: 5 bytes of text need 14.
    ExeBuffer * wideText = BufferCreate((bytes + 2) * sizeof(char16_t));
    auto * wideChars = reinterpret_cast<char16_t *>(wideText->Data());
    wideChars[0] = BYTE_ORDER_MARK;
    const u32 chars = StrFileToWide(wideChars + 1, text, bytes, bytes + 1);
    wideText->bytes = (chars + 1) * sizeof(char16_t);
    return wideText;
}

const char16_t * ExeTextToWide(const void * data, u32 bytes, u32 * textBytes) {
    const auto byteOrderMark = bytes < 2 ? char16_t{0} : MemLoad<char16_t>(data);
    ExeBuffer * wideText;
    // The text already has the wanted form, so the caller's lock stays on the same pointer.
    if (byteOrderMark == BYTE_ORDER_MARK && bytes % sizeof(char16_t) == 0) {
        *textBytes = bytes;
        return static_cast<const char16_t *>(data);
    }
    if (byteOrderMark == BYTE_ORDER_MARK)
        // Drops an incomplete last character, which would overlap the terminator.
        wideText = BufferCopy(data, bytes - 1);
    else if (byteOrderMark == BYTE_ORDER_MARK_SWAPPED)
        wideText = SwapTextBytes(static_cast<const u8 *>(data), bytes);
    else
        wideText = ConvertTextToWide(data, bytes);
    // Must follow the conversion, which still reads from data.
    ExeBufferUnlock(data);
    *textBytes = wideText->bytes;
    return reinterpret_cast<const char16_t *>(wideText->Data());
}
