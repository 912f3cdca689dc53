#include "base/rtl/time.h"
#include "engine/sound/sndint.h"
#include <algorithm>
#include <utility>

constexpr u32 MAX_VOICES = 256;

struct LowestPriorityFirst {
    using Key = u32;
    static bool Before(u32 a, u32 b) { return a < b; }
};
static PriQ<CSound, &CSound::voiceLink, LowestPriorityFirst> s_voiceQueue;
static TList<CSound, &CSound::oneShotLink> s_oneShots;
static TList<CSound, &CSound::updateLink> s_soundsToUpdate;
static TList<CSound, &CSound::loopLink> s_positionedLoops;

static u32 GetVoicePriority(u32 flags) {
    static constexpr u32 TYPE_PRIORITIES[SND_NUM_TYPES] = {0, 1, 3, 4, 5};
    constexpr u32 IMPORTANT_PRIORITY = 2, LOOPING_PRIORITY = 6;
    const u32 type = std::min<u32>(flags & SND_TYPE_MASK, SND_NUM_TYPES - 1);
    if (flags & SND_FLAG_LOOPING) return LOOPING_PRIORITY;
    return type <= SND_TYPE_EFFECT && flags & SND_FLAG_IMPORTANT ? IMPORTANT_PRIORITY : TYPE_PRIORITIES[type];
}

// --- Envelopes ----------------------------------------------------------------------------------------

void SndEnvelope::AddKey(f32 value, u32 timeMs) {
    if (!keys.empty() && timeMs < keys.back().timeMs) return;
    if (keys.empty() && timeMs) keys.push_back({value, 0});
    keys.push_back({value, timeMs});
}

f32 SndEnvelope::Advance(u32 deltaMs) {
    if (!VERIFY(!keys.empty())) return 0;
    elapsedMs += deltaMs;
    while (!IsAtEnd() && keys[keyIndex + 1].timeMs <= elapsedMs) ++keyIndex;
    if (IsAtEnd()) return keys.back().value;
    const SndEnvelopeKey &from = keys[keyIndex], &to = keys[keyIndex + 1];
    return from.value + (to.value - from.value) * static_cast<f32>(elapsedMs - from.timeMs) /
                            static_cast<f32>(to.timeMs - from.timeMs);
}

static constexpr u32 ENVELOPE_FLAGS[SND_NUM_ENVELOPES] = {SND_FLAG_VOLUME_ENVELOPE, SND_FLAG_PITCH_ENVELOPE,
                                                          SND_FLAG_PAN_ENVELOPE};

static void ApplyEnvelopeValue(SndPlayRequest * request, u32 kind, f32 value) {
    if (kind == SND_ENVELOPE_VOLUME)
        request->volumeOffset = static_cast<i32>(value);
    else
        (kind == SND_ENVELOPE_PITCH ? request->pitchScale : request->pan) = value;
}

void CSound::UpdateEnvelopes() {
    const u32 elapsedMs = SndGetNow() - lastEnvelopeUpdateMs;
    if (!voice || elapsedMs < SndGetQualitySettings().fadeIntervalMs) return;
    lastEnvelopeUpdateMs = SndGetNow();
    for (u32 kind = 0; kind < SND_NUM_ENVELOPES; ++kind) {
        if (!(request.flags & ENVELOPE_FLAGS[kind])) continue;
        SndEnvelope & envelope = request.envelopes[kind];
        const f32 oldValue = kind == SND_ENVELOPE_PITCH ? request.pitchScale : request.pan;
        const f32 value = envelope.Advance(elapsedMs);
        ApplyEnvelopeValue(&request, kind, value);
        if (envelope.IsAtEnd()) request.flags &= ~ENVELOPE_FLAGS[kind];
        if (kind == SND_ENVELOPE_VOLUME)
            UpdateVoiceVolume();
        else if (value != oldValue && kind == SND_ENVELOPE_PAN)
            SndGetDevice()->SetPan(voice, value);
        else if (value != oldValue)
            SndGetDevice()->SetFrequency(
                voice, static_cast<u32>(value * static_cast<f32>(SndCacheGetFormat(entry).samplesPerSecond)));
    }
}

