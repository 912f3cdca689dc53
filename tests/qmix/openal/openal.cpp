#include "qmix/openal/openaloutput.h"
#include "testlib/mixer.h"
#include <cstdlib>
#include <fstream>

using namespace qmix;

// Configures the OpenAL library to write to a file in real time. The library reads its configuration only once.
static const std::string & GetOutputFile() {
    static const TestFolder folder;
    static const std::string outputFile = [] {
        const std::string file = folder.File("heard.wav");
        std::ofstream(folder.File("conf"))
            << "drivers = wave\nchannels = stereo\nsample-type = int16\nfrequency = 44100\n[wave]\nfile = "
            << file << "\n";
        setenv("ALSOFT_CONF", folder.File("conf").c_str(), 1);
        return file;
    }();
    return outputFile;
}

// Plays one sound through the mixer, and one on a positional source.
TEST(OpenAl, PlaysMixedAnd3DSounds) {
    const std::string & outputFile = GetOutputFile();
    AudioSystem * system;
    ASSERT_EQ(AudioSystemCreate(&system), RESULT_OK);
    ASSERT_EQ(AudioSystemSelectOutput(system, AUDIO_OUTPUT_OPENAL), RESULT_OK);
    u32 drivers = 0;
    EXPECT_EQ(AudioSystemGetDriverCount(system, &drivers), RESULT_OK);
    ASSERT_GE(drivers, 1u);
    ASSERT_EQ(AudioSystemSetMixBuffer(system, 1024, 4), RESULT_OK);
    ASSERT_EQ(AudioSystemInit(system, 8, 0, nullptr), RESULT_OK);
    std::vector<i16> tone(44100);
    for (u32 i = 0; i < tone.size(); ++i)
        tone[i] = static_cast<i16>(std::lround(12000 * std::sin(2 * M_PI * i / 100)));
    const auto play = [&](u32 mode) {
        AudioExtraInfo info;
        info.length = static_cast<u32>(tone.size() * 2);
        info.channels = 1;
        info.frequency = 44100;
        info.format = AUDIO_FORMAT_PCM16;
        AudioSound * sound = nullptr;
        EXPECT_EQ(AudioSystemCreateSound(system, tone.data(),
                                         AUDIO_RAW | AUDIO_MEMORY | AUDIO_LOOP_NORMAL | mode, &info, &sound),
                  RESULT_OK);
        AudioChannel channel = AUDIO_NO_CHANNEL;
        EXPECT_EQ(AudioSystemPlaySound(system, AUDIO_ANY_CHANNEL, sound, false, &channel), RESULT_OK);
        const Coord3f position = {5, 0, 0}, still = {};
        if (mode & AUDIO_3D) EXPECT_EQ(AudioChannelSet3DAttributes(channel, &position, &still), RESULT_OK);
        return sound;
    };
    // The level of the tone in the newest samples. Reads few samples, so that they have no gap on a busy machine.
    const auto levels = [&](f64 * left, f64 * right) {
        constexpr u32 FRAMES = 1000, HEADER = 68;
        std::ifstream file(outputFile, std::ios::binary | std::ios::ate);
        const i64 size = file.tellg();
        i16 samples[FRAMES * 2] = {};
        f64 sums[2][2] = {};
        *left = *right = 0;
        if (size < 1000 + i64{sizeof(samples)}) return;
        file.seekg((size - HEADER - i64{sizeof(samples)}) / 4 * 4 + HEADER);
        file.read(reinterpret_cast<char *>(samples), sizeof(samples));
        for (u32 i = 0; i < FRAMES * 2; ++i) {
            const f64 phase = 2 * M_PI * (i / 2) / 100;
            sums[i & 1][0] += samples[i] * std::sin(phase) * 2 / FRAMES;
            sums[i & 1][1] += samples[i] * std::cos(phase) * 2 / FRAMES;
        }
        *left = std::hypot(sums[0][0], sums[0][1]);
        *right = std::hypot(sums[1][0], sums[1][1]);
    };
    f64 left, right;
    const auto until = [&](const auto & condition) {
        return TestUntil([&] {
            AudioSystemUpdate(system);
            levels(&left, &right);
            return condition();
        });
    };
    AudioSound * const flat = play(AUDIO_SOFTWARE | AUDIO_2D);
    EXPECT_TRUE(until([&] { return left > 5000 && std::abs(left - right) < 100; })) << left << " " << right;
    AudioSoundRelease(flat);
    EXPECT_TRUE(until([&] { return left < 10 && right < 10; }));
    AudioSound * const positional = play(AUDIO_HARDWARE | AUDIO_3D);
    EXPECT_TRUE(until([&] { return right > 1000 && right > left * 2; })) << left << " " << right;
    AudioSoundRelease(positional);
    AudioSystemRelease(system);
}

