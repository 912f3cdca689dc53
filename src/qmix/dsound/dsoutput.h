// dsoutput.h - the output on a dsmodel.h device. One buffer plays the mixer's ring; hardware sounds have their own
// buffers, which use the device's reverb.
#pragma once
#include "qmix/dsound/dsmodel.h"
#include "qmix/system.h"

namespace qmix {

class OutputDSound;

// A sound whose samples are kept in a device buffer. Voices get at it through GetBuffer, as their
// own buffers share its samples.
class DsSample : public SampleSound {
public:
    explicit DsSample(OutputDSound * output) : m_output(output) {}
    ~DsSample() override;
    AudioResult Init(SystemI * newSystem, const WaveFormat & wave, u32 newMode, void * inPlace) override;
    AudioResult Lock(u32 offset, u32 lockLength, void ** data1, void ** data2, u32 * length1,
                     u32 * length2) override;
    AudioResult Unlock(void * data1, void * data2, u32 length1, u32 length2) override;
    DsBuffer * GetBuffer() const { return m_buffer; }

protected:
    // Refused whatever the argument, because the samples are in a device buffer and not read by
    // the software mixer.
    AudioResult OnSentenceChanged(u32) override { return RESULT_NO_SOFTWARE_MIXER; }

private:
    // A plain pointer to the output whose NewSample created this sound; it does not keep the
    // output alive.
    OutputDSound * m_output;
    DsBuffer * m_buffer = nullptr;
};

// Plays one sound in a device buffer. The voices are elements of OutputDSound's vectors, and its
// pools refer to them by address.
class DsVoice : public Voice {
public:
    AudioResult Init(u32 newIndex, SystemI * newSystem, Output * output) override;
    AudioResult AllocSound(SoundI * newSound) override;
    // The device mixes this voice itself, so a DSP unit cannot be its source.
    AudioResult AllocDsp(DSPI *) override { return RESULT_UNSUPPORTED; }
    AudioResult Start() override;
    AudioResult Stop() override;
    AudioResult IsPlaying(bool * playing) override;
    AudioResult SetPaused(bool paused) override;
    AudioResult SetVolume(f32 volume) override;
    AudioResult SetFrequency(f32 hertz) override;
    AudioResult SetPan(f32 pan) override;
    AudioResult SetPosition(u32 newPosition, AudioUnit unit) override;
    AudioResult GetPosition(u32 * out, AudioUnit unit) override;
    AudioResult SetLoopCount(i32 count) override;
    AudioResult SetMode(u32 newMode) override;
    // Position updates and distance limits share one path, so a change to Apply3DAttributes
    // affects all three calls.
    AudioResult Update3D() override { return Apply3DAttributes(); }
    AudioResult Apply3DAttributes() override;
    AudioResult Apply3DMinMaxDistance() override { return Apply3DAttributes(); }
    AudioResult SetOcclusion(f32 direct, f32 reverb) override;
    AudioResult SetReverbProperties(const ReverbChannelProperties & properties) override;

private:
    // The & binds tighter than &&, so the caps are read only after the null test. A voice without
    // a buffer is not 3D.
    bool Is3D() const { return m_buffer && m_buffer->GetDescription().caps & DS_CAPS_3D; }
    u32 GetPlayFlags() const;

    OutputDSound * m_output = nullptr;
    DsBuffer * m_buffer = nullptr;  // shares the samples of the sound's buffer
    ReverbChannelProperties m_reverb;
};

class OutputDSound : public Output {
public:
    using Output::Output;
    // Close is called here because the base destructor could no longer reach this class's
    // override.
    ~OutputDSound() override { Close(); }

