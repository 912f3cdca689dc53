#include "base/os/system/registry.h"
#include "base/services/riff.h"
#include "engine/sound/decode/composer.h"
#include "engine/sound/decode/snddecode.h"
#include "engine/sound/mp3/mp3api.h"
#include "engine/sound/sndopcode.h"
#include "host/audio/audio.h"
#include "soundtest.h"
#include "testlib/fuzz.h"
#include "testlib/logcapture.h"
#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

SndDevice * SndMuteDevice() {
    static RecordingDevice * const device = [] {
        struct Access : SoundTest {
            static RecordingDevice * Get() { return &s_device; }
        };
        return Access::Get();
    }();
    return device;
}

static constexpr HostAudioDevice MAX_SPEAKERS = {"Speakers", {44100, 2}};
constexpr u32 FILE_SCRIPT = 2000, FILE_OTHER_SCRIPT = 2001, FILE_LONG = 2002, FILE_LATE = 2003;

TEST_F(SoundTest, ScriptCommandsPlayExpectedSounds) {
    static constexpr struct {
        const char * text;
        const char * plays;
    } CASES[] = {
        {"play tone1\n play tone2", "1|2|"},
        {"volume 50\n pan -25\n play tone1\n play tone2", "1 volume -602 pan -25|2|"},
        {"pitch 150\n play tone1\n pitch 500\n play tone1", "1 pitch 150|1 pitch 20|"},
        {"mode_3d 1\n play tone1\n loop 0\n play tone2", "1 at 70|2 loop|"},
        {"category steps\n play tone1", "1 volume -300 at 70|"},
        {"again:\n play tone1\n wait 100\n push_var 0\n add 1\n store_var 0\n less 3\n jump_if_not_zero "
         "again",
         "1|1 +100|1 +200|"},
        {"play tone1\n wait 0\n play tone2", "1|"},  // a pause of 0 ends the script
        {"play tone1\n again:\n jump again", "1|"},
        {"play tone1\n wait_sounds\n play tone2", "1|2 +500|"},
        // The refused sound does not start, but the script still waits for its length.
        {"play tone1\n wait 300\n category refused\n play tone1\n wait_sounds\n play tone2", "1|2 +800|"},
        {"play tone3\n set_var speed 7\n get_var speed\n equal 7\n jump_if_zero end\n play tone1\n end:",
         "3|1|"},
        {"play tone1\n random_other 0 1 0\n play", "1|2|"},
        {"play tone1\n drop\n drop\n add\n volume 200\n play 99\n play tone1", "1|1|"},
        {"play tone1\n get_var asked\n jump_if_zero end\n play tone2\n end:", "1|2|"},
    };
    Start("[default]\nMaxSounds=300\nMinSounds=300\n[steps]\nSoundType=1\n3DMode=1\nVolume=-300\nMaxSounds="
          "9\n[refused]\nMinSounds=0\nMaxSounds=0\n");
    DecodeAll();
    u32 file = FILE_SCRIPT;
    for (const auto & [text, plays] : CASES) {
        WriteScript(++file, text);
        s_device.startMs = ExeTimeGetMs();
        const HSound sound = SndPlay3d(GetPath(file).c_str(), SND_TYPE_EFFECT, {70, 0, 0}, 0);
        SndSoundSetScriptVar(sound, SndNameToId("asked"), 1);
        EXPECT_TRUE(UpdateUntil([] { return !s_device.plays.empty(); })) << text;
        AdvanceTime(1500);
        EXPECT_EQ(std::exchange(s_device.plays, {}), plays) << text;
        HandleClose(sound);
        SndStopAll(0);
    }
}

// Returns a script of the sandbox with test tones as its files. Example for tones: "fire 1 sea 2".
static std::string LoadSandboxScript(const char * name, const char * tones) {
    std::ifstream file(std::string("sandbox/content/sounds/") + name);
    std::string text;
    std::istringstream words(tones);
    for (std::string sound, tone; words >> sound >> tone;)
        text += "file " + sound + " " + std::to_string(FILE_TONE + std::stoul(tone)) + "\n";
    return text + std::string(std::istreambuf_iterator<char>(file), {});
}

