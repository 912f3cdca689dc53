#include "qmix/sound/http.h"
#include "qmix/sound/stream.h"
#include "qmix/system.h"
#include "testlib/fuzz.h"
#include "testlib/mixer.h"
#include "testlib/process.h"
#include <algorithm>

using namespace qmix;

static void RunCommand(const std::string & command) {
    TestProcess program(command);
    ASSERT_EQ(program.Wait(), 0) << command << "\n" << program.Output();
}

// Reads decoded samples through the codec, as floats.
static std::vector<f32> ReadSamples(SoundI * sound, u32 samples) {
    const u32 frame = FormatBits(sound->format) / 8 * sound->channels;
    std::vector<u8> bytes(samples * frame);
    u32 got = 0;
    sound->ReadData(bytes.data(), static_cast<u32>(bytes.size()), &got);
    std::vector<f32> values(got / frame * sound->channels);
    FormatConvert(values.data(), AUDIO_FORMAT_FLOAT, 1, bytes.data(), sound->format, 1,
                  static_cast<u32>(values.size()));
    return values;
}

TEST(Files, DecodesEveryWavEncoding) {
    const struct {
        const char * encoding;
        u32 channels;
        AudioFormat format;
    } cases[] = {
        {"-b 8 -e unsigned-integer", 1, AUDIO_FORMAT_PCM8},
        {"-b 16 -e signed-integer", 2, AUDIO_FORMAT_PCM16},
        {"-b 24 -e signed-integer", 2, AUDIO_FORMAT_PCM24},
        {"-b 32 -e signed-integer", 1, AUDIO_FORMAT_PCM32},
        {"-b 32 -e floating-point", 6, AUDIO_FORMAT_FLOAT},
        {"-e a-law", 1, AUDIO_FORMAT_PCM16},
        {"-e mu-law", 2, AUDIO_FORMAT_PCM16},
        {"-e ms-adpcm", 2, AUDIO_FORMAT_PCM16},
        {"-e ima-adpcm", 2, AUDIO_FORMAT_PCM16},
        {"-e ima-adpcm", 1, AUDIO_FORMAT_PCM16},
    };
    Mixer mixer;
    const TestFolder folder;
    const std::string file = folder.File("tone.wav"), raw = folder.File("tone.raw");
    TestRandom random;
    for (const auto & [encoding, channels, format] : cases) {
        RunCommand("sox -R -n -r 22050 -c " + std::to_string(channels) + " " + encoding + " " + file +
                   " synth 0.7 pinknoise vol 0.5");
        RunCommand("sox -D " + file + " -e floating-point -b 32 " + raw);
        const std::vector<u8> expectedBytes = TestReadFile(raw);
        std::vector<f32> expected(expectedBytes.size() / 4);
        std::memcpy(expected.data(), expectedBytes.data(), expectedBytes.size());
        SoundI * sound = nullptr;
        ASSERT_EQ(mixer.system->CreateSound(file.c_str(), AUDIO_OPEN_ONLY, nullptr, &sound), RESULT_OK)
            << encoding;
        EXPECT_EQ(sound->format, format) << encoding;
        ASSERT_EQ(sound->length, 15435u) << encoding;  // sox also returns the padding of the last block
        for (u32 i = 0; i < 20; ++i) {
            const u32 at = i ? random.Below(sound->length) : 0,
                      count = i ? random.Below(3000) : sound->length;
            ASSERT_EQ(sound->SeekData(at), RESULT_OK);
            const std::vector<f32> values = ReadSamples(sound, count);
            ASSERT_EQ(values.size(), std::min(count, sound->length - at) * channels)
                << encoding << " at " << at;
            for (u32 j = 0; j < values.size(); ++j)
                ASSERT_NEAR(values[j], expected[at * channels + j], 1e-7)
                    << encoding << ", " << at << " + " << j;
        }
        sound->Release();
    }
}

static std::vector<u8> MakeWav(const std::vector<i16> & samples, u16 channels,
                               const std::string & more = "") {
    std::string data(reinterpret_cast<const char *>(samples.data()), samples.size() * 2);
    std::string text = "WAVEfmt ";
    const auto add = [](std::string * to, auto value) {
        to->append(reinterpret_cast<char *>(&value), sizeof(value));
    };
    add(&text, 16u);
    add(&text, u16{1});
    add(&text, channels);
    add(&text, RATE);
    add(&text, RATE * 2 * channels);
    add(&text, static_cast<u16>(2 * channels));
    add(&text, u16{16});
    text += more + "data";
    add(&text, static_cast<u32>(data.size()));
    text += data;
    std::string complete = "RIFF";
    add(&complete, static_cast<u32>(text.size()));
    complete += text;
    return {complete.begin(), complete.end()};
}

