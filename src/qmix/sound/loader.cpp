/*
 * Opens sounds on a thread of its own so that the caller of Add need not wait. Add queues a
 * request and wakes the thread, which takes requests from the front until none is left. The lock
 * guards the queue, the current sound and file, and the cancel flag, but is not held while a sound
 * loads. Remove and the destructor can therefore cancel the file that is being opened.
 */
#include "qmix/sound/loader.h"
#include "host/system/text.h"
#include "qmix/system.h"
#include <algorithm>
#include <cstring>

namespace qmix {

void SoundLoader::Add(SoundI * sound, const void * nameOrData, u32 mode, const AudioExtraInfo * info) {
    Request request = {sound, {}, nameOrData, mode, info != nullptr, info ? *info : AudioExtraInfo()};
    usize bytes = 0;  // size of the data to copy
    // The caller may free its name or data once Add returns, so both are copied. Memory used in
    // place and user data keep the caller's pointer.
    if (mode & AUDIO_MEMORY)
        bytes = info ? info->length : 0;
    else if (mode & AUDIO_WIDE_NAME)
        bytes = (TextLength(static_cast<const char16_t *>(nameOrData)) + 1) * sizeof(char16_t);
    else if (!(mode & (AUDIO_MEMORY_IN_PLACE | AUDIO_USER_DATA)))
        bytes = std::strlen(static_cast<const char *>(nameOrData)) + 1;
    // Rounds up to whole units: 5 bytes need 3. Units of char16_t also give a wide name the right
    // alignment.
    request.copy.resize((bytes + 1) / sizeof(char16_t));
    if (bytes) std::memcpy(request.copy.data(), nameOrData, bytes);
    // Must come before the request is queued, or it could overwrite the final state set by the
    // loader thread.
    sound->openState = SOUND_LOADING;
    {
        const CritSectGuard guard(&m_lock);
        m_requests.push_back(std::move(request));
    }
    const auto load = [](void * param) { static_cast<SoundLoader *>(param)->LoadRequests(); };
    if (!m_thread.IsRunning()) m_thread.Start("QMIX loader thread", load, this, ON_WAKE_ONLY, THREAD_NORMAL);
    m_thread.Wake();
}

SoundLoader::~SoundLoader() {
    {
        const CritSectGuard guard(&m_lock);
        for (const Request & request : m_requests) {
            request.sound->openResult = RESULT_FILE_CANCELLED;
            request.sound->openState = SOUND_FAILED;
        }
        m_requests.clear();
        // Covers a sound whose file is not known yet: SetFile will cancel it on arrival.
        m_isCancelled = true;
        if (m_currentFile) m_currentFile->Cancel();
    }
    // Outside the lock, which the loader thread needs to finish its current sound.
    m_thread.Stop();
}

void SoundLoader::LoadRequests() {
    for (;;) {
        Request request;
        {
            const CritSectGuard guard(&m_lock);
            if (m_requests.empty()) return;
            request = std::move(m_requests.front());
            m_requests.pop_front();
            // Set under the same lock that takes the request from the queue, so Remove finds a
            // sound either there or here.
            m_currentSound = request.sound;
            m_isCancelled = false;
        }
        SoundI & sound = *request.sound;
        // Points into the request, which must therefore live until the sound is loaded.
        const void * const nameOrData = request.copy.empty() ? request.nameOrData : request.copy.data();
        const AudioExtraInfo * const info = request.hasInfo ? &request.info : nullptr;
        const AudioResult result = m_system->LoadSound(&sound, nameOrData, request.mode, info, this);
        sound.openResult = result;
        sound.openState = result ? SOUND_FAILED : SOUND_READY;
        // The sound is still the current one here, so a Remove from another thread waits until the
        // callback has returned.
        if (info && info->onOpened) info->onOpened(&sound, result);
        const CritSectGuard guard(&m_lock);
        m_currentSound = nullptr;
        m_currentFile = nullptr;
        m_doneEvent.Set();
    }
}

// The file must be replaced here before it is destroyed, because Remove and the destructor call
// Cancel on it.
void SoundLoader::SetFile(File * file) {
    const CritSectGuard guard(&m_lock);
    m_currentFile = file;
    if (m_isCancelled && file) file->Cancel();
}

void SoundLoader::Remove(SoundI * sound) {
    {
        const CritSectGuard guard(&m_lock);
        std::erase_if(m_requests, [&](const Request & request) { return request.sound == sound; });
        if (m_currentSound != sound) return;
        m_isCancelled = true;
        if (m_currentFile) m_currentFile->Cancel();
    }
    // The event may announce the end of another sound, so the current one is checked again each
    // time. The wait holds no lock, as the loader thread needs it to report the end.
    for (;;) {
        {
            const CritSectGuard guard(&m_lock);
            if (m_currentSound != sound) return;
        }
        m_doneEvent.Wait(HOST_INFINITE);
    }
}

}  // namespace qmix