TEST_F(SoundTest, FootstepsOfOthersAreQuieter) {
    constexpr i32 HALF = -600;
    Start();
    DecodeAll();
    WriteScript(FILE_SCRIPT, LoadSandboxScript("step.script", "step3 1"));
    i32 volumes[2] = {};
    for (const u32 flag : {0u, u32{SND_FLAG_IMPORTANT}}) {
        SndPlay3d(GetPath(FILE_SCRIPT).c_str(), SND_TYPE_EFFECT | SND_FLAG_NO_HANDLE | flag, {}, 0);
        ASSERT_TRUE(UpdateUntil([] { return !s_device.plays.empty(); }));
        const usize at = s_device.plays.find("volume ");
        volumes[flag != 0] = at == std::string::npos ? 0 : std::atoi(s_device.plays.c_str() + at + 7);
        AdvanceTime(2000);
        s_device.plays.clear();
    }
    EXPECT_LE(volumes[0], volumes[1] + HALF);
}

TEST_F(SoundTest, ForgePlaysHammersOnlyInTowns) {
    constexpr i32 TOWN = 5, DESERTED = 21;
    constexpr u32 LONG = 600'000;
    Start();
    DecodeAll();
    WriteScript(FILE_SCRIPT,
                LoadSandboxScript("forge.script", "sea 1 wind 1 surf 1 fire 1 crowd 1 crickets 1 gull0 1 "
                                                  "hammer0 2 hammer1 2 hammer2 2"));
    for (const i32 map : {TOWN, DESERTED}) {
        SndSetGlobalVar(SND_VAR_MAP, map);
        const HSound sound = SndPlay3d(GetPath(FILE_SCRIPT).c_str(), SND_TYPE_EFFECT, {}, 0);
        ASSERT_TRUE(UpdateUntil([] { return !s_device.plays.empty(); }));
        AdvanceTime(LONG, 50);
        std::istringstream plays(std::exchange(s_device.plays, {}));
        u32 others = 0, hammers = 0;
        for (std::string play; std::getline(plays, play, '|');) ++(play[0] == '2' ? hammers : others);
        EXPECT_EQ(others, 2u) << "beside the fire and the sea";
        EXPECT_EQ(hammers > 0, map == TOWN);
        HandleClose(sound);
        SndStopAll(0);
    }
    SndSetGlobalVar(SND_VAR_MAP, 0);
}

TEST_F(SoundTest, RecursiveScriptIsLimited) {
    Start();
    DecodeAll();
    const std::string self = "file self " + std::to_string(FILE_SCRIPT) + "\n";
    WriteScript(FILE_SCRIPT, self + "play tone1\n play self\n play self\n play self");
    SndPlay(GetPath(FILE_SCRIPT).c_str(), SND_TYPE_EFFECT | SND_FLAG_NO_HANDLE);
    EXPECT_TRUE(UpdateUntil([] { return !s_device.plays.empty(); }));
    AdvanceTime(5000);
    EXPECT_LE(SndGetStat(SND_STAT_SCRIPTS), 1024u);
}

TEST_F(SoundTest, ClosedScriptDoesNotStartAfterLoading) {
    Start();
    DecodeAll();
    WriteScript(FILE_SCRIPT, "loop 0\n play tone1\n wait_sounds");
    HandleClose(SndPlay(GetPath(FILE_SCRIPT).c_str(), SND_TYPE_EFFECT));  // closed while loading
    const HSound detached = SndPlay(GetPath(FILE_SCRIPT).c_str(), SND_TYPE_EFFECT);
    SndSoundDetach(detached);
    HandleClose(detached);
    EXPECT_TRUE(UpdateUntil([] { return !s_device.plays.empty(); }));
    AdvanceTime(100);
    EXPECT_EQ(SndGetStat(SND_STAT_SCRIPTS), 1u);
}