static std::string Chunk(const char * id, const std::vector<u32> & words, const std::string & text = "") {
    const u32 bytes = static_cast<u32>(words.size() * 4 + text.size());
    std::string chunk = id;
    chunk.append(reinterpret_cast<const char *>(&bytes), 4);
    chunk.append(reinterpret_cast<const char *>(words.data()), words.size() * 4);
    chunk += text;
    if (bytes & 1) chunk += '\0';
    return chunk;
}

// Samples and streams, opened with and without blocking: the output must equal the file at the same rate.
TEST(Files, OutputMatchesFileInEveryMode) {
    const std::vector<i16> noise = Noise(2 * 30000);
    const std::vector<u8> wav = MakeWav(noise, 2);
    const TestFolder folder;
    TestWriteFile(folder.File("noise.wav"), wav.data(), wav.size());
    for (const u32 mode :
         {AUDIO_SAMPLE, AUDIO_STREAM, AUDIO_SAMPLE | AUDIO_NONBLOCKING, AUDIO_STREAM | AUDIO_NONBLOCKING,
          AUDIO_SAMPLE | AUDIO_MEMORY, AUDIO_STREAM | AUDIO_MEMORY, AUDIO_MEMORY_IN_PLACE}) {
        Mixer mixer;
        AudioExtraInfo info;
        info.length = mode & (AUDIO_MEMORY | AUDIO_MEMORY_IN_PLACE) ? static_cast<u32>(wav.size()) : 0;
        const std::string file = folder.File("noise.wav");
        AudioSound * sound = nullptr;
        ASSERT_EQ(AudioSystemCreateSound(mixer.system,
                                         info.length ? static_cast<const void *>(wav.data()) : file.c_str(),
                                         mode, &info, &sound),
                  RESULT_OK);
        AudioChannel channel;
        ASSERT_TRUE(TestUntil([&] { return sound->openState == SOUND_READY; }));
        char name[32];
        EXPECT_EQ(sound->GetName(name, sizeof(name)), RESULT_OK);
        EXPECT_STREQ(name, info.length ? "(null)" : "noise.wav");
        EXPECT_EQ(AudioSystemPlaySound(mixer.system, AUDIO_ANY_CHANNEL, sound, false, &channel), RESULT_OK);
        mixer.MixBlocks(50);
        u32 position = 0;
        EXPECT_EQ(AudioChannelGetPosition(channel, &position, AUDIO_UNIT_PCM), RESULT_OK);
        EXPECT_EQ(position, 50 * BLOCK);
        mixer.MixBlocks(80);
        bool playing = true;
        EXPECT_EQ(AudioChannelIsPlaying(channel, &playing), RESULT_BAD_HANDLE) << "it has ended";
        AudioSoundRelease(sound);
        const std::vector<i16> output = mixer.FinishAndRead();
        for (u32 i = 0; i < output.size(); ++i)
            ASSERT_EQ(output[i], i < noise.size() ? noise[i] : 0) << "mode " << mode << " at " << i;
    }
}

