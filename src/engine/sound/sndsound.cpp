#include "base/rtl/time.h"
#include "engine/sound/sndint.h"
#include <algorithm>
#include <utility>

constexpr u32 MOST_VOICES = 256;

struct LeastFirst {  // whose voice is taken first
    using Key = u32;
    static bool Before(u32 a, u32 b) { return a < b; }
};
static PriQ<CSound, &CSound::inVoices, LeastFirst> s_voices;
static TList<CSound, &CSound::inOneShots> s_oneShots;
static TList<CSound, &CSound::inTicks> s_ticks;
static TList<CSound, &CSound::inLoops> s_loops;

static u32 Priority(u32 flags) {
    static constexpr u32 OF_TYPE[SND_TYPES] = {0, 1, 3, 4, 5};
    constexpr u32 IMPORTANT = 2, LOOPING = 6;
    const u32 type = std::min<u32>(flags & SND_FLAG_TYPE, SND_TYPES - 1);
    if (flags & SND_FLAG_LOOPING) return LOOPING;
    return type <= SND_TYPE_EFFECT && flags & SND_FLAG_IMPORTANT ? IMPORTANT : OF_TYPE[type];
}

// --- Envelopes ----------------------------------------------------------------------------------------

void SndEnvelope::Add(f32 value, u32 ms) {
    if (!keys.empty() && ms < keys.back().ms) return;
    if (keys.empty() && ms) keys.push_back({value, 0});
    keys.push_back({value, ms});
}

f32 SndEnvelope::Advance(u32 ms) {
    if (!VERIFY(!keys.empty())) return 0;
    elapsed += ms;
    while (!IsAtEnd() && keys[cursor + 1].ms <= elapsed) ++cursor;
    if (IsAtEnd()) return keys.back().value;
    const SndKey &from = keys[cursor], &to = keys[cursor + 1];
    return from.value +
           (to.value - from.value) * static_cast<f32>(elapsed - from.ms) / static_cast<f32>(to.ms - from.ms);
}

static constexpr u32 ENVELOPE_FLAGS[SND_ENVELOPES] = {SND_FLAG_VOLUME_ENVELOPE, SND_FLAG_PITCH_ENVELOPE,
                                                      SND_FLAG_PAN_ENVELOPE};

static void SetEnveloped(SndRequest * request, u32 kind, f32 value) {
    if (kind == SND_ENVELOPE_VOLUME)
        request->volumeOffset = static_cast<i32>(value);
    else
        (kind == SND_ENVELOPE_PITCH ? request->pitchScale : request->pan) = value;
}

void CSound::StepEnvelopes() {
    const u32 elapsed = SndGetNow() - envelopeMs;
    if (!voice || elapsed < SndGetQualityRow().stepMs) return;
    envelopeMs = SndGetNow();
    for (u32 kind = 0; kind < SND_ENVELOPES; ++kind) {
        if (!(request.flags & ENVELOPE_FLAGS[kind])) continue;
        SndEnvelope & envelope = request.envelopes[kind];
        const f32 former = kind == SND_ENVELOPE_PITCH ? request.pitchScale : request.pan;
        const f32 value = envelope.Advance(elapsed);
        SetEnveloped(&request, kind, value);
        if (envelope.IsAtEnd()) request.flags &= ~ENVELOPE_FLAGS[kind];
        if (kind == SND_ENVELOPE_VOLUME)
            SendVolume();
        else if (value != former && kind == SND_ENVELOPE_PAN)
            SndGetDevice()->SetPan(voice, value);
        else if (value != former)
            SndGetDevice()->SetFrequency(
                voice, static_cast<u32>(value * static_cast<f32>(SndEntryGetFormat(entry).samplesPerSecond)));
    }
}

// --- Handles ------------------------------------------------------------------------------------------

CSoundHandle::~CSoundHandle() {
    CSound * const played = sound;
    if (!played) return;
    played->Detach();
    played->isDropped = true;  // while it loads nobody knows whether it is a script
    if (played->script || played->request.flags & SND_FLAG_LOOPING) delete played;
}

void CSound::Detach() {
    if (!handle) return;
    handle->sound = nullptr;
    handle = nullptr;
}

// --- A sound ------------------------------------------------------------------------------------------