TEST_F(SoundTest, ArchiveScriptCannotPlayFilesOnDisk) {
    Start();
    char16_t name[] = u"C:\\secret.mp3";
    const HandleOwner<HRiff> riff = RiffCreate(RIFF_TYPE_SOUND_SCRIPT);
    TArray<u8> image;
    RiffWriteChunkBegin(riff, SND_SCRIPT_STRINGS)->AddArray(reinterpret_cast<u8 *>(name), sizeof(name));
    RiffWriteChunkEnd(riff, SND_SCRIPT_STRINGS);
    const u8 code[] = {SND_OP_PUSH, 0, 0, 0, 0, SND_OP_PLAY};
    RiffWriteChunkBegin(riff, SND_SCRIPT_CODE)->AddArray(code, sizeof(code));
    RiffWriteChunkEnd(riff, SND_SCRIPT_CODE);
    RiffSave(riff, &image);
    Write(FILE_SCRIPT, {image.begin(), image.end()});
    LogCapture log;
    const HSound sound = SndPlay(GetPath(FILE_SCRIPT).c_str(), SND_TYPE_EFFECT);
    EXPECT_TRUE(UpdateUntil([&] { return !SndSoundIsPlaying(sound); }));
    EXPECT_EQ(log.Take(), "") << "a missing file would be logged";
    HandleClose(sound);
}

TEST_F(SoundTest, VolumeChangesAffectPlayingSounds) {
    Start();
    DecodeAll();
    const HSound sound = SndPlay(GetPath(FILE_TONE + 1).c_str(), SND_TYPE_EFFECT | SND_FLAG_LOOPING);
    const HSound click = SndPlay(GetPath(FILE_TONE + 3).c_str(), SND_TYPE_UI);
    EXPECT_EQ(s_device.GetAudible(), "1:0 3:0 ");
    SndSetVolume(SND_TYPE_EFFECT, 0.5f);
    EXPECT_EQ(s_device.GetAudible(), "1:-602 3:0 ");
    SndSoundSetVolume(sound, 0.5f);
    EXPECT_EQ(s_device.GetAudible(), "1:-1204 3:0 ");
    SndFadeType(SND_TYPE_UI, 0, 100);
    AdvanceTime(50);
    EXPECT_EQ(s_device.GetAudible(), "1:-1204 3:-443 ");  // fades change in steps of 40 ms
    SndFadeType(SND_TYPE_UI, 1, 0);
    SndSetMasterVolume(0.1f);
    AdvanceTime(50);
    EXPECT_EQ(s_device.GetAudible(), "1:-3204 3:-2000 ");
    SndSetMasterVolume(1);
    AdvanceTime(50);
    SndSetAppActive(false);
    EXPECT_EQ(s_device.GetAudible(), "") << "the game is in the background";
    SndSetAppActive(true);
    EXPECT_EQ(s_device.GetAudible(), "1:-1204 3:0 ");
    HandleClose(click);
    HandleClose(sound);
    EXPECT_EQ(s_device.GetAudible(), "3:0 ") << "closing a handle only stops looping sounds";
    SndSetMasterVolume(0);
    SndResetOptions();
    AdvanceTime(50);
    EXPECT_EQ(s_device.GetAudible(), "3:-193 ") << "default volumes";
}

// The test map has one wall, between the listener and all sounds.
static bool s_hasWall;
bool MapIsCreated() { return s_hasWall; }
bool MapQueryLineOfSight(const Coord3f &, const Coord3f &, u32, f32 * fraction, f32) {
    *fraction = 0.5f;
    return true;
}

