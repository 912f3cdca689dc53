/*
 * Plays a recorded file into an event context. Attach opens and locks the file and checks its
 * header; Feed then hands all entries to EventPostStream in one call. Any failure in Attach is
 * only logged and leaves the size at 0, so the first Feed already reports the end.
 */
#include "engine/event/evtplayback.h"
#include "base/archive/file.h"
#include "base/rtl/log.h"
#include "base/rtl/product.h"
#include "base/rtl/str.h"
#include "engine/event/evtrecord.h"
#include <utility>

// The first call of Feed queues the complete file, up to the first invalid entry; the second call ends the playback.
// An unreadable file, or one from another build, has no entries.
class CEventPlaybackFile final : public EventPlaybackSource {
public:
    explicit CEventPlaybackFile(const char16_t * path) { StrCopy(m_path, path, ArrayLength(m_path)); }
    ~CEventPlaybackFile() override {
        // The data is unlocked before its file is closed.
        if (m_data) FileUnlock(m_file, m_data);
        HandleCloseSafe(m_file);
    }

    void Attach(EventContext * context) override {
        m_context = context;
        EventSetUnpaced(context);  // plays at full speed
        m_file = FileOpen(m_path, FILE_OPEN_READ);
        if (!m_file) return LogMsg(LOG_ERROR, "Failed to open playback file '%S'", m_path);
        u32 bytes;
        m_data = FileLock(m_file, &bytes);
        const u8 * cursor = static_cast<const u8 *>(m_data);
        const u8 * end = cursor + bytes;
        u32 fileBuild;
        // Moves the cursor behind the header, where the entries begin. On failure, a build number
        // other than 0 means a recording of another build, and 0 a file that is no recording.
        if (EventRecordReadHeader(&cursor, end, &fileBuild)) {
            m_entries = cursor;
            m_bytes = static_cast<u32>(end - cursor);
        } else if (fileBuild) {
            LogMsg(LOG_ERROR, "Incorrect build id for playback file '%S': found %u, expected %u", m_path,
                   fileBuild, ProductGetBuild());
        } else {
            LogMsg(LOG_ERROR, "Invalid playback file '%S'", m_path);
        }
    }

    bool Feed(u32) override {
        // Sets the size to 0 while reading it, so the next call returns false. The first one also
        // does if no byte was consumed.
        const u32 bytes = std::exchange(m_bytes, 0);
        return bytes && EventPostStream(m_context, m_entries, bytes);
    }

private:
    char16_t m_path[260];
    EventContext * m_context = nullptr;
    HFile m_file = nullptr;
    const void * m_data = nullptr;
    // Points into m_data, so it is valid only while the file is locked.
    const u8 * m_entries = nullptr;
    u32 m_bytes = 0;
};

EventPlaybackSource * EventPlaybackFileCreate(const char16_t * path) { return new CEventPlaybackFile(path); }