// The mixed sound reserves a source per output channel. The others are voices.
TEST(OpenAl, NeedsSourcePerOutputChannel) {
    GetOutputFile();
    static OpenAlApi s_library;
    static i32 s_freeSources;
    ASSERT_TRUE(OpenAlLoad(&s_library));
    OpenAlApi api = s_library;
    api.isExtensionPresent = [](const char *) -> u8 { return 0; };
    api.genSources = [](i32 count, u32 * names) {
        if (s_freeSources-- > 0) s_library.genSources(count, names);
    };
    api.getError = [] { return s_freeSources < 0 ? 1 : 0; };
    OpenAlOverrideApi(&api);
    for (const auto & [freeSources, expectedResult, expectedVoices] :
         {std::tuple{20, RESULT_OK, 6u}, {3, RESULT_OK, 1u}, {1, RESULT_OUTPUT_START_FAILED, 0u}}) {
        s_freeSources = freeSources;
        AudioSystem * system;
        ASSERT_EQ(AudioSystemCreate(&system), RESULT_OK);
        ASSERT_EQ(AudioSystemSelectOutput(system, AUDIO_OUTPUT_OPENAL), RESULT_OK);
        EXPECT_EQ(AudioSystemInit(system, 8, 0, nullptr), expectedResult) << freeSources;
        u32 voices = 0;
        if (expectedVoices) AudioSystemGetHardwareChannels(system, nullptr, &voices, nullptr);
        EXPECT_EQ(voices, expectedVoices);
        AudioSystemRelease(system);
    }
    OpenAlOverrideApi(nullptr);
}

// Records the properties that are set on a simulated device with EAX.
static std::string s_extension, s_propertyLog;
static ReverbChannelProperties s_source;  // the last properties set
static std::vector<Coord3f> s_sourcePositions;

static i32 EaxSet(const AudioGuid * set, u32 property, u32 source, void * data, u32 bytes) {
    if (source && bytes == sizeof(s_source)) std::memcpy(&s_source, data, bytes);
    static constexpr struct {
        const AudioGuid * set;
        const char * name;
    } NAMES[] = {{&EAX2_LISTENER, "listener2"}, {&EAX2_BUFFER, "buffer2"}, {&EAX3_LISTENER, "listener3"},
                 {&EAX3_BUFFER, "buffer3"},     {&EAX4_SOURCE, "source4"}, {&EAX5_SOURCE, "source5"},
                 {&EAX5_CONTEXT, "context5"},   {&EAX4_SLOTS[0], "slot0"}, {&EAX4_SLOTS[2], "slot2"},
                 {&EAX5_SLOTS[0], "slot0"},     {&EAX5_SLOTS[1], "slot1"}};
    for (const auto & [guid, name] : NAMES)
        if (*guid == *set)
            s_propertyLog += std::string(name) + "." + std::to_string(property) +
                             (source ? " of " + std::to_string(source) : "") + " " + std::to_string(bytes) +
                             "|";
    return 0;
}
static i32 EaxGet(const AudioGuid *, u32, u32, void * data, u32 bytes) {
    std::memset(data, 0, bytes);
    return 0;
}

TEST(OpenAl, SetsPropertiesOfEachEaxVersion) {
    OpenAlApi api = {};
    api.isExtensionPresent = [](const char * name) -> u8 { return s_extension == name; };
    api.getProcAddress = [](const char * name) {
        return std::string(name) == "EAXSet" ? reinterpret_cast<void *>(EaxSet)
                                             : reinterpret_cast<void *>(EaxGet);
    };
    api.getError = [] { return 0; };
    static constexpr struct {
        const char * extension;
        const char * expectedProperties;
    } CASES[] = {
        {"EAX2.0", "buffer2.4 of 9 4|listener2.1 56|buffer2.1 of 5 52|"},
        {"EAX3.0", "buffer3.7 of 9 4|listener3.1 112|buffer3.1 of 5 72|"},
        {"EAX4.0", "source4.7 of 9 4|slot2.65537 28|slot2.1 112|source4.27 of 5 32|source4.1 of 5 72|"},
        {"EAX5.0",
         "context5.8 8|source5.7 of 9 4|slot1.65537 36|slot1.1 112|source5.27 of 5 64|source5.1 of 5 76|"
         "source5.22 of 5 4|source5.29 of 5 16|"},
        {"none", ""},
    };
    for (const auto & [extension, expectedProperties] : CASES) {
        s_extension = extension;
        s_propertyLog.clear();
        OpenAlEax eax;
        eax.Init(&api);
        eax.MuteReverb(9);
        ReverbProperties room;
        room.instance = 1;
        EXPECT_EQ(eax.SetReverb(room), RESULT_OK);
        ReverbChannelProperties source;
        source.flags = REVERB_CHANNEL_INSTANCE0 << 1;
        EXPECT_EQ(eax.SetSourceProperties(5, source), eax.version ? RESULT_OK : RESULT_UNSUPPORTED);
        constexpr EaxSpeakerLevel FRONT[] = {{1, -600}, {3, 0}};
        if (eax.version == EAX_5) EXPECT_EQ(eax.SetSpeakers(5, true, FRONT, 2), RESULT_OK);
        EXPECT_EQ(s_propertyLog, expectedProperties) << extension;
        source.flags = REVERB_CHANNEL_INSTANCE0 * 7;
        if (eax.version == EAX_4 || eax.version == EAX_5)
            EXPECT_EQ(eax.SetSourceProperties(5, source), RESULT_NO_CALLBACK)
                << "a source is heard in two rooms";
    }
}