// Occlusion must start for sounds that play already, and with any clock value.
TEST_F(SoundTest, WallsOccludePlayingSounds) {
    s_hasWall = true;
    for (const u32 now : {1000u, 0x80001000u}) {
        s_now = now;
        Start();
        SndSetHardware3d(true);
        SndSetEnvironmentEnabled(true);
        SndSetQuality(2);  // no occlusion at this quality
        DecodeAll();
        const HSound sound =
            SndPlay3d(GetPath(FILE_TONE + 1).c_str(), SND_TYPE_EFFECT | SND_FLAG_LOOPING, {500, 0, 0}, 10);
        SndSetListener({0, 0, 0}, {0, 1, 0});  // moves the listener near the sound
        AdvanceTime(500);
        EXPECT_EQ(s_device.occlusion, 0);
        SndSetQuality(3);
        AdvanceTime(3000);
        EXPECT_LT(s_device.occlusion, -500) << now;
        HandleClose(sound);
        SndDestroy();
    }
    s_hasWall = false;
    s_now = 1000;
    SndResetOptions();
}

TEST_F(SoundTest, CategoryLimitKeepsNearestSound) {
    Start("[default]\nMaxSounds=1\nMinSounds=1\n");
    DecodeAll();
    SndSetListener({0, 0, 0}, {0, 1, 0});
    const auto loop = [](u32 tone, f32 x) {
        return SndPlay3d(GetPath(FILE_TONE + tone).c_str(), SND_TYPE_EFFECT | SND_FLAG_LOOPING, {x, 0, 0},
                         10);
    };
    const HSound sounds[] = {loop(1, 900), loop(2, 500), loop(3, 5000)};
    const auto moveTo = [](f32 x) {
        SndSetListener({x, 0, 0}, {0, 1, 0});
        AdvanceTime(200);
        return s_device.GetAudible();
    };
    EXPECT_EQ(moveTo(100), "2:0 ");
    EXPECT_EQ(moveTo(950), "1:0 ");
    EXPECT_EQ(moveTo(4500), "3:0 ");
    EXPECT_EQ(moveTo(90000), "");
    for (const HSound sound : sounds) HandleClose(sound);
}

TEST_F(SoundTest, HigherPriorityTakesVoices) {
    Start();
    DecodeAll();
    const auto play = [](SndType type) {
        SndPlay(GetPath(FILE_TONE + 3).c_str(), type | SND_FLAG_NO_HANDLE);
    };
    for (u32 i = 0; i < 300; ++i) play(SND_TYPE_BACKGROUND);
    EXPECT_EQ(SndGetStat(SND_STAT_SOUNDS), 255u);
    s_device.plays.clear();
    play(SND_TYPE_BACKGROUND);
    EXPECT_EQ(s_device.plays, "");
    play(SND_TYPE_DIALOG);
    EXPECT_EQ(s_device.plays, "3|");
    EXPECT_EQ(SndGetStat(SND_STAT_SOUNDS), 255u);
}

TEST_F(SoundTest, UnplayableFilesAreReportedOnce) {
    Start();
    LogCapture log;
    const auto play = [](u32 file) {
        const HSound sound = SndPlay(GetPath(file).c_str(), SND_TYPE_DIALOG);
        EXPECT_TRUE(UpdateUntil([&] { return !SndSoundIsPlaying(sound) || !s_device.plays.empty(); }));
        HandleClose(sound);
    };
    Write(FILE_OTHER_SCRIPT, std::vector<u8>(5000, 77));
    for (u32 i = 0; i < 3; ++i) play(FILE_SCRIPT), play(FILE_OTHER_SCRIPT);
    EXPECT_EQ(log.Take(), "Sound '0x0007d0' not found|Sound '0x0007d1' cannot be played|");
    Write(FILE_SCRIPT, EncodeTone(0.25f, 440));
    play(FILE_SCRIPT);
    EXPECT_EQ(s_device.plays, "1|") << "it has been downloaded meanwhile";
}

