#include "qmix/output/hostoutput.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

namespace qmix {

const std::vector<u32> & HostDevices::Enumerate() {
    constexpr u32 MAX_DEVICES = 32;
    HostAudioDevice firstDevice, device;
    m_hostIndices.clear();
    const u32 count = HostAudioGetDeviceCount(m_direction);
    if (!count || !HostAudioGetDevice(m_direction, 0, &firstDevice)) return m_hostIndices;
    m_hostIndices.push_back(0);
    // Device 0 is the default device, which the host also lists under its own index.
    for (u32 i = 1; i < count && m_hostIndices.size() < MAX_DEVICES; ++i)
        if (HostAudioGetDevice(m_direction, i, &device) && std::strcmp(device.name, firstDevice.name))
            m_hostIndices.push_back(i);
    return m_hostIndices;
}

AudioResult HostDevices::GetInfo(u32 driver, char * name, u32 nameBytes, AudioGuid * guid) {
    u32 index;
    HostAudioDevice device;
    if (!Find(driver, &index, &device)) return RESULT_BAD_ARGUMENT;
    if (name && nameBytes) std::snprintf(name, nameBytes, "%s", device.name);
    if (guid) *guid = GuidFromName(device.name);
    return RESULT_OK;
}

bool HostDevices::Find(u32 driver, u32 * hostIndex, HostAudioDevice * device) {
    if (driver >= Enumerate().size()) return false;
    *hostIndex = m_hostIndices[driver];
    return HostAudioGetDevice(m_direction, *hostIndex, device);
}

AudioSpeakerMode SpeakersFromChannels(u32 channels, AudioSpeakerMode fallback) {
    switch (channels) {
    case 1: return AUDIO_SPEAKERS_MONO;
    case 2: return AUDIO_SPEAKERS_STEREO;
    case 4: return AUDIO_SPEAKERS_QUAD;
    case 6: return AUDIO_SPEAKERS_5POINT1;
    case 8: return AUDIO_SPEAKERS_7POINT1;
    default: return fallback;
    }
}

void RecordRing::Create(u32 frames, u32 channels) {
    m_frames = frames;
    m_channels = channels;
    m_values.assign(usize{frames} * channels, 0);
    m_writeFrame = 0;
}

void RecordRing::Write(const f32 * values, u32 frames, u32 valueChannels) {
    u32 writeFrame = m_writeFrame;
    for (u32 i = 0; i < frames; ++i, writeFrame = writeFrame + 1 == m_frames ? 0 : writeFrame + 1)
        for (u32 channel = 0; channel < m_channels; ++channel)
            m_values[writeFrame * m_channels + channel] =
                channel < valueChannels ? values[i * valueChannels + channel] : 0;
    m_writeFrame = writeFrame;
}

AudioResult OutputOnHost::GetDriverCaps(u32 driver, OutputCaps * caps) {
    u32 index;
    HostAudioDevice device;
    if (!m_playback.Find(driver, &index, &device)) return RESULT_OUTPUT_START_FAILED;
    caps->minRate = caps->maxRate = device.format.rate;
    caps->flags = AUDIO_CAPS_PCM8 | AUDIO_CAPS_PCM16 | AUDIO_CAPS_PCM24 | AUDIO_CAPS_PCM32 |
                  AUDIO_CAPS_FLOAT | (device.format.channels > 2 ? AUDIO_CAPS_MULTICHANNEL : 0);
    caps->speakers = device.format.channels == 1
                         ? AUDIO_SPEAKERS_STEREO
                         : SpeakersFromChannels(device.format.channels, AUDIO_SPEAKERS_STEREO);
    return RESULT_OK;
}

// The host converts the samples to the sound's rate and channels.
AudioResult OutputOnHost::RecordStart(u32 driver, SoundI * sound, bool) {
    if (!sound || !sound->length) return RESULT_BAD_ARGUMENT;
    u32 index;
    HostAudioDevice device;
    if (!m_capture.Find(driver, &index, &device)) return RESULT_OUTPUT_START_FAILED;
    RecordStop();
    recordRate = static_cast<u32>(sound->defaults.frequency);
    m_recordedChannels = std::min(sound->channels, HOST_AUDIO_MAX_CHANNELS);
    m_ring.Create(std::max(recordRate / 2, HOST_AUDIO_BUFFER_FRAMES * 2), sound->channels);
    recordFrames = m_ring.GetFrames();
    const auto onRecorded = [](void * param, f32 * frames, u32 count) {
        OutputOnHost & output = *static_cast<OutputOnHost *>(param);
        output.m_ring.Write(frames, count, output.m_recordedChannels);
    };
    m_recorder = HostAudioOpen(HOST_AUDIO_CAPTURE, index, {recordRate, m_recordedChannels}, onRecorded, this);
    if (!m_recorder) return RESULT_RECORD_FAILED;
    HostAudioSetPaused(m_recorder, false);
    return RESULT_OK;
}

AudioResult OutputOnHost::RecordStop() {
    HostAudioClose(std::exchange(m_recorder, nullptr));
    return RESULT_OK;
}

}  // namespace qmix
