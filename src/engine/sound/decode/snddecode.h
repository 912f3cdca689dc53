// snddecode.h - the decode thread. It decodes sound files and fills streams, so that the game never waits for them.
//
// The thread runs a queue of tasks, each for a short time per pass. A task decodes a whole file into a device sound,
// streams a file or the music plug-in through a looping device sound, or fades a sound out. The caller keeps the
// returned reference and checks IsReady from time to time. Releasing the reference cancels the task.
//
//     DecodeTaskRef task = SndDecodeFile(file, flags, nullptr);  // takes ownership of the file
//     ...
//     if (task->IsReady()) device->DuplicateSound(task->sound);  // sound: null if decoding has failed
#pragma once
#include "base/archive/file.h"
#include "engine/sound/device/snddevice.h"
#include <memory>

class SndFilter;

enum DecodeTaskResult : bool {
    TASK_ENDED,
    TASK_CONTINUES,
};

class DecodeTask {
public:
    virtual ~DecodeTask() noexcept(false);

    bool IsReady() const { return m_isReady; }  // after that, the members below are constant

    SndDeviceSound * sound = nullptr;  // owned by the task
    u32 bytes = 0;
    SndWaveFormat format = {};

protected:
    friend struct DecodeTaskQueue;
    virtual DecodeTaskResult Run() = 0;
    virtual u32 GetIntervalMs() const = 0;

    std::atomic<bool> m_isReferenced = true;
    std::atomic<bool> m_isReady = false;
};
using DecodeTaskRef = std::shared_ptr<DecodeTask>;

void SndDecodeThreadStart();  // requires an initialised device
void SndDecodeThreadStop();   // drops all tasks; unfinished ones never become ready

bool SndShouldStream(const void * data, u32 bytes, u32 flags);
DecodeTaskRef SndDecodeFile(HFile file, u32 flags, const std::shared_ptr<SndFilter> & filter);
DecodeTaskRef SndStreamFile(HFile file, u32 flags = 0, const std::shared_ptr<SndFilter> & filter = nullptr);
DecodeTaskRef SndStreamPlugin(u32 instance);
void SndFadeOut(SndDeviceSound * sound, u32 durationMs, i32 startVolume);  // adds a reference until the end
u32 SndGetActiveDecodeCount();                                             // without streams
void SndDecodeSetFramesPerPass(u32 frames);  // MP3 frames of a file until the next task runs
