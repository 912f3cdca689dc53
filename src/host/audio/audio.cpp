#include "host/audio/audio.h"
#include "host/window/windowhost.h"
#include <algorithm>
#include <cstdio>
#include <mutex>

static constexpr HostAudioFormat FALLBACK_FORMAT = {48000, 2};

struct HostAudioStream {
    HostAudioDirection direction;
    HostAudioFormat format;
    HostAudioProc proc;
    void * param;
    SDL_AudioDeviceID device;  // 0: simulated
    std::atomic<bool> paused;
    std::vector<f32> fiveChannels;
};

// Simulated streams. s_lock protects s_simulatedStreams.
static std::recursive_mutex s_lock;
static std::atomic<const HostAudioSimulation *> s_simulation;
static std::vector<HostAudioStream *> s_simulatedStreams;

static bool InitAudio() {
    // Initialises SDL's audio once, on the thread that owns SDL: initialising several parts of SDL at the same time
    // is not safe.
    static const bool isInitialized = [] {
        bool isStarted = false;
        return WindowThreadRun([&] { isStarted = SDL_InitSubSystem(SDL_INIT_AUDIO) == 0; }) && isStarted;
    }();
    return isInitialized;
}

// Number of devices, plus one for the user's default device, which SDL does not list.
static u32 CountSystemDevices(bool isCapture) {
    const int count = SDL_GetNumAudioDevices(isCapture);
    return count ? static_cast<u32>(std::max(count, 0)) + 1 : 0;  // negative: SDL cannot list them
}

u32 HostAudioGetDeviceCount(HostAudioDirection direction) {
    if (const HostAudioSimulation * const simulation = s_simulation) return simulation->counts[direction];
    u32 count = 0;
    if (InitAudio()) WindowThreadRun([&] { count = CountSystemDevices(direction == HOST_AUDIO_CAPTURE); });
    return count;
}

static void ReadSystemDevice(bool isCapture, u32 index, HostAudioDevice * device) {
    SDL_AudioSpec spec = {};
    char * defaultName = nullptr;
    const char * name = nullptr;
    if (index) {  // 0: the default device
        name = SDL_GetAudioDeviceName(static_cast<int>(index) - 1, isCapture);
        SDL_GetAudioDeviceSpec(static_cast<int>(index) - 1, isCapture, &spec);
    } else {
        SDL_GetDefaultAudioInfo(&defaultName, &spec, isCapture);
        name = defaultName;
    }
    std::snprintf(device->name, sizeof(device->name), "%s", name ? name : "Default device");
    device->format.rate = spec.freq > 0 ? static_cast<u32>(spec.freq) : FALLBACK_FORMAT.rate;
    device->format.channels = spec.channels ? spec.channels : FALLBACK_FORMAT.channels;
    SDL_free(defaultName);
}

bool HostAudioGetDevice(HostAudioDirection direction, u32 index, HostAudioDevice * device) {
    if (index >= HostAudioGetDeviceCount(direction)) return false;
    if (const HostAudioSimulation * const simulation = s_simulation)
        *device = simulation->devices[direction][index];
    else
        WindowThreadRun([&] { ReadSystemDevice(direction == HOST_AUDIO_CAPTURE, index, device); });
    return true;
}

static void CallWithFiveChannels(HostAudioStream * stream, f32 * sixChannelFrames, u32 count) {
    // SDL's 5-channel layout differs from ours. So the device gets 6 channels, and the channel for low frequencies
    // (the fourth) is skipped.
    static constexpr u32 CHANNEL_INDEXES[] = {0, 1, 2, 4, 5};
    stream->fiveChannels.resize(usize{count} * 5);
    f32 * const fiveChannelFrames = stream->fiveChannels.data();
    const bool isCapture = stream->direction == HOST_AUDIO_CAPTURE;
    for (u32 i = 0; isCapture && i < count * 5; ++i)
        fiveChannelFrames[i] = sixChannelFrames[i / 5 * 6 + CHANNEL_INDEXES[i % 5]];
    stream->proc(stream->param, fiveChannelFrames, count);
    if (isCapture) return;
    std::fill_n(sixChannelFrames, count * 6, 0.0f);
    for (u32 i = 0; i < count * 5; ++i)
        sixChannelFrames[i / 5 * 6 + CHANNEL_INDEXES[i % 5]] = fiveChannelFrames[i];
}

static void SDLCALL OnAudioCallback(void * param, Uint8 * bytes, int length) {
    HostAudioStream * const stream = static_cast<HostAudioStream *>(param);
    f32 * const frames = reinterpret_cast<f32 *>(bytes);
    const u32 samples = static_cast<u32>(length) / sizeof(f32);
    if (stream->format.channels == 5)  // the device was opened with six
        CallWithFiveChannels(stream, frames, samples / 6);
    else
        stream->proc(stream->param, frames, samples / stream->format.channels);
}