// --- Handles ------------------------------------------------------------------------------------------

CSoundHandle::~CSoundHandle() {
    CSound * const heldSound = sound;
    if (!heldSound) return;
    heldSound->Detach();
    heldSound->isHandleClosed = true;  // the cache deletes it if its file turns out to be a script
    if (heldSound->script || heldSound->request.flags & SND_FLAG_LOOPING) delete heldSound;
}

void CSound::Detach() {
    if (!handle) return;
    handle->sound = nullptr;
    handle = nullptr;
}

// --- CSound -------------------------------------------------------------------------------------------

CSound::CSound(SndCacheEntry * cacheEntry, CSoundHandle * ownHandle, const SndPlayRequest & playRequest)
    : request(playRequest), handle(ownHandle), entry(cacheEntry), nestingDepth(SndScriptsGetNestingDepth()) {
    if (handle) handle->sound = this;
    SndCacheAddSound(entry, this);
    if (!(request.flags & SND_FLAG_CATEGORY)) request.category = SND_CATEGORY_DEFAULT;
    if (!(request.flags & SND_FLAG_VOLUME)) request.volumeOffset = 0;
    request.flags |= SND_FLAG_CATEGORY;
    if (request.flags & (SND_FLAG_AMPLITUDE | SND_ENVELOPE_MASK)) s_soundsToUpdate.LinkTail(this);
    for (u32 kind = 0; kind < SND_NUM_ENVELOPES; ++kind)
        if (request.flags & ENVELOPE_FLAGS[kind])
            ApplyEnvelopeValue(&request, kind, request.envelopes[kind].Advance(0));
    category = SndCategoryGet(request.category);
    if ((request.flags & SND_TYPE_MASK) == SND_TYPE_BACKGROUND) request.flags |= category->type;
    request.effectiveVolume = SndEffectiveVolume(request);
    s_voiceQueue.Insert(this, GetVoicePriority(request.flags));
}

CSound::~CSound() {
    Detach();
    SndCacheRemoveSound(entry, this);
    SndScriptsRemove(this);
    if (voiceLink.IsLinked()) s_voiceQueue.Remove(this);
    if (request.flags & SND_FLAG_COUNTED) --category->playingSounds;
    if (voice) SndGetDevice()->ReleaseSound(voice);
}

bool CSound::IsAlive() const {
    if (request.flags & SND_FLAG_TIMED) return SndGetNow() - startMs < request.durationMs;
    return isSilenced || script || (voice && SndGetDevice()->IsPlaying(voice));
}

bool CSound::CheckAudible() {
    if (!(request.flags & SND_FLAG_3D)) return true;
    const Coord3f delta = MathSub3(request.position, SndGetListenerPos());
    listenerDistanceSq = MathDot3(delta, delta);
    return listenerDistanceSq <
           SndGetAudibleRangeSq(request.flags & SND_FLAG_SCALE ? request.distanceScale : 0);
}

bool CSound::PrepareStream() {
    if (!streamTask) {
        streamTask = SndCacheCreateStream(entry);
        request.flags |= SND_FLAG_STREAMING;
        return !streamTask;  // without a file it has already failed
    }
    if (!streamTask->IsReady()) return false;  // not finished yet
    if (!streamTask->sound) return true;       // finished, but failed
    voice = streamTask->sound;
    SndGetDevice()->AddRefSound(voice);
    SndCacheSetFormat(entry, streamTask->format);
    return true;
}

bool CSound::AcquireVoice() {
    if (!voice) voice = SndCacheCreateVoice(entry);
    return voice;
}

void CSound::Play() {
    hasStarted = true;
    request.effectiveVolume = SndEffectiveVolume(request);
    if (request.flags & SND_FLAG_3D) {
        UpdateEnvironment();
        SndMarkListenerDirty();
    }
    SndGetDevice()->PlaySound(request, SndCacheGetFormat(entry), voice);
}