// A device with EAX applies the occlusion. The properties are reset when another sound uses the source.
TEST(OpenAl, OcclusionUsesEaxProperties) {
    GetOutputFile();
    OpenAlApi api;
    ASSERT_TRUE(OpenAlLoad(&api));
    s_extension = "EAX3.0";
    api.isExtensionPresent = [](const char * name) -> u8 { return s_extension == name; };
    api.getProcAddress = [](const char * name) {
        return std::string(name) == "EAXSet" ? reinterpret_cast<void *>(EaxSet)
                                             : reinterpret_cast<void *>(EaxGet);
    };
    api.sourcefv = [](u32, i32 name, const f32 * values) {
        if (name == AL_POSITION) s_sourcePositions.push_back({values[0], values[1], values[2]});
    };
    OpenAlOverrideApi(&api);
    AudioSystem * system;
    ASSERT_EQ(AudioSystemCreate(&system), RESULT_OK);
    ASSERT_EQ(AudioSystemSelectOutput(system, AUDIO_OUTPUT_OPENAL), RESULT_OK);
    ASSERT_EQ(AudioSystemInit(system, 8, 0, nullptr), RESULT_OK);
    const std::vector<i16> samples(1000);
    AudioExtraInfo info;
    info.length = 2000;
    info.channels = 2;
    info.frequency = 44100;
    info.format = AUDIO_FORMAT_PCM16;
    AudioSound * sound = nullptr;
    constexpr u32 MODE = AUDIO_RAW | AUDIO_MEMORY | AUDIO_LOOP_NORMAL | AUDIO_HARDWARE | AUDIO_3D;
    ASSERT_EQ(AudioSystemCreateSound(system, samples.data(), MODE, &info, &sound), RESULT_OK);
    for (u32 i = 0; i < 2; ++i) {
        AudioChannel channel = AUDIO_NO_CHANNEL;
        ChannelSlot * slot = nullptr;
        EXPECT_EQ(AudioSystemPlaySound(system, AUDIO_ANY_CHANNEL, sound, false, &channel), RESULT_OK);
        ASSERT_EQ(ChannelFromHandle(channel, &slot), RESULT_OK);
        EXPECT_EQ(s_source.directHf, 0);
        EXPECT_EQ(slot->Set3DOcclusion(0.5f, 0.75f, true), RESULT_OK);
        EXPECT_EQ(s_source.direct, -150);
        EXPECT_EQ(s_source.directHf, -602);
        EXPECT_EQ(s_source.room, -1204);
        const Coord3f front = {0, 0, 10};
        slot->spread = 90;  // separates the positions of the channels
        s_sourcePositions.clear();
        EXPECT_EQ(slot->Set3DAttributes(&front, nullptr), RESULT_OK);
        ASSERT_EQ(s_sourcePositions.size(), 2u);
        EXPECT_TRUE(std::abs(s_sourcePositions[0].x + 7.07f) < 0.01f &&
                    std::abs(s_sourcePositions[0].z + 7.07f) < 0.01f);
        EXPECT_TRUE(std::abs(s_sourcePositions[1].x - 7.07f) < 0.01f &&
                    std::abs(s_sourcePositions[1].z + 7.07f) < 0.01f);
        AudioChannelStop(channel);
    }
    AudioSoundRelease(sound);
    AudioSystemRelease(system);
    OpenAlOverrideApi(nullptr);
}
