/*
 * Implements sound buffers in the manner of DirectSound on top of a simulated device. A buffer's
 * state is listed in its device from Create to the last Release, and a second time among the
 * playing buffers between Play and Stop. Duplicates share one block of samples, which callers
 * change through copies handed out by Lock and written back by Unlock. Reverb properties are
 * stored as raw bytes and, where they matter, translated into settings of the device or levels of
 * the buffer. The device's lock guards the state that its buffers share.
 */
#include "qmix/dsound/dsbuffers.h"
#include "qmix/output.h"
#include "qmix/voice.h"
#include <algorithm>
#include <cmath>
#include <cstring>

namespace qmix {

// Adds nothing to the base, so m_data can be put into the device's lists and passed to the helpers
// as a DsBufferState.
struct DsBuffer::Data : DsBufferState {};

// Creates a buffer, or a duplicate if there is an original. On failure *buffer is null and no
// hardware buffer is counted.
DsResult DsBuffer::Create(const std::shared_ptr<DsDeviceState> & device, DsBufferDescription description,
                          DsBuffer * original, DsBuffer ** buffer) {
    constexpr u32 MAX_BYTES = 0x10000000, PRIMARY_BYTES = 4096;
    *buffer = nullptr;
    // Held to the end, so that two threads cannot both take the last hardware buffer between the
    // check and the increment.
    const CritSectGuard guard(&device->lock);
    if (device->IsLost()) return DS_NO_DRIVER;
    // The caller's format and size are ignored: 4096 bytes of 16-bit stereo make 1024 frames at
    // the device's rate.
    if (description.caps & DS_CAPS_PRIMARY) {  // represents the device, and does not play
        description.format = {.format = AUDIO_FORMAT_PCM16, .channels = 2, .rate = device->rate};
        description.bytes = PRIMARY_BYTES;
    }
    // 0 if there are no channels or a sample has fewer than 8 bits. The check below must reject
    // that, because the size is later taken modulo this value.
    const u32 frameBytes = FormatBits(description.format.format) / 8 * description.format.channels;
    if (!frameBytes || description.format.channels > 8 || !description.format.rate ||
        description.bytes < frameBytes || description.bytes > MAX_BYTES)
        return DS_INVALID;
    // A 3D buffer gets its direction from its position, so it cannot also have a pan. The primary
    // buffer is exempt.
    if (description.caps & DS_CAPS_3D && !(description.caps & DS_CAPS_PRIMARY) &&
        (description.caps & DS_CAPS_PAN || description.format.channels > 2))
        return DS_INVALID;
    const bool is3d = description.caps & DS_CAPS_3D;
    // A reference, so that the increment below reaches the right one of the two counters. Release
    // has to choose by the same flags.
    u32 & usedBuffers = is3d ? device->usedBuffers3d : device->usedBuffers2d;
    const u32 maxBuffers = is3d ? device->simulation.buffers3d : device->simulation.buffers2d;
    // Without a choice by the caller the buffer is a software buffer, which is not counted against
    // the limits.
    if (!(description.caps & (DS_CAPS_HARDWARE | DS_CAPS_SOFTWARE))) description.caps |= DS_CAPS_SOFTWARE;
    if (description.caps & DS_CAPS_HARDWARE) {
        if (usedBuffers >= maxBuffers) return DS_OUT_OF_MEMORY;
        ++usedBuffers;
    }
    DsBuffer * const created = new DsBuffer;
    created->m_data = new Data;
    Data & data = *created->m_data;
    data.device = device;
    data.description = description;
    // A duplicate shares the samples themselves, so a write through one buffer is heard in the
    // other. The settings are copied once and are independent afterwards, and the play position is
    // not taken over.
    if (original) {
        data.samples = original->m_data->samples;
        data.volume = original->m_data->volume;
        data.pan = original->m_data->pan;
        data.rate = original->m_data->rate;
        data.current3d = data.deferred3d = original->m_data->deferred3d;
    } else {
        data.samples = std::make_shared<DsSamples>();
        // Rounds down to whole frames: 1003 bytes with frames of 4 bytes become 1000. Positions
        // can then be computed in frames without a remainder.
        data.samples->bytes.resize(description.bytes - description.bytes % frameBytes);
    }
    device->buffers.push_back(&data);
    *buffer = created;
    return DS_OK;
}

DsBuffer::~DsBuffer() { delete m_data; }

u32 DsBuffer::AddRef() {
    const CritSectGuard guard(&m_data->device->lock);
    return ++m_data->references;
}

u32 DsBuffer::Release() {
    // This copy keeps the device, and with it the lock, alive until the guard is gone, even if the
    // buffer held the last reference.
    const std::shared_ptr<DsDeviceState> device = m_data->device;
    const CritSectGuard guard(&device->lock);
    if (--m_data->references) return m_data->references;
    // Both lists hold plain pointers, so the state has to leave them before it is deleted.
    std::erase(device->buffers, m_data);
    std::erase(device->playingBuffers, m_data);
    // Gives back what Create has counted, from the same counter.
    if (m_data->description.caps & DS_CAPS_HARDWARE)
        --(m_data->description.caps & DS_CAPS_3D ? device->usedBuffers3d : device->usedBuffers2d);
    // The samples live on as long as a duplicate still refers to them.
    delete this;
    return 0;
}

const DsBufferDescription & DsBuffer::GetDescription() const { return m_data->description; }

// A buffer can be lost alone, or with its device.
static DsResult GetLossResult(const DsBufferState & buffer) {
    // The device comes first: while it is lost, restoring a buffer does not help.
    if (buffer.device->IsLost()) return DS_NO_DRIVER;
    return buffer.lost ? DS_BUFFER_LOST : DS_OK;
}

DsResult DsBuffer::Restore() {
    const CritSectGuard guard(&m_data->device->lock);
    // The mark is removed even if the device is still lost; the result then reports the device.
    // The samples are left as they are.
    m_data->lost = false;
    return GetLossResult(*m_data);
}

// Hands out a copy of a range, which may wrap around the end. In a buffer of 1000 bytes, 300 bytes
// from offset 900 become a first part of 100 bytes and a second part of 200 bytes from the start.
// Changes take effect only with Unlock.
DsResult DsBuffer::Lock(u32 offset, u32 bytes, void ** data1, u32 * bytes1, void ** data2, u32 * bytes2) {
    const CritSectGuard guard(&m_data->device->lock);
    DsSamples & samples = *m_data->samples;
    const u32 length = static_cast<u32>(samples.bytes.size());
    *data1 = nullptr;
    *bytes1 = 0;
    // The second part is optional for the caller, and both outputs are cleared before the first
    // possible failure.
    if (data2) *data2 = nullptr;
    if (bytes2) *bytes2 = 0;
    if (const DsResult result = GetLossResult(*m_data)) return result;
    if (offset >= length || !bytes || bytes > length) return DS_INVALID;
    const u32 firstBytes = std::min(bytes, length - offset);
    // A range that wraps cannot be described without the second pointer and size.
    if (firstBytes < bytes && !(data2 && bytes2)) return DS_INVALID;
    // The entry stays in the list until Unlock, which finds it by the address of its bytes.
    DsSamples::LockedRange & range =
        samples.locked.emplace_back(DsSamples::LockedRange{offset, std::vector<u8>(bytes)});
    // The copy starts with the current samples, so bytes that the caller does not touch are
    // written back with the values they had at the time of Lock.
    std::copy_n(samples.bytes.begin() + offset, firstBytes, range.bytes.begin());
    std::copy_n(samples.bytes.begin(), bytes - firstBytes, range.bytes.begin() + firstBytes);
    *data1 = range.bytes.data();
    *bytes1 = firstBytes;
    if (firstBytes == bytes) return DS_OK;
    *data2 = range.bytes.data() + firstBytes;
    *bytes2 = bytes - firstBytes;
    return DS_OK;
}

// Writes a locked range back and ends its lock. The range is identified by data1 alone; the second
// pointer is not needed, since both parts lie in one block.
DsResult DsBuffer::Unlock(void * data1, u32 bytes1, void *, u32 bytes2) {
    const CritSectGuard guard(&m_data->device->lock);
    DsSamples & samples = *m_data->samples;
    const auto range = std::ranges::find(samples.locked, data1,
                                         [](DsSamples::LockedRange & entry) { return entry.bytes.data(); });
    // Also the result of a second Unlock with the same pointer, as the first one has removed the
    // entry.
    if (range == samples.locked.end()) return DS_INVALID;
    // Finds the same split as Lock: with 1000 bytes, offset 900 and a range of 300 it is min(300,
    // 100) = 100.
    const u32 firstBytes = std::min<u32>(static_cast<u32>(range->bytes.size()),
                                         static_cast<u32>(samples.bytes.size()) - range->offset);
    // The caller's sizes may be smaller than the locked parts, and then only that much is written.
    // Larger ones are cut to the range.
    std::copy_n(range->bytes.begin(), std::min(bytes1, firstBytes), samples.bytes.begin() + range->offset);
    std::copy_n(range->bytes.begin() + firstBytes,
                std::min(bytes2, static_cast<u32>(range->bytes.size()) - firstBytes), samples.bytes.begin());
    samples.locked.erase(range);
    return DS_OK;
}

DsResult DsBuffer::Play(u32 flags) {
    const CritSectGuard guard(&m_data->device->lock);
    // With this simulation setting each Play loses the buffer, even directly after Restore.
    if (m_data->device->simulation.loseBuffers) m_data->lost = true;
    if (const DsResult result = GetLossResult(*m_data)) return result;
    // Set before the test for playing, so that another Play changes the flags of a running buffer
    // without restarting it.
    m_data->flags = flags;
    // Returning here also keeps a buffer from being listed twice among the playing ones. The
    // primary buffer never gets there.
    if (m_data->playing || m_data->description.caps & DS_CAPS_PRIMARY) return DS_OK;
    m_data->playing = true;
    m_data->hasLevels = false;
    m_data->device->playingBuffers.push_back(m_data);
    return DS_OK;
}

// Leaves the position alone, so the next Play continues from it; SetPosition(0) rewinds. Stopping
// works even if the buffer is lost, and the loss is only reported.
DsResult DsBuffer::Stop() {
    const CritSectGuard guard(&m_data->device->lock);
    m_data->playing = false;
    std::erase(m_data->device->playingBuffers, m_data);
    return GetLossResult(*m_data);
}

DsResult DsBuffer::GetStatus(u32 * status) {
    const CritSectGuard guard(&m_data->device->lock);
    *status = m_data->playing ? DS_STATUS_PLAYING : 0;
    // Unlike Stop and GetPosition, this does not report the loss of the buffer alone.
    return m_data->device->IsLost() ? DS_NO_DRIVER : DS_OK;
}

// Returns byte offsets of the frame being played and of the first frame that may be written.
// Either pointer can be null.
DsResult DsBuffer::GetPosition(u32 * playOffset, u32 * writeOffset) {
    constexpr u32 DEVICE_BLOCK_FRAMES = 512;
    const CritSectGuard guard(&m_data->device->lock);
    // The position is a fixed-point number of frames; the shift drops the fraction, and the
    // remainder keeps the result inside the buffer.
    const u32 frames = m_data->GetFrames(),
              playFrame = static_cast<u32>(m_data->position >> FRACTION_BITS) % frames;
    // A rate of 0 stands for the rate of the format.
    const u32 rate = m_data->rate ? m_data->rate : m_data->description.format.rate;
    // Converts one device block into frames of this buffer, plus one for the rounding: at 22050 Hz
    // on a 44100 Hz device, 512 * 22050 / 44100 + 1 = 257. The product is computed in 64 bits,
    // because 512 times a rate above 8388607 does not fit into 32.
    const u32 framesAhead = static_cast<u32>(u64{DEVICE_BLOCK_FRAMES} * rate / m_data->device->rate) + 1;
    if (playOffset) *playOffset = playFrame * m_data->GetFrameBytes();
    // A stopped buffer consumes nothing, so both offsets are the same.
    if (writeOffset)
        *writeOffset =
            (m_data->playing ? (playFrame + framesAhead) % frames : playFrame) * m_data->GetFrameBytes();
    return GetLossResult(*m_data);
}

DsResult DsBuffer::SetPosition(u32 playOffset) {
    const CritSectGuard guard(&m_data->device->lock);
    if (playOffset >= m_data->samples->bytes.size()) return DS_INVALID;
    // Rounds down to a whole frame: offset 10 with frames of 4 bytes selects frame 2. The value is
    // widened before the shift so that the upper bits are not lost.
    m_data->position = i64{playOffset / m_data->GetFrameBytes()} << FRACTION_BITS;
    return GetLossResult(*m_data);
}

DsResult DsBuffer::SetVolume(i32 volume) {
    const CritSectGuard guard(&m_data->device->lock);
    // Volumes only attenuate: 0 is the loudest. A value outside the range is rejected, not
    // clamped, and the old one stays.
    if (volume < DS_VOLUME_MIN || volume > 0) return DS_INVALID;
    m_data->volume = volume;
    return m_data->device->IsLost() ? DS_NO_DRIVER : DS_OK;
}

DsResult DsBuffer::SetPan(i32 pan) {
    const CritSectGuard guard(&m_data->device->lock);
    // Rejects 3D buffers for the same reason as Create rejects the combination of both flags.
    if (pan < DS_PAN_LEFT || pan > DS_PAN_RIGHT || m_data->description.caps & DS_CAPS_3D) return DS_INVALID;
    m_data->pan = pan;
    return m_data->device->IsLost() ? DS_NO_DRIVER : DS_OK;
}

DsResult DsBuffer::SetFrequency(u32 rate) {
    const CritSectGuard guard(&m_data->device->lock);
    // 0 is exempt from the limits, as it selects the rate of the format again.
    if (rate && (rate < DS_MIN_RATE || rate > DS_MAX_RATE)) return DS_INVALID;
    m_data->rate = rate;
    return m_data->device->IsLost() ? DS_NO_DRIVER : DS_OK;
}

// Returns the settings that were passed last, even if they are deferred and not yet in effect.
DsResult DsBuffer::Get3DParameters(DsBuffer3D * settings) {
    const CritSectGuard guard(&m_data->device->lock);
    if (!(m_data->description.caps & DS_CAPS_3D)) return DS_INVALID;
    *settings = m_data->deferred3d;
    return DS_OK;
}

DsResult DsBuffer::Set3DParameters(const DsBuffer3D & settings, DsApply apply) {
    const CritSectGuard guard(&m_data->device->lock);
    if (!(m_data->description.caps & DS_CAPS_3D)) return DS_INVALID;
    // The deferred copy is updated in both cases. Otherwise, applying deferred settings later
    // would bring back older values.
    m_data->deferred3d = settings;
    if (apply == DS_APPLY_NOW) m_data->current3d = settings;
    return m_data->device->IsLost() ? DS_NO_DRIVER : DS_OK;
}

// --- reverb properties ------------------------------------------------------------------------------------

enum PropertyOwner : u32 {
    // Decides where SetProperty stores a value and which of the two Apply functions handles it.
    OWNER_NONE,
    OWNER_LISTENER,  // the device's reverb
    OWNER_BUFFER
};
// Describes a group of properties that is addressed by one GUID.
struct PropertySet {
    AudioGuid guid;
    u32 version;       // the first EAX generation that has the set
    u32 lastProperty;  // except those above 0x10000, see EAX_SLOT_...
    PropertyOwner owner;
};
// Sets that are missing here are refused by HasProperty, and so by SetProperty and GetProperty.
static constexpr PropertySet PROPERTY_SETS[] = {
    {EAX2_LISTENER, 2, 15, OWNER_LISTENER}, {EAX2_BUFFER, 2, 14, OWNER_BUFFER},
    {EAX3_LISTENER, 3, 25, OWNER_LISTENER}, {EAX3_BUFFER, 3, 22, OWNER_BUFFER},
    {EAX4_CONTEXT, 4, 6, OWNER_LISTENER},   {EAX4_SOURCE, 4, 27, OWNER_BUFFER},
    {EAX4_SLOTS[0], 4, 25, OWNER_LISTENER}, {EAX4_SLOTS[1], 4, 25, OWNER_LISTENER},
    {EAX4_SLOTS[2], 4, 25, OWNER_LISTENER}, {EAX4_SLOTS[3], 4, 25, OWNER_LISTENER},
    {EAX5_CONTEXT, 5, 9, OWNER_LISTENER},   {EAX5_SOURCE, 5, 32, OWNER_BUFFER},
    {EAX5_SLOTS[0], 5, 25, OWNER_LISTENER}, {EAX5_SLOTS[1], 5, 25, OWNER_LISTENER},
    {EAX5_SLOTS[2], 5, 25, OWNER_LISTENER}, {EAX5_SLOTS[3], 5, 25, OWNER_LISTENER},
};

static const PropertySet * FindPropertySet(const AudioGuid & guid) {
    const auto found = std::ranges::find(PROPERTY_SETS, guid, &PropertySet::guid);
    return found == std::end(PROPERTY_SETS) ? nullptr : found;
}

// Tells whether the simulated device knows a property. With eaxVersion 3, the sets of versions 2
// and 3 exist and those of 4 and 5 do not.
bool DsBuffer::HasProperty(const AudioGuid & setGuid, u32 property) {
    const PropertySet * const propertySet = FindPropertySet(setGuid);
    if (!propertySet || propertySet->version > m_data->device->simulation.eaxVersion) return false;
    constexpr u32 SLOT_PROPERTY_BASE = 0x10000, LAST_SLOT_PROPERTY = EAX_SLOT_LOCK + 3;
    // The second range holds the properties above the base; the base itself is not one of them.
    return property <= propertySet->lastProperty ||
           (property > SLOT_PROPERTY_BASE && property <= LAST_SLOT_PROPERTY);
}

template <class T>
static bool ReadRecord(const void * data, u32 bytes, T * dest) {
    // Longer data is accepted and the rest ignored. If it is too short, dest remains unchanged.
    if (bytes < sizeof(T)) return false;
    // Copied rather than cast, since the caller's bytes need not be aligned for T.
    std::memcpy(dest, data, sizeof(T));
    return true;
}

// The older record has no low-frequency level and no reference frequencies, so these keep their
// defaults.
static ReverbProperties ToReverbProperties(const Eax2Listener & listener) {
    ReverbProperties properties;
    properties.environmentDiffusion = listener.environmentDiffusion;
    properties.room = listener.room;
    properties.roomHf = listener.roomHf;
    properties.decayTime = listener.decayTime;
    properties.decayHfRatio = listener.decayHfRatio;
    properties.reflections = listener.reflections;
    properties.reflectionsDelay = listener.reflectionsDelay;
    properties.reverb = listener.reverb;
    properties.reverbDelay = listener.reverbDelay;
    return properties;
}

static ReverbProperties ToReverbProperties(const EaxReverb & reverbRecord) {
    ReverbProperties properties;
    properties.environmentDiffusion = reverbRecord.environmentDiffusion;
    properties.room = reverbRecord.room;
    properties.roomHf = reverbRecord.roomHf;
    properties.roomLf = reverbRecord.roomLf;
    properties.decayTime = reverbRecord.decayTime;
    properties.decayHfRatio = reverbRecord.decayHfRatio;
    properties.reflections = reverbRecord.reflections;
    properties.reflectionsDelay = reverbRecord.reflectionsDelay;
    properties.reverb = reverbRecord.reverb;
    properties.reverbDelay = reverbRecord.reverbDelay;
    properties.hfReference = reverbRecord.hfReference;
    properties.lfReference = reverbRecord.lfReference;
    return properties;
}

// Applies the properties that matter: the reverb of the first slot, and its level.
static void ApplyListenerProperty(DsDeviceState & device, const AudioGuid & setGuid, u32 property,
                                  const void * data, u32 bytes) {
    Eax2Listener eax2;
    EaxReverb reverb;
    // These three sets share the layout of EaxReverb. Other slots are stored by SetProperty but do
    // not change the reverb.
    const bool isFirstSlot = setGuid == EAX3_LISTENER || setGuid == EAX4_SLOTS[0] || setGuid == EAX5_SLOTS[0];
    constexpr i32 SILENCE_MILLIBELS = -10000;
    i32 roomLevel = 0;
    if (setGuid == EAX2_LISTENER && property == EAX_ALL && ReadRecord(data, bytes, &eax2))
        return device.SetReverb(ClampReverb(ToReverbProperties(eax2)));
    if (isFirstSlot && property == EAX_ALL && ReadRecord(data, bytes, &reverb))
        return device.SetReverb(ClampReverb(ToReverbProperties(reverb)));
    const bool isLevel =
        setGuid == EAX2_LISTENER ? property == EAX2_LISTENER_ROOM : isFirstSlot && property == EAX4_SLOT_ROOM;
    // A single level matters only if it silences the reverb, at -10000 or below. Higher ones are
    // merely stored and can be read back.
    if (!isLevel || !ReadRecord(data, bytes, &roomLevel) || roomLevel > SILENCE_MILLIBELS) return;
    device.SetReverb({});  // no reverb
}

// Occlusion attenuates high frequencies most.
static DsReverbLevels ComputeReverbLevels(const ReverbChannelProperties & properties, u32 rate) {
    // Splits the losses into a gain for all frequencies and a lowpass for the rest. An occlusion
    // of -1000 with a low-frequency ratio of 0.25 lowers the direct sound by 250 millibels, and
    // the filter takes the other 750 at the reference frequency. With a room ratio of 1.5, the
    // reverb send loses 375.
    constexpr f32 HF_REFERENCE_HZ = 5000;
    const auto toGain = [](f32 millibels) {
        return GainFromMillibels(std::clamp(millibels, -10000.0f, 1000.0f));
    };
    const f32 occlusion = static_cast<f32>(properties.occlusion),
              obstruction = static_cast<f32>(properties.obstruction);
    const f32 lowMillibels =
        occlusion * properties.occlusionLfRatio + obstruction * properties.obstructionLfRatio;
    // The low part is subtracted because the direct gain already contains it; otherwise it would
    // count twice at high frequencies.
    const f32 highMillibels = static_cast<f32>(properties.directHf) + occlusion + obstruction - lowMillibels;
    // The minimum with 0 means that the filter can only attenuate, even if the high frequencies
    // should be louder than the low ones.
    return {toGain(static_cast<f32>(properties.direct) + lowMillibels),
            toGain(static_cast<f32>(properties.room) +
                   occlusion * properties.occlusionLfRatio * properties.occlusionRoomRatio),
            LowpassPole(toGain(std::min(highMillibels, 0.0f)), HF_REFERENCE_HZ, static_cast<f32>(rate))};
}

static void ApplyBufferProperty(DsBufferState & buffer, const AudioGuid & setGuid, u32 property,
                                const void * data, u32 bytes) {
    ReverbChannelProperties properties;
    Eax2Buffer eax2;
    // Single properties are stored by SetProperty, but only a complete record changes the levels.
    if (property != EAX_ALL) return;
    // The record of version 2 is ordered differently, so its fields are rearranged into the order
    // of ReverbChannelProperties. The later sets start with that layout and are read directly.
    if (setGuid == EAX2_BUFFER) {
        if (!ReadRecord(data, bytes, &eax2)) return;
        properties = {eax2.direct,    eax2.directHf,         eax2.room,
                      eax2.roomHf,    eax2.obstruction,      eax2.obstructionLfRatio,
                      eax2.occlusion, eax2.occlusionLfRatio, eax2.occlusionRoomRatio};
    } else if (!ReadRecord(data, bytes, &properties))
        return;
    buffer.reverbLevels = ComputeReverbLevels(properties, buffer.device->rate);
}

// Stores a copy of the value for GetProperty and applies it if it has an effect. The value is
// stored even if its record is too short to be applied.
DsResult DsBuffer::SetProperty(const AudioGuid & setGuid, u32 property, const void * data, u32 bytes) {
    constexpr u32 MAX_BYTES = 256;
    // HasProperty must come first: it ensures that FindPropertySet below does not return null.
    if (!HasProperty(setGuid, property) || !data || bytes > MAX_BYTES) return DS_FAILED;
    const CritSectGuard guard(&m_data->device->lock);
    const bool isBufferProperty = FindPropertySet(setGuid)->owner == OWNER_BUFFER;
    // Listener properties belong to the device, so each of its buffers can set them and sees the
    // same values.
    auto & properties = isBufferProperty ? m_data->properties : m_data->device->properties;
    const u8 * const source = static_cast<const u8 *>(data);
    // Removing the old entry keeps at most one for each set and property, so the list does not
    // grow with repeated calls.
    std::erase_if(properties, [&](const DsProperty & entry) {
        return entry.set == setGuid && entry.property == property;
    });
    properties.push_back({setGuid, property, {source, source + bytes}});
    if (isBufferProperty)
        ApplyBufferProperty(*m_data, setGuid, property, data, bytes);
    else
        ApplyListenerProperty(*m_data->device, setGuid, property, data, bytes);
    return DS_OK;
}

// Reads back a stored value. A property that was never set is no error and reads as zeros.
DsResult DsBuffer::GetProperty(const AudioGuid & setGuid, u32 property, void * data, u32 bytes) {
    if (!HasProperty(setGuid, property) || !data) return DS_FAILED;
    const CritSectGuard guard(&m_data->device->lock);
    const auto & properties =
        FindPropertySet(setGuid)->owner == OWNER_BUFFER ? m_data->properties : m_data->device->properties;
    // Clears everything first, because the stored value may be shorter: for 4 stored bytes and a
    // request for 8, the last 4 are 0. A longer value is cut to the caller's size.
    std::memset(data, 0, bytes);
    for (const DsProperty & entry : properties)
        if (entry.set == setGuid && entry.property == property)
            std::memcpy(data, entry.data.data(), std::min<usize>(bytes, entry.data.size()));
    return DS_OK;
}

}  // namespace qmix