// Ambient loops are requested only once, even when their file is still downloading.
TEST_F(SoundTest, LoopStartsWhenItsFileArrives) {
    Start();
    DecodeAll();
    WriteScript(FILE_SCRIPT, "file sea 2003\n loop 0\n play sea\n again:\n wait 60000\n jump again");
    const HSound sound = SndPlay(GetPath(FILE_SCRIPT).c_str(), SND_TYPE_EFFECT);
    EXPECT_TRUE(UpdateUntil([] { return SndGetStat(SND_STAT_SCRIPTS) == 1; }));
    AdvanceTime(5000);
    EXPECT_EQ(s_device.plays, "");
    Write(FILE_LATE, EncodeTone(0.25f, 440));
    AdvanceTime(1000);
    EXPECT_TRUE(UpdateUntil([] { return !s_device.plays.empty(); }));
    HandleClose(sound);
}

// Streams must be complete at any speed of the decoder thread, and loop without a gap.
TEST_F(SoundTest, StreamPlaysEverySample) {
    constexpr usize RING = 152 * 4608;
    Start();
    const std::vector<u8> data = EncodeTone(9, 300, {44100, 2, STEREO, 320, vbr_off, false});
    ASSERT_GT(data.size(), 0x40000u);
    Write(FILE_LONG, data);
    std::vector<u8> wholeStream;
    const auto stream = std::make_unique<Mp3Stream>();
    Mp3Startup();
    ASSERT_TRUE(Mp3Open(stream.get(), data.data(), static_cast<u32>(data.size()), nullptr));
    for (;;) {
        u8 frame[MP3_MAX_FRAME_BYTES], *end = frame;
        u32 room = sizeof(frame);
        if (Mp3Decode(stream.get(), &end, &room) != MP3_DECODED) break;
        wholeStream.insert(wholeStream.end(), frame, end);
    }
    for (const u32 loop : {0u, SND_FLAG_LOOPING}) {
        s_device.written = 0;  // reset before playing, which may write samples immediately
        s_device.playedSamples.clear();
        const HSound sound = SndPlay(GetPath(FILE_LONG).c_str(), SND_TYPE_EFFECT | loop);
        EXPECT_TRUE(UpdateUntil([] { return !s_device.GetAudible().empty(); }));
        TestRandom random;
        while (s_device.playedSamples.size() < wholeStream.size() * 2 && SndSoundIsPlaying(sound)) {
            const u32 ms = 500 + random.Below(2500);
            AdvanceTime(ms, ms);
            // After the end, the rest of the ring buffer is filled with silence.
            const usize ahead = s_device.playedSamples.size() + 3200 * 44100 / 1000 * 4,
                        rounds = wholeStream.size() / RING + 1;
            const usize expectedBytes = loop ? ahead : std::min(ahead, rounds * RING);
            ASSERT_TRUE(
                UpdateUntil([&] { return s_device.written >= expectedBytes || !SndSoundIsPlaying(sound); }));
        }
        ASSERT_GE(s_device.playedSamples.size(), wholeStream.size());
        for (usize i = 0; i < s_device.playedSamples.size(); ++i) {
            const u8 expected = i < wholeStream.size() || loop ? wholeStream[i % wholeStream.size()] : 0;
            ASSERT_EQ(s_device.playedSamples[i], expected)
                << i << " of " << wholeStream.size() << (loop ? ", looping" : "");
        }
        SndSoundStop(sound, 0);
        HandleClose(sound);
    }
}

TEST_F(SoundTest, NewMusicReplacesPrevious) {
    Start();
    const auto open = [](u32 tone) {
        SndPlayRequest request;
        request.flags = SND_TYPE_MUSIC;
        return SndMusicOpen(GetPath(FILE_TONE + tone).c_str(), request);
    };
    open(1);
    EXPECT_TRUE(UpdateUntil([] { return !s_device.GetAudible().empty(); }));
    const u32 second = open(2), third = open(3);
    EXPECT_TRUE(UpdateUntil([&] { return !SndMusicIsAlive(second); })) << "only the newest request is played";
    AdvanceTime(2000);
    EXPECT_TRUE(SndMusicIsAlive(third));
    EXPECT_TRUE(UpdateUntil([] { return s_device.Count() == 1; })) << "the first has faded";
    SndMusicClose(third);
    AdvanceTime(2000);
    EXPECT_TRUE(UpdateUntil([] { return s_device.Count() == 0; }));
}