TEST(Files, LoopAndSyncPointsAreSampleAccurate) {
    const std::vector<i16> noise = Noise(20000);
    std::vector<u32> sampler(15);
    sampler[7] = 1;  // number of loops
    sampler[11] = 5000;
    sampler[12] = 14999;
    std::string more = Chunk("cue ", {2, 1, 0, 0, 0, 0, 700, 2, 0, 0, 0, 0, 300}) + Chunk("smpl", sampler) +
                       Chunk("LIST", {}, "adtl" + Chunk("labl", {1}, "verse") + Chunk("labl", {2}, "intro"));
    const std::vector<u8> wav = MakeWav(noise, 1, more);
    for (const u32 mode : {AUDIO_SAMPLE, AUDIO_STREAM}) {
        Mixer mixer;
        AudioExtraInfo info;
        info.length = static_cast<u32>(wav.size());
        AudioSound * sound = nullptr;
        ASSERT_EQ(AudioSystemCreateSound(mixer.system, wav.data(), mode | AUDIO_MEMORY, &info, &sound),
                  RESULT_OK);
        ASSERT_FALSE(sound->syncPoints.IsEmpty());
        EXPECT_EQ(sound->syncPoints.Head()->name, "intro");
        EXPECT_EQ(sound->syncPoints.Tail()->position, 700u);
        const AudioChannel channel = mixer.Play(sound, true);
        EXPECT_EQ(AudioChannelSetLoopCount(channel, 2), RESULT_OK);
        AudioChannelSetPaused(channel, false);
        mixer.MixBlocks(180);
        AudioSoundRelease(sound);
        const std::vector<i16> output = mixer.FinishAndRead();
        std::vector<i16> expected(noise.begin(), noise.begin() + 15000);
        for (u32 i = 0; i < 2; ++i)
            expected.insert(expected.end(), noise.begin() + 5000, noise.begin() + 15000);
        expected.insert(expected.end(), noise.begin() + 15000, noise.end());
        expected.resize(180 * BLOCK);
        for (u32 i = RAMP; i < expected.size(); ++i)
            ASSERT_NEAR(output[i * 2], expected[i] * std::sqrt(0.5), 1.5) << "mode " << mode << " at " << i;
    }
}

// Random seeks in a stream and in a sentence of several streams.
TEST(Files, StreamsSeekAccurately) {
    TestRandom random;
    std::vector<std::vector<i16>> parts;
    std::vector<std::vector<u8>> files;
    for (const u32 length : {15000u, 999u, 40000u}) {
        parts.push_back(Noise(2 * length));
        files.push_back(MakeWav(parts.back(), 2));
    }
    for (const bool sentence : {false, true}) {
        Mixer mixer;
        SoundI * sounds[3] = {};
        SoundI * sound = nullptr;
        AudioExtraInfo info;
        for (u32 i = 0; i < 3; ++i) {
            info.length = static_cast<u32>(files[i].size());
            ASSERT_EQ(
                mixer.system->CreateSound(files[i].data(), AUDIO_STREAM | AUDIO_MEMORY, &info, &sounds[i]),
                RESULT_OK);
        }
        std::vector<i16> complete = parts[2];
        sound = sounds[2];
        if (sentence) {
            info.length = static_cast<u32>(files[0].size());
            info.subsounds = 3;
            ASSERT_EQ(mixer.system->CreateSound(files[0].data(), AUDIO_STREAM | AUDIO_MEMORY, &info, &sound),
                      RESULT_OK);
            for (u32 i = 0; i < 3; ++i) ASSERT_EQ(sound->SetSubsound(i, sounds[i]), RESULT_OK);
            const u32 order[] = {1, 0, 1, 2};
            ASSERT_EQ(sound->SetSentence(order, 4), RESULT_OK);
            complete.clear();
            for (const u32 i : order) complete.insert(complete.end(), parts[i].begin(), parts[i].end());
        }
        const AudioChannel channel = mixer.Play(sound);
        ChannelSlot * slot;
        ASSERT_EQ(ChannelFromHandle(channel, &slot), RESULT_OK);
        struct SeekPosition {
            u32 block, position;
        };
        std::vector<SeekPosition> seeks;
        for (u32 block = 0; block < 200;) {
            const u32 blocks = 1 + random.Below(20), length = static_cast<u32>(complete.size() / 2);
            const u32 at = random.Below(length - 25 * BLOCK);
            EXPECT_EQ(slot->SetPosition(length, AUDIO_UNIT_PCM), RESULT_BAD_ARGUMENT) << "nothing lies there";
            ASSERT_EQ(slot->SetPosition(at, AUDIO_UNIT_PCM), RESULT_OK);
            seeks.push_back({block, at});
            mixer.MixBlocks(blocks);
            block += blocks;
            u32 now = 0;
            ASSERT_EQ(slot->GetPosition(&now, AUDIO_UNIT_PCM), RESULT_OK);
            ASSERT_EQ(now, at + blocks * BLOCK);
        }
        if (sentence) EXPECT_EQ(slot->SetPosition(1000000, AUDIO_UNIT_PCM), RESULT_BAD_ARGUMENT);
        for (SoundI * const each : sounds) each->Release();
        if (sentence) sound->Release();
        const std::vector<i16> output = mixer.FinishAndRead();
        for (u32 i = 0; i < seeks.size(); ++i) {
            const u32 end = i + 1 < seeks.size() ? seeks[i + 1].block : 200;
            for (u32 j = 0; j < (end - seeks[i].block) * BLOCK * 2; ++j)
                ASSERT_EQ(output[seeks[i].block * BLOCK * 2 + j], complete[seeks[i].position * 2 + j])
                    << sentence << ", move " << i << " at " << j;
        }
    }
}

