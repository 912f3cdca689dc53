#include "qmix/file.h"
#include "host/system/file.h"
#include "host/system/text.h"
#include <algorithm>
#include <cstring>

namespace qmix {

AudioResult File::Open(const void * name, u32 length, bool wide, const char * key) {
    constexpr usize KEY_BYTES = 32;
    const u32 maxLength = length;
    if (key) m_key.assign(key, key + std::min(std::strlen(key), KEY_BYTES));
    const AudioResult result = OnOpen(name, wide, &length);
    if (result) return result;
    m_isOpen = true;
    m_rawLength = length;
    m_length = maxLength ? std::min(maxLength, length) : length;
    m_buffers[0].bytes.resize(FILE_BLOCK_BYTES);
    return RESULT_OK;
}

void File::Close() {
    if (!m_isOpen) return;
    Cancel();
    m_thread.Stop();
    m_isFilling = false;
    m_isOpen = false;
    OnClose();
    for (Buffer & buffer : m_buffers) buffer = {};
}

void File::Cancel() {
    m_cancelled = true;
    OnCancel();
}

void File::SetStart(u32 bytes) {
    m_start += bytes;
    if (m_length != FILE_LENGTH_UNKNOWN) m_length -= std::min(bytes, m_length);
    m_position = std::max(m_position, m_start);
}

u32 File::GetPercentBuffered() const {
    const u32 bufferedBytes = m_sourcePosition - std::min<u32>(m_position, m_sourcePosition);
    return std::min(bufferedBytes * 100 /
                        (m_bufferCount * std::max<u32>(static_cast<u32>(m_buffers[0].bytes.size()), 1)),
                    100u);
}

const File::Buffer * File::FindBuffer(u32 position) const {
    for (u32 i = 0; i < m_bufferCount; ++i) {
        if (m_isFilling && i == m_nextBuffer) continue;
        const Buffer & buffer = m_buffers[i];
        if (position >= buffer.start && position - buffer.start < buffer.filledBytes) return &buffer;
    }
    return nullptr;
}

bool File::WouldBlock(u32 bytes) {
    if (!m_isFilling) return false;
    const Buffer * const buffer = FindBuffer(m_position);
    return !buffer || buffer->start + buffer->filledBytes - m_position < bytes;
}

void File::WaitForFill() {
    m_isStarving = m_isFilling.load();
    while (m_isFilling) m_filledEvent.Wait(HOST_INFINITE);
    m_isStarving = false;
}

AudioResult File::FillBuffer(Buffer * buffer, u32 sourcePosition) {
    buffer->start = sourcePosition;
    buffer->filledBytes = 0;
    if (sourcePosition != m_sourcePosition) {
        const AudioResult result = OnSeek(sourcePosition);
        if (result) return result;
        m_sourcePosition = sourcePosition;
    }
    AudioResult result = RESULT_OK;
    while (buffer->filledBytes < buffer->bytes.size() && !result && !m_cancelled) {
        u32 bytesRead = 0;
        result = OnRead(buffer->bytes.data() + buffer->filledBytes,
                        static_cast<u32>(buffer->bytes.size()) - buffer->filledBytes, &bytesRead);
        if (!bytesRead && !result) result = RESULT_FILE_END;
        buffer->filledBytes += bytesRead;
        m_sourcePosition += bytesRead;
    }
    return m_cancelled ? RESULT_FILE_CANCELLED : result;
}

// Fills the next buffer, on the file's own thread.
void File::ReadAhead() {
    if (!m_isFilling) return;
    m_result = FillBuffer(&m_buffers[m_nextBuffer], m_sourcePosition);
    m_isFilling = false;
    m_filledEvent.Set();
}

AudioResult File::EnsureBuffered() {
    for (;;) {
        const Buffer * const buffer = FindBuffer(m_position);
        if (buffer) {
            // Check m_isFilling first: the other members are only valid after the thread has finished.
            if (m_bufferCount == 2 && !m_isFilling && !m_result &&
                buffer->start + buffer->filledBytes == m_sourcePosition) {
                m_nextBuffer = buffer == &m_buffers[0];
                m_isFilling = true;
                m_thread.Wake();
            }
            return RESULT_OK;
        }
        if (m_isFilling) {
            WaitForFill();
            continue;
        }
        if (m_cancelled) return RESULT_FILE_CANCELLED;
        if (m_result && m_result != RESULT_FILE_END) return m_result;
        const u32 blockBytes = static_cast<u32>(m_buffers[0].bytes.size());
        const u32 sourcePosition =
            m_seekable ? m_position - m_position % blockBytes : m_sourcePosition.load();
        if (!m_seekable && (m_result || m_position < sourcePosition))
            return m_result ? m_result : RESULT_FILE_NO_SEEK;
        Buffer * const next = &m_buffers[m_nextBuffer];
        m_nextBuffer = (m_nextBuffer + 1) % m_bufferCount;
        m_result = FillBuffer(next, sourcePosition);
        if (m_result == RESULT_FILE_END && m_length == FILE_LENGTH_UNKNOWN)
            m_length = m_sourcePosition - m_start;  // now the length is known
        if (next->filledBytes == 0 || (m_seekable && m_position - sourcePosition >= next->filledBytes))
            return m_result ? m_result : RESULT_FILE_END;
    }
}

void File::Descramble(u8 * bytes, u32 count) const {
    for (u32 i = 0; i < count && !m_key.empty(); ++i) {
        const u32 value = bytes[i] ^ m_key[(m_position + i) % m_key.size()];
        u32 reversed = 0;
        for (u32 bit = 0; bit < 8; ++bit) reversed |= (value >> bit & 1) << (7 - bit);
        bytes[i] = static_cast<u8>(reversed);
    }
}

// Complete blocks are read directly into the caller's buffer.
AudioResult File::ReadUnbuffered(void * buffer, u32 bytes, u32 * bytesRead) {
    if (m_position != m_sourcePosition) {
        const AudioResult result = OnSeek(m_position);
        if (result) return result;
        m_sourcePosition = m_position;
    }
    const AudioResult result = OnRead(buffer, bytes, bytesRead);
    m_sourcePosition += *bytesRead;
    return result ? result : *bytesRead ? RESULT_OK : RESULT_FILE_END;
}

AudioResult File::Read(void * buffer, u32 bytes, u32 * bytesRead) {
    u32 read = 0;
    if (!bytesRead) bytesRead = &read;
    *bytesRead = 0;
    if (!buffer) return RESULT_BAD_ARGUMENT;
    AudioResult result = RESULT_OK;
    if (m_length != FILE_LENGTH_UNKNOWN) {
        const u32 remaining = m_start + m_length - std::min(m_position, m_start + m_length);
        if (bytes > remaining) result = RESULT_FILE_END;
        bytes = std::min(bytes, remaining);
    }
    for (u8 * dest = static_cast<u8 *>(buffer); bytes;) {
        u32 count = 0;
        AudioResult readResult = RESULT_OK;
        const u32 blockBytes = static_cast<u32>(m_buffers[0].bytes.size());
        if (m_bufferCount == 1 && m_seekable && bytes > blockBytes && !FindBuffer(m_position)) {
            readResult = ReadUnbuffered(dest, bytes - bytes % blockBytes, &count);
        } else {
            readResult = EnsureBuffered();
            const Buffer * const source = readResult ? nullptr : FindBuffer(m_position);
            if (source) {
                const u32 offset = m_position - source->start;
                count = std::min(bytes, source->filledBytes - offset);
                std::memcpy(dest, source->bytes.data() + offset, count);
            }
        }
        Descramble(dest, count);
        m_position += count;
        *bytesRead += count;
        dest += count;
        bytes -= count;
        if (readResult) return readResult;
    }
    return result;
}

AudioResult File::Seek(i64 offset, FileOrigin origin) {
    if (origin == FILE_END && m_length == FILE_LENGTH_UNKNOWN) return RESULT_FILE_NO_SEEK;
    const i64 start = m_start, end = start + m_length;
    const i64 newPosition =
        std::clamp((origin == FILE_BEGIN     ? start
                    : origin == FILE_CURRENT ? m_position
                                             : end) +
                       offset,
                   start, m_length == FILE_LENGTH_UNKNOWN ? i64{FILE_LENGTH_UNKNOWN} - 1 : end);
    const u32 position = static_cast<u32>(newPosition);
    if (!m_seekable && position != m_position) {
        WaitForFill();
        const u32 blockBytes = static_cast<u32>(m_buffers[0].bytes.size());
        if (!FindBuffer(position) &&
            (position < m_sourcePosition || position - m_sourcePosition >= blockBytes))
            return RESULT_FILE_NO_SEEK;
    }
    m_position = position;
    return RESULT_OK;
}

AudioResult File::EnableDoubleBuffer(u32 bytes) {
    if (!m_isOpen) return RESULT_NOT_CREATED;
    if (m_bufferCount == 2) return RESULT_OK;
    const u32 blockBytes = std::max(bytes / FILE_BLOCK_BYTES, 1u) * FILE_BLOCK_BYTES;
    for (Buffer & buffer : m_buffers) buffer.bytes.resize(blockBytes);  // keeps the data
    const auto fill = [](void * param) { static_cast<File *>(param)->ReadAhead(); };
    if (!m_thread.Start("QMIX file thread", fill, this, ON_WAKE_ONLY, THREAD_URGENT))
        return RESULT_OUT_OF_MEMORY;
    m_bufferCount = 2;
    m_nextBuffer = 1;
    const AudioResult result = EnsureBuffered();
    return result == RESULT_FILE_END ? RESULT_OK : result;
}

// --- kinds of files -------------------------------------------------------------------------------------

class FileDisk : public File {
public:
    ~FileDisk() override { Close(); }

protected:
    AudioResult OnOpen(const void * name, bool wide, u32 * length) override {
        char16_t path[HOST_PATH_CHARS];
        if (wide) {
            const char16_t * const text = static_cast<const char16_t *>(name);
            const usize chars = TextLength(text);
            if (chars >= HOST_PATH_CHARS) return RESULT_BAD_ARGUMENT;
            std::copy_n(text, chars + 1, path);
        } else {
            const char * const text = static_cast<const char *>(name);
            if (std::strlen(text) >= HOST_PATH_CHARS) return RESULT_BAD_ARGUMENT;
            TextFromUtf8(path, HOST_PATH_CHARS, text);
        }
        u64 bytes = 0;
        m_file = HostFileOpen(path, HOST_FILE_READ | HOST_FILE_SHARE_READ | HOST_FILE_SHARE_WRITE);
        if (!m_file || !HostFileGetSize(m_file, &bytes)) {
            const u32 error = HostError();
            OnClose();
            const bool isMissing = error == HOST_ERROR_FILE_NOT_FOUND || error == HOST_ERROR_PATH_NOT_FOUND ||
                                   error == HOST_ERROR_INVALID_NAME;
            return isMissing ? RESULT_FILE_NOT_FOUND : RESULT_FILE_ERROR;
        }
        *length = static_cast<u32>(std::min<u64>(bytes, FILE_LENGTH_UNKNOWN - 1));
        m_offset = 0;
        return RESULT_OK;
    }
    void OnClose() override {
        if (m_file) HostFileClose(m_file);
        m_file = nullptr;
    }
    AudioResult OnRead(void * buffer, u32 bytes, u32 * bytesRead) override {
        *bytesRead = static_cast<u32>(HostFileRead(m_file, m_offset, buffer, bytes));
        m_offset += *bytesRead;
        return *bytesRead == bytes ? RESULT_OK : HostError() ? RESULT_FILE_ERROR : RESULT_FILE_END;
    }
    AudioResult OnSeek(u32 position) override {
        m_offset = position;
        return RESULT_OK;
    }

private:
    HostFile * m_file = nullptr;
    u32 m_offset = 0;
};

class FileMemory : public File {
public:
    explicit FileMemory(bool copyData) : m_copyData(copyData) {}
    ~FileMemory() override { Close(); }

protected:
    AudioResult OnOpen(const void * name, bool, u32 * length) override {
        m_data = static_cast<const u8 *>(name);  // for files in memory, the name is their data
        m_bytes = m_data ? *length : 0;
        if (m_copyData && m_bytes) {
            m_copy.assign(m_data, m_data + m_bytes);
            m_data = m_copy.data();
        }
        m_offset = 0;
        *length = m_bytes;
        return RESULT_OK;
    }
    void OnClose() override {}
    const u8 * GetMemory() const override { return m_data; }
    AudioResult OnRead(void * buffer, u32 bytes, u32 * bytesRead) override {
        *bytesRead = std::min(bytes, m_bytes - m_offset);
        if (*bytesRead) std::memcpy(buffer, m_data + m_offset, *bytesRead);
        m_offset += *bytesRead;
        return *bytesRead < bytes ? RESULT_FILE_END : RESULT_OK;
    }
    AudioResult OnSeek(u32 position) override {
        m_offset = std::min(position, m_bytes);
        return RESULT_OK;
    }

private:
    const bool m_copyData;
    std::vector<u8> m_copy;
    const u8 * m_data = nullptr;
    u32 m_bytes = 0;
    u32 m_offset = 0;
};

class FileUser : public File {
public:
    explicit FileUser(const AudioFileCallbacks & callbacks) : m_callbacks(callbacks) {}
    ~FileUser() override { Close(); }

protected:
    AudioResult OnOpen(const void * name, bool wide, u32 * length) override {
        *length = 0;
        return m_callbacks.open(name, wide, length, &m_handle, &m_userData);
    }
    void OnClose() override { m_callbacks.close(m_handle, m_userData); }
    AudioResult OnRead(void * buffer, u32 bytes, u32 * bytesRead) override {
        const AudioResult result = m_callbacks.read(m_handle, buffer, bytes, bytesRead, m_userData);
        *bytesRead = std::min(*bytesRead, bytes);
        return result;
    }
    AudioResult OnSeek(u32 position) override { return m_callbacks.seek(m_handle, position, m_userData); }

private:
    AudioFileCallbacks m_callbacks;
    void * m_handle = nullptr;
    void * m_userData = nullptr;
};

File * FileCreateDisk() { return new FileDisk; }
File * FileCreateMemory(bool copyData) { return new FileMemory(copyData); }
File * FileCreateUser(const AudioFileCallbacks & callbacks) { return new FileUser(callbacks); }

}  // namespace qmix