TEST_F(SoundTest, FadeInStartsQuietly) {
    Start();
    SndPlayRequest request;
    request.flags = SND_TYPE_MUSIC | SND_FLAG_VOLUME | SND_FLAG_VOLUME_ENVELOPE;
    request.envelopes[SND_ENVELOPE_VOLUME].AddKey(-3000, 0);
    request.envelopes[SND_ENVELOPE_VOLUME].AddKey(0, 1000);
    SndMusicOpen(GetPath(FILE_TONE + 1).c_str(), request);
    EXPECT_TRUE(UpdateUntil([] { return !s_device.plays.empty(); }));
    EXPECT_NE(s_device.plays.find("volume -3000"), std::string::npos) << s_device.plays;
}

TEST_F(SoundTest, InstalledPluginPlaysMusic) {
    const auto built = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
    std::filesystem::copy_file(built / "composerplugin.so", m_folder.File("ls_Thalvenar.dll"));
    setenv("XDG_CONFIG_HOME", m_folder.File("user").c_str(), 1);
    const HRegKey key = OsRegCreateKey(REG_CURRENT_USER, u"Software\\LiveScore");
    OsRegSetString(key, u"MusicPath", ToProgramPath(m_folder.Path()).c_str());
    Start();
    EXPECT_EQ(SndGetPluginState(), SND_PLUGIN_READY);
    SndPlayRequest request;
    request.flags = SND_TYPE_MUSIC;
    const u32 music = SndMusicOpen(GetPath(FILE_TONE + 1).c_str(), request);
    EXPECT_TRUE(UpdateUntil([] { return !s_device.GetAudible().empty(); }));
    EXPECT_EQ(SndGetPluginState(), SND_PLUGIN_PLAYING);
    EXPECT_EQ((*s_device.sounds.begin())->format.samplesPerSecond, 22050u);
    EXPECT_EQ((*s_device.sounds.begin())->volume, -100);
    SndMusicClose(music);
    EXPECT_EQ(SndGetPluginState(), SND_PLUGIN_READY);
    constexpr i32 SHORT = 3;
    SndSetMusic(SHORT);
    const u32 piece = SndMusicOpen(GetPath(FILE_TONE + 1).c_str(), request);
    EXPECT_TRUE(UpdateUntil([] { return SndGetPluginState() == SND_PLUGIN_PLAYING; }));
    EXPECT_TRUE(TestUntil([&] {
        AdvanceTime(100);
        return !SndMusicIsAlive(piece);
    })) << "it has played to its end";
    OsRegSetString(key, u"MusicPath", ToProgramPath(m_folder.File("elsewhere")).c_str());
    OsRegCloseKey(key);
    SndSetOptimizeStereo(!SndGetOptimizeStereo());  // restarts the device, which searches the plugin again
    EXPECT_EQ(SndGetPluginState(), SND_PLUGIN_FAILED);
}