// The read callback stops its own channel and releases all other sounds.
TEST(Files, ReadCallbackCanStopStreams) {
    Mixer mixer(8, 16, AUDIO_INIT_STREAMS_BY_UPDATE);
    static std::vector<SoundI *> s_sounds;
    static u32 s_reads;
    s_reads = 0;
    s_sounds.clear();
    AudioExtraInfo info;
    info.length = RATE * 2;
    info.channels = 1;
    info.frequency = RATE;
    info.format = AUDIO_FORMAT_PCM16;
    info.read = [](AudioSound * sound, void *, u32) -> AudioResult {
        if (++s_reads != 400) return RESULT_OK;
        for (SoundI * const each : s_sounds)
            if (each != sound) each->Release();
        s_sounds = {sound};
        return sound->system->StopSound(sound);
    };
    for (u32 i = 0; i < 3; ++i) {
        SoundI * sound = nullptr;
        ASSERT_EQ(mixer.system->CreateSound(nullptr, AUDIO_USER_DATA | AUDIO_STREAM | AUDIO_LOOP_NORMAL,
                                            &info, &sound),
                  RESULT_OK);
        s_sounds.push_back(sound);
        mixer.Play(sound);
    }
    while (s_reads < 400) mixer.MixBlocks(1);
    mixer.MixBlocks(2);
    EXPECT_EQ(s_sounds[0]->playingCount, 0u);
    s_sounds[0]->Release();
}

// A virtual channel accepts a negative frequency. With a voice the stream plays forwards at the lowest frequency.
TEST(Files, StreamsNeverPlayBackwards) {
    Mixer mixer(1);
    const std::vector<u8> file = MakeWav(Noise(2 * RATE), 2);
    AudioExtraInfo info;
    info.length = static_cast<u32>(file.size());
    SoundI * stream = nullptr;
    ASSERT_EQ(mixer.system->CreateSound(file.data(), AUDIO_STREAM | AUDIO_MEMORY | AUDIO_LOOP_NORMAL, &info,
                                        &stream),
              RESULT_OK);
    SoundI * const other = mixer.Create(Noise(1000), 1, AUDIO_LOOP_NORMAL);
    const AudioChannel first = mixer.Play(other), channel = mixer.Play(stream);
    AudioChannelSetVolume(channel, 0.5f);
    mixer.MixBlocks(2);
    AudioChannelSetFrequency(channel, -1000);
    AudioChannelStop(first);
    mixer.MixBlocks(3);
    u32 oldPosition = 0, newPosition = 0;
    EXPECT_EQ(AudioChannelGetPosition(channel, &oldPosition, AUDIO_UNIT_PCM), RESULT_OK);
    mixer.MixBlocks(10);
    EXPECT_EQ(AudioChannelGetPosition(channel, &newPosition, AUDIO_UNIT_PCM), RESULT_OK);
    EXPECT_NEAR(newPosition, oldPosition + 10.0 * BLOCK * 100 / RATE, 2);
    stream->Release();
    other->Release();
}

TEST(Files, RestartedStreamKeepsItsHandle) {
    Mixer mixer;
    const std::vector<u8> file = MakeWav(Noise(20 * BLOCK), 1);
    AudioExtraInfo info;
    info.length = static_cast<u32>(file.size());
    AudioSound * stream = nullptr;
    ASSERT_EQ(AudioSystemCreateSound(mixer.system, file.data(),
                                     AUDIO_STREAM | AUDIO_MEMORY | AUDIO_LOOP_PING_PONG, &info, &stream),
              RESULT_OK);
    const AudioChannel first = mixer.Play(stream);
    mixer.MixBlocks(15);
    AudioChannel channel = first;
    EXPECT_EQ(AudioSystemPlaySound(mixer.system, AUDIO_SAME_CHANNEL, stream, false, &channel), RESULT_OK);
    EXPECT_EQ(channel, first);
    mixer.MixBlocks(15);
    bool isPlaying = false;
    EXPECT_EQ(AudioChannelIsPlaying(channel, &isPlaying), RESULT_OK);
    mixer.MixBlocks(15);
    EXPECT_EQ(AudioChannelIsPlaying(channel, &isPlaying), RESULT_BAD_HANDLE)
        << "streams never loop both ways";
    AudioSoundRelease(stream);
}

