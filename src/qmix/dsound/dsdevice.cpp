// The device's own mixer: what plays, in the room around the listener.
#include "host/audio/audio.h"
#include "qmix/dsound/dsbuffers.h"
#include "qmix/output.h"
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <numbers>
#include <utility>

namespace qmix {

static DsSimulation s_simulation;

void DsSimulate(const DsSimulation & simulation) { s_simulation = simulation; }

// --- where a buffer is heard ------------------------------------------------------------------------------

static f32     Dot(const Coord3f & a, const Coord3f & b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
static Coord3f Minus(const Coord3f & a, const Coord3f & b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }

static f32 GetConeGain(const DsBuffer3D & b, const Coord3f & away, f32 distance) {
    if (b.insideAngle >= 360 || distance <= 0) return 1;
    const f32 length = std::sqrt(Dot(b.coneOrientation, b.coneOrientation));
    if (length <= 0) return 1;
    const f32 cosine = std::clamp(-Dot(b.coneOrientation, away) / (distance * length), -1.0f, 1.0f);
    const f32 angle = std::acos(cosine) * (360 / std::numbers::pi_v<f32>);  // of the whole cone
    const f32 inside = static_cast<f32>(b.insideAngle), outside = static_cast<f32>(b.outsideAngle);
    const f32 along = std::clamp((angle - inside) / std::max(outside - inside, 1.0f), 0.0f, 1.0f);
    return LevelFromMillibels(along * static_cast<f32>(b.coneOutsideVolume));
}

static DsPlace FindPlace(const DsBufferState & buffer, const DsListener & listener) {
    const DsBuffer3D & b = buffer.now3d;
    const DsListener   head;
    const DsListener & l = b.headRelative ? head : listener;
    const Coord3f      away = Minus(b.position, l.position);
    const f32          distance = std::sqrt(Dot(away, away));
    const f32          min = std::max(b.minDistance, 1e-6f), max = std::max(b.maxDistance, min);
    if (buffer.description.caps & DS_CAPS_MUTE_BEYOND_MAX && distance > max) return {0, 0, 1};
    const f32 d = std::clamp(distance, min, max);
    const f32 gain = min / (min + listener.rolloffFactor * (d - min)) * GetConeGain(b, away, distance);
    if (distance <= 0)
        return {gain * std::numbers::sqrt2_v<f32> / 2, gain * std::numbers::sqrt2_v<f32> / 2, 1};

    const Coord3f u = l.up, f = l.forward;
    const Coord3f right = {u.y * f.z - u.z * f.y, u.z * f.x - u.x * f.z, u.x * f.y - u.y * f.x};
    const f32     length = std::max(std::sqrt(Dot(right, right)), 1e-6f);
    const f32     side = std::clamp(Dot(away, right) / (distance * length), -1.0f, 1.0f);

    constexpr f32 SOUND_SPEED = 340, MOST = 0.9f;  // metres a second; of that speed
    const f32     scale = listener.dopplerFactor * listener.distanceFactor / (distance * SOUND_SPEED);
    const f32     heard = std::clamp(Dot(l.velocity, away) * scale, -MOST, MOST);  // towards the sound
    const f32     sent = std::clamp(-Dot(b.velocity, away) * scale, -MOST, MOST);  // towards the listener
    return {gain * std::sqrt((1 - side) / 2), gain * std::sqrt((1 + side) / 2), (1 + heard) / (1 - sent)};
}

static DsPlace FindFlatPlace(const DsBufferState & buffer) {
    const f32 other = LevelFromMillibels(-std::abs(static_cast<f32>(buffer.pan)));
    return {buffer.pan > 0 ? other : 1, buffer.pan < 0 ? other : 1, 1};
}

// --- reading samples --------------------------------------------------------------------------------------

// As many as follow each other, as floats; fewer at the buffer's end, which the caller then passes.
static u32 ReadSome(DsBufferState & buffer, f32 * to, u32 frames, i64 step) {
    const DsFormat & format = buffer.description.format;
    const u32        frameBytes = FormatBits(format.format) / 8 * format.channels;
    const u8 * const samples = buffer.samples->bytes.data();
    const i64        length = static_cast<i64>(buffer.samples->bytes.size() / frameBytes);
    const i64        last = ((length - 1) << 32) - 1;  // the next one is beside it
    if (buffer.position <= last) {
        const u32 count = static_cast<u32>(std::min<i64>((last - buffer.position) / step + 1, frames));
        u64       position = static_cast<u64>(buffer.position);
        // The vector form reads two frames at once.
        const i64 safe =
            std::min<i64>(count, std::max<i64>(((length - 2) << 32) - buffer.position, 0) / step);
        Resample(RESAMPLE_LINEAR, to, static_cast<u32>(safe), samples, format.format, format.channels,
                 &position, step);
        for (u32 i = static_cast<u32>(safe); i < count; ++i) {
            u8 pair[4 * 8 * sizeof(f32)] = {};
            std::memcpy(pair, samples + (position >> 32) * frameBytes, 2 * frameBytes);
            u64 at = static_cast<u32>(position);
            Resample(RESAMPLE_LINEAR, to + i * format.channels, 1, pair, format.format, format.channels, &at,
                     0);
            position += static_cast<u64>(step);
        }
        buffer.position = static_cast<i64>(position);
        return count;
    }
    if (buffer.position >> 32 >= length) return 0;
    u8 pair[4 * 8 * sizeof(f32)] = {};  // the last one, and the first behind it
    std::memcpy(pair, samples + (length - 1) * frameBytes, frameBytes);
    if (buffer.flags & DS_PLAY_LOOPING) std::memcpy(pair + frameBytes, samples, frameBytes);
    u64 at = static_cast<u32>(buffer.position);
    Resample(RESAMPLE_LINEAR, to, 1, pair, format.format, format.channels, &at, 0);
    buffer.position += step;
    return 1;
}

static void ReadFrames(DsBufferState & buffer, f32 * to, u32 frames, i64 step) {
    const u32 channels = buffer.description.format.channels;
    while (frames && buffer.playing) {
        const u32 count = ReadSome(buffer, to, frames, step);
        to += count * channels;
        frames -= count;
        if (count) continue;
        const i64 length = i64{buffer.GetFrames()} << 32;
        buffer.playing = buffer.flags & DS_PLAY_LOOPING;
        buffer.position = buffer.playing ? buffer.position % length : 0;
    }
    std::fill_n(to, frames * channels, 0.0f);
}

// --- mixing -----------------------------------------------------------------------------------------------

// What is heard of it directly, and what goes into the room. Gains slide over the block.
void DsDeviceState::Mix(DsBufferState & buffer, f32 * to, u32 frames) {
    const DsFormat & format = buffer.description.format;
    const bool       is3d = buffer.description.caps & DS_CAPS_3D;
    const DsPlace    place = is3d ? FindPlace(buffer, listener) : FindFlatPlace(buffer);
    const f32        hertz = static_cast<f32>(buffer.rate ? buffer.rate : format.rate) * place.pitch;
    const i64 step = std::max<i64>(static_cast<i64>(f64{hertz} / rate * static_cast<f64>(RESAMPLE_ONE)), 1);
    m_source.resize(usize{frames} * format.channels);
    ReadFrames(buffer, m_source.data(), frames, step);
    const f32 volume = LevelFromMillibels(static_cast<f32>(buffer.volume));
    const f32 left = volume * place.left, right = volume * place.right;
    const f32 from[2] = {buffer.heard ? buffer.gains[0] : left, buffer.heard ? buffer.gains[1] : right};
    const f32 fold = format.channels > 2 ? 0.5f : 1, pole = buffer.room.pole;
    for (u32 i = 0; i < frames; ++i) {
        const f32 *   source = m_source.data() + i * format.channels;
        const f32     along = static_cast<f32>(i) / static_cast<f32>(frames);
        const f32     gains[2] = {from[0] + (left - from[0]) * along, from[1] + (right - from[1]) * along};
        const Coord3f in = {source[0], source[format.channels > 1], 0};
        f32           sides[2] = {in.x, in.y};
        for (u32 channel = 2; channel < format.channels; ++channel)
            sides[channel & 1] += source[channel] * fold;
        for (u32 side = 0; side < 2; ++side) {
            const f32 value = sides[side] * gains[side];
            buffer.lowpass[side] += (1 - pole) * (value - buffer.lowpass[side]);
            to[i * 2 + side] += buffer.lowpass[side] * buffer.room.direct;
            if (m_roomHeard) m_roomInput[i * 2 + side] += value * buffer.room.send;
        }
    }
    buffer.gains[0] = left;
    buffer.gains[1] = right;
    buffer.heard = true;
}

void DsDeviceState::OnDevice(void * param, f32 * to, u32 frames) {
    DsDeviceState &     device = *static_cast<DsDeviceState *>(param);
    const CritSectGuard guard(&device.lock);
    std::fill_n(to, frames * 2, 0.0f);
    if (device.m_roomHeard) device.m_roomInput.assign(usize{frames} * 2, 0);
    for (DsBufferState * const buffer : device.playing) device.Mix(*buffer, to, frames);
    std::erase_if(device.playing, [](const DsBufferState * buffer) { return !buffer->playing; });
    if (device.m_roomHeard) {
        device.m_roomOutput.resize(usize{frames} * 2);
        device.m_room->Process(device.m_roomInput.data(), device.m_roomOutput.data(), frames, 2);
        for (u32 i = 0; i < frames * 2; ++i) to[i] += device.m_roomOutput[i];
    }
    for (u32 i = 0; i < frames * 2; ++i) to[i] = std::clamp(to[i], -1.0f, 1.0f);
}

void DsDeviceState::SetRoom(const ReverbProperties & properties) {
    constexpr i32 SILENT = -10000;
    f32           values[ROOM_VALUES];
    RoomValuesFrom(properties, values);
    values[ROOM_DRY] = SILENT;
    values[ROOM_DIFFUSION] = properties.environmentDiffusion * 100;
    values[ROOM_DENSITY] = 100;
    const CritSectGuard guard(&lock);
    if (!m_room) m_room = std::make_unique<RoomReverb>(rate);
    m_room->Set(values);
    if (!m_roomHeard) m_room->Clear();
    m_roomHeard = properties.room > SILENT;
}

DsDeviceState::~DsDeviceState() { HostAudioClose(stream); }

bool DsDeviceState::IsLost() const { return s_simulation.loseDevice || !stream || HostAudioIsLost(stream); }

// --- the device -------------------------------------------------------------------------------------------

struct DsDevice::Data {
    std::shared_ptr<DsDeviceState> state;
};

static HostAudioDirection Direction(bool capture) {
    return capture ? HOST_AUDIO_CAPTURE : HOST_AUDIO_PLAYBACK;
}

u32 DsDevice::GetCount(bool capture) { return HostAudioGetCount(Direction(capture)); }

bool DsDevice::GetName(bool capture, u32 index, char * name, u32 nameBytes, AudioGuid * guid) {
    HostAudioDevice device;
    if (!HostAudioGetDevice(Direction(capture), index, &device)) return false;
    if (name && nameBytes) std::snprintf(name, nameBytes, "%s", device.name);
    if (guid) *guid = GuidFromName(device.name);
    return true;
}

bool DsFindDevice(bool capture, const AudioGuid * guid, u32 * index) {
    const u32 count = DsDevice::GetCount(capture);
    for (*index = 0; *index < count; ++*index) {
        AudioGuid found;
        if (!guid || (DsDevice::GetName(capture, *index, nullptr, 0, &found) && found == *guid)) return true;
    }
    return false;
}

DsDevice * DsDevice::Open(const AudioGuid * guid) {
    u32             index = 0;
    HostAudioDevice host;
    if (!DsFindDevice(false, guid, &index) || !HostAudioGetDevice(HOST_AUDIO_PLAYBACK, index, &host))
        return nullptr;
    auto state = std::make_shared<DsDeviceState>();
    state->rate = host.format.rate;
    state->simulation = s_simulation;
    state->stream =
        HostAudioOpen(HOST_AUDIO_PLAYBACK, index, {state->rate, 2}, DsDeviceState::OnDevice, state.get());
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
    HostAudioClose(stream);  // waits for who has the lock
    delete m_data;
    delete this;
}

DsResult DsDevice::GetCaps(DsDeviceCaps * caps) {
    DsDeviceState &     state = *m_data->state;
    const CritSectGuard guard(&state.lock);
    if (state.IsLost()) return DS_NO_DRIVER;
    *caps = {DS_MIN_RATE,
             DS_MAX_RATE,
             state.simulation.buffers2d - state.used2d,
             state.simulation.buffers3d - state.used3d,
             state.simulation.buffers3d,
             false};
    return DS_OK;
}

AudioSpeakerMode DsDevice::GetSpeakers() { return AUDIO_SPEAKERS_STEREO; }

DsResult DsDevice::CreateBuffer(const DsBufferDescription & description, DsBuffer ** buffer) {
    return DsBuffer::Create(m_data->state, description, nullptr, buffer);
}

DsResult DsDevice::DuplicateBuffer(DsBuffer * from, DsBuffer ** buffer) {
    return from ? DsBuffer::Create(m_data->state, from->GetDescription(), from, buffer) : DS_INVALID;
}

DsResult DsDevice::GetListener(DsListener * listener) {
    const CritSectGuard guard(&m_data->state->lock);
    *listener = m_data->state->nextListener;
    return DS_OK;
}

DsResult DsDevice::SetListener(const DsListener & listener, bool deferred) {
    DsDeviceState &     state = *m_data->state;
    const CritSectGuard guard(&state.lock);
    if (state.IsLost()) return DS_NO_DRIVER;
    state.nextListener = listener;
    if (!deferred) state.listener = listener;
    return DS_OK;
}

DsResult DsDevice::CommitDeferred() {
    DsDeviceState &     state = *m_data->state;
    const CritSectGuard guard(&state.lock);
    if (state.IsLost()) return DS_NO_DRIVER;
    state.listener = state.nextListener;
    for (DsBufferState * const buffer : state.buffers) buffer->now3d = buffer->next3d;
    return DS_OK;
}

}  // namespace qmix