// After random operations all sounds must be released, and every file must still play.
TEST_F(SoundTest, RandomUseLeaksNoSounds) {
    Start();
    WriteScript(FILE_SCRIPT,
                "category steps\n again:\n random 0 2\n play\n random 10 90\n wait\n jump again");
    WriteScript(FILE_OTHER_SCRIPT, "file other 2000\n loop 0\n play tone1\n play other\n wait 300");
    TestRandom random;
    std::vector<HSound> sounds;
    for (u32 i = 0; i < 3000; ++i) {
        const u32 index = sounds.empty() ? 0 : random.Below(static_cast<u32>(sounds.size()));
        const u32 files[] = {FILE_TONE + 1, FILE_TONE + 2,     FILE_TONE + 3,
                             FILE_SCRIPT,   FILE_OTHER_SCRIPT, FILE_LATE};
        const f32 x = random.Unit() * 3000;
        if (i == 1500) Write(FILE_LATE, EncodeTone(0.25f, 440));  // simulates a finished download
        switch (random.Below(12)) {
        case 0:
        case 1:
        case 2:
            sounds.push_back(SndPlay3d(GetPath(files[random.Below(ArrayLength(files))]).c_str(),
                                       random.Below(SND_NUM_TYPES) |
                                           (random.OneIn(3) ? SND_FLAG_LOOPING : 0) | SND_FLAG_MOVING,
                                       {x, 0, 0}, 5));
            break;
        case 3:
            SndPlay(GetPath(files[random.Below(ArrayLength(files))]).c_str(),
                    random.Below(SND_NUM_TYPES) | SND_FLAG_NO_HANDLE);
            break;
        case 4:
            if (sounds.empty()) break;
            SndSoundStop(sounds[index], random.Below(200));
            [[fallthrough]];
        case 5:
            if (sounds.empty()) break;
            HandleClose(sounds[index]);
            sounds.erase(sounds.begin() + index);
            break;
        case 6:
            if (!sounds.empty()) SndSoundSetPosition(sounds[index], {x, 0, 0});
            break;
        case 7: SndSetListener({x, 0, 0}, {0, 1, 0}); break;
        case 8:
            if (random.OneIn(20)) SndStopAll(random.Below(100));
            break;
        case 9:
            if (random.OneIn(20)) SndSetOptimizeStereo(!SndGetOptimizeStereo());
            break;
        default: AdvanceTime(random.Below(60));
        }
    }
    for (const HSound sound : sounds) HandleClose(sound);
    SndStopAll(0);
    SndUpdate();
    for (const SndStat stat : {SND_STAT_SOUNDS, SND_STAT_STREAMS, SND_STAT_SCRIPTS})
        EXPECT_EQ(SndGetStat(stat), 0u) << stat;
    for (const u32 file : {FILE_TONE + 1, FILE_TONE + 2, FILE_TONE + 3, FILE_LATE}) {
        s_device.plays.clear();
        SndPlay(GetPath(file).c_str(), SND_TYPE_DIALOG | SND_FLAG_NO_HANDLE);
        EXPECT_TRUE(UpdateUntil([] { return !s_device.plays.empty(); })) << file;
    }
}

TEST_F(SoundTest, ScriptsRestartOnNewDevice) {
    constexpr u32 SCRIPTS = 9;
    HostAudioSimulation machine = {};
    HostAudioSimulate(&machine);
    Start();
    WriteScript(FILE_OTHER_SCRIPT, "play tone2\n wait 9000");
    WriteScript(FILE_SCRIPT, "file other 2001\n play other\n loop 0\n play tone1\n wait 60000");
    std::vector<HSound> sounds;
    for (u32 i = 0; i < SCRIPTS; ++i)
        sounds.push_back(SndPlay(GetPath(FILE_SCRIPT).c_str(), SND_TYPE_EFFECT));
    const auto haveAllPlayed = [] {
        u32 count = 0;
        std::istringstream plays(s_device.plays);
        for (std::string line; std::getline(plays, line, '|');) count += line.starts_with('1');
        return count >= SCRIPTS;
    };
    EXPECT_TRUE(UpdateUntil(haveAllPlayed));
    s_device.isLost = true;
    AdvanceTime(3000);
    EXPECT_TRUE(s_device.isLost) << "no other device is available yet";
    s_device.plays.clear();
    machine.devices[HOST_AUDIO_PLAYBACK] = &MAX_SPEAKERS;
    machine.counts[HOST_AUDIO_PLAYBACK] = 1;
    AdvanceTime(4000);
    EXPECT_FALSE(s_device.isLost);
    EXPECT_TRUE(UpdateUntil(haveAllPlayed)) << s_device.plays;
    for (const HSound sound : sounds) HandleClose(sound);
    HostAudioSimulate(nullptr);
}