// Removing an earlier subsound of a sentence keeps the position within the current one.
TEST(Files, SentencePlaysSubsoundsInSequence) {
    Mixer mixer;
    const std::vector<i16> first = Noise(2000), second(6000, 1000);
    SoundI * const parent = mixer.Create({0, 0}, 1, 0, 2);
    SoundI * const parts[] = {mixer.Create(first, 1, 0), mixer.Create(second, 1, 0)};
    EXPECT_EQ(AudioSystemPlaySound(mixer.system, AUDIO_ANY_CHANNEL, parent, false, nullptr),
              RESULT_ONLY_SUBSOUNDS);
    EXPECT_EQ(parent->SetSubsound(2, parts[0]), RESULT_BAD_ARGUMENT);
    EXPECT_EQ(parent->SetSubsound(0, parts[0]), RESULT_OK);
    EXPECT_EQ(parent->SetSubsound(1, parts[0]), RESULT_SUBSOUND_TAKEN);
    EXPECT_EQ(parent->SetSubsound(1, parts[1]), RESULT_OK);
    EXPECT_EQ(parent->SetSentence(nullptr, 2), RESULT_OK);
    EXPECT_EQ(parent->length, 8000u);
    const AudioChannel channel = mixer.Play(parent);
    mixer.MixBlocks(10);  // the second subsound is playing
    EXPECT_EQ(parent->SetSubsound(0, nullptr), RESULT_OK);
    u32 position = 0;
    EXPECT_EQ(AudioChannelGetPosition(channel, &position, AUDIO_UNIT_PCM), RESULT_OK);
    EXPECT_EQ(position, 560u);
    mixer.MixBlocks(25);
    for (SoundI * const part : parts) part->Release();
    parent->Release();
    const std::vector<i16> output = mixer.FinishAndRead();
    for (u32 i = RAMP; i < 8000; ++i)
        ASSERT_NEAR(output[i * 2], (i < 2000 ? first[i] : 1000) * std::sqrt(0.5), 1.5) << i;
    EXPECT_EQ(output[8001 * 2], 0);
}

TEST(Files, ReadsTagsBeforeAndAfterSamples) {
    std::string front = "ID3\x03";
    const auto frame = [](const char * id, const std::string & text) {
        const u32 size = static_cast<u32>(text.size());
        return std::string(id) +
               std::string({0, 0, static_cast<char>(size >> 8), static_cast<char>(size), 0, 0}) + text;
    };
    const std::string frames =
        frame("TIT2", std::string("\0The Mill at Night", 18)) + frame("PRIV", "abc") + std::string(40, '\0');
    front += std::string({0, 0, 0, 0, static_cast<char>(frames.size() >> 7),
                          static_cast<char>(frames.size() & 127)}) +
             frames;
    std::string behind(128, '\0');
    behind.replace(0, 9, "TAGA Walk");
    behind[125] = 0;
    behind[126] = 7;
    behind[127] = 12;
    const std::vector<i16> noise = Noise(5000);
    const std::vector<u8> wav = MakeWav(noise, 1);
    Mixer mixer;
    AudioExtraInfo info;
    info.fileOffset = 1000;  // preceded by other data
    const std::string file =
        std::string(info.fileOffset, 'x') + front + std::string(wav.begin(), wav.end()) + behind;
    info.length = static_cast<u32>(file.size());
    AudioSound * sound = nullptr;
    ASSERT_EQ(AudioSystemCreateSound(mixer.system, file.data(), AUDIO_MEMORY, &info, &sound), RESULT_OK);
    EXPECT_EQ(sound->length, 5000u);
    const struct {
        const char * name;
        const char * text;
    } tags[] = {
        {"TITLE", "A Walk"}, {"TRACK", "7"}, {"GENRE", "12"}, {"TIT2", "The Mill at Night"}, {"PRIV", "abc"}};
    for (const auto & [name, text] : tags) {
        Tag tag = {};
        ASSERT_EQ(sound->GetTag(name, 0, &tag), RESULT_OK) << name;
        EXPECT_EQ(std::string(static_cast<const char *>(tag.data), std::strlen(text)), text);
        EXPECT_TRUE(tag.updated);
    }
    Tag tag;
    EXPECT_EQ(sound->GetTag(nullptr, -1, &tag), RESULT_UNSUPPORTED) << "all were asked for";
    char name[32];
    sound->GetName(name, sizeof(name));
    EXPECT_STREQ(name, "A Walk");
    AudioSoundRelease(sound);
}

