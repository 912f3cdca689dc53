#include "qmix/dsound/dsbuffers.h"
#include "qmix/output.h"
#include "qmix/voice.h"
#include <algorithm>
#include <cmath>
#include <cstring>

namespace qmix {

struct DsBuffer::Data : DsBufferState {};

DsResult DsBuffer::Create(const std::shared_ptr<DsDeviceState> & device, DsBufferDescription wanted,
                          DsBuffer * from, DsBuffer ** buffer) {
    constexpr u32 MAX_BYTES = 0x10000000, PRIMARY_BYTES = 4096;
    *buffer = nullptr;
    const CritSectGuard guard(&device->lock);
    if (device->IsLost()) return DS_NO_DRIVER;
    if (wanted.caps & DS_CAPS_PRIMARY) {  // stands for the device, and has nothing to play
        wanted.format = {AUDIO_FORMAT_PCM16, 2, device->rate, 0};
        wanted.bytes = PRIMARY_BYTES;
    }
    const u32 frameBytes = FormatBits(wanted.format.format) / 8 * wanted.format.channels;
    if (!frameBytes || wanted.format.channels > 8 || !wanted.format.rate || wanted.bytes < frameBytes ||
        wanted.bytes > MAX_BYTES)
        return DS_INVALID;
    if (wanted.caps & DS_CAPS_3D && !(wanted.caps & DS_CAPS_PRIMARY) &&
        (wanted.caps & DS_CAPS_PAN || wanted.format.channels > 2))
        return DS_INVALID;
    const bool is3d = wanted.caps & DS_CAPS_3D;
    u32 & used = is3d ? device->used3d : device->used2d;
    const u32 most = is3d ? device->simulation.buffers3d : device->simulation.buffers2d;
    if (!(wanted.caps & (DS_CAPS_HARDWARE | DS_CAPS_SOFTWARE))) wanted.caps |= DS_CAPS_SOFTWARE;
    if (wanted.caps & DS_CAPS_HARDWARE) {
        if (used >= most) return DS_OUT_OF_MEMORY;
        ++used;
    }
    DsBuffer * const made = new DsBuffer;
    made->m_data = new Data;
    Data & data = *made->m_data;
    data.device = device;
    data.description = wanted;
    if (from) {
        data.samples = from->m_data->samples;
        data.volume = from->m_data->volume;
        data.pan = from->m_data->pan;
        data.rate = from->m_data->rate;
        data.now3d = data.next3d = from->m_data->next3d;
    } else {
        data.samples = std::make_shared<DsSamples>();
        data.samples->bytes.resize(wanted.bytes - wanted.bytes % frameBytes);
    }
    device->buffers.push_back(&data);
    *buffer = made;
    return DS_OK;
}

DsBuffer::~DsBuffer() { delete m_data; }

u32 DsBuffer::AddRef() {
    const CritSectGuard guard(&m_data->device->lock);
    return ++m_data->references;
}

u32 DsBuffer::Release() {
    const std::shared_ptr<DsDeviceState> device = m_data->device;
    const CritSectGuard guard(&device->lock);
    if (--m_data->references) return m_data->references;
    std::erase(device->buffers, m_data);
    std::erase(device->playing, m_data);
    if (m_data->description.caps & DS_CAPS_HARDWARE)
        --(m_data->description.caps & DS_CAPS_3D ? device->used3d : device->used2d);
    delete this;
    return 0;
}

const DsBufferDescription & DsBuffer::GetDescription() const { return m_data->description; }

// Buffers can be lost alone, or with their device.
static DsResult Check(const DsBufferState & buffer) {
    if (buffer.device->IsLost()) return DS_NO_DRIVER;
    return buffer.lost ? DS_BUFFER_LOST : DS_OK;
}

DsResult DsBuffer::Restore() {
    const CritSectGuard guard(&m_data->device->lock);
    m_data->lost = false;
    return Check(*m_data);
}

DsResult DsBuffer::Lock(u32 offset, u32 bytes, void ** data1, u32 * bytes1, void ** data2, u32 * bytes2) {
    const CritSectGuard guard(&m_data->device->lock);
    DsSamples & samples = *m_data->samples;
    const u32 length = static_cast<u32>(samples.bytes.size());
    *data1 = nullptr;
    *bytes1 = 0;
    if (data2) *data2 = nullptr;
    if (bytes2) *bytes2 = 0;
    if (const DsResult result = Check(*m_data)) return result;
    if (offset >= length || !bytes || bytes > length) return DS_INVALID;
    const u32 first = std::min(bytes, length - offset);
    if (first < bytes && !(data2 && bytes2)) return DS_INVALID;
    DsSamples::Locked & part = samples.locked.emplace_back(DsSamples::Locked{offset, std::vector<u8>(bytes)});
    std::copy_n(samples.bytes.begin() + offset, first, part.bytes.begin());
    std::copy_n(samples.bytes.begin(), bytes - first, part.bytes.begin() + first);
    *data1 = part.bytes.data();
    *bytes1 = first;
    if (first == bytes) return DS_OK;
    *data2 = part.bytes.data() + first;
    *bytes2 = bytes - first;
    return DS_OK;
}

DsResult DsBuffer::Unlock(void * data1, u32 bytes1, void *, u32 bytes2) {
    const CritSectGuard guard(&m_data->device->lock);
    DsSamples & samples = *m_data->samples;
    const auto part =
        std::ranges::find(samples.locked, data1, [](DsSamples::Locked & l) { return l.bytes.data(); });
    if (part == samples.locked.end()) return DS_INVALID;
    const u32 first = std::min<u32>(static_cast<u32>(part->bytes.size()),
                                    static_cast<u32>(samples.bytes.size()) - part->offset);
    std::copy_n(part->bytes.begin(), std::min(bytes1, first), samples.bytes.begin() + part->offset);
    std::copy_n(part->bytes.begin() + first, std::min(bytes2, static_cast<u32>(part->bytes.size()) - first),
                samples.bytes.begin());
    samples.locked.erase(part);
    return DS_OK;
}

DsResult DsBuffer::Play(u32 flags) {
    const CritSectGuard guard(&m_data->device->lock);
    if (m_data->device->simulation.loseBuffers) m_data->lost = true;
    if (const DsResult result = Check(*m_data)) return result;
    m_data->flags = flags;
    if (m_data->playing || m_data->description.caps & DS_CAPS_PRIMARY) return DS_OK;
    m_data->playing = true;
    m_data->heard = false;
    m_data->device->playing.push_back(m_data);
    return DS_OK;
}

DsResult DsBuffer::Stop() {
    const CritSectGuard guard(&m_data->device->lock);
    m_data->playing = false;
    std::erase(m_data->device->playing, m_data);
    return Check(*m_data);
}

DsResult DsBuffer::GetStatus(u32 * status) {
    const CritSectGuard guard(&m_data->device->lock);
    *status = m_data->playing ? DS_STATUS_PLAYING : 0;
    return m_data->device->IsLost() ? DS_NO_DRIVER : DS_OK;
}

DsResult DsBuffer::GetPosition(u32 * play, u32 * write) {
    constexpr u32 BLOCK = 512;  // that the device takes at once
    const CritSectGuard guard(&m_data->device->lock);
    const u32 frames = m_data->GetFrames(), at = static_cast<u32>(m_data->position >> 32) % frames;
    const u32 rate = m_data->rate ? m_data->rate : m_data->description.format.rate;
    const u32 ahead = static_cast<u32>(u64{BLOCK} * rate / m_data->device->rate) + 1;
    if (play) *play = at * m_data->GetFrameBytes();
    if (write) *write = (m_data->playing ? (at + ahead) % frames : at) * m_data->GetFrameBytes();
    return Check(*m_data);
}

DsResult DsBuffer::SetPosition(u32 play) {
    const CritSectGuard guard(&m_data->device->lock);
    if (play >= m_data->samples->bytes.size()) return DS_INVALID;
    m_data->position = i64{play / m_data->GetFrameBytes()} << 32;
    return Check(*m_data);
}

DsResult DsBuffer::SetVolume(i32 volume) {
    const CritSectGuard guard(&m_data->device->lock);
    if (volume < DS_VOLUME_MIN || volume > 0) return DS_INVALID;
    m_data->volume = volume;
    return m_data->device->IsLost() ? DS_NO_DRIVER : DS_OK;
}

DsResult DsBuffer::SetPan(i32 pan) {
    const CritSectGuard guard(&m_data->device->lock);
    if (pan < DS_PAN_LEFT || pan > DS_PAN_RIGHT || m_data->description.caps & DS_CAPS_3D) return DS_INVALID;
    m_data->pan = pan;
    return m_data->device->IsLost() ? DS_NO_DRIVER : DS_OK;
}

DsResult DsBuffer::SetFrequency(u32 rate) {
    const CritSectGuard guard(&m_data->device->lock);
    if (rate && (rate < DS_MIN_RATE || rate > DS_MAX_RATE)) return DS_INVALID;
    m_data->rate = rate;
    return m_data->device->IsLost() ? DS_NO_DRIVER : DS_OK;
}

DsResult DsBuffer::Get3DParameters(DsBuffer3D * settings) {
    const CritSectGuard guard(&m_data->device->lock);
    if (!(m_data->description.caps & DS_CAPS_3D)) return DS_INVALID;
    *settings = m_data->next3d;
    return DS_OK;
}

DsResult DsBuffer::Set3DParameters(const DsBuffer3D & settings, bool deferred) {
    const CritSectGuard guard(&m_data->device->lock);
    if (!(m_data->description.caps & DS_CAPS_3D)) return DS_INVALID;
    m_data->next3d = settings;
    if (!deferred) m_data->now3d = settings;
    return m_data->device->IsLost() ? DS_NO_DRIVER : DS_OK;
}

// --- the room ---------------------------------------------------------------------------------------------

enum PropertyOwner : u32 {
    OWNER_NOBODY,
    OWNER_LISTENER,  // the room itself, or one of its slots
    OWNER_BUFFER
};
struct PropertySet {
    AudioGuid guid;
    u32 version;  // of the devices that have it, and those after it
    u32 last;     // plain property
    PropertyOwner owner;
};
static constexpr PropertySet SETS[] = {
    {EAX2_LISTENER, 2, 15, OWNER_LISTENER}, {EAX2_BUFFER, 2, 14, OWNER_BUFFER},
    {EAX3_LISTENER, 3, 25, OWNER_LISTENER}, {EAX3_BUFFER, 3, 22, OWNER_BUFFER},
    {EAX4_CONTEXT, 4, 6, OWNER_LISTENER},   {EAX4_SOURCE, 4, 27, OWNER_BUFFER},
    {EAX4_SLOTS[0], 4, 25, OWNER_LISTENER}, {EAX4_SLOTS[1], 4, 25, OWNER_LISTENER},
    {EAX4_SLOTS[2], 4, 25, OWNER_LISTENER}, {EAX4_SLOTS[3], 4, 25, OWNER_LISTENER},
    {EAX5_CONTEXT, 5, 9, OWNER_LISTENER},   {EAX5_SOURCE, 5, 32, OWNER_BUFFER},
    {EAX5_SLOTS[0], 5, 25, OWNER_LISTENER}, {EAX5_SLOTS[1], 5, 25, OWNER_LISTENER},
    {EAX5_SLOTS[2], 5, 25, OWNER_LISTENER}, {EAX5_SLOTS[3], 5, 25, OWNER_LISTENER},
};

static const PropertySet * FindSet(const AudioGuid & guid) {
    const auto set = std::ranges::find(SETS, guid, &PropertySet::guid);
    return set == std::end(SETS) ? nullptr : set;
}

bool DsBuffer::HasProperty(const AudioGuid & set, u32 property) {
    const PropertySet * const found = FindSet(set);
    if (!found || found->version > m_data->device->simulation.eaxVersion) return false;
    return property <= found->last || (property > 0x10000 && property <= EAX_SLOT_LOCK + 3);
}

template <class T>
static bool Read(const void * data, u32 bytes, T * to) {
    if (bytes < sizeof(T)) return false;
    std::memcpy(to, data, sizeof(T));
    return true;
}

static ReverbProperties FromListener2(const Eax2Listener & l) {
    ReverbProperties p;
    p.environmentDiffusion = l.environmentDiffusion;
    p.room = l.room;
    p.roomHf = l.roomHf;
    p.decayTime = l.decayTime;
    p.decayHfRatio = l.decayHfRatio;
    p.reflections = l.reflections;
    p.reflectionsDelay = l.reflectionsDelay;
    p.reverb = l.reverb;
    p.reverbDelay = l.reverbDelay;
    return p;
}

static ReverbProperties FromReverb(const EaxReverb & l) {
    ReverbProperties p;
    p.environmentDiffusion = l.environmentDiffusion;
    p.room = l.room;
    p.roomHf = l.roomHf;
    p.roomLf = l.roomLf;
    p.decayTime = l.decayTime;
    p.decayHfRatio = l.decayHfRatio;
    p.reflections = l.reflections;
    p.reflectionsDelay = l.reflectionsDelay;
    p.reverb = l.reverb;
    p.reverbDelay = l.reverbDelay;
    p.hfReference = l.hfReference;
    p.lfReference = l.lfReference;
    return p;
}

// Only the first slot is heard.
static void HearRoom(DsDeviceState & device, const AudioGuid & set, u32 property, const void * data,
                     u32 bytes) {
    Eax2Listener old;
    EaxReverb room;
    const bool isSlot = set == EAX3_LISTENER || set == EAX4_SLOTS[0] || set == EAX5_SLOTS[0];
    i32 level = 0;
    if (set == EAX2_LISTENER && property == EAX_ALL && Read(data, bytes, &old))
        return device.SetRoom(ClampReverb(FromListener2(old)));
    if (isSlot && property == EAX_ALL && Read(data, bytes, &room))
        return device.SetRoom(ClampReverb(FromReverb(room)));
    const bool isLevel =
        set == EAX2_LISTENER ? property == EAX2_LISTENER_ROOM : isSlot && property == EAX4_SLOT_ROOM;
    if (!isLevel || !Read(data, bytes, &level) || level > -10000) return;
    device.SetRoom({});  // nothing echoes
}

// Walls take away the high pitches first, and some of the rest.
static DsRoomLevels HearBuffer(const ReverbChannelProperties & p, u32 rate) {
    constexpr f32 HIGH = 5000;
    const auto level = [](f32 millibels) {
        return GainFromMillibels(std::clamp(millibels, -10000.0f, 1000.0f));
    };
    const f32 occlusion = static_cast<f32>(p.occlusion), obstruction = static_cast<f32>(p.obstruction);
    const f32 low = occlusion * p.occlusionLfRatio + obstruction * p.obstructionLfRatio;
    const f32 high = static_cast<f32>(p.directHf) + occlusion + obstruction - low;
    return {level(static_cast<f32>(p.direct) + low),
            level(static_cast<f32>(p.room) + occlusion * p.occlusionLfRatio * p.occlusionRoomRatio),
            LowpassPole(level(std::min(high, 0.0f)), HIGH, static_cast<f32>(rate))};
}

static void HearBuffer(DsBufferState & buffer, const AudioGuid & set, u32 property, const void * data,
                       u32 bytes) {
    ReverbChannelProperties p;
    Eax2Buffer old;
    if (property != EAX_ALL) return;
    if (set == EAX2_BUFFER) {
        if (!Read(data, bytes, &old)) return;
        p = {old.direct,    old.directHf,         old.room,
             old.roomHf,    old.obstruction,      old.obstructionLfRatio,
             old.occlusion, old.occlusionLfRatio, old.occlusionRoomRatio};
    } else if (!Read(data, bytes, &p))
        return;
    buffer.room = HearBuffer(p, buffer.device->rate);
}

DsResult DsBuffer::SetProperty(const AudioGuid & set, u32 property, const void * data, u32 bytes) {
    constexpr u32 MAX_BYTES = 256;
    if (!HasProperty(set, property) || !data || bytes > MAX_BYTES) return DS_FAILED;
    const CritSectGuard guard(&m_data->device->lock);
    const bool ofBuffer = FindSet(set)->owner == OWNER_BUFFER;
    auto & properties = ofBuffer ? m_data->properties : m_data->device->properties;
    const u8 * const from = static_cast<const u8 *>(data);
    std::erase_if(properties, [&](const DsProperty & p) { return p.set == set && p.property == property; });
    properties.push_back({set, property, {from, from + bytes}});
    if (ofBuffer)
        HearBuffer(*m_data, set, property, data, bytes);
    else
        HearRoom(*m_data->device, set, property, data, bytes);
    return DS_OK;
}

DsResult DsBuffer::GetProperty(const AudioGuid & set, u32 property, void * data, u32 bytes) {
    if (!HasProperty(set, property) || !data) return DS_FAILED;
    const CritSectGuard guard(&m_data->device->lock);
    const auto & properties =
        FindSet(set)->owner == OWNER_BUFFER ? m_data->properties : m_data->device->properties;
    std::memset(data, 0, bytes);
    for (const DsProperty & p : properties)
        if (p.set == set && p.property == property)
            std::memcpy(data, p.data.data(), std::min<usize>(bytes, p.data.size()));
    return DS_OK;
}

}  // namespace qmix