TEST_F(SoundTest, SilentDeviceIsUsedUntilOutputOpens) {
    HostAudioSimulation machine = {.devices = {&MAX_SPEAKERS}, .counts = {1}};
    HostAudioSimulate(&machine);
    m_deviceType = SND_DEVICE_DSOUND;
    Start();
    machine.failNthOpen = 1;  // every attempt fails
    SndSetOptimizeStereo(!SndGetOptimizeStereo());
    AdvanceTime(9000);
    const HSound sound = SndPlay(GetPath(FILE_TONE + 1).c_str(), SND_TYPE_UI | SND_FLAG_LOOPING);
    EXPECT_TRUE(UpdateUntil([] { return !s_device.plays.empty(); }));
    machine.failNthOpen = 0;
    AdvanceTime(4000);
    EXPECT_EQ(SndGetDevice(), SndDirectSoundDevice());
    HandleClose(sound);
    SndDestroy();
    HostAudioSimulate(nullptr);
}

TEST_F(SoundTest, FailedDeviceDisablesSound) {
    LogCapture log;
    s_device.isFailing = true;
    Start();
    s_device.isFailing = false;
    EXPECT_EQ(log.Take(), "Sound failed to init|");
    const HSound sound = SndPlay(GetPath(FILE_TONE + 1).c_str(), SND_TYPE_UI);
    EXPECT_TRUE(SndIsDisabled() && sound && !SndSoundIsPlaying(sound));
    SndUpdate();
    HandleClose(sound);
}

// The first byte is the length of the strings before the code.
FUZZ_TARGET(SoundScript) {
    if (!bytes) return;
    const usize stringBytes = std::min<usize>(data[0], bytes - 1);
    const HandleOwner<HRiff> riff = RiffCreate(RIFF_TYPE_SOUND_SCRIPT);
    TArray<u8> image;
    RiffWriteChunkBegin(riff, SND_SCRIPT_STRINGS)->AddArray(data + 1, static_cast<u32>(stringBytes));
    RiffWriteChunkEnd(riff, SND_SCRIPT_STRINGS);
    RiffWriteChunkBegin(riff, SND_SCRIPT_CODE)
        ->AddArray(data + 1 + stringBytes, static_cast<u32>(bytes - 1 - stringBytes));
    RiffWriteChunkEnd(riff, SND_SCRIPT_CODE);
    RiffSave(riff, &image);
    SndPlayRequest request;
    for (const char16_t * const path : {u"\x101\x102", u"C:\\sounds\\a.script"}) {
        SndScript script(SndScriptLoad(path, image.Data(), image.Count()), request);
        for (u32 i = 0; i < 20; ++i) script.Run();
    }
}

// Decodes the file as a sample and as a stream. Run it with -detect_leaks=0, because the decoder thread releases its
// memory late.
FUZZ_TARGET(SoundFile) {
    static struct Stage : SoundTest {
        Stage() {
            SetUp();
            Start();
        }
        ~Stage() override { TearDown(); }
        void TestBody() override {}
        void Decode(const std::vector<u8> & file) {
            Write(FILE_LONG, file);
            const auto open = [] { return FileOpen(GetPath(FILE_LONG).c_str(), FILE_OPEN_READ); };
            const DecodeTaskRef tasks[] = {SndDecodeFile(open(), 0, nullptr),
                                           SndStreamFile(open(), SND_FLAG_LOOPING, nullptr)};
            for (const DecodeTaskRef & task : tasks)
                while (!task->IsReady()) std::this_thread::yield();
        }
    } stage;
    stage.Decode({data, data + bytes});
}

// Loads the data as sound categories and as sound environments.
FUZZ_TARGET(SoundProfiles) {
    static const TestFolder folder;
    TestWriteFile(folder.File("any.ini"), data, bytes);
    SndLoadCategories(ToProgramPath(folder.File("any.ini")).c_str());
    SndEnvLoadFile(ToProgramPath(folder.File("any.ini")).c_str());
    SndCategoriesUpdateLimits();
    SndEnvFree();
    SndCategoriesDestroy();
}
