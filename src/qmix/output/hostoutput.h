// hostoutput.h - shared by outputs on the host's devices: the list of devices, and recording.
//
// The first device is the user's default device, which is not listed again under its name. Recorded samples are
// stored in a ring buffer of floats for half a second, until the mixer reads them.
#pragma once
#include "host/audio/audio.h"
#include "qmix/output.h"
#include "qmix/system.h"

namespace qmix {

class HostDevices {
public:
    explicit HostDevices(HostAudioDirection direction) : m_direction(direction) {}
    u32 GetCount() { return static_cast<u32>(Enumerate().size()); }
    AudioResult GetInfo(u32 driver, char * name, u32 nameBytes, AudioGuid * guid);
    bool Find(u32 driver, u32 * hostIndex, HostAudioDevice * device);

private:
    const std::vector<u32> & Enumerate();

    HostAudioDirection m_direction;
    std::vector<u32> m_hostIndices;
};

AudioSpeakerMode SpeakersFromChannels(u32 channels, AudioSpeakerMode fallback);

class RecordRing {  // for one writer and one reader thread
public:
    void Create(u32 frames, u32 channels);
    // Drops channels that the ring does not have.
    void Write(const f32 * values, u32 frames, u32 valueChannels);
    u32 GetPosition() const { return m_writeFrame; }
    u32 GetFrames() const { return m_frames; }
    AudioResult Lock(u32 offset, u32 length, RingPieces * pieces) {
        return RingLock(m_values.data(), static_cast<u32>(m_values.size() * sizeof(f32)), offset, length,
                        pieces);
    }

private:
    std::vector<f32> m_values;
    u32 m_frames = 0;
    u32 m_channels = 0;
    std::atomic<u32> m_writeFrame{0};
};

class OutputOnHost : public Output {
public:
    using Output::Output;
    ~OutputOnHost() override { OutputOnHost::RecordStop(); }

    AudioResult GetDriverCount(u32 * count) override { return *count = m_playback.GetCount(), RESULT_OK; }
    AudioResult GetDriverInfo(u32 driver, char * name, u32 nameBytes, AudioGuid * guid) override {
        return m_playback.GetInfo(driver, name, nameBytes, guid);
    }
    AudioResult GetDriverCaps(u32 driver, OutputCaps * caps) override;

    AudioResult RecordGetDriverCount(u32 * count) override {
        return *count = m_capture.GetCount(), RESULT_OK;
    }
    AudioResult RecordGetDriverInfo(u32 driver, char * name, u32 nameBytes, AudioGuid * guid) override {
        return m_capture.GetInfo(driver, name, nameBytes, guid);
    }
    AudioResult RecordStart(u32 driver, SoundI * sound, bool loop) override;
    AudioResult RecordStop() override;
    AudioResult RecordGetPosition(u32 * position) override {
        return *position = m_ring.GetPosition(), RESULT_OK;
    }
    AudioResult RecordLock(u32 offset, u32 length, RingPieces * pieces) override {
        return m_ring.Lock(offset, length, pieces);
    }

protected:
    HostDevices m_playback{HOST_AUDIO_PLAYBACK};
    HostDevices m_capture{HOST_AUDIO_CAPTURE};

private:
    HostAudioStream * m_recorder = nullptr;
    RecordRing m_ring;
    u32 m_recordedChannels = 0;
};

}  // namespace qmix
