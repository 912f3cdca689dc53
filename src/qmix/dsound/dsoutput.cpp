/*
 * Plays the mixer's output through one looping device buffer, while hardware voices are meant for
 * the device to mix. Init opens the device, lengthens the ring, probes for reverb support and
 * builds the voice pools. Start then creates the ring, which is filled through GetPosition, Lock
 * and Unlock until Stop releases it. Update passes the listener to the device, and SetReverb sends
 * its settings through the probe buffer. Recording uses a separate capture object that does not
 * depend on the opened device, but Close ends it too. Device calls return 0 on success, so their
 * results are tested directly as failures.
 */
#include "qmix/dsound/dsoutput.h"
#include <algorithm>
#include <utility>

namespace qmix {

constexpr u32 PROBE_BYTES = 2048;
// Limits of buffers without hardware mixing.
constexpr u32 DS_SOFTWARE_MIN_RATE = 100, DS_SOFTWARE_MAX_RATE = 200000;
// Exact positions matter because GetPosition reports where the ring is playing. Global focus keeps
// the ring audible while another window is active.
constexpr u32 BUFFER_CAPS =
    DS_CAPS_EXACT_POSITION | DS_CAPS_FREQUENCY | DS_CAPS_VOLUME | DS_CAPS_GLOBAL_FOCUS;

// The newest reverb generation that the device supports.
static EaxVersion GetEaxVersion(DsBuffer * probe) {
    // A failed CreateProbe leads here with null, which means no reverb support.
    if (!probe) return EAX_NONE;
    // Tests run from newest to oldest, and the first match wins. EAX_4 needs the context, the
    // source and a loadable effect in every slot, because SetReverb loads reverbs into slots. If
    // one slot refuses, the older listener sets are tried.
    if (probe->HasProperty(EAX4_CONTEXT, EAX_ALL) && probe->HasProperty(EAX4_SOURCE, EAX_ALL) &&
        std::ranges::all_of(EAX4_SLOTS,
                            [&](const AudioGuid & slot) { return probe->HasProperty(slot, EAX_SLOT_LOAD); }))
        return EAX_4;
    if (probe->HasProperty(EAX3_LISTENER, EAX_ALL)) return EAX_3;
    return probe->HasProperty(EAX2_LISTENER, EAX_ALL) ? EAX_2 : EAX_NONE;
}

// Properties can only be reached through a buffer, so this small 3D hardware buffer stands in for
// the device. The result code is dropped: the pointer starts as null, and callers must accept
// null.
static DsBuffer * CreateProbe(DsDevice * device) {
    DsBuffer * probe = nullptr;
    device->CreateBuffer({DS_CAPS_3D | DS_CAPS_HARDWARE,
                          PROBE_BYTES,
                          {.format = AUDIO_FORMAT_PCM16, .channels = 1, .rate = 44100}},
                         &probe);
    return probe;
}

AudioResult OutputDSound::ReadCaps(DsDevice * device, OutputCaps * caps) {
    constexpr u32 SOFTWARE_VOICES = 32, MAX_BUFFERS_3D = 200;
    DsDeviceCaps deviceCaps;
    if (device->GetCaps(&deviceCaps)) return RESULT_OUTPUT_START_FAILED;
    // 3D mixing counts only if the device is not emulated and reports 1 to 200 3D buffers. A
    // device that reports 201 gets no 3D voices.
    const bool has3d =
        deviceCaps.maxBuffers3d && deviceCaps.maxBuffers3d <= MAX_BUFFERS_3D && !deviceCaps.emulated;
    // A device without free 2D buffers still offers 32 voices, mixed in software.
    caps->voices2d = deviceCaps.freeBuffers2d ? deviceCaps.freeBuffers2d : SOFTWARE_VOICES;
    caps->voices3d = has3d ? deviceCaps.freeBuffers3d : 0;
    // Rate limits follow voices3d, not has3d: a device with 3D support but no free 3D buffer gets
    // the software limits.
    caps->minRate = caps->voices3d ? deviceCaps.minRate : DS_SOFTWARE_MIN_RATE;
    caps->maxRate = caps->voices3d ? deviceCaps.maxRate : DS_SOFTWARE_MAX_RATE;
    caps->flags = AUDIO_CAPS_MULTICHANNEL | AUDIO_CAPS_PCM8 | AUDIO_CAPS_PCM16 | AUDIO_CAPS_PCM24 |
                  AUDIO_CAPS_PCM32 | AUDIO_CAPS_FLOAT | (deviceCaps.emulated ? AUDIO_CAPS_EMULATED : 0) |
                  (caps->voices3d ? AUDIO_CAPS_HARDWARE_3D : 0);
    caps->speakers = device->GetSpeakers();
    return RESULT_OK;
}

AudioResult OutputDSound::GetDriverCaps(u32 driver, OutputCaps * caps) {
    AudioGuid guid;
    if (!DsDevice::GetName(HOST_AUDIO_PLAYBACK, driver, nullptr, 0, &guid)) return RESULT_OUTPUT_START_FAILED;
    // A temporary device is opened and closed here, so the query works without Init and leaves
    // m_device alone.
    DsDevice * const device = DsDevice::Open(&guid);
    if (!device) return RESULT_OUTPUT_START_FAILED;
    const AudioResult result = ReadCaps(device, caps);
    if (caps->voices3d) {
        // Indexed by the EaxVersion value, so the order must match that enum: EAX_NONE has to be
        // 0.
        static constexpr u32 EAX_CAPS[] = {0, AUDIO_CAPS_EAX5, AUDIO_CAPS_EAX4, AUDIO_CAPS_EAX3,
                                           AUDIO_CAPS_EAX2};
        DsBuffer * const probe = CreateProbe(device);
        caps->flags |= EAX_CAPS[GetEaxVersion(probe)];
        if (probe) probe->Release();
    }
    device->Close();
    return result;
}

AudioResult OutputDSound::Init(u32 driver, u32, OutputFormat * format, void *) {
    constexpr u32 RING_MS = 500;
    AudioGuid guid;
    if (!DsDevice::GetName(HOST_AUDIO_PLAYBACK, driver, nullptr, 0, &guid)) return RESULT_OUTPUT_START_FAILED;
    m_device = DsDevice::Open(&guid);
    // On failure the device stays in m_device, and Close or the destructor closes it.
    if (!m_device || ReadCaps(m_device, &m_caps)) return RESULT_OUTPUT_START_FAILED;
    m_blockSamples = format->blockSamples;
    // Blocks are added until the ring lasts at least 500 ms. With 4 blocks of 1024 samples at
    // 48000 Hz (85 ms), 23 blocks give 490 ms and 24 give 512 ms, so extraBlocks becomes 20. The
    // u64 keeps the product from overflowing. The block size and rate must not be 0.
    m_blocks = format->blocks;
    while (u64{m_blocks} * m_blockSamples * 1000 / format->rate < RING_MS) ++m_blocks;
    extraBlocks = m_blocks - format->blocks;
    if (m_caps.voices3d) m_probe = CreateProbe(m_device);
    m_eaxVersion = GetEaxVersion(m_probe);

    const SystemSettings & settings = system->settings;
    // Fewer voices than the minimum count as none, and the maximum is applied afterwards. With a
    // minimum of 16 and a maximum of 32, 10 voices become 0 and 63 become 32.
    const auto limitCount = [](u32 count, u32 min, u32 max) {
        return count < min ? 0 : std::min(count, max);
    };
    m_caps.voices2d = limitCount(m_caps.voices2d, settings.minHardware2d, settings.maxHardware2d);
    // The capabilities were read before the probe existed, so the 3D buffer it occupies is
    // subtracted. This cannot wrap below 0, as the probe is created only if voices3d is nonzero.
    m_caps.voices3d =
        limitCount(m_caps.voices3d - (m_probe ? 1 : 0), settings.minHardware3d, settings.maxHardware3d);
    const auto createVoices = [&](std::vector<DsVoice> & voices, ChannelPool & pool, u32 count) {
        // The vector gets its final size before the pool receives pointers to its elements.
        // Resizing it later would leave those pointers dangling. A count of 0 yields a null pool,
        // which Update tests.
        voices = std::vector<DsVoice>(count);
        pool.Init(system, this, count);
        for (u32 i = 0; i < count; ++i) pool.SetVoice(i, &voices[i]);
        return count ? &pool : nullptr;
    };
    pool2d = createVoices(m_voices2d, m_pool2d, m_caps.voices2d);
    pool3d = createVoices(m_voices3d, m_pool3d, m_caps.voices3d);
    return RESULT_OK;
}

AudioResult OutputDSound::Close() {
    // Capture, pools and probe go before the device. Pointers are cleared as they are released, so
    // the destructor can call Close again. The slot flags describe this device's slots and must be
    // reset, or a reopened device would skip loading its reverbs.
    RecordStop();
    m_pool2d.Release();
    m_pool3d.Release();
    pool2d = pool3d = nullptr;
    if (m_probe) std::exchange(m_probe, nullptr)->Release();
    std::ranges::fill(m_isSlotLoaded, false);
    if (m_device) std::exchange(m_device, nullptr)->Close();
    m_eaxVersion = EAX_NONE;
    m_caps = {};
    return RESULT_OK;
}

AudioResult OutputDSound::Start() {
    const SystemSettings & settings = system->settings;
    // Ring size in bytes, including the extra blocks: 24 blocks of 1024 frames at 4 bytes per
    // frame take 98304 bytes.
    const u32 bytes = m_blockSamples * m_blocks * settings.FrameBytes();
    const DsFormat format = {settings.format, settings.outputChannels, settings.rate};
    if (m_device->CreateBuffer({BUFFER_CAPS | DS_CAPS_SOFTWARE, bytes, format}, &m_ring))
        return RESULT_DEVICE_BUSY;
    // If Play fails, m_ring remains set, and Stop releases it.
    return m_ring->Play(DS_PLAY_LOOPING) ? RESULT_DRIVER_CALL_FAILED : RESULT_OK;
}

AudioResult OutputDSound::Stop() {
    if (!m_ring) return RESULT_NOT_INITIALISED;
    m_ring->Stop();
    std::exchange(m_ring, nullptr)->Release();
    return RESULT_OK;
}

AudioResult OutputDSound::GetPosition(u32 * position) {
    u32 play = 0, write = 0;
    if (!m_ring) return RESULT_BAD_ARGUMENT;
    if (m_ring->GetPosition(&play, &write)) return RESULT_DRIVER_CALL_FAILED;
    *position = (extraBlocks ? write : play) / system->settings.FrameBytes();
    return RESULT_OK;
}

AudioResult OutputDSound::Lock(u32 offset, u32 length, RingPieces * pieces) {
    *pieces = {};
    // Call only between Start and Stop, as m_ring must exist. Offset and length are in bytes. A
    // range that wraps past the end comes back as two pieces, and both go to Unlock.
    return m_ring->Lock(offset, length, &pieces->data1, &pieces->length1, &pieces->data2, &pieces->length2)
               ? RESULT_DRIVER_CALL_FAILED
               : RESULT_OK;
}

AudioResult OutputDSound::Unlock(const RingPieces & pieces) {
    return m_ring->Unlock(pieces.data1, pieces.length1, pieces.data2, pieces.length2)
               ? RESULT_DRIVER_CALL_FAILED
               : RESULT_OK;
}

// The device applies distance itself, so it needs the listener. With several listeners, that stays at the origin, and
// voices pass their distance.
AudioResult OutputDSound::Update() {
    if (!m_device || !pool3d) return RESULT_OK;
    const Listener & systemListener = system->listeners[0];
    DsListener listener;
    if (system->listenerCount == 1) {
        listener.position = systemListener.position;
        listener.velocity = systemListener.velocity;
        listener.forward = systemListener.forward;
        listener.up = systemListener.up;
    }
    if (system->flags & AUDIO_INIT_RIGHT_HANDED)
        for (Coord3f * const axis : {&listener.position, &listener.velocity, &listener.forward, &listener.up})
            axis->z = -axis->z;
    // The device expects metres per unit, the inverse of unitsPerMetre: 100 units per metre give
    // 0.01.
    listener.distanceFactor = 1 / system->unitsPerMetre;
    listener.rolloffFactor = system->rolloff;
    listener.dopplerFactor = system->doppler;
    // Committing also applies other changes deferred until now, so listener and buffers move
    // together. If SetListener fails, nothing is committed.
    return m_device->SetListener(listener, DS_DEFERRED) || m_device->CommitDeferred()
               ? RESULT_DRIVER_CALL_FAILED
               : RESULT_OK;
}

// The slots of further reverb instances are empty at first. If loading fails, a slot that already has a reverb is
// used.
bool OutputDSound::LoadSlotReverb(u32 slot) {
    // Covers the record up to flags and leaves out the two occlusion fields, so sizeof(record)
    // would be too large.
    constexpr u32 RECORD_BYTES = 28;
    const EaxSlotEffect record = {.effect = EAX_REVERB_EFFECT,
                                  .volume = 0,
                                  .lock = 1,
                                  .flags = 1,
                                  .occlusion = 0,
                                  .occlusionLfRatio = 0};
    AudioGuid effect = {};
    // Success is remembered, so a slot is loaded once per opened device; a failure is tried again
    // on the next call. GetProperty runs only if loading failed, and its effect is compared only
    // if it succeeded.
    if (!m_isSlotLoaded[slot])
        m_isSlotLoaded[slot] =
            !m_probe->SetProperty(EAX4_SLOTS[slot], EAX_SLOT_LOAD, &record, RECORD_BYTES) ||
            (!m_probe->GetProperty(EAX4_SLOTS[slot], EAX_SLOT_EFFECT, &effect, sizeof(effect)) &&
             effect == EAX_REVERB_EFFECT);
    return m_isSlotLoaded[slot];
}

AudioResult OutputDSound::SetReverb(const ReverbProperties & properties) {
    // Without reverb support the settings are ignored and the call still succeeds.
    if (!m_probe || !m_eaxVersion) return RESULT_OK;
    // The change to room is made on a copy. -10000 millibels is -100 dB, which silences the
    // reverb.
    ReverbProperties adjusted = properties;
    if (adjusted.environment == REVERB_NO_ENVIRONMENT) adjusted.room = -10000;
    DsResult result;
    if (m_eaxVersion == EAX_2) {
        const Eax2Listener record = EaxToListener2(adjusted);
        result = m_probe->SetProperty(EAX2_LISTENER, EAX_ALL, &record, sizeof(record));
    } else {
        const EaxReverb record = EaxToReverb(adjusted);
        // Slot 0 always has a reverb, slot 1 another effect.
        const u32 slot = m_eaxVersion == EAX_3    ? 0
                         : adjusted.instance == 1 ? 2
                         : adjusted.instance == 2 ? 3
                                                  : 0;
        if (slot && !LoadSlotReverb(slot)) return RESULT_BAD_REVERB_INSTANCE;
        result = m_probe->SetProperty(m_eaxVersion == EAX_3 ? EAX3_LISTENER : EAX4_SLOTS[slot], EAX_ALL,
                                      &record, sizeof(record));
    }
    return result ? RESULT_BAD_ARGUMENT : RESULT_OK;
}

// --- recording --------------------------------------------------------------------------------------------

AudioResult OutputDSound::RecordStart(u32 driver, SoundI * sound, bool) {
    if (!sound) return RESULT_BAD_ARGUMENT;
    AudioGuid guid;
    if (!DsDevice::GetName(HOST_AUDIO_CAPTURE, driver, nullptr, 0, &guid)) return RESULT_DRIVER_CALL_FAILED;
    recordRate = static_cast<u32>(sound->defaults.frequency);
    // Half a second, but at least 1024 frames: 44100 Hz gives 22050 frames, which take 176400
    // bytes in stereo at 8 bytes per frame.
    recordFrames = std::max(recordRate / 2, 1024u);
    m_captureFrameBytes = sizeof(f32) * sound->channels;
    m_capture = DsDevice::OpenCapture(&guid, {AUDIO_FORMAT_FLOAT, sound->channels, recordRate},
                                      recordFrames * m_captureFrameBytes);
    if (!m_capture) return RESULT_BAD_FORMAT;
    // If Start fails, the capture stays open until RecordStop closes it.
    return m_capture->Start() ? RESULT_DRIVER_CALL_FAILED : RESULT_OK;
}

AudioResult OutputDSound::RecordStop() {
    if (!m_capture) return RESULT_OK;
    m_capture->Stop();
    std::exchange(m_capture, nullptr)->Close();
    return RESULT_OK;
}

AudioResult OutputDSound::RecordGetPosition(u32 * position) {
    u32 bytes = 0;
    // The order matters: the position is queried only if a capture exists, and then
    // m_captureFrameBytes has been set.
    if (!m_capture || m_capture->GetPosition(&bytes)) return RESULT_DRIVER_CALL_FAILED;
    *position = bytes / m_captureFrameBytes;
    return RESULT_OK;
}

AudioResult OutputDSound::RecordLock(u32 offset, u32 length, RingPieces * pieces) {
    *pieces = {};
    // Needs a running RecordStart, as m_capture is not tested. Offset and length are in bytes,
    // while RecordGetPosition returns frames. DsCapture has no Unlock, so nothing has to be handed
    // back.
    return m_capture->Lock(offset, length, &pieces->data1, &pieces->length1, &pieces->data2, &pieces->length2)
               ? RESULT_BAD_ARGUMENT
               : RESULT_OK;
}

// A const object at namespace scope is local to its source file by default; extern makes it
// visible to others.
extern const OutputDescription OUTPUT_DSOUND = {
    .name = "QMIX DirectSound Output",
    .type = AUDIO_OUTPUT_DSOUND,
    .polled = true,
    .mixesInUpdate = false,
    .create = []() -> Output * { return new OutputDSound(&OUTPUT_DSOUND); }};

}  // namespace qmix