CSound::CSound(SndEntry * from, CSoundHandle * itsHandle, const SndRequest & asked)
    : request(asked), handle(itsHandle), entry(from), depth(SndScriptsDepth()) {
    if (handle) handle->sound = this;
    SndEntryAddSound(entry, this);
    if (!(request.flags & SND_FLAG_CATEGORY)) request.category = SND_CATEGORY_DEFAULT;
    if (!(request.flags & SND_FLAG_VOLUME)) request.volumeOffset = 0;
    request.flags |= SND_FLAG_CATEGORY;
    if (request.flags & (SND_FLAG_AMPLITUDE | SND_FLAGS_ENVELOPES)) s_ticks.LinkTail(this);
    for (u32 kind = 0; kind < SND_ENVELOPES; ++kind)
        if (request.flags & ENVELOPE_FLAGS[kind])
            SetEnveloped(&request, kind, request.envelopes[kind].Advance(0));
    category = SndCategoryGet(request.category);
    if ((request.flags & SND_FLAG_TYPE) == SND_TYPE_BACKGROUND) request.flags |= category->type;
    request.effectiveVolume = SndEffectiveVolume(request);
    s_voices.Insert(this, Priority(request.flags));
}

CSound::~CSound() {
    Detach();
    SndEntryRemoveSound(entry, this);
    SndScriptsRemove(this);
    if (inVoices.IsLinked()) s_voices.Remove(this);
    if (request.flags & SND_FLAG_COUNTED) --category->playing;
    if (voice) SndGetDevice()->ReleaseSound(voice);
}

bool CSound::IsAlive() const {
    if (request.flags & SND_FLAG_TIMED) return SndGetNow() - startMs < request.durationMs;
    return isSilenced || script || (voice && SndGetDevice()->IsPlaying(voice));
}

bool CSound::IsAudible() {
    if (!(request.flags & SND_FLAG_3D)) return true;
    const Coord3f way = MathSub3(request.position, SndGetListener());
    distanceSq = MathDot3(way, way);
    return distanceSq < SndGetRangeSq(request.flags & SND_FLAG_SCALE ? request.distanceScale : 0);
}

bool CSound::PrepareStream() {
    if (!stream) {
        stream = SndEntryCreateStream(entry);
        request.flags |= SND_FLAG_STREAMING;
        return !stream;  // nothing will come: it cannot start
    }
    if (!stream->IsReady()) return false;
    if (!stream->sound) return true;
    voice = stream->sound;
    SndGetDevice()->AddRefSound(voice);
    SndEntrySetFormat(entry, stream->format);
    return true;
}

bool CSound::TakeVoice() {
    if (!voice) voice = SndEntryCreateVoice(entry);
    return voice;
}

void CSound::Play() {
    isStarted = true;
    request.effectiveVolume = SndEffectiveVolume(request);
    if (request.flags & SND_FLAG_3D) {
        UpdateEnvironment();
        SndMarkListener();
    }
    SndGetDevice()->PlaySound(request, SndEntryGetFormat(entry), voice);
}

// Frees a place for a better sound.
static bool MakeRoom(const CSound * sound) {
    const u32 count = s_voices.Count() - sound->inVoices.IsLinked();
    if (count < MOST_VOICES - 1) return true;
    CSound * const least = s_voices.Head();
    if (least == sound || s_voices.HeadKey() >= Priority(sound->request.flags)) return false;
    delete least;
    return true;
}

bool CSound::Start() {
    startMs = envelopeMs = tickMs = SndGetNow();
    if (SndEntryGetFormat(entry).channels > 1) request.flags &= ~(SND_FLAG_3D | SND_FLAG_MOVING);
    if (request.flags & SND_FLAG_STREAMING && !voice) return false;
    if (request.flags & SND_FLAG_3D && request.flags & SND_FLAG_LOOPING) {
        s_loops.LinkTail(this);
        Silence();
        SndMarkListener();
        return true;  // it is heard when the listener is near
    }
    if (!(request.flags & SND_FLAG_STREAMING) && !IsAudible()) return false;
    if (!MakeRoom(this) || category->playing >= category->limit || !TakeVoice()) return false;
    request.flags |= SND_FLAG_COUNTED;
    ++category->playing;
    if (!(request.flags & SND_FLAG_LOOPING)) s_oneShots.LinkTail(this);
    SndEntryRewindFilter(entry);
    Play();
    return true;
}

void CSound::RunScript(std::shared_ptr<const SndScriptCode> code) {
    s_voices.Remove(this);
    script = std::make_unique<SndScript>(std::move(code), request);
    for (const auto & [key, value] : std::exchange(scriptVars.all, {})) script->SetVar(key, value);
    SndScriptsAdd(this);
}

// A stream plays on, and is not heard: it would have to begin anew.
void CSound::Silence() {
    if (isSilenced) return;
    isSilenced = true;
    if (inVoices.IsLinked()) s_voices.Remove(this);
    if (request.flags & SND_FLAG_STREAMING)
        SendVolume();
    else if (voice)
        SndGetDevice()->ReleaseSound(std::exchange(voice, nullptr));
}

void CSound::Unsilence() {
    if (!isSilenced || !TakeVoice()) return;
    isSilenced = false;
    s_voices.Insert(this, Priority(request.flags));
    if (request.flags & SND_FLAG_STREAMING && isStarted)
        SendVolume();
    else
        Play();
}