// If all voices are in use, deletes a sound with a lower priority. False: there is none.
static bool EnsureFreeVoice(const CSound * sound) {
    const u32 otherSounds = s_voiceQueue.Count() - sound->voiceLink.IsLinked();
    if (otherSounds < MAX_VOICES - 1) return true;
    CSound * const victim = s_voiceQueue.Head();
    if (victim == sound || s_voiceQueue.HeadKey() >= GetVoicePriority(sound->request.flags)) return false;
    delete victim;
    return true;
}

bool CSound::Start() {
    startMs = lastEnvelopeUpdateMs = lastAmplitudeUpdateMs = SndGetNow();
    if (SndCacheGetFormat(entry).channels > 1) request.flags &= ~(SND_FLAG_3D | SND_FLAG_MOVING);
    if (request.flags & SND_FLAG_STREAMING && !voice) return false;
    if (request.flags & SND_FLAG_3D && request.flags & SND_FLAG_LOOPING) {
        s_positionedLoops.LinkTail(this);
        Silence();
        SndMarkListenerDirty();
        return true;  // SndSoundsAssignVoices plays it when the listener is in range
    }
    if (!(request.flags & SND_FLAG_STREAMING) && !CheckAudible()) return false;
    if (!EnsureFreeVoice(this) || category->playingSounds >= category->soundLimit || !AcquireVoice())
        return false;
    request.flags |= SND_FLAG_COUNTED;
    ++category->playingSounds;
    if (!(request.flags & SND_FLAG_LOOPING)) s_oneShots.LinkTail(this);
    SndCacheResetAmplitude(entry);
    Play();
    return true;
}

void CSound::RunScript(std::shared_ptr<const SndScriptCode> code) {
    s_voiceQueue.Remove(this);
    script = std::make_unique<SndScript>(std::move(code), request);
    for (const auto & [key, value] : std::exchange(scriptVars.entries, {})) script->SetVar(key, value);
    SndScriptsAdd(this);
}

// A stream keeps its voice and plays at volume 0. Otherwise it would have to start from the beginning.
void CSound::Silence() {
    if (isSilenced) return;
    isSilenced = true;
    if (voiceLink.IsLinked()) s_voiceQueue.Remove(this);
    if (request.flags & SND_FLAG_STREAMING)
        UpdateVoiceVolume();
    else if (voice)
        SndGetDevice()->ReleaseSound(std::exchange(voice, nullptr));
}

void CSound::Unsilence() {
    if (!isSilenced || !AcquireVoice()) return;
    isSilenced = false;
    s_voiceQueue.Insert(this, GetVoicePriority(request.flags));
    if (request.flags & SND_FLAG_STREAMING && hasStarted)
        UpdateVoiceVolume();
    else
        Play();
}

void CSound::Stop(u32 fadeMs) {
    if (script) script->Stop(fadeMs);
    if (fadeMs && voice && !isSilenced) SndFadeOut(voice, fadeMs, request.effectiveVolume);
    delete this;
}

void CSound::SetPosition(const Coord3f & position) {
    const Coord3f delta = MathSub3(position, request.position);
    if (!(request.flags & SND_FLAG_MOVING) ||
        MathDot3(delta, delta) < SndGetQualitySettings().moveThresholdSq)
        return;
    request.position = position;
    SndMarkListenerDirty();
    if (voice) SndGetDevice()->SetPosition(voice, position);
    if (script) script->SetPosition(position);
}

void CSound::SetVolume(f32 volume) {
    request.volume = SndGainToMillibels(volume);
    UpdateVoiceVolume();
    if (script) script->SetVolume(volume);
}

void CSound::UpdateVoiceVolume() {
    const i32 volume = isSilenced ? SND_SILENT : SndEffectiveVolume(request);
    if (std::exchange(request.effectiveVolume, volume) != volume && voice)
        SndGetDevice()->SetVolume(voice, volume);
}

f32 CSound::GetAmplitude() const { return script ? script->GetAmplitude() : SndCacheGetAmplitude(entry); }

