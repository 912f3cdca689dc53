#include "base/archive/file.h"
#include "base/rtl/log.h"
#include "engine/sound/decode/composer.h"
#include "engine/sound/sndint.h"
#include <algorithm>
#include <string>
#include <utility>

enum class MusicState : u8 {
    OPENING,
    LOADING,
    PLAYING,
    ENDED,
};

struct Music {
    TLink link;
    u32 id = 0;  // 0 once nobody knows it any more
    std::u16string name;
    SndRequest request;
    MusicState state = MusicState::OPENING;
    SndTaskRef task;
    u32 instance = 0;  // of the plug-in
    SndDeviceSound * voice = nullptr;
    u32 fadeMs = 1000;
    u32 stepMs = 0;

    ~Music() {
        ComposerStop(instance);
        if (voice) SndGetDevice()->ReleaseSound(voice);
    }
};

static TList<Music, &Music::link> s_music;  // the first is heard, the others wait
static u32 s_lastId;
static ComposerParams s_params;

static Music * Find(u32 id) {
    for (Music * const music : s_music)
        if (id && music->id == id) return music;
    return nullptr;
}

static void SendVolume(Music * music) {
    const i32 volume = SndEffectiveVolume(music->request);
    if (std::exchange(music->request.effectiveVolume, volume) != volume && music->voice)
        SndGetDevice()->SetVolume(music->voice, volume);
}

// What is in the device sound is enough for the fade; the next piece begins meanwhile.
static void Stop(Music * music) {
    if (SndDeviceSound * const voice = std::exchange(music->voice, nullptr)) {
        if (SndGetDevice()->IsPlaying(voice))
            SndFadeOut(voice, music->fadeMs, music->request.effectiveVolume);
        SndGetDevice()->ReleaseSound(voice);
    }
    music->task.reset();
    ComposerStop(std::exchange(music->instance, 0));
    music->state = MusicState::ENDED;
}

// --- One piece ----------------------------------------------------------------------------------------

static void Open(Music * music) {
    music->state = MusicState::LOADING;
    if (!(music->request.flags & SND_FLAG_OWN_MUSIC)) {
        if ((music->instance = ComposerStart(&s_params))) {
            music->request.volumeOffset = ComposerGetVolume(music->instance);
            music->task = SndDecodePlugin(music->instance);
            return;
        }
    }
    u32 error;
    const HFile file = FileOpen(music->name.c_str(), FILE_OPEN_READ, &error);
    if (file) {
        music->task = SndDecodeStream(file, 0, nullptr);
        return;
    }
    char16_t name[MAX_PATH];
    FileRefGetName(music->name.c_str(), name, MAX_PATH);
    LogMsg(LOG_ERROR, "Music '%S' failed to open (%d)", name, error);
    music->state = MusicState::ENDED;
}

static void Start(Music * music) {
    if (!music->task->IsReady()) return;
    if (!music->task->sound) return Stop(music);
    music->voice = music->task->sound;
    SndGetDevice()->AddRefSound(music->voice);
    if (music->request.flags & SND_FLAG_VOLUME_ENVELOPE)
        music->request.volumeOffset =
            static_cast<i32>(music->request.envelopes[SND_ENVELOPE_VOLUME].Advance(0));
    music->request.effectiveVolume = SndEffectiveVolume(music->request);
    SndGetDevice()->PlaySound(music->request, music->task->format, music->voice);
    music->stepMs = SndGetNow();
    music->state = MusicState::PLAYING;
}

static void Play(Music * music) {
    constexpr u32 STEP_MS = 50;
    const u32 elapsed = SndGetNow() - music->stepMs;
    if (elapsed >= STEP_MS && music->request.flags & SND_FLAG_VOLUME_ENVELOPE) {
        SndEnvelope & envelope = music->request.envelopes[SND_ENVELOPE_VOLUME];
        music->stepMs = SndGetNow();
        music->request.volumeOffset = static_cast<i32>(envelope.Advance(elapsed));
        if (envelope.IsAtEnd()) music->request.flags &= ~SND_FLAG_VOLUME_ENVELOPE;
        SendVolume(music);
    }
    if (!SndGetDevice()->IsPlaying(music->voice)) Stop(music);
}

void SndMusicUpdate() {
    Music * const music = s_music.Head();
    if (!music) return;
    switch (music->state) {
    case MusicState::OPENING: return Open(music);
    case MusicState::LOADING: return Start(music);
    case MusicState::PLAYING: return Play(music);
    case MusicState::ENDED: break;
    }
    delete music;
    while (!s_music.IsEmpty() && s_music.Head() != s_music.Tail())
        delete s_music.Head();  // the last one asked for wins
}

// --- All ----------------------------------------------------------------------------------------------

u32 SndMusicOpen(const char16_t * filename, const SndRequest & request) {
    if (SndIsDisabled()) return 0;
    if (Music * const current = s_music.Head())
        if (!(current->request.flags & SND_FLAG_PATIENT)) Stop(current);
    Music * const music = new Music;
    if (!++s_lastId) ++s_lastId;
    music->id = s_lastId;
    music->name = filename;
    music->request = request;
    music->request.flags |= SND_FLAG_STREAMING | SND_FLAG_CATEGORY;
    music->request.category = SND_CATEGORY_MUSIC;
    s_music.LinkTail(music);
    return music->id;
}

void SndMusicClose(u32 id) {
    Music * const music = Find(id);
    if (!music) return;
    music->id = 0;
    Stop(music);
}
bool SndMusicIsAlive(u32 id) { return Find(id); }

void SndMusicSetVolume(u32 id, f32 volume) {
    Music * const music = Find(id);
    if (!music) return;
    music->request.volume = SndToLevel(volume);
    SendVolume(music);
}
void SndMusicApplyVolume() {
    if (!s_music.IsEmpty()) SendVolume(s_music.Head());
}

void SndMusicStopAll() {
    while (!s_music.IsEmpty() && s_music.Tail() != s_music.Head()) delete s_music.Tail();
    if (!s_music.IsEmpty()) Stop(s_music.Head());
}
void SndMusicFadeAll(u32 ms) {
    constexpr u32 LONGEST = 3500;
    if (!s_music.IsEmpty()) s_music.Head()->fadeMs = std::min(ms, LONGEST);
    SndMusicStopAll();
}
void SndMusicDestroyAll() {
    while (!s_music.IsEmpty()) delete s_music.Head();
}

// --- For the plug-in ----------------------------------------------------------------------------------

void SndMusicSetPluginValues(i32 first, i32 second, i32 third) {
    s_params.values[0] = first;
    s_params.values[1] = second;
    s_params.values[2] = third;
}
void SndMusicOnVar(u32 key, i32 value) {
    if (key == SND_VAR_MUSIC_MODE) s_params.mode = value;
    if (key == SND_VAR_MUSIC_STATE) s_params.state = value;
}