    AudioResult GetDriverCount(u32 * count) override {
        // The comma operator stores the count first and then returns RESULT_OK.
        return *count = DsDevice::GetCount(HOST_AUDIO_PLAYBACK), RESULT_OK;
    }
    AudioResult GetDriverInfo(u32 driver, char * name, u32 nameBytes, AudioGuid * guid) override {
        return DsDevice::GetName(HOST_AUDIO_PLAYBACK, driver, name, nameBytes, guid) ? RESULT_OK
                                                                                     : RESULT_BAD_ARGUMENT;
    }
    AudioResult GetDriverCaps(u32 driver, OutputCaps * caps) override;
    AudioResult Init(u32 driver, u32 flags, OutputFormat * format, void * driverData) override;
    AudioResult Close() override;
    AudioResult Start() override;
    AudioResult Stop() override;
    AudioResult Update() override;
    // Null before Init and after Close.
    void * GetHandle() override { return m_device; }

    AudioResult GetPosition(u32 * position) override;
    AudioResult Lock(u32 offset, u32 length, RingPieces * pieces) override;
    AudioResult Unlock(const RingPieces & pieces) override;

    // Uses the counts after Init applied the settings' limits, so it is false if those reduced
    // both to 0.
    bool HasHardwareSamples() const override { return m_caps.voices2d + m_caps.voices3d; }
    // 3D sounds must be mono, since the device places one source in space; other sounds may have
    // up to 8 channels.
    u32 GetMaxSampleChannels(u32 mode) override { return mode & AUDIO_3D ? 1 : 8; }
    SampleSound * NewSample(u32) override { return new DsSample(this); }
    AudioResult SetReverb(const ReverbProperties & properties) override;

    AudioResult RecordGetDriverCount(u32 * count) override {
        return *count = DsDevice::GetCount(HOST_AUDIO_CAPTURE), RESULT_OK;
    }
    AudioResult RecordGetDriverInfo(u32 driver, char * name, u32 nameBytes, AudioGuid * guid) override {
        return DsDevice::GetName(HOST_AUDIO_CAPTURE, driver, name, nameBytes, guid) ? RESULT_OK
                                                                                    : RESULT_BAD_ARGUMENT;
    }
    AudioResult RecordStart(u32 driver, SoundI * sound, bool loop) override;
    AudioResult RecordStop() override;
    AudioResult RecordGetPosition(u32 * position) override;
    AudioResult RecordLock(u32 offset, u32 length, RingPieces * pieces) override;

    DsDevice * GetDevice() const { return m_device; }
    // EAX_NONE until Init has probed the device, and again after Close.
    EaxVersion GetEax() const { return m_eaxVersion; }

private:
    AudioResult ReadCaps(DsDevice * device, OutputCaps * caps);
    bool LoadSlotReverb(u32 slot);

    // Opened by Init and closed by Close, after the probe is released.
    DsDevice * m_device = nullptr;
    DsBuffer * m_probe = nullptr;  // used to query and set reverb properties
    // Exists only between Start and Stop; Lock and Unlock rely on it.
    DsBuffer * m_ring = nullptr;   // plays the mixer's blocks
    // Set by RecordStart and cleared by RecordStop, which Close also calls.
    DsCapture * m_capture = nullptr;
    EaxVersion m_eaxVersion = EAX_NONE;
    // Indexed by EAX 4 slot. Only 2 and 3 are ever set, as slot 0 needs no loading and slot 1 is
    // not used for reverb.
    bool m_isSlotLoaded[4] = {};
    // After Init, the voice counts are the limited ones, without the probe's buffer.
    OutputCaps m_caps;
    u32 m_blockSamples = 0;
    // Includes the blocks added by Init. Multiplied by m_blockSamples, it gives the ring's length
    // in frames.
    u32 m_blocks = 0;
    // Four bytes per channel, as capture is in 32-bit float.
    u32 m_captureFrameBytes = 0;
    // Do not resize these while the pools are in use, because the pools hold pointers to the
    // elements.
    std::vector<DsVoice> m_voices2d;
    std::vector<DsVoice> m_voices3d;
    ChannelPool m_pool2d;
    ChannelPool m_pool3d;
};

}  // namespace qmix