void CSound::UpdateEnvironment() {
    SndEnvUpdateSound(this);
    SndGetDevice()->SetSoundEnvironment(voice, environment);
}

// --- Updates and operations on all sounds -------------------------------------------------------------

u32 SndGetVoiceCount(SndStat stat) {
    u32 streams = 0;
    for (u32 i = 0; i < s_voiceQueue.Count(); ++i)
        streams += (s_voiceQueue.At(i)->request.flags & SND_FLAG_STREAMING) != 0;
    return stat == SND_STAT_STREAMS ? streams : s_voiceQueue.Count() - streams;
}

// Deletes sounds that have ended, until it finds one that still plays. The next frame continues after it.
void SndCheckOneShots() {
    while (CSound * const sound = s_oneShots.Head()) {
        if (sound->IsAlive()) return s_oneShots.LinkTail(sound);
        delete sound;
    }
}

// Looping 3D sounds: in each category, those nearest to the listener get the voices.
void SndSoundsAssignVoices() {
    static TArray<CSound *> s_candidates;
    s_candidates.Clear();
    for (CSound * const sound : s_positionedLoops) {
        if (sound->CheckAudible())
            s_candidates.Add(sound);
        else
            sound->Silence();
    }
    std::sort(s_candidates.begin(), s_candidates.end(), [](const CSound * a, const CSound * b) {
        if (a->category != b->category) return a->category->id < b->category->id;
        return a->listenerDistanceSq < b->listenerDistanceSq;
    });
    const SndCategory * category = nullptr;
    i32 soundsInCategory = 0;
    for (CSound * const sound : s_candidates) {
        if (std::exchange(category, sound->category) != sound->category) soundsInCategory = 0;
        if (soundsInCategory++ < category->soundLimit)
            sound->Unsilence();
        else
            sound->Silence();
    }
}

void SndSoundsUpdate() {
    for (CSound * const sound : s_soundsToUpdate) {
        if (sound->request.flags & SND_ENVELOPE_MASK) sound->UpdateEnvelopes();
        if (sound->request.flags & SND_FLAG_AMPLITUDE && sound->voice) {
            SndCacheUpdateAmplitude(sound->entry, std::max(SndGetNow() - sound->lastAmplitudeUpdateMs, 1u));
            sound->lastAmplitudeUpdateMs = SndGetNow();
        }
        if (!(sound->request.flags & (SND_FLAG_AMPLITUDE | SND_ENVELOPE_MASK)))
            s_soundsToUpdate.Unlink(sound);
    }
    SndOcclusionFrameStart();
    for (u32 i = 0; i < s_voiceQueue.Count(); ++i) {
        CSound * const sound = s_voiceQueue.At(i);
        if (sound->voice && sound->request.flags & SND_FLAG_3D) sound->UpdateEnvironment();
    }
}

void SndSoundsUpdateVolumes() {
    for (u32 i = 0; i < s_voiceQueue.Count(); ++i) s_voiceQueue.At(i)->UpdateVoiceVolume();
}
void SndSoundsUpdateTypeVolume(SndType type) {
    for (u32 i = 0; i < s_voiceQueue.Count(); ++i)
        if ((s_voiceQueue.At(i)->request.flags & SND_TYPE_MASK) == type)
            s_voiceQueue.At(i)->UpdateVoiceVolume();
}

void SndSoundsFadeAll(u32 ms) {
    for (u32 i = 0; i < s_voiceQueue.Count(); ++i) {
        const CSound * const sound = s_voiceQueue.At(i);
        if (sound->voice && ms) SndFadeOut(sound->voice, ms, sound->request.effectiveVolume);
    }
}

void SndSoundsDestroyAll() {
    while (CSound * const sound = SndScriptsGetFirst()) delete sound;
    SndSoundsReleaseForReinit();
}

void SndSoundsReleaseForReinit() {
    SndScriptsRestart();
    while (CSound * const sound = s_voiceQueue.Head()) delete sound;
    while (CSound * const sound = s_positionedLoops.Head()) delete sound;
}
