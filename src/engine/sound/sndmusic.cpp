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
    u32 id = 0;  // 0 after SndMusicClose
    std::u16string filename;
    SndPlayRequest request;
    MusicState state = MusicState::OPENING;
    DecodeTaskRef decodeTask;
    u32 pluginInstance = 0;
    SndDeviceSound * voice = nullptr;
    u32 fadeOutMs = 1000;
    u32 lastEnvelopeUpdateMs = 0;

    ~Music() {
        SndPluginStop(pluginInstance);
        if (voice) SndGetDevice()->ReleaseSound(voice);
    }
};

static TList<Music, &Music::link> s_musicQueue;  // the first one plays, the others are queued
static u32 s_lastMusicId;
static MusicPluginParams s_pluginParams;

static Music * FindMusic(u32 id) {
    for (Music * const music : s_musicQueue)
        if (id && music->id == id) return music;
    return nullptr;
}

static void UpdateVoiceVolume(Music * music) {
    const i32 volume = SndEffectiveVolume(music->request);
    if (std::exchange(music->request.effectiveVolume, volume) != volume && music->voice)
        SndGetDevice()->SetVolume(music->voice, volume);
}

// The device buffers about four seconds, enough for the longest fade. So decoding ends, and the next piece can start.
static void StopMusic(Music * music) {
    if (SndDeviceSound * const voice = std::exchange(music->voice, nullptr)) {
        if (SndGetDevice()->IsPlaying(voice))
            SndFadeOut(voice, music->fadeOutMs, music->request.effectiveVolume);
        SndGetDevice()->ReleaseSound(voice);
    }
    music->decodeTask.reset();
    SndPluginStop(std::exchange(music->pluginInstance, 0));
    music->state = MusicState::ENDED;
}

// --- Playback -----------------------------------------------------------------------------------------

static void OpenMusic(Music * music) {
    music->state = MusicState::LOADING;
    if (!(music->request.flags & SND_FLAG_NO_PLUGIN)) {
        if ((music->pluginInstance = SndPluginStart(&s_pluginParams))) {
            music->request.volumeOffset = SndPluginGetVolume(music->pluginInstance);
            music->decodeTask = SndStreamPlugin(music->pluginInstance);
            return;
        }
    }
    u32 error;
    const HFile file = FileOpen(music->filename.c_str(), FILE_OPEN_READ, &error);
    if (file) {
        music->decodeTask = SndStreamFile(file);
        return;
    }
    char16_t name[MAX_PATH];
    FileRefGetName(music->filename.c_str(), name, MAX_PATH);
    LogMsg(LOG_ERROR, "Music '%S' failed to open (%d)", name, error);
    music->state = MusicState::ENDED;
}

static void UpdateLoading(Music * music) {
    if (!music->decodeTask->IsReady()) return;
    if (!music->decodeTask->sound) return StopMusic(music);
    music->voice = music->decodeTask->sound;
    SndGetDevice()->AddRefSound(music->voice);
    if (music->request.flags & SND_FLAG_VOLUME_ENVELOPE)
        music->request.volumeOffset =
            static_cast<i32>(music->request.envelopes[SND_ENVELOPE_VOLUME].Advance(0));
    music->request.effectiveVolume = SndEffectiveVolume(music->request);
    SndGetDevice()->PlaySound(music->request, music->decodeTask->format, music->voice);
    music->lastEnvelopeUpdateMs = SndGetNow();
    music->state = MusicState::PLAYING;
}

static void UpdatePlaying(Music * music) {
    constexpr u32 ENVELOPE_INTERVAL_MS = 50;
    const u32 elapsedMs = SndGetNow() - music->lastEnvelopeUpdateMs;
    if (elapsedMs >= ENVELOPE_INTERVAL_MS && music->request.flags & SND_FLAG_VOLUME_ENVELOPE) {
        SndEnvelope & envelope = music->request.envelopes[SND_ENVELOPE_VOLUME];
        music->lastEnvelopeUpdateMs = SndGetNow();
        music->request.volumeOffset = static_cast<i32>(envelope.Advance(elapsedMs));
        if (envelope.IsAtEnd()) music->request.flags &= ~SND_FLAG_VOLUME_ENVELOPE;
        UpdateVoiceVolume(music);
    }
    if (!SndGetDevice()->IsPlaying(music->voice)) StopMusic(music);
}

void SndMusicUpdate() {
    Music * const music = s_musicQueue.Head();
    if (!music) return;
    switch (music->state) {
    case MusicState::OPENING: return OpenMusic(music);
    case MusicState::LOADING: return UpdateLoading(music);
    case MusicState::PLAYING: return UpdatePlaying(music);
    case MusicState::ENDED: break;
    }
    delete music;
    while (!s_musicQueue.IsEmpty() && s_musicQueue.Head() != s_musicQueue.Tail())
        delete s_musicQueue.Head();  // only the latest request plays
}

// --- Interface ----------------------------------------------------------------------------------------

u32 SndMusicOpen(const char16_t * filename, const SndPlayRequest & request) {
    if (SndIsDisabled()) return 0;
    if (Music * const currentMusic = s_musicQueue.Head())
        if (!(currentMusic->request.flags & SND_FLAG_NO_INTERRUPT)) StopMusic(currentMusic);
    Music * const music = new Music;
    if (!++s_lastMusicId) ++s_lastMusicId;
    music->id = s_lastMusicId;
    music->filename = filename;
    music->request = request;
    music->request.flags |= SND_FLAG_STREAMING | SND_FLAG_CATEGORY;
    music->request.category = SND_CATEGORY_MUSIC;
    s_musicQueue.LinkTail(music);
    return music->id;
}

void SndMusicClose(u32 id) {
    Music * const music = FindMusic(id);
    if (!music) return;
    music->id = 0;
    StopMusic(music);
}
bool SndMusicIsAlive(u32 id) { return FindMusic(id); }

void SndMusicSetVolume(u32 id, f32 volume) {
    Music * const music = FindMusic(id);
    if (!music) return;
    music->request.volume = SndGainToMillibels(volume);
    UpdateVoiceVolume(music);
}
void SndMusicUpdateVolume() {
    if (!s_musicQueue.IsEmpty()) UpdateVoiceVolume(s_musicQueue.Head());
}

void SndMusicStopAll() {
    while (!s_musicQueue.IsEmpty() && s_musicQueue.Tail() != s_musicQueue.Head()) delete s_musicQueue.Tail();
    if (!s_musicQueue.IsEmpty()) StopMusic(s_musicQueue.Head());
}
void SndMusicFadeOutAll(u32 ms) {
    constexpr u32 MAX_FADE_MS = 3500;
    if (!s_musicQueue.IsEmpty()) s_musicQueue.Head()->fadeOutMs = std::min(ms, MAX_FADE_MS);
    SndMusicStopAll();
}
void SndMusicDestroyAll() {
    while (!s_musicQueue.IsEmpty()) delete s_musicQueue.Head();
}

// --- Plug-in parameters -------------------------------------------------------------------------------

void SndMusicSetPluginValues(i32 first, i32 second, i32 third) {
    s_pluginParams.values[0] = first;
    s_pluginParams.values[1] = second;
    s_pluginParams.values[2] = third;
}
void SndMusicOnGlobalVar(u32 key, i32 value) {
    if (key == SND_VAR_MUSIC_MODE) s_pluginParams.mode = value;
    if (key == SND_VAR_MUSIC_STATE) s_pluginParams.state = value;
}