// File callbacks can be set for one sound or for the whole system.
TEST(Files, ReadsThroughCallerCallbacks) {
    static std::vector<u8> s_file;
    static u32 s_position, s_open;
    const std::vector<i16> noise = Noise(9000);
    s_file = MakeWav(noise, 1);
    const AudioFileCallbacks callbacks = {
        [](const void * name, bool, u32 * bytes, void ** handle, void **) {
            if (std::string(static_cast<const char *>(name)) != "noise") return RESULT_FILE_NOT_FOUND;
            *bytes = static_cast<u32>(s_file.size());
            *handle = &s_file;
            s_position = 0;
            ++s_open;
            return RESULT_OK;
        },
        [](void *, void *) { return --s_open, RESULT_OK; },
        [](void *, void * buffer, u32 bytes, u32 * got, void *) {
            *got = std::min(bytes, static_cast<u32>(s_file.size()) - s_position);
            std::memcpy(buffer, s_file.data() + s_position, *got);
            s_position += *got;
            return *got == bytes ? RESULT_OK : RESULT_FILE_END;
        },
        [](void *, u32 position, void *) { return s_position = position, RESULT_OK; },
    };
    for (const bool forAll : {false, true}) {
        Mixer mixer;
        AudioExtraInfo info;
        (forAll ? mixer.system->settings.file : info.file) = callbacks;
        SoundI * sound = nullptr;
        EXPECT_EQ(mixer.system->CreateSound("silence", 0, &info, &sound), RESULT_FILE_NOT_FOUND);
        ASSERT_EQ(mixer.system->CreateSound("noise", AUDIO_OPEN_ONLY, &info, &sound), RESULT_OK);
        EXPECT_EQ(sound->SeekData(0), RESULT_OK);
        const std::vector<f32> read = ReadSamples(sound, 9000);
        ASSERT_EQ(read.size(), noise.size());
        for (u32 i = 0; i < read.size(); ++i) ASSERT_EQ(read[i], noise[i] / 32768.0f) << i;
        sound->Release();
        EXPECT_EQ(s_open, 0u);
    }
}

// With and without a thread that reads ahead.
TEST(Files, ReadsMatchAfterRandomSeeks) {
    TestRandom random;
    std::vector<u8> bytes(100000);
    random.Fill(bytes.data(), bytes.size());
    const TestFolder folder;
    const std::string name = folder.File("bytes");
    TestWriteFile(name, bytes.data(), bytes.size());
    for (const bool ahead : {false, true}) {
        const std::unique_ptr<File> file(FileCreateDisk());
        ASSERT_EQ(file->Open(name.c_str(), 0, false), RESULT_OK);
        if (ahead) ASSERT_EQ(file->EnableDoubleBuffer(5000), RESULT_OK);
        file->SetStart(1000);
        EXPECT_EQ(file->GetLength(), 99000u);
        u32 position = 0;
        for (u32 i = 0; i < 3000; ++i) {
            if (random.OneIn(8)) {
                position = random.Below(99001);
                ASSERT_EQ(file->Seek(position), RESULT_OK);
            }
            std::vector<u8> read(random.OneIn(10) ? random.Below(20000) : random.Below(700));
            u32 got = 0;
            const u32 there = std::min(static_cast<u32>(read.size()), 99000 - position);
            const AudioResult result = file->Read(read.data(), static_cast<u32>(read.size()), &got);
            if (read.empty()) continue;
            ASSERT_EQ(result, there == read.size() ? RESULT_OK : RESULT_FILE_END);
            ASSERT_EQ(got, there);
            ASSERT_EQ(std::memcmp(read.data(), bytes.data() + 1000 + position, got), 0) << i;
            position += got;
            ASSERT_EQ(file->Tell(), position);
        }
    }
    const std::unique_ptr<File> missing(FileCreateDisk());
    EXPECT_EQ(missing->Open("/nowhere/at/all", 0, false), RESULT_FILE_NOT_FOUND);
    EXPECT_EQ(missing->Open("/", 0, false), RESULT_FILE_ERROR) << "that is there";
}