void CSound::Stop(u32 fadeMs) {
    if (script) script->Stop(fadeMs);
    if (fadeMs && voice && !isSilenced) SndFadeOut(voice, fadeMs, request.effectiveVolume);
    delete this;
}

void CSound::SetPosition(const Coord3f & position) {
    const Coord3f way = MathSub3(position, request.position);
    if (!(request.flags & SND_FLAG_MOVING) || MathDot3(way, way) < SndGetQualityRow().moveSq) return;
    request.position = position;
    SndMarkListener();
    if (voice) SndGetDevice()->SetPosition(voice, position);
    if (script) script->SetPosition(position);
}

void CSound::SetVolume(f32 volume) {
    request.volume = SndToLevel(volume);
    SendVolume();
    if (script) script->SetVolume(volume);
}

void CSound::SendVolume() {
    const i32 volume = isSilenced ? SND_SILENT : SndEffectiveVolume(request);
    if (std::exchange(request.effectiveVolume, volume) != volume && voice)
        SndGetDevice()->SetVolume(voice, volume);
}

f32 CSound::GetAmplitude() const { return script ? script->GetAmplitude() : SndEntryGetAmplitude(entry); }

void CSound::UpdateEnvironment() {
    SndRoomsOcclude(this);
    SndGetDevice()->SetSoundEnvironment(voice, environment);
}

// --- All sounds ---------------------------------------------------------------------------------------

u32 SndSoundCount(SndStat stat) {
    u32 streams = 0;
    for (u32 i = 0; i < s_voices.Count(); ++i)
        streams += (s_voices.At(i)->request.flags & SND_FLAG_STREAMING) != 0;
    return stat == SND_STAT_STREAMS ? streams : s_voices.Count() - streams;
}

// One that lives is enough for a frame; the next frame begins with the one behind it.
void SndSoundsCheckEnds() {
    while (CSound * const sound = s_oneShots.Head()) {
        if (sound->IsAlive()) return s_oneShots.LinkTail(sound);
        delete sound;
    }
}

// Of each category the nearest are heard.
void SndSoundsAssignVoices() {
    static TArray<CSound *> s_candidates;
    s_candidates.Clear();
    for (CSound * const sound : s_loops) {
        if (sound->IsAudible())
            s_candidates.Add(sound);
        else
            sound->Silence();
    }
    std::sort(s_candidates.begin(), s_candidates.end(), [](const CSound * a, const CSound * b) {
        if (a->category != b->category) return a->category->id < b->category->id;
        return a->distanceSq < b->distanceSq;
    });
    const SndCategory * category = nullptr;
    i32 count = 0;
    for (CSound * const sound : s_candidates) {
        if (std::exchange(category, sound->category) != sound->category) count = 0;
        if (count++ < category->limit)
            sound->Unsilence();
        else
            sound->Silence();
    }
}

void SndSoundsTick() {
    for (CSound * const sound : s_ticks) {
        if (sound->request.flags & SND_FLAGS_ENVELOPES) sound->StepEnvelopes();
        if (sound->request.flags & SND_FLAG_AMPLITUDE && sound->voice) {
            SndEntryTickFilter(sound->entry, std::max(SndGetNow() - sound->tickMs, 1u));
            sound->tickMs = SndGetNow();
        }
        if (!(sound->request.flags & (SND_FLAG_AMPLITUDE | SND_FLAGS_ENVELOPES))) s_ticks.Unlink(sound);
    }
    SndRoomsStartFrame();
    for (u32 i = 0; i < s_voices.Count(); ++i) {
        CSound * const sound = s_voices.At(i);
        if (sound->voice && sound->request.flags & SND_FLAG_3D) sound->UpdateEnvironment();
    }
}

void SndSoundsApplyVolumes() {
    for (u32 i = 0; i < s_voices.Count(); ++i) s_voices.At(i)->SendVolume();
}
void SndSoundsApplyType(SndType type) {
    for (u32 i = 0; i < s_voices.Count(); ++i)
        if ((s_voices.At(i)->request.flags & SND_FLAG_TYPE) == type) s_voices.At(i)->SendVolume();
}

void SndSoundsFadeAll(u32 ms) {
    for (u32 i = 0; i < s_voices.Count(); ++i) {
        const CSound * const sound = s_voices.At(i);
        if (sound->voice && ms) SndFadeOut(sound->voice, ms, sound->request.effectiveVolume);
    }
}

void SndSoundsDestroyAll() {
    while (CSound * const sound = SndScriptsHead()) delete sound;
    SndSoundsReleaseVoices();
}

void SndSoundsReleaseVoices() {
    SndScriptsRestart();
    while (CSound * const sound = s_voices.Head()) delete sound;
    while (CSound * const sound = s_loops.Head()) delete sound;
}
