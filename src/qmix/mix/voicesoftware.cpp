/*
 * Plays voices in software, either audibly through the mixer graph or as a mere position that
 * advances with time. An audible voice is a chain of units: a wave table or resampler feeds the
 * source unit, then an optional lowpass, the added effects and the head, which a channel group
 * reads. Allocation wires the chain, starting activates it, and stopping silences it before taking
 * it apart. The play state inside the wave table is shared with the mixer, so changes to it are
 * made under the graph lock. Emulated voices have no units and are moved by periodic updates. Both
 * kinds are offered to the system through an output that has voices but no drivers.
 */
#include "qmix/mix/voicesoftware.h"
#include "qmix/effect/effect.h"
#include "qmix/mix/dspcodec.h"
#include <algorithm>
#include <cmath>

namespace qmix {

// Builds the permanent part of the chain, which is reused by each sound the voice plays. The
// connection to a channel group follows on allocation.
AudioResult VoiceSoftware::Init(u32 newIndex, SystemI * newSystem, Output * output) {
    Voice::Init(newIndex, newSystem, output);
    m_head = std::make_unique<DSPFilter>(newSystem, nullptr);
    m_source = std::make_unique<DSPFilter>(newSystem, nullptr);
    m_wave = std::make_unique<DSPWaveTable>(newSystem);
    m_head->SetName("QMIX Channel DSPHead Unit");
    m_wave->SetName("QMIX WaveTable Unit");
    // An idle unit is skipped by its reader, so the voice is silent until Start.
    m_head->SetIdle(true);
    m_source->SetActive(true);
    m_source->AddInput(m_wave.get());
    DSPI * lowpass = nullptr;
    // The filter is created only if a flag asks for it. If its creation fails, the voice goes on
    // without one, which is why later code tests m_lowpass.
    if (system->flags & (AUDIO_INIT_OCCLUSION_LOWPASS | AUDIO_INIT_REAR_LOWPASS) &&
        !system->CreateDsp(DSP_LOWPASS_SIMPLE, &lowpass)) {
        m_lowpass.reset(lowpass);
        lowpass->SetActive(true);
        m_head->AddInput(lowpass);
        return lowpass->AddInput(m_source.get());
    }
    return m_head->AddInput(m_source.get());
}

// Muffles sounds that are occluded or behind the listener.
void VoiceSoftware::SetLowpass(f32 directGain) {
    constexpr f32 MAX_CUTOFF = 22050;
    constexpr u32 CUTOFF_PARAMETER = 0;
    const SystemSettings & settings = system->settings;
    f32 cutoff = MAX_CUTOFF;
    if (system->flags & AUDIO_INIT_REAR_LOWPASS) {
        // The settings hold full cone angles, while m_angle is measured from the axis, hence the
        // halves.
        const f32 inside = settings.rearInsideAngle / 2, outside = settings.rearOutsideAngle / 2;
        // 0 inside the inner cone, 1 outside the outer one. With cones of 180 and 360, an angle of
        // 135 gives (135 - 90) / (180 - 90) = 0.5. The minimum divisor of 1 avoids dividing by
        // zero when both cones are equal.
        const f32 fraction = std::clamp((m_angle - inside) / std::max(outside - inside, 1.0f), 0.0f, 1.0f);
        // Moves from the maximum towards the rear cutoff. With a fraction of 0.5, a level3D of 1
        // and a rear cutoff of 2050, the result is 22050 - 10000 = 12050.
        cutoff += channel->level3D * fraction * (settings.rearCutoff - MAX_CUTOFF);
    }
    const bool hasNoEffect = directGain >= 1 && cutoff >= MAX_CUTOFF;
    m_lowpass->SetBypass(hasNoEffect);
    // The lower of the two cutoffs wins. The direct gain counts squared: 0.5 limits the cutoff to
    // a quarter of the maximum, about 5512.
    if (!hasNoEffect)
        m_lowpass->SetParameter(CUTOFF_PARAMETER, std::min(cutoff, directGain * directGain * MAX_CUTOFF));
}

void VoiceSoftware::Close() {
    // Null before Init and after an earlier Close, so closing twice does nothing.
    if (!m_head) return;
    Stop();
    // Every unit is detached before the first is destroyed, as they are connected to one another
    // and queued changes hold plain pointers to them.
    m_head->Detach();
    m_source->Detach();
    m_wave->Detach();
    if (m_lowpass) m_lowpass->Detach();
    m_lowpass.reset();
    m_head.reset();
    m_source.reset();
    m_wave.reset();
}

AudioResult VoiceSoftware::AllocSound(SoundI * newSound) {
    // A null sound or another kind of sound gives null here and is refused below.
    const SampleSoftware * const sample = dynamic_cast<SampleSoftware *>(newSound);
    if (!sample || !channel || !channel->group || !m_head) return RESULT_BAD_FORMAT;
    BeginPlay();
    sound = newSound;
    // These belong to the previous sound and would otherwise affect the new one until the next
    // update.
    m_directLevel = 1;
    m_angle = 0;
    minFrequency = -maxFrequency;  // also plays backwards
    // Queued ahead of the connection to the group at the end; the other way round it would drop
    // that one too.
    m_head->DisconnectOutputs();
    {
        const CritSectGuard guard(&system->graph.lock);
        // Clears what the last sound left behind, such as position and delays, before the voice's
        // own values are copied.
        m_wave->play = {};
        m_wave->play.sample = sample;
        m_wave->play.mode = mode;
        m_wave->play.loopCount = loopCount;
        m_wave->play.loopStart = loopStart;
        m_wave->play.loopLength = loopLength;
    }
    const bool isCompressed = sample->mode & AUDIO_COMPRESSED;
    // For compressed sounds the codec produces the samples, so the wave table is kept out of the
    // mix. It still holds the play state, which the codec shares.
    m_wave->SetIdle(isCompressed);
    if (isCompressed) {
        // Overrides the negative limit above, so SetFrequency clamps reverse rates to 0.
        minFrequency = 0;
        m_resampler = std::make_unique<DSPCodec>(system, &m_wave->play);
        m_resampler->SetActive(true);
        m_source->AddInput(m_resampler.get());
    }
    // The group reads the head. m_connection is usable immediately for volume and levels, although
    // the graph connects it later.
    return channel->group->unit->AddInput(m_head.get(), &m_connection);
}

AudioResult VoiceSoftware::AllocDsp(DSPI * unit) {
    if (!unit || !channel || !channel->group || !m_head) return RESULT_BAD_ARGUMENT;
    BeginPlay();
    dsp = unit;
    m_angle = 0;
    minFrequency = 0;
    m_head->DisconnectOutputs();
    {
        const CritSectGuard guard(&system->graph.lock);
        // Without a sample, the state serves just to give the resampler its speed and delays.
        m_wave->play = {};
    }
    m_wave->SetIdle(true);
    m_resampler = std::make_unique<DSPResampler>(system, &m_wave->play);
    m_resampler->SetActive(true);
    // The resampler sits between the unit and the source, so that a frequency can be applied to
    // generated sound as well.
    m_resampler->AddInput(unit);
    m_source->AddInput(m_resampler.get());
    // The unit may have gone idle in earlier use, and IsPlaying would then report the end at once.
    unit->SetIdle(false);
    return channel->group->unit->AddInput(m_head.get(), &m_connection);
}

AudioResult VoiceSoftware::Start() {
    // Stays inactive for a voice that plays a unit, where sound is null.
    m_wave->SetActive(sound);
    if (dsp) dsp->SetActive(true);
    m_head->SetIdle(false);
    // A voice started while paused stays inactive until SetPaused releases it.
    m_head->SetActive(!(flags & VOICE_PAUSED));
    m_source->SetActive(!(flags & VOICE_PAUSED));
    return RESULT_OK;
}

// Silences the units first, as the disconnections are merely queued, then brings the chain back to
// the state Init left it in. May be called repeatedly.
AudioResult VoiceSoftware::Stop() {
    if (!m_head) return RESULT_OK;
    m_head->SetIdle(true);
    m_head->SetActive(false);
    m_wave->SetActive(false);
    m_wave->SetIdle(true);
    m_head->DisconnectOutputs();
    // Detached before it is destroyed, since the source still reads it.
    if (m_resampler) m_resampler->Detach();
    m_resampler.reset();
    if (!m_effects.empty()) {
        // Takes the effects out and connects the head to the start of the chain again. The effects
        // are not deleted; the voice does not own them.
        m_head->Disconnect(m_effects.back());
        for (DSPI * const effect : m_effects) effect->DisconnectAll();
        m_effects.clear();
        m_head->AddInput(GetFirstEffectSource());
    }
    ForEachSend([&](ReverbI * reverb, u32 instance, ReverbI::Send & send) {
        if (send.connection) reverb->GetUnit(instance)->Disconnect(GetSendUnit());
        // Cleared so that UpdateSends makes a new connection for the next sound.
        send.connection = nullptr;
    });
    // Volume, pan and 3D updates test this pointer and do nothing until the next allocation.
    m_connection = nullptr;
    {
        // The caller may delete the sound next: the mixer must no longer read it.
        const CritSectGuard guard(&system->graph.lock);
        m_wave->play.sample = nullptr;
    }
    return Voice::Stop();
}

AudioResult VoiceSoftware::IsPlaying(bool * playing) {
    // The unit that produces the samples goes idle at the end: the resampler for compressed sounds
    // and units, the wave table otherwise.
    const DSPI * const reader = m_resampler ? m_resampler.get() : static_cast<const DSPI *>(m_wave.get());
    const bool hasEnded = reader->IsIdle() || (dsp && dsp->IsIdle());
    *playing = flags & VOICE_ALLOCATED || (flags & VOICE_STARTED && !hasEnded);
    // Remembers the end, so that later calls give the same answer. An allocated voice counts as
    // playing even before it is started.
    if (!*playing) flags &= ~(VOICE_ALLOCATED | VOICE_STARTED);
    return RESULT_OK;
}

// Recomputes levels, pitch and volume after the channel or listener moved. The order matters: the
// panning stores the angle that SetVolume passes on to the lowpass through SetLowpass.
AudioResult VoiceSoftware::Update3D() {
    if (!(mode & AUDIO_3D) || !m_connection) return RESULT_OK;
    f32 levels[MAX_SPEAKERS * MAX_BLOCK_CHANNELS];
    u32 rows;
    const AudioResult result = VoicePan3D(*this, GetSourceChannels(), levels, &rows, &m_angle);
    if (result) return result;
    SetFrequency(channel->frequency);
    // With no rows there are no new levels, and the connection keeps its current ones.
    if (rows) m_connection->SetLevels(levels, rows, GetSourceChannels());
    return SetVolume(channel->muted ? 0 : channel->volume);
}

AudioResult VoiceSoftware::SetPaused(bool paused) {
    m_head->SetActive(!paused);
    // A reverb may read the source unit directly, so pausing the head alone would leave the sound
    // audible there.
    m_source->SetActive(!paused);
    return Voice::SetPaused(paused);
}

// Sets the dry level on the connection to the group, then the filter and the reverb sends, which
// depend on the same volume.
AudioResult VoiceSoftware::SetVolume(f32 volume) {
    if (!m_connection || soundChannel) return RESULT_OK;
    m_connection->SetMix(VoiceGetGain(*channel, volume, !m_lowpass) * m_directLevel);
    if (m_lowpass) SetLowpass(channel->GetDirectGain());
    UpdateSends(volume);
    return RESULT_OK;
}

// The head delivers the sound after the lowpass and effects, the source before them. Stop uses the
// same choice to find the connection it has to remove.
DSPI * VoiceSoftware::GetSendUnit() {
    return system->flags & AUDIO_INIT_REVERB_AFTER_EFFECTS ? m_head.get() : m_source.get();
}

// Calls the function for every reverb in which this channel has a send. Reverbs without a unit are
// skipped, as is everything when the voice has no channel.
template <class Call>
void VoiceSoftware::ForEachSend(const Call & call) {
    const auto visitReverb = [&](ReverbI * reverb, u32 instance) {
        ReverbI::Send * const send =
            channel && reverb->GetUnit(instance) ? reverb->GetSend(instance, channel->index) : nullptr;
        if (send) call(reverb, instance, *send);
    };
    // The global reverb can have several instances; the 3D reverb and the zones use one fixed
    // instance.
    for (u32 instance = 0; instance < MAX_REVERB_INSTANCES; ++instance)
        visitReverb(&system->reverb, instance);
    visitReverb(&system->reverb3d, ZONE_INSTANCE);
    for (ReverbI * const zone : system->zones) visitReverb(zone, ZONE_INSTANCE);
}

// Sets the level in each reverb. While zones are blended, 3D sounds use the blend instead of the global reverb.
void VoiceSoftware::UpdateSends(f32 volume) {
    const bool is3d = mode & AUDIO_3D;
    f32 gain = volume * channel->group->effectiveVolume;
    if (is3d) {
        gain *= (1 - channel->reverbOcclusion) * channel->group->reverbGain * channel->groupFade *
                channel->distanceGain;
        if (sound && sound->group) gain *= sound->group->volume;
    }
    ForEachSend([&](ReverbI * reverb, u32 instance, ReverbI::Send & send) {
        f32 reverbGain = 1, weight = 0;
        // 2D sounds go to the global reverb alone. 3D sounds go there too until zones are active,
        // then to the 3D reverb and the zones.
        if (reverb == &system->reverb)
            reverbGain = is3d && system->zonesActive ? 0 : 1;
        else if (!is3d)
            reverbGain = 0;
        else if (reverb != &system->reverb3d) {
            // A zone is heard if either the sound or the listener is in it: a gain of 0 at the
            // sound and 0.8 at the listener gives 0.8.
            reverb->GetGainAt(channel->position, &reverbGain, &weight);
            reverbGain = std::max(reverbGain, reverb->listenerGain);
        }
        // Connected on first use, so this must come before SetMix below.
        if (!send.connection) reverb->GetUnit(instance)->AddInput(GetSendUnit(), &send.connection);
        send.gain = gain * reverbGain;
        send.connection->SetMix(send.gain * GainFromMillibels(static_cast<f32>(send.properties.room)));
    });
}

AudioResult VoiceSoftware::SetReverbProperties(const ReverbChannelProperties & properties) {
    const AudioResult result = Voice::SetReverbProperties(properties);
    if (result) return result;
    ForEachSend([&](ReverbI * reverb, u32, ReverbI::Send & send) {
        if (reverb != &system->reverb) send.properties = properties;
    });
    // Kept as a factor because SetVolume multiplies it into the dry mix. The call below applies it
    // together with the new sends.
    m_directLevel = GainFromMillibels(static_cast<f32>(properties.direct));
    return SetVolume(channel->muted ? 0 : channel->volume);
}

AudioResult VoiceSoftware::SetFrequency(f32 hertz) {
    if (!channel) return RESULT_BAD_HANDLE;
    // level3D blends between no doppler and the full effect: a pitch of 1.2 at 0.5 gives a factor
    // of 1.1.
    f32 playbackRate = hertz * (channel->dopplerPitch * channel->level3D + 1 - channel->level3D);
    if (channel->group) playbackRate *= channel->group->effectivePitch;
    // The allocation set the lower limit: negative if the sound can run backwards, otherwise 0.
    playbackRate = std::clamp(playbackRate, minFrequency, maxFrequency);
    const CritSectGuard guard(&system->graph.lock);
    DSPWaveTable::PlayState & play = m_wave->play;
    // With ping-pong loops the mixer turns the direction around by itself, so a positive rate must
    // not reset it.
    if (playbackRate < 0)
        play.backwards = true;
    else if (!(mode & AUDIO_LOOP_PING_PONG))
        play.backwards = false;
    // Source frames per output frame in fixed point: 24000 Hz at an output rate of 48000 gives
    // half of RESAMPLE_ONE. The direction is held in backwards, hence the absolute value.
    play.step = static_cast<i64>(std::abs(f64{playbackRate}) / system->settings.rate *
                                 static_cast<f64>(RESAMPLE_ONE));
    return RESULT_OK;
}

AudioResult VoiceSoftware::SetPan(f32 pan) {
    // A voice that plays a unit has no sound to give a channel order and uses 0.
    return SetSpeakerMix(SpeakerLevelsFromPan(pan, GetSourceChannels(), sound ? sound->channelOrder : 0));
}

AudioResult VoiceSoftware::SetDelay(u64 startClock, u64 endClock) {
    const CritSectGuard guard(&system->graph.lock);
    m_wave->play.startClock = startClock;
    m_wave->play.endClock = endClock;
    return RESULT_OK;
}

// Builds a matrix for the current speakers and replaces the levels of the connection.
AudioResult VoiceSoftware::SetSpeakerMix(const SpeakerLevels & levels) {
    if (!m_connection || soundChannel) return RESULT_OK;
    const u32 channels = GetSourceChannels(), rows = std::min(system->settings.outputChannels, MAX_SPEAKERS);
    f32 matrix[MAX_SPEAKERS][MAX_BLOCK_CHANNELS], packedLevels[MAX_SPEAKERS * MAX_BLOCK_CHANNELS];
    const u32 columns = SpeakerBuildMatrix(system->settings.speakers, levels, channels, matrix,
                                           sound ? sound->channelOrder : 0);
    // The matrix has rows of MAX_BLOCK_CHANNELS values, but SetLevels is given rows of just the
    // columns in use. For a stereo source the second row starts at index 2.
    for (u32 row = 0; row < rows; ++row) std::copy_n(matrix[row], columns, packedLevels + row * columns);
    return m_connection->SetLevels(packedLevels, rows, columns);
}

AudioResult VoiceSoftware::SetSpeakerLevels(u32 speaker, const f32 * levels, u32 count) {
    if (!m_connection || soundChannel) return RESULT_OK;
    if (speaker >= MAX_BLOCK_CHANNELS || count > MAX_BLOCK_CHANNELS) return RESULT_BAD_ARGUMENT;
    f32 matrix[MAX_BLOCK_CHANNELS * MAX_BLOCK_CHANNELS];
    // Reads the present matrix first, so that the other speakers, and channels beyond count, keep
    // their levels.
    m_connection->GetLevels(matrix, MAX_BLOCK_CHANNELS, MAX_BLOCK_CHANNELS);
    std::copy_n(levels, count, matrix + speaker * MAX_BLOCK_CHANNELS);
    return m_connection->SetLevels(matrix, MAX_BLOCK_CHANNELS, MAX_BLOCK_CHANNELS);
}

AudioResult VoiceSoftware::SetPosition(u32 newPosition, AudioUnit unit) {
    if (!sound && !dsp) return RESULT_BAD_HANDLE;
    u32 frame = 0;
    const AudioResult result =
        UnitToSamples(newPosition, unit, sound ? sound->defaults.frequency : channel->frequency,
                      GetSourceChannels(), sound ? sound->format : AUDIO_FORMAT_FLOAT, &frame);
    if (result) return result;
    if (dsp) {
        system->graph.ApplyChanges();  // the unit may not be connected yet
        // Reaches the played unit through the resampler's inputs, which is why the queue had to be
        // applied.
        m_resampler->SetPositionWithInputs(frame);
        return RESULT_OK;
    }
    // A looping sound does not get past the end of its loop. With start 1000 and length 500, frame
    // 1499 is accepted and 1500 refused. Frame 0 is accepted even if the end is 0.
    const u32 end = mode & AUDIO_LOOP_OFF ? sound->length : loopStart + loopLength;
    if (frame && frame >= end) return RESULT_BAD_ARGUMENT;
    // The wave table is set for compressed sounds as well, and the codec must seek separately.
    m_wave->SetPosition(frame);
    if (m_resampler) m_resampler->SetPosition(frame);
    return RESULT_OK;
}

AudioResult VoiceSoftware::GetPosition(u32 * out, AudioUnit unit) {
    {
        const CritSectGuard guard(&system->graph.lock);
        // Drops the fraction. The position may lie before the start or past the end, so it is
        // clamped to the sound; a voice that plays a unit reports 0.
        position = static_cast<u32>(
            std::clamp<i64>(m_wave->play.position >> FRACTION_BITS, 0, sound ? sound->length : 0));
        // The mixer counts the loops down in its own state, so the voice takes over the current
        // number.
        loopCount = m_wave->play.loopCount;
    }
    return Voice::GetPosition(out, unit);
}

AudioResult VoiceSoftware::SetLoopPoints(u32 start, u32 newLength) {
    const AudioResult result = Voice::SetLoopPoints(start, newLength);
    if (result) return result;
    const CritSectGuard guard(&system->graph.lock);
    // Copies the points as the base class stored them, after it has accepted them.
    m_wave->play.loopStart = loopStart;
    m_wave->play.loopLength = loopLength;
    return RESULT_OK;
}

AudioResult VoiceSoftware::SetLoopCount(i32 count) {
    const CritSectGuard guard(&system->graph.lock);
    loopCount = m_wave->play.loopCount = count;
    return RESULT_OK;
}

AudioResult VoiceSoftware::SetMode(u32 newMode) {
    const AudioResult result = Voice::SetMode(newMode);
    const CritSectGuard guard(&system->graph.lock);
    // Copied even after an error, so that the mixer keeps to the mode the voice holds.
    m_wave->play.mode = mode;
    return result;
}

AudioResult VoiceSoftware::AddAvailableSamples(u32 samples) {
    const CritSectGuard guard(&system->graph.lock);
    // A negative amount counts as 0, so adding 1024 samples to -1 gives exactly 1024 frames in
    // fixed point.
    m_wave->play.available = std::max<i64>(m_wave->play.available, 0) + (i64{samples} << FRACTION_BITS);
    return RESULT_OK;
}

AudioResult VoiceSoftware::SetChannelGroup(ChannelGroupI * oldGroup, ChannelGroupI * newGroup) {
    if (oldGroup == newGroup || !m_connection) return RESULT_OK;
    DSPConnection * const oldConnection = m_connection;
    // The old connection is passed along so that its levels carry over. It is copied during this
    // call, before the disconnection below is queued.
    const AudioResult result = newGroup->unit->AddInput(m_head.get(), &m_connection, oldConnection);
    if (oldGroup) oldGroup->unit->Disconnect(m_head.get());
    return result;
}

AudioResult VoiceSoftware::GetWaveData(f32 * values, u32 count, u32 soundChannelIndex) {
    if (soundChannelIndex >= GetSourceChannels()) return RESULT_BAD_ARGUMENT;
    // Taken at the head, so it includes the lowpass and the effects.
    return m_head->GetHistory(values, count, soundChannelIndex);
}

DSPI * VoiceSoftware::GetFirstEffectSource() { return m_lowpass ? m_lowpass.get() : m_source.get(); }

// Inserts the unit directly before the head: after adding A and then B, the order is source, A, B,
// head. The voice keeps plain pointers, so a unit must be removed before it is destroyed.
AudioResult VoiceSoftware::AddDsp(DSPI * unit) {
    DSPI * const last = m_effects.empty() ? GetFirstEffectSource() : m_effects.back();
    m_head->Disconnect(last);
    m_head->AddInput(unit);
    unit->Reset();
    unit->SetActive(true);
    m_effects.push_back(unit);
    return unit->AddInput(last);
}

AudioResult VoiceSoftware::RemoveDsp(DSPI * unit) {
    const auto position = std::ranges::find(m_effects, unit);
    if (position == m_effects.end()) return RESULT_CONNECTION_NOT_FOUND;
    // The neighbours are looked up before the erase, which invalidates the iterator. Removing B
    // from A, B, C makes C read A; at the ends, the head or the start of the chain takes the
    // neighbour's place.
    DSPI * const reader = position + 1 == m_effects.end() ? m_head.get() : position[1];
    DSPI * const source = position == m_effects.begin() ? GetFirstEffectSource() : position[-1];
    unit->DisconnectAll();
    m_effects.erase(position);
    return reader->AddInput(source);
}

AudioResult VoiceSoftware::GetSpectrum(f32 * values, u32 count, u32 soundChannelIndex, u32 window) {
    constexpr u32 MIN_COUNT = 64, MAX_COUNT = 8192;
    // The last test accepts powers of two, which have a single bit set: 512 & 511 is 0.
    if (!values || count < MIN_COUNT || count > MAX_COUNT || count & (count - 1)) return RESULT_BAD_ARGUMENT;
    // The spectrum of real samples is mirrored in its upper half, so count values need twice as
    // many samples. At 48000 Hz, 512 values come from 1024 samples and lie 46.875 Hz apart.
    const u32 size = count * 2;
    std::vector<f32> samples(size);
    if (const AudioResult result = GetWaveData(samples.data(), size, soundChannelIndex)) return result;
    // Coefficients of cosine sums. Index 0 is a rectangle; the triangle is computed below.
    static constexpr f32 WINDOW_COEFFICIENTS[][4] = {{1, 0, 0, 0},
                                                     {0, 0, 0, 0},
                                                     {0.54f, -0.46f, 0, 0},
                                                     {0.5f, -0.5f, 0, 0},
                                                     {0.42f, -0.5f, 0.08f, 0},
                                                     {0.35875f, -0.48829f, 0.14128f, -0.01168f}};
    constexpr u32 TRIANGLE = 1;
    // An unknown window falls back to the rectangle instead of reading past the table.
    const f32 * const coefficients =
        WINDOW_COEFFICIENTS[window < std::size(WINDOW_COEFFICIENTS) ? window : 0];
    std::vector<std::complex<f32>> spectrum(size);
    for (u32 i = 0; i < size; ++i) {
        const f32 fraction = static_cast<f32>(i) / static_cast<f32>(size);
        // Rises from 0 at the first sample to 1 in the middle and falls again. The table row for
        // this window is zero, so the loop below adds nothing to it.
        f32 weight = window == TRIANGLE ? 1 - std::abs(2 * fraction - 1) : 0;
        for (u32 term = 0; term < 4; ++term)
            weight += coefficients[term] * CosineOfTurns(fraction * static_cast<f32>(term));
        spectrum[i] = samples[i] * weight / static_cast<f32>(size);
    }
    FourierTransform(spectrum.data(), size, FOURIER_FORWARD);
    for (u32 i = 0; i < count; ++i) values[i] = std::min(1.0f, 2.5f * std::abs(spectrum[i]));
    return RESULT_OK;
}

// Pulls as much input as the block needs at the current speed, resamples it and keeps the rest in
// m_input for the next call. Delays can make the sound start or end inside the block.
AudioResult DSPResampler::Read(DSPBlock * block, u32 requestedChannels, AudioSpeakerMode speakers) {
    const u64 clock = m_system->graph.GetClock();
    const u32 start = m_play.GetFirstFrame(clock, block->frames),
              end = m_play.GetEndFrame(clock, block->frames);
    // 0 if the start lies at or after the end, instead of wrapping around. Start 100 and end 512
    // leave 412 frames.
    const u32 frames = end - std::min(start, end);
    // The end falls in this block, so later passes skip the unit and IsPlaying sees that it has
    // finished.
    if (end < block->frames) SetIdle(true);
    if (!frames) {
        block->samples = nullptr;
        return RESULT_OK;
    }
    const bool isOriginalSpeed = m_play.step == static_cast<i64>(RESAMPLE_ONE);
    // At the original speed the input can be handed on directly, but not once m_input holds
    // samples: those have to be played first.
    if (isOriginalSpeed && !m_channels && frames == block->frames)
        return ReadSource(block, requestedChannels, speakers);
    const u32 blockFrames = m_system->settings.blockSamples;
    // Input position of the last output frame. At double speed, 512 frames reach 2 * 511 = 1022
    // frames beyond the current position.
    const u64 last = m_inputPosition + static_cast<u64>(m_play.step) * (frames - 1);
    m_readBuffer.resize(usize{blockFrames} * MAX_BLOCK_CHANNELS);
    // The resampler also looks at frames after the last position, so these must be present too.
    // The first round runs regardless, because it finds out the number of channels.
    while (!m_channels || m_input.size() / m_channels < (last >> FRACTION_BITS) + 1 + RESAMPLE_FRAMES_AFTER) {
        DSPBlock sourceBlock = {m_readBuffer.data(), blockFrames, requestedChannels};
        const AudioResult result = ReadSource(&sourceBlock, requestedChannels, speakers);
        if (result) return result;
        // Silence before the first sample, since the resampler looks at preceding frames as well.
        if (!m_channels) m_input.assign(usize{RESAMPLE_FRAMES_BEFORE} * sourceBlock.channels, 0);
        // Silent blocks keep the previous number of channels.
        if (sourceBlock.samples || !m_channels) m_channels = sourceBlock.channels;
        const usize values = usize{sourceBlock.frames} * m_channels;
        if (sourceBlock.samples)
            m_input.insert(m_input.end(), sourceBlock.samples, sourceBlock.samples + values);
        else
            m_input.resize(m_input.size() + values);
    }
    block->channels = m_channels;
    // The part before the start and the one after the end are filled with silence, as the buffer
    // holds old data.
    f32 * const to = block->samples + start * m_channels;
    std::fill(block->samples, to, 0.0f);
    Resample(isOriginalSpeed ? RESAMPLE_NONE : m_system->settings.resample, to, frames, m_input.data(),
             AUDIO_FORMAT_FLOAT, m_channels, &m_inputPosition, m_play.step);
    std::fill_n(to + frames * m_channels, (block->frames - end) * m_channels, 0.0f);
    // Frames before the position are kept for the next call. At high speeds the position can pass
    // the buffered input, hence the limit.
    const usize usedFrames =
        std::min<usize>((m_inputPosition - START) >> FRACTION_BITS, m_input.size() / m_channels);
    m_input.erase(m_input.begin(), m_input.begin() + static_cast<iptr>(usedFrames * m_channels));
    // Moves back by as many frames as were erased, so the fraction survives: START plus 255.5
    // frames becomes START plus 0.5.
    m_inputPosition -= u64{usedFrames} << FRACTION_BITS;
    return RESULT_OK;
}

AudioResult VoiceEmulated::AllocSound(SoundI * newSound) {
    BeginPlay();
    sound = newSound;
    minFrequency = -maxFrequency;
    m_backwards = false;
    return RESULT_OK;
}

// Without a sound, Update leaves the voice alone, so it does not end by itself.
AudioResult VoiceEmulated::AllocDsp(DSPI * unit) {
    BeginPlay();
    dsp = unit;
    return RESULT_OK;
}

// Advances the position as if the sound were heard, including loops and delays, so that playback
// can be followed without mixing.
AudioResult VoiceEmulated::Update(u32 elapsedMs) {
    if (flags & VOICE_PAUSED || !(flags & VOICE_STARTED) || mode & AUDIO_PAUSE_WHEN_VIRTUAL || !sound ||
        !channel)
        return RESULT_OK;
    const u64 clock = system->graph.GetClock();
    if (channel->startClock > clock) return RESULT_OK;
    // An end clock of 0 means no end.
    if (channel->endClock && channel->endClock <= clock) {
        flags &= ~VOICE_STARTED;
        return RESULT_OK;
    }
    const f64 rate = f64{channel->frequency} * f64{channel->dopplerPitch};
    // 44100 Hz over 20 ms moves by 882 frames; fractions are cut off. A negative rate moves
    // backwards, and a reversed ping-pong loop inverts that again.
    i64 newPosition = i64{position} + static_cast<i64>(rate * elapsedMs / 1000) * (m_backwards ? -1 : 1);
    const i64 start = loopStart, end = start + loopLength;
    for (;;) {  // one update can pass the ends of a short loop several times
        // A negative loop count repeats forever. The test of the length also protects the division
        // below from zero.
        const bool isLooping = mode & (AUDIO_LOOP_NORMAL | AUDIO_LOOP_PING_PONG) && loopCount && loopLength;
        const bool isForward = (rate > 0) != m_backwards;
        // Skips pairs of loops, which end where they began: after a suspend there may be billions of them.
        if (isLooping) {
            const i64 overshoot = isForward ? newPosition - end : start - 1 - newPosition;
            // At least one loop is left for the steps below. Inside the loop the overshoot is
            // negative, and nothing is skipped.
            const i64 count =
                std::min(overshoot / loopLength, loopCount > 0 ? i64{loopCount} - 1 : INT64_MAX);
            // Clearing the lowest bit makes the number even, so a ping-pong loop keeps its
            // direction. For a loop from 0 to 100 and position 1050, the overshoot of 950 gives 9,
            // and 8 loops are skipped to reach 250.
            const i64 skipped = std::max<i64>(count, 0) & ~i64{1};
            newPosition -= (isForward ? skipped : -skipped) * i64{loopLength};
            if (loopCount > 0) loopCount -= static_cast<i32>(skipped);
        }
        if (!isLooping || (isForward ? newPosition < end : newPosition >= start)) {
            position = static_cast<u32>(std::clamp<i64>(newPosition, 0, sound->length));
            // Once the loops are used up, the sound plays on past the loop end and stops at its
            // own end.
            if (!isLooping && (isForward ? newPosition >= sound->length : newPosition < 0))
                flags &= ~VOICE_STARTED;
            return RESULT_OK;
        }
        if (loopCount > 0) --loopCount;
        if (mode & AUDIO_LOOP_PING_PONG) {
            m_backwards = !m_backwards;
            // Mirrors the position at the border it crossed. With end 100, position 103 becomes
            // 200 - 1 - 103 = 96, and 100 becomes 99.
            newPosition = 2 * (isForward ? end : start) - 1 - newPosition;
        } else {
            newPosition += isForward ? -i64{loopLength} : i64{loopLength};
        }
    }
}

// The outputs of mixed and emulated voices: they only have a pool of voices.
template <class VOICE>
class OutputVoices : public Output {
public:
    OutputVoices(SystemI * newSystem, u32 count) : Output(nullptr), m_voices(count) {
        system = newSystem;
        m_pool.Init(newSystem, this, count);
        // The pool gets pointers into the vector, which must therefore keep its size from here on.
        for (u32 i = 0; i < count; ++i) m_pool.SetVoice(i, &m_voices[i]);
        // 2D and 3D sounds share the same voices.
        pool2d = pool3d = &m_pool;
    }
    // Runs while the voices still exist, since members are destroyed after the destructor's body.
    ~OutputVoices() override { m_pool.Release(); }
    AudioResult GetDriverCount(u32 * count) override { return *count = 0, RESULT_OK; }
    AudioResult GetDriverInfo(u32, char *, u32, AudioGuid *) override { return RESULT_BAD_ARGUMENT; }
    AudioResult GetDriverCaps(u32, OutputCaps *) override { return RESULT_BAD_ARGUMENT; }
    AudioResult Init(u32, u32, OutputFormat *, void *) override { return RESULT_OK; }

private:
    std::vector<VOICE> m_voices;
    ChannelPool m_pool;
};

// The caller receives a newly allocated object and has to see to its deletion.
Output * OutputCreateSoftware(SystemI * system, u32 voices) {
    return new OutputVoices<VoiceSoftware>(system, voices);
}
Output * OutputCreateEmulated(SystemI * system, u32 voices) {
    return new OutputVoices<VoiceEmulated>(system, voices);
}

}  // namespace qmix
