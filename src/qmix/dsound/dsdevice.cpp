// The device's own mixer: plays its buffers, with 3D panning and reverb.
#include "base/rtl/rtlmath.h"
#include "host/audio/audio.h"
#include "qmix/dsound/dsbuffers.h"
#include "qmix/output.h"
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <numbers>
#include <span>
#include <utility>

namespace qmix {

static DsSimulation s_simulation;

void DsSimulate(const DsSimulation & simulation) { s_simulation = simulation; }

// --- levels of a buffer -----------------------------------------------------------------------------------

static f32 GetConeGain(const DsBuffer3D & buffer, const Coord3f & toBuffer, f32 distance) {
    if (buffer.insideAngle >= 360 || distance <= 0) return 1;
    const f32 length = std::sqrt(MathDot3(buffer.coneOrientation, buffer.coneOrientation));
    if (length <= 0) return 1;
    const f32 cosine =
        std::clamp(-MathDot3(buffer.coneOrientation, toBuffer) / (distance * length), -1.0f, 1.0f);
    const f32 angle = std::acos(cosine) * (360 / std::numbers::pi_v<f32>);  // full angle of the cone
    const f32 inside = static_cast<f32>(buffer.insideAngle), outside = static_cast<f32>(buffer.outsideAngle);
    const f32 fraction = std::clamp((angle - inside) / std::max(outside - inside, 1.0f), 0.0f, 1.0f);
    return GainFromMillibels(fraction * static_cast<f32>(buffer.coneOutsideVolume));
}

struct DsSpeaker {
    u32 channel;
    f32 angle;  // degrees, clockwise from the front
};
static constexpr DsSpeaker RING_QUAD[] = {{1, 45}, {3, 135}, {2, 225}, {0, 315}};
static constexpr DsSpeaker RING_5POINT1[] = {{2, 0}, {1, 45}, {5, 135}, {4, 225}, {0, 315}};
static constexpr DsSpeaker RING_7POINT1[] = {{2, 0},   {1, 45},  {7, 90}, {5, 135},
                                             {4, 225}, {6, 270}, {0, 315}};

struct DsLayout {
    AudioSpeakerMode speakers;
    u32 channels;
    std::span<const DsSpeaker> ring;  // around the listener; empty: two speakers beside the listener
};
static constexpr DsLayout LAYOUTS[] = {{AUDIO_SPEAKERS_STEREO, 2, {}},
                                       {AUDIO_SPEAKERS_QUAD, 4, RING_QUAD},
                                       {AUDIO_SPEAKERS_5POINT1, 6, RING_5POINT1},
                                       {AUDIO_SPEAKERS_7POINT1, 8, RING_7POINT1}};

static const DsLayout & GetLayout(AudioSpeakerMode speakers) {
    const auto layout = std::ranges::find(LAYOUTS, speakers, &DsLayout::speakers);
    return layout == std::end(LAYOUTS) ? LAYOUTS[0] : *layout;
}
static const DsLayout & GetLayout(u32 channels) {
    const auto layout = std::ranges::find(LAYOUTS, channels, &DsLayout::channels);
    return layout == std::end(LAYOUTS) ? LAYOUTS[0] : *layout;
}

// Distributes the sound between the two nearest speakers, with constant power.
static void PanBetweenSpeakers(std::span<const DsSpeaker> ring, f32 angle, f32 gain, f32 * levels) {
    const auto getClockwiseAngle = [](f32 from, f32 to) { return std::fmod(to - from + 720, 360.0f); };
    for (usize i = 0; i < ring.size(); ++i) {
        const DsSpeaker &speaker = ring[i], &next = ring[(i + 1) % ring.size()];
        const f32 fraction =
            getClockwiseAngle(speaker.angle, angle) / getClockwiseAngle(speaker.angle, next.angle);
        if (fraction > 1) continue;
        levels[speaker.channel] = gain * std::cos(fraction * std::numbers::pi_v<f32> / 2);
        levels[next.channel] = gain * std::sin(fraction * std::numbers::pi_v<f32> / 2);
        return;
    }
}

static constexpr f32 MIN_LENGTH = 1e-6f;  // avoids divisions by 0

static void Compute3DLevels(const DsBuffer3D & buffer, const DsListener & listener,
                            std::span<const DsSpeaker> ring, bool muteBeyondMax, DsLevels * levels) {
    const DsListener origin;
    const DsListener & head = buffer.headRelative ? origin : listener;
    const Coord3f toBuffer = MathSub3(buffer.position, head.position);
    const f32 distance = std::sqrt(MathDot3(toBuffer, toBuffer));
    const f32 minDistance = std::max(buffer.minDistance, MIN_LENGTH),
              maxDistance = std::max(buffer.maxDistance, minDistance);
    if (muteBeyondMax && distance > maxDistance) return;
    const f32 clampedDistance = std::clamp(distance, minDistance, maxDistance);
    const f32 gain = minDistance / (minDistance + listener.rolloffFactor * (clampedDistance - minDistance)) *
                     GetConeGain(buffer, toBuffer, distance);

    const Coord3f up = head.up, front = head.forward;
    const Coord3f right = {up.y * front.z - up.z * front.y, up.z * front.x - up.x * front.z,
                           up.x * front.y - up.y * front.x};
    const f32 scale = 1 / std::max(distance, MIN_LENGTH);
    const f32 rightward = std::clamp(MathDot3(toBuffer, right) * scale /
                                         std::max(std::sqrt(MathDot3(right, right)), MIN_LENGTH),
                                     -1.0f, 1.0f);
    const f32 leftGain = gain * std::sqrt((1 - rightward) / 2),
              rightGain = gain * std::sqrt((1 + rightward) / 2);
    levels->reverb = (leftGain + rightGain) / 2;
    if (ring.empty()) {
        levels->speakers[0] = leftGain;
        levels->speakers[1] = rightGain;
    } else if (distance > 0) {
        const f32 forward =
            MathDot3(toBuffer, front) * scale / std::max(std::sqrt(MathDot3(front, front)), MIN_LENGTH);
        PanBetweenSpeakers(ring, std::atan2(rightward, forward) * (180 / std::numbers::pi_v<f32>), gain,
                           levels->speakers);
    } else
        for (const DsSpeaker & speaker : ring)
            levels->speakers[speaker.channel] = gain / std::sqrt(static_cast<f32>(ring.size()));

    // Speed of sound in metres per second, and the maximum speed of objects relative to it.
    constexpr f32 SOUND_SPEED = 340, MAX_FRACTION = 0.9f;
    const f32 speedScale = listener.dopplerFactor * listener.distanceFactor * scale / SOUND_SPEED;
    // Towards the buffer, relative to the speed of sound.
    const f32 listenerSpeed =
        std::clamp(MathDot3(head.velocity, toBuffer) * speedScale, -MAX_FRACTION, MAX_FRACTION);
    // Towards the listener, relative to the speed of sound.
    const f32 sourceSpeed =
        std::clamp(-MathDot3(buffer.velocity, toBuffer) * speedScale, -MAX_FRACTION, MAX_FRACTION);
    levels->pitch = (1 + listenerSpeed) / (1 - sourceSpeed);
}

// Sounds without a position: each channel has its own speaker.
static void Compute2DLevels(i32 pan, u32 channels, DsLevels * levels) {
    const f32 farGain = GainFromMillibels(-std::abs(static_cast<f32>(pan)));
    std::fill_n(levels->speakers, std::max(channels, 2u), 1.0f);
    levels->speakers[pan > 0 ? 0 : 1] = farGain;
}

// --- reading samples --------------------------------------------------------------------------------------

// Space for 4 frames of 8 channels. Only the first two are filled.
static constexpr u32 FRAME_PAIR_BYTES = 4 * 8 * sizeof(f32);

// Reads consecutive frames as floats. Returns fewer at the end of the buffer, and 0 beyond it.
static u32 ReadConsecutive(DsBufferState & buffer, f32 * output, u32 frames, i64 step) {
    const DsFormat & format = buffer.description.format;
    const u32 frameBytes = FormatBits(format.format) / 8 * format.channels;
    const u8 * const samples = buffer.samples->bytes.data();
    const i64 length = static_cast<i64>(buffer.samples->bytes.size() / frameBytes);
    const i64 last = ((length - 1) << FRACTION_BITS) - 1;  // interpolation also reads the following frame
    if (buffer.position <= last) {
        const u32 count = static_cast<u32>(std::min<i64>((last - buffer.position) / step + 1, frames));
        u64 position = static_cast<u64>(buffer.position);
        // The SIMD code reads two frames at a time: the last ones are copied to a longer buffer.
        const i64 simdCount =
            std::min<i64>(count, std::max<i64>(((length - 2) << FRACTION_BITS) - buffer.position, 0) / step);
        Resample(RESAMPLE_LINEAR, output, static_cast<u32>(simdCount), samples, format.format,
                 format.channels, &position, step);
        for (u32 i = static_cast<u32>(simdCount); i < count; ++i) {
            u8 framePair[FRAME_PAIR_BYTES] = {};
            std::memcpy(framePair, samples + (position >> FRACTION_BITS) * frameBytes, 2 * frameBytes);
            u64 fraction = static_cast<u32>(position);
            Resample(RESAMPLE_LINEAR, output + i * format.channels, 1, framePair, format.format,
                     format.channels, &fraction);
            position += static_cast<u64>(step);
        }
        buffer.position = static_cast<i64>(position);
        return count;
    }
    if (buffer.position >> FRACTION_BITS >= length) return 0;
    u8 framePair[FRAME_PAIR_BYTES] = {};  // the last frame, and the first one if the buffer loops
    std::memcpy(framePair, samples + (length - 1) * frameBytes, frameBytes);
    if (buffer.flags & DS_PLAY_LOOPING) std::memcpy(framePair + frameBytes, samples, frameBytes);
    u64 fraction = static_cast<u32>(buffer.position);
    Resample(RESAMPLE_LINEAR, output, 1, framePair, format.format, format.channels, &fraction);
    buffer.position += step;
    return 1;
}

static void ReadFrames(DsBufferState & buffer, f32 * output, u32 frames, i64 step) {
    const u32 channels = buffer.description.format.channels;
    while (frames && buffer.playing) {
        const u32 count = ReadConsecutive(buffer, output, frames, step);
        output += count * channels;
        frames -= count;
        if (count) continue;
        const i64 length = i64{buffer.GetFrames()} << FRACTION_BITS;
        buffer.playing = buffer.flags & DS_PLAY_LOOPING;
        buffer.position = buffer.playing ? buffer.position % length : 0;
    }
    std::fill_n(output, frames * channels, 0.0f);
}

// --- mixing -----------------------------------------------------------------------------------------------

// Adds one channel of a source, with a linear ramp of its level over the block.
static void MixRamp(f32 * dest, const f32 * source, u32 sourceStep, u32 frames, f32 firstLevel,
                    f32 lastLevel) {
    if (firstLevel == 0 && lastLevel == 0) return;
    const f32 levelStep = (lastLevel - firstLevel) / static_cast<f32>(frames);
    for (u32 i = 0; i < frames; ++i)
        dest[i] += source[i * sourceStep] * (firstLevel + levelStep * static_cast<f32>(i));
}

// Mixes 3D sounds to one channel, and others to the speakers' number of channels or to stereo.
u32 DsDeviceState::ReduceChannels(const DsBufferState & buffer, u32 frames) {
    const u32 sourceChannels = buffer.description.format.channels;
    const bool is3d = buffer.description.caps & DS_CAPS_3D;
    const u32 targetChannels = is3d ? 1
                               : sourceChannels > 2 && sourceChannels != GetLayout(speakers).channels
                                   ? 2
                                   : sourceChannels;
    if (targetChannels == sourceChannels) return sourceChannels;
    const f32 weight = is3d ? 1 / static_cast<f32>(sourceChannels) : 0.5f;
    for (u32 i = 0; i < frames; ++i) {
        const f32 * const frameSamples = m_source.data() + i * sourceChannels;
        f32 sums[2] = {is3d ? 0 : frameSamples[0], is3d ? 0 : frameSamples[1]};
        for (u32 channel = is3d ? 0 : 2; channel < sourceChannels; ++channel)
            sums[channel % targetChannels] += frameSamples[channel] * weight;
        std::copy_n(sums, targetChannels, m_source.data() + i * targetChannels);
    }
    return targetChannels;
}

DsLevels DsDeviceState::ComputeLevels(const DsBufferState & buffer) const {
    const u32 caps = buffer.description.caps;
    const DsLayout & layout = GetLayout(speakers);
    DsLevels levels;
    if (caps & DS_CAPS_3D)
        Compute3DLevels(buffer.current3d, listener, layout.ring, caps & DS_CAPS_MUTE_BEYOND_MAX, &levels);
    else
        Compute2DLevels(buffer.pan,
                        buffer.description.format.channels == layout.channels ? layout.channels : 2, &levels);
    const f32 volume = GainFromMillibels(static_cast<f32>(buffer.volume));
    for (f32 & level : levels.speakers) level *= volume * buffer.reverbLevels.direct;
    levels.reverb *= volume * buffer.reverbLevels.send;
    return levels;
}

// Adds a buffer to the mix, and to the reverb's input.
void DsDeviceState::Mix(DsBufferState & buffer, u32 frames) {
    const DsFormat & format = buffer.description.format;
    const DsLevels levels = ComputeLevels(buffer), previousLevels = buffer.hasLevels ? buffer.levels : levels;
    const f32 playbackRate = static_cast<f32>(buffer.rate ? buffer.rate : format.rate) * levels.pitch;
    const i64 step =
        std::max<i64>(static_cast<i64>(f64{playbackRate} / rate * static_cast<f64>(RESAMPLE_ONE)), 1);
    m_source.resize(usize{frames} * format.channels);
    ReadFrames(buffer, m_source.data(), frames, step);
    const u32 sourceChannels = ReduceChannels(buffer, frames);
    if (m_isReverbAudible)
        MixRamp(m_reverbInput.data(), m_source.data(), sourceChannels, frames, previousLevels.reverb,
                levels.reverb);
    if (buffer.reverbLevels.pole > 0 && sourceChannels == 1)
        for (u32 i = 0; i < frames; ++i)
            m_source[i] = buffer.lowpassState +=
                (1 - buffer.reverbLevels.pole) * (m_source[i] - buffer.lowpassState);
    else
        buffer.lowpassState = m_source[frames - 1];
    for (u32 speaker = 0; speaker < channels; ++speaker)
        MixRamp(m_mixBuffer[speaker].data(), m_source.data() + (sourceChannels == 1 ? 0 : speaker),
                sourceChannels, frames, previousLevels.speakers[speaker], levels.speakers[speaker]);
    buffer.levels = levels;
    buffer.hasLevels = true;
}

// The reverb comes from the front speakers, and from the rear ones if there are any.
void DsDeviceState::MixReverb(u32 frames) {
    for (std::vector<f32> & stereoBuffer : m_reverbStereo) stereoBuffer.resize(usize{frames} * 2);
    for (u32 i = 0; i < frames; ++i)
        m_reverbStereo[0][i * 2] = m_reverbStereo[0][i * 2 + 1] = m_reverbInput[i];
    m_reverb->Process(m_reverbStereo[0].data(), m_reverbStereo[1].data(), frames, 2);
    const u32 speakerCount = GetLayout(speakers).channels, firstBackSpeaker = speakerCount == 4 ? 2 : 4;
    const f32 level = speakerCount > 2 ? std::numbers::sqrt2_v<f32> / 2 : 1;
    for (u32 side = 0; side < 2; ++side)
        for (const u32 speaker : {side, side + firstBackSpeaker})
            if (speaker < speakerCount)
                MixRamp(m_mixBuffer[speaker].data(), m_reverbStereo[1].data() + side, 2, frames, level,
                        level);
}

void DsDeviceState::OnAudioCallback(void * param, f32 * output, u32 frames) {
    DsDeviceState & device = *static_cast<DsDeviceState *>(param);
    const u32 channels = device.channels;
    const CritSectGuard guard(&device.lock);
    for (u32 speaker = 0; speaker < channels; ++speaker) device.m_mixBuffer[speaker].assign(frames, 0);
    if (device.m_isReverbAudible) device.m_reverbInput.assign(frames, 0);
    for (DsBufferState * const buffer : device.playingBuffers) device.Mix(*buffer, frames);
    std::erase_if(device.playingBuffers, [](const DsBufferState * buffer) { return !buffer->playing; });
    if (device.m_isReverbAudible) device.MixReverb(frames);
    for (u32 speaker = 0; speaker < channels; ++speaker)
        for (u32 i = 0; i < frames; ++i)
            output[i * channels + speaker] = std::clamp(device.m_mixBuffer[speaker][i], -1.0f, 1.0f);
}

void DsDeviceState::SetReverb(const ReverbProperties & properties) {
    constexpr i32 SILENCE_MILLIBELS = -10000;
    f32 values[ROOM_VALUE_COUNT];
    ToRoomValues(properties, values);
    values[ROOM_DRY] = SILENCE_MILLIBELS;
    values[ROOM_DIFFUSION] = properties.environmentDiffusion * 100;
    values[ROOM_DENSITY] = 100;
    const CritSectGuard guard(&lock);
    if (!m_reverb) m_reverb = std::make_unique<RoomReverb>(rate);
    m_reverb->SetParameters(values);
    if (!m_isReverbAudible) m_reverb->Clear();
    m_isReverbAudible = properties.room > SILENCE_MILLIBELS;
}

DsDeviceState::~DsDeviceState() { HostAudioClose(stream); }

bool DsDeviceState::IsLost() const { return s_simulation.loseDevice || !stream || HostAudioIsLost(stream); }

// --- device -----------------------------------------------------------------------------------------------

struct DsDevice::Data {
    std::shared_ptr<DsDeviceState> state;
};

u32 DsDevice::GetCount(HostAudioDirection direction) { return HostAudioGetDeviceCount(direction); }

bool DsDevice::GetName(HostAudioDirection direction, u32 index, char * name, u32 nameBytes,
                       AudioGuid * guid) {
    HostAudioDevice device;
    if (!HostAudioGetDevice(direction, index, &device)) return false;
    if (name && nameBytes) std::snprintf(name, nameBytes, "%s", device.name);
    if (guid) *guid = GuidFromName(device.name);
    return true;
}

bool DsFindDevice(HostAudioDirection direction, const AudioGuid * guid, u32 * index) {
    const u32 count = DsDevice::GetCount(direction);
    for (*index = 0; *index < count; ++*index) {
        AudioGuid candidate;
        if (!guid || (DsDevice::GetName(direction, *index, nullptr, 0, &candidate) && candidate == *guid))
            return true;
    }
    return false;
}

DsDevice * DsDevice::Open(const AudioGuid * guid) {
    u32 index = 0;
    HostAudioDevice hostDevice;
    if (!DsFindDevice(HOST_AUDIO_PLAYBACK, guid, &index) ||
        !HostAudioGetDevice(HOST_AUDIO_PLAYBACK, index, &hostDevice))
        return nullptr;
    auto state = std::make_shared<DsDeviceState>();
    state->rate = hostDevice.format.rate;
    state->simulation = s_simulation;
    state->speakers = GetLayout(hostDevice.format.channels).speakers;
    state->channels = GetLayout(hostDevice.format.channels).channels;
    state->stream = HostAudioOpen(HOST_AUDIO_PLAYBACK, index, {state->rate, state->channels},
                                  DsDeviceState::OnAudioCallback, state.get());
    if (!state->stream) return nullptr;
    HostAudioSetPaused(state->stream, false);
    DsDevice * const device = new DsDevice;
    device->m_data = new Data{std::move(state)};
    return device;
}

void DsDevice::Close() {
    HostAudioStream * stream;
    {
        const CritSectGuard guard(&m_data->state->lock);
        stream = std::exchange(m_data->state->stream, nullptr);
    }
    HostAudioClose(stream);  // waits for the audio callback, which needs the lock
    delete m_data;
    delete this;
}

DsResult DsDevice::GetCaps(DsDeviceCaps * caps) {
    DsDeviceState & state = *m_data->state;
    const CritSectGuard guard(&state.lock);
    if (state.IsLost()) return DS_NO_DRIVER;
    *caps = {DS_MIN_RATE,
             DS_MAX_RATE,
             state.simulation.buffers2d - state.usedBuffers2d,
             state.simulation.buffers3d - state.usedBuffers3d,
             state.simulation.buffers3d,
             false};
    return DS_OK;
}

AudioSpeakerMode DsDevice::GetSpeakers() {
    const CritSectGuard guard(&m_data->state->lock);
    return m_data->state->speakers;
}

void DsDevice::SetSpeakers(AudioSpeakerMode speakers) {
    DsDeviceState & state = *m_data->state;
    const CritSectGuard guard(&state.lock);
    const DsLayout & requested = GetLayout(speakers);
    state.speakers = (requested.channels <= state.channels ? requested : GetLayout(state.channels)).speakers;
}

DsResult DsDevice::CreateBuffer(const DsBufferDescription & description, DsBuffer ** buffer) {
    return DsBuffer::Create(m_data->state, description, nullptr, buffer);
}

DsResult DsDevice::DuplicateBuffer(DsBuffer * source, DsBuffer ** buffer) {
    return source ? DsBuffer::Create(m_data->state, source->GetDescription(), source, buffer) : DS_INVALID;
}

DsResult DsDevice::GetListener(DsListener * listener) {
    const CritSectGuard guard(&m_data->state->lock);
    *listener = m_data->state->nextListener;
    return DS_OK;
}

DsResult DsDevice::SetListener(const DsListener & listener, DsApply apply) {
    DsDeviceState & state = *m_data->state;
    const CritSectGuard guard(&state.lock);
    if (state.IsLost()) return DS_NO_DRIVER;
    state.nextListener = listener;
    if (apply == DS_APPLY_NOW) state.listener = listener;
    return DS_OK;
}

DsResult DsDevice::CommitDeferred() {
    DsDeviceState & state = *m_data->state;
    const CritSectGuard guard(&state.lock);
    if (state.IsLost()) return DS_NO_DRIVER;
    state.listener = state.nextListener;
    for (DsBufferState * const buffer : state.buffers) buffer->current3d = buffer->deferred3d;
    return DS_OK;
}

}  // namespace qmix