static SDL_AudioDeviceID OpenSystemDevice(HostAudioStream * stream, u32 index) {
    const bool isCapture = stream->direction == HOST_AUDIO_CAPTURE;
    // Index 0 is the default device.
    const char * name = index ? SDL_GetAudioDeviceName(static_cast<int>(index) - 1, isCapture) : nullptr;
    SDL_AudioSpec desired = {}, obtained;
    desired.freq = static_cast<int>(stream->format.rate);
    desired.format = AUDIO_F32SYS;
    // SDL's 5-channel layout differs from ours: CallWithFiveChannels converts.
    desired.channels = static_cast<Uint8>(stream->format.channels == 5 ? 6 : stream->format.channels);
    desired.samples = HOST_AUDIO_BUFFER_FRAMES;
    desired.callback = OnAudioCallback;
    desired.userdata = stream;
    return SDL_OpenAudioDevice(name, isCapture, &desired, &obtained, 0);
}

static bool OpenSimulatedStream(HostAudioStream * stream) {
    static u32 openCount;
    const std::lock_guard guard(s_lock);
    const HostAudioSimulation * simulation = s_simulation;
    if (simulation->failNthOpen && ++openCount == simulation->failNthOpen) {
        openCount = 0;
        return false;
    }
    s_simulatedStreams.push_back(stream);
    return true;
}

HostAudioStream * HostAudioOpen(HostAudioDirection direction, u32 index, const HostAudioFormat & format,
                                HostAudioProc proc, void * param) {
    if (index >= HostAudioGetDeviceCount(direction) || !format.rate || !format.channels ||
        format.channels > HOST_AUDIO_MAX_CHANNELS)
        return nullptr;
    std::unique_ptr<HostAudioStream> stream(new HostAudioStream{.direction = direction,
                                                                .format = format,
                                                                .proc = proc,
                                                                .param = param,
                                                                .device = 0,
                                                                .paused = true,
                                                                .fiveChannels = {}});
    if (s_simulation) return OpenSimulatedStream(stream.get()) ? stream.release() : nullptr;
    WindowThreadRun([&] { stream->device = OpenSystemDevice(stream.get(), index); });
    return stream->device ? stream.release() : nullptr;
}

void HostAudioSetPaused(HostAudioStream * stream, bool paused) {
    stream->paused = paused;
    if (stream->device) SDL_PauseAudioDevice(stream->device, paused);
}

bool HostAudioIsLost(const HostAudioStream * stream) {
    if (stream->device) return SDL_GetAudioDeviceStatus(stream->device) == SDL_AUDIO_STOPPED;
    const HostAudioSimulation * const simulation = s_simulation;
    return !simulation || simulation->lost;
}

void HostAudioClose(HostAudioStream * stream) {
    if (!stream) return;
    if (stream->device) {
        WindowThreadRun([&] { SDL_CloseAudioDevice(stream->device); });
    } else {
        const std::lock_guard guard(s_lock);
        std::erase(s_simulatedStreams, stream);
    }
    delete stream;
}

void HostAudioSimulate(const HostAudioSimulation * simulation) { s_simulation = simulation; }

template <class Work>
static void ForEachSimulatedStream(HostAudioDirection direction, u32 channels, const Work & work) {
    const std::lock_guard guard(s_lock);
    const HostAudioSimulation * const simulation = s_simulation;
    const std::vector<HostAudioStream *> streams = s_simulatedStreams;  // callbacks may close streams
    for (HostAudioStream * const stream : streams)
        if (std::ranges::find(s_simulatedStreams, stream) != s_simulatedStreams.end() &&
            stream->direction == direction && stream->format.channels == channels && !stream->paused &&
            simulation && !simulation->lost)
            work(stream);
}

void HostAudioSimulatePlay(f32 * frames, u32 count, u32 channels) {
    std::vector<f32> streamFrames(usize{count} * channels);
    std::fill_n(frames, streamFrames.size(), 0.0f);
    ForEachSimulatedStream(HOST_AUDIO_PLAYBACK, channels, [&](HostAudioStream * stream) {
        std::ranges::fill(streamFrames, 0.0f);
        stream->proc(stream->param, streamFrames.data(), count);
        std::transform(streamFrames.begin(), streamFrames.end(), frames, frames, std::plus());
    });
}

void HostAudioSimulateCapture(const f32 * frames, u32 count, u32 channels) {
    std::vector<f32> framesCopy(frames, frames + usize{count} * channels);
    ForEachSimulatedStream(HOST_AUDIO_CAPTURE, channels, [&](HostAudioStream * stream) {
        stream->proc(stream->param, framesCopy.data(), count);
    });
}
