// loader.h - opens sounds on a thread of its own, one after the other, for callers who do not wait.
#pragma once
#include "qmix/sound.h"
#include <deque>

namespace qmix {

class SoundLoader {
public:
    explicit SoundLoader(SystemI * system) : m_system(system) {}
    ~SoundLoader();  // what was not opened yet has failed

    void Add(SoundI * sound, const void * nameOrData, u32 mode, const AudioExtraInfo * info);
    void Remove(SoundI * sound);  // it is not opened any more; waits when that has begun
    void SetFile(File * file);    // the loader's own thread: what it may wait for

private:
    struct Request {
        SoundI * sound;
        std::vector<char16_t> name;  // of either kind of characters, or the data; empty: what follows
        const void * data;
        u32 mode;
        bool hasInfo;
        AudioExtraInfo info;
    };
    void Load();

    SystemI * m_system;
    CritSect m_lock;
    std::deque<Request> m_requests;
    SoundI * m_current = nullptr;
    File * m_file = nullptr;  // that the current one is opening
    bool m_given = false;     // nobody wants the current one any more
    HostEvent m_done;
    ThreadObj m_thread;
};

}  // namespace qmix
