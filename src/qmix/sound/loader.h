// loader.h - a thread that opens AUDIO_NONBLOCKING sounds one after the other.
#pragma once
#include "qmix/sound.h"
#include <deque>

namespace qmix {

class SoundLoader {
public:
    explicit SoundLoader(SystemI * system) : m_system(system) {}
    ~SoundLoader();  // pending sounds fail with RESULT_FILE_CANCELLED

    void Add(SoundI * sound, const void * nameOrData, u32 mode, const AudioExtraInfo * info);
    void Remove(SoundI * sound);  // cancels the request; waits if the sound is being opened
    void SetFile(File * file);    // called by the loader thread: a file that may have to be cancelled

private:
    struct Request {
        SoundI * sound;
        std::vector<char16_t> copy;  // of the name in either encoding, or of the data; empty: use nameOrData
        const void * nameOrData;
        u32 mode;
        bool hasInfo;
        AudioExtraInfo info;
    };
    void LoadRequests();

    SystemI * m_system;
    CritSect m_lock;
    std::deque<Request> m_requests;
    SoundI * m_currentSound = nullptr;
    File * m_currentFile = nullptr;  // being opened for the current sound
    bool m_isCancelled = false;      // the current sound is no longer needed
    HostEvent m_doneEvent;
    ThreadObj m_thread;
};

}  // namespace qmix