TEST(Files, ParsesAndRejectsUrls) {
    const struct {
        const char * text;
        AudioResult result;
        const char * host;
        u16 port;
        const char * path;
        const char * credentials;
    } cases[] = {
        {"http://radio.invalid/a/b.wav", RESULT_OK, "radio.invalid", 80, "/a/b.wav", ""},
        {"HTTP://radio.invalid:8000  ", RESULT_OK, "radio.invalid", 8000, "/", ""},
        {"http://me:secret@radio.invalid/x@y", RESULT_OK, "radio.invalid", 80, "/x@y", "bWU6c2VjcmV0"},
        {"https://radio.invalid/", RESULT_NO_CALLBACK, "", 80, "", ""},
        {"mms://radio.invalid/", RESULT_NO_CALLBACK, "", 80, "", ""},
        {"http://radio.invalid/a\r\nHost: other", RESULT_BAD_ARGUMENT, "", 80, "", ""},
        {"http:///a", RESULT_BAD_ARGUMENT, "", 80, "", ""},
        {"http://radio.invalid:99999/", RESULT_BAD_ARGUMENT, "", 80, "", ""},
        {"ftp://radio.invalid/", RESULT_BAD_ARGUMENT, "", 80, "", ""},
    };
    for (const auto & [text, result, host, port, path, credentials] : cases) {
        HttpUrl url;
        EXPECT_EQ(UrlParse(text, &url), result) << text;
        if (result) continue;
        EXPECT_TRUE(url.host == host && url.port == port && url.path == path &&
                    url.credentials == credentials)
            << text;
    }
}

TEST(Files, EmptyStreamTitlesReplacePreviousOnes) {
    Metadata tags;
    const struct {
        const char * text;
        const char * artist;
        const char * url;
    } cases[] = {
        {"StreamTitle='The Reeds';StreamUrl='http://reeds.invalid';", "The Reeds", "http://reeds.invalid"},
        {"StreamUrl='';", "The Reeds", ""},
        {"StreamTitle='';", "", ""}};
    for (const auto & [text, artist, url] : cases) {
        HttpAddTitles(text, &tags);
        EXPECT_EQ(tags.GetText("ARTIST"), artist) << text;
        EXPECT_EQ(tags.GetText("StreamUrl"), url) << text;
    }
}

static void PlayFuzzedFile(const u8 * data, usize bytes, u32 mode) {
    static AudioSystem * const system = [] {
        AudioSystem * made = nullptr;
        AudioSystemCreate(&made);
        AudioSystemSelectOutput(made, AUDIO_OUTPUT_NO_SOUND_STEPPED);
        AudioSystemInit(made, 1, 0, nullptr);
        return made;
    }();
    AudioExtraInfo info;
    info.length = static_cast<u32>(bytes);
    AudioSound * sound = nullptr;
    if (!bytes || AudioSystemCreateSound(system, data, mode | AUDIO_MEMORY, &info, &sound)) return;
    AudioSystemPlaySound(system, AUDIO_ANY_CHANNEL, sound, false, nullptr);
    for (u32 i = 0; i < 3; ++i) AudioSystemUpdate(system);
    AudioSoundRelease(sound);
}

FUZZ_TARGET(AudioWavFile) {
    PlayFuzzedFile(data, bytes, AUDIO_SAMPLE);
    if (bytes % 8 == 0)
        PlayFuzzedFile(data, bytes, AUDIO_STREAM);  // fewer, because streams wait for a thread
}

FUZZ_TARGET(AudioHttpAnswer) {
    const std::string text(reinterpret_cast<const char *>(data), bytes);
    HttpResponse answer;
    HttpUrl url;
    Metadata tags;
    u32 status = 0;
    usize at = 0;
    while (at < text.size()) {
        const std::string line = text.substr(at, text.find('\n', at) - at);
        at += line.size() + 1;
        HttpParseStatus(line, &status);
        HttpReadHeader(line, &answer, &tags);
        HttpAddTitles(line, &tags);
        if (!UrlParse(line, &url)) EXPECT_FALSE(url.host.empty() || url.path.empty()) << line;
    }
}
