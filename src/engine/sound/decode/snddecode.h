// snddecode.h - the thread that makes samples of files, so that the game never waits for them.
//
// It works off tasks, a little of each in turn: a whole file becomes one device sound, a long one or the music
// plug-in's fills a device sound that plays round and round, and a voice fades away. Who has asked keeps the task,
// and looks now and then whether it is ready. Who drops it needs it no more: the thread gives up on it.
//
//     SndTaskRef task = SndDecodeWhole(file, flags, nullptr);  // takes the file
//     ...
//     if (task->IsReady()) device->DuplicateSound(task->sound);  // null: the file holds no sound
#pragma once
#include "base/archive/file.h"
#include "engine/sound/device/snddevice.h"
#include <memory>

class SndFilter;

class SndTask {
public:
    virtual ~SndTask() noexcept(false);

    bool IsReady() const { return m_isReady; }  // then the rest stays as it is

    SndDeviceSound * sound = nullptr;  // belongs to the task
    u32 bytes = 0;
    SndWaveFormat format = {};

protected:
    friend struct SndTaskQueue;
    virtual bool Run() = 0;  // false: it is done
    virtual u32 GetIntervalMs() const = 0;

    std::atomic<bool> m_isWanted = true;
    std::atomic<bool> m_isReady = false;
};
using SndTaskRef = std::shared_ptr<SndTask>;

void SndDecodeStart();  // when the device is there
void SndDecodeStop();   // what is left undone stays so

bool SndShouldStream(const void * data, u32 bytes, u32 flags);
SndTaskRef SndDecodeWhole(HFile file, u32 flags, const std::shared_ptr<SndFilter> & filter);
SndTaskRef SndDecodeStream(HFile file, u32 flags, const std::shared_ptr<SndFilter> & filter);
SndTaskRef SndDecodePlugin(u32 instance);
void SndFadeOut(SndDeviceSound * sound, u32 ms, i32 volume);  // from this volume; keeps the sound meanwhile
u32 SndDecodesRunning();                                      // of whole files
void SndDecodeSetSteps(u32 frames);                           // of a file, before others have their turn
