#include "qmix/system.h"
#include "testlib/mixer.h"
#include <algorithm>

using namespace qmix;

static ChannelSlot & Slot(AudioChannel channel) {
    ChannelSlot * slot = nullptr;
    EXPECT_EQ(ChannelFromHandle(channel, &slot), RESULT_OK);
    return *slot;
}

TEST(Channels, SoundGroupLimitsAudibleChannels) {
    for (const SoundGroupLimit limit : {SOUND_GROUP_FAIL, SOUND_GROUP_STEAL, SOUND_GROUP_MUTE}) {
        Mixer mixer;
        SoundI * const sound = mixer.Create(std::vector<i16>(RATE * 4, 8000), 1, AUDIO_LOOP_NORMAL);
        SoundGroupI * group = nullptr;
        EXPECT_EQ(mixer.system->CreateSoundGroup("birds", &group), RESULT_OK);
        group->maxAudible = 2;
        group->limitAction = limit;
        sound->group = group;
        const AudioChannel first = mixer.Play(sound), second = mixer.Play(sound);
        EXPECT_EQ(group->GetPlayingCount(), 2u);
        AudioChannel third = AUDIO_NO_CHANNEL;
        const AudioResult result =
            AudioSystemPlaySound(mixer.system, AUDIO_ANY_CHANNEL, sound, false, &third);
        EXPECT_EQ(result, limit == SOUND_GROUP_FAIL ? RESULT_GROUP_FULL : RESULT_OK);
        EXPECT_EQ(group->GetPlayingCount(), limit == SOUND_GROUP_MUTE ? 3u : 2u);
        if (limit == SOUND_GROUP_MUTE) {
            mixer.MixBlocks(4);
            EXPECT_EQ(Slot(third).groupFade, 0);
            AudioChannelStop(first);
            mixer.MixBlocks(4);
            EXPECT_EQ(Slot(third).groupFade, 1) << "there is room for it now";
        }
        if (limit == SOUND_GROUP_STEAL)
            EXPECT_NE(AudioChannelSetVolume(second, 1), RESULT_OK) << "its place is taken";
        mixer.system->ReleaseSoundGroup(group);
        AudioSoundRelease(sound);
    }
}

// An oscillator plays instead of a sound, at the frequency of its channel, with effects behind it.
TEST(Channels, UnitPlaysThroughAddedEffects) {
    Mixer mixer;
    DSPI * tone = nullptr;
    DSPI * echo = nullptr;
    AudioSystem & system = *mixer.system;
    ASSERT_EQ(system.CreateDsp(DSP_OSCILLATOR, &tone), RESULT_OK);
    ASSERT_EQ(system.CreateDsp(DSP_DISTORTION, &echo), RESULT_OK);
    tone->SetParameter(1, 480);
    echo->SetParameter(0, 1);
    AudioChannel channel = AUDIO_NO_CHANNEL;
    EXPECT_EQ(system.PlayDsp(AUDIO_ANY_CHANNEL, tone, false, &channel), RESULT_OK);
    mixer.MixBlocks(40);
    EXPECT_EQ(AudioChannelSetFrequency(channel, RATE * 2), RESULT_OK);
    mixer.MixBlocks(40);
    f32 spectrum[256];
    EXPECT_EQ(Slot(channel).voices[0]->GetSpectrum(spectrum, 256, 0, 3),
              RESULT_OK);  // starts the analysis
    mixer.MixBlocks(40);
    EXPECT_EQ(Slot(channel).voices[0]->GetSpectrum(spectrum, 256, 0, 3), RESULT_OK);
    const f32 * const peak = std::max_element(spectrum, spectrum + 256);
    EXPECT_NEAR(static_cast<f64>(peak - spectrum) * RATE / 512, 960, 60);
    EXPECT_NEAR(*peak, 0.62, 0.1);
    EXPECT_EQ(Slot(channel).voices[0]->GetSpectrum(spectrum, 100, 0, 3), RESULT_BAD_ARGUMENT);
    DSPI * quieter = nullptr;  // added before the other effect, and removed during playback
    ASSERT_EQ(system.CreateDsp(DSP_LOWPASS, &quieter), RESULT_OK);
    quieter->SetParameter(0, 10);
    EXPECT_EQ(Slot(channel).AddDsp(quieter), RESULT_OK);
    EXPECT_EQ(Slot(channel).AddDsp(echo), RESULT_OK);
    mixer.MixBlocks(2);
    system.StopDsp(quieter);
    quieter->Detach();
    delete quieter;
    mixer.MixBlocks(38);
    system.StopDsp(tone);
    mixer.MixBlocks(2);
    for (DSPI * const unit : {tone, echo}) {
        unit->Detach();
        delete unit;
    }
    const std::vector<i16> output = mixer.FinishAndRead();
    const auto crossings = [&](u32 block) {
        u32 count = 0;
        for (u32 i = block * BLOCK; i < (block + 30) * BLOCK; ++i)
            count += (output[i * 2] < 0) != (output[i * 2 + 2] < 0);
        return count;
    };
    EXPECT_NEAR(crossings(5), 160 * 0.96, 2);
    EXPECT_NEAR(crossings(45), 320 * 0.96, 2);
    const std::vector<i16> square(output.begin() + 125 * BLOCK * 2, output.begin() + 155 * BLOCK * 2);
    EXPECT_NEAR(Loudness(square, 0), 32767 * std::sqrt(0.5), 800) << "it is distorted";
    EXPECT_EQ(output.back(), 0);
}

// A unit follows the position of its channel at any frequency, and pauses while the channel is virtual.
TEST(Channels, UnitPositionFollowsItsChannel) {
    u32 playedFrames = 0;
    DSPCallbacks callbacks;
    callbacks.channels = 2;
    callbacks.param = &playedFrames;
    callbacks.read = [](void * param, const DSPBlock &, const DSPBlock & out) {
        for (u32 i = 0; i < out.frames; ++i, ++*static_cast<u32 *>(param))
            std::fill_n(out.samples + i * 2, 2, static_cast<f32>(*static_cast<u32 *>(param)) / 32768);
    };
    callbacks.setPosition = [](void * param, u32 position) { *static_cast<u32 *>(param) = position; };
    Mixer mixer(1);
    SystemI & system = *mixer.system;
    DSPI * unit = nullptr;
    ASSERT_EQ(system.CreateDspShort(&callbacks, &unit), RESULT_OK);
    AudioChannel channel = AUDIO_NO_CHANNEL, other = AUDIO_NO_CHANNEL;
    ASSERT_EQ(system.PlayDsp(AUDIO_ANY_CHANNEL, unit, true, &channel), RESULT_OK);
    EXPECT_EQ(Slot(channel).SetPosition(500, AUDIO_UNIT_PCM), RESULT_OK);
    AudioChannelSetFrequency(channel, RATE / 2);
    AudioChannelSetPaused(channel, false);
    mixer.MixBlocks(3);
    EXPECT_EQ(Slot(channel).SetPosition(250, AUDIO_UNIT_MS), RESULT_OK);
    EXPECT_EQ(system.PlayDsp(AUDIO_ANY_CHANNEL, unit, false, &other), RESULT_BAD_CONNECTION)
        << "it could not follow two";
    mixer.MixBlocks(3);
    AudioChannelSetVolume(channel, 0.5f);
    SoundI * const sound = mixer.Create(std::vector<i16>(RATE, 0), 1, AUDIO_LOOP_NORMAL);
    other = mixer.Play(sound);
    mixer.MixBlocks(3);
    EXPECT_TRUE(Slot(channel).IsVirtual());
    const u32 oldFrames = playedFrames;
    AudioChannelStop(other);
    mixer.MixBlocks(3);
    EXPECT_FALSE(Slot(channel).IsVirtual());
    EXPECT_GT(playedFrames, oldFrames);
    EXPECT_EQ(system.PlayDsp(AUDIO_SAME_CHANNEL, unit, false, &channel), RESULT_OK);
    sound->Release();
    system.StopDsp(unit);
    unit->Detach();
    delete unit;
    const std::vector<i16> output = mixer.FinishAndRead();
    for (u32 i = 0; i < 6 * BLOCK; ++i)
        ASSERT_NEAR(output[i * 2], i < 3 * BLOCK ? 500 + i / 2 : 6000 + (i - 3 * BLOCK) / 2, 1) << i;
}

// A sound can end before its channel is updated. Stopping that channel must not stop a newer sound on its voice.
TEST(Channels, StoppingFinishedChannelKeepsOthersPlaying) {
    Mixer mixer;
    SoundI * const shortSound = mixer.Create(std::vector<i16>(100, 1000), 1, 0);
    SoundI * const longSound = mixer.Create(std::vector<i16>(RATE, 4000), 1, AUDIO_LOOP_NORMAL);
    const AudioChannel first = mixer.Play(shortSound);
    mixer.MixBlocks(1);
    const AudioChannel second = mixer.Play(longSound);
    mixer.MixBlocks(2);
    AudioChannelStop(first);
    mixer.MixBlocks(2);
    bool playing = false;
    EXPECT_EQ(AudioChannelIsPlaying(second, &playing), RESULT_OK);
    EXPECT_TRUE(playing);
    for (SoundI * const sound : {shortSound, longSound}) sound->Release();
    EXPECT_NEAR(mixer.FinishAndRead().back(), 4000 * std::sqrt(0.5), 2);
}

// The channel of a finished sound stays active for its effects. Losing and regaining a voice must not restart the sound.
TEST(Channels, FinishedSoundDoesNotRestartWithNewVoice) {
    Mixer mixer(1);
    SoundI * const shortSound = mixer.Create(std::vector<i16>(100, 4000), 1, 0);
    SoundI * const longSound = mixer.Create(std::vector<i16>(RATE, 0), 1, AUDIO_LOOP_NORMAL);
    const AudioChannel first = mixer.Play(shortSound);
    Slot(first).SetDelay(CHANNEL_DELAY_END_MS, 1000);
    AudioChannelSetVolume(first, 0.5f);
    mixer.MixBlocks(2);
    const AudioChannel second = mixer.Play(longSound);
    mixer.MixBlocks(2);
    AudioChannelStop(second);
    mixer.MixBlocks(3);
    for (SoundI * const sound : {shortSound, longSound}) sound->Release();
    const std::vector<i16> output = mixer.FinishAndRead();
    EXPECT_NE(output[RAMP], 0);
    for (usize i = 2 * BLOCK; i < output.size(); ++i) ASSERT_EQ(output[i], 0) << i;
}

// An effect added to a virtual channel is connected when the channel gets a voice again.
TEST(Channels, EffectAddedToVirtualChannelAppliesLater) {
    struct Gain {
        f32 value = 2;
        u32 calls = 0;
    } gain;
    static constexpr DSPParameter PARAMETERS[] = {{0, 4, 2, "Gain", "", ""}};
    DSPCallbacks callbacks;
    callbacks.name = "Gain";
    callbacks.param = &gain;
    callbacks.parameters = PARAMETERS;
    callbacks.parameterCount = 1;
    callbacks.read = [](void * param, const DSPBlock & in, const DSPBlock & out) {
        for (u32 i = 0; i < in.frames * in.channels; ++i)
            out.samples[i] = in.samples[i] * static_cast<Gain *>(param)->value;
    };
    callbacks.setParameter = [](void * param, u32, f32 value) { static_cast<Gain *>(param)->value = value; };
    callbacks.release = [](void * param) { ++static_cast<Gain *>(param)->calls; };
    Mixer mixer(1);
    DSPI * louder = nullptr;
    SoundI * const sound = mixer.Create(std::vector<i16>(RATE, 4000), 1, AUDIO_LOOP_NORMAL);
    ASSERT_EQ(mixer.system->CreateDspShort(&callbacks, &louder), RESULT_OK);
    EXPECT_EQ(mixer.system->CreateDspShort(nullptr, &louder), RESULT_BAD_ARGUMENT);
    const DSPCallbacks wide = {.channels = mixer.system->settings.maxInputChannels + 1};
    EXPECT_EQ(mixer.system->CreateDspShort(&wide, &louder), RESULT_TOO_MANY_CHANNELS);
    const AudioChannel first = mixer.Play(sound), second = mixer.Play(sound);
    AudioChannelSetPan(second, -1);
    EXPECT_TRUE(Slot(second).IsVirtual());
    EXPECT_EQ(Slot(second).AddDsp(louder), RESULT_OK);
    AudioChannelStop(first);
    mixer.MixBlocks(4);
    EXPECT_EQ(louder->SetParameter(0, 9), RESULT_OK);
    mixer.MixBlocks(2);
    EXPECT_EQ(Slot(second).RemoveDsp(louder), RESULT_OK);
    EXPECT_EQ(Slot(second).RemoveDsp(louder), RESULT_CONNECTION_NOT_FOUND);
    mixer.MixBlocks(2);
    sound->Release();
    louder->Detach();
    delete louder;
    EXPECT_EQ(gain.calls, 1u);
    const std::vector<i16> output = mixer.FinishAndRead();
    const auto at = [&](u32 block) { return output[(block * BLOCK + BLOCK / 2) * 2]; };
    EXPECT_NEAR(at(3), 8000, 2);
    EXPECT_NEAR(at(5), 16000, 2);
    EXPECT_NEAR(at(7), 4000, 2);
}

// Start and end follow the mixer clock, for sounds and for units.
TEST(Channels, DelaysAreSampleAccurate) {
    for (const bool isUnit : {false, true}) {
        Mixer mixer;
        SoundI * const sound = mixer.Create(std::vector<i16>(RATE, 8000), 1, AUDIO_LOOP_NORMAL);
        DSPI * tone = nullptr;
        AudioChannel channel = AUDIO_NO_CHANNEL;
        mixer.system->CreateDsp(DSP_OSCILLATOR, &tone);
        tone->SetParameter(0, 1);  // square wave
        if (isUnit)
            EXPECT_EQ(mixer.system->PlayDsp(AUDIO_ANY_CHANNEL, tone, true, &channel), RESULT_OK);
        else
            channel = mixer.Play(sound, true);
        constexpr u32 START = 300, END = 900;
        EXPECT_EQ(Slot(channel).SetDelay(CHANNEL_DELAY_START, START), RESULT_OK);
        EXPECT_EQ(Slot(channel).SetDelay(CHANNEL_DELAY_END, END), RESULT_OK);
        EXPECT_EQ(Slot(channel).SetDelay(CHANNEL_DELAY_END_MS, 20), RESULT_OK);  // almost four blocks
        EXPECT_EQ(Slot(channel).SetDelay(static_cast<ChannelDelay>(3), 0), RESULT_BAD_ARGUMENT);
        AudioChannelSetPaused(channel, false);
        bool playing = false;
        mixer.MixBlocks(7);
        EXPECT_EQ(AudioChannelIsPlaying(channel, &playing), RESULT_OK) << "an effect could go on";
        EXPECT_TRUE(playing);
        mixer.MixBlocks(4);
        EXPECT_EQ(AudioChannelIsPlaying(channel, &playing), RESULT_BAD_HANDLE);
        sound->Release();
        tone->Detach();
        delete tone;
        const std::vector<i16> output = mixer.FinishAndRead();
        for (u32 i = 0; i < output.size() / 2; ++i)
            ASSERT_EQ(output[i * 2] != 0, i >= START && i < END) << isUnit << ", " << i;
    }
}

TEST(Channels, OcclusionChangesSmoothly) {
    constexpr f32 WALL = 0.1f;  // must not be rounded by 1 - (1 - x)
    const struct {
        u32 mode;
        bool isPaused;
        f32 soon, late;
    } cases[] = {{0, false, 0, WALL}, {0, true, WALL, WALL}, {AUDIO_IGNORE_GEOMETRY, false, 0, 0}};
    for (const auto & [mode, isPaused, soon, late] : cases) {
        Mixer mixer;
        SoundI * const sound =
            mixer.Create(std::vector<i16>(RATE, 8000), 1, AUDIO_3D | AUDIO_LOOP_NORMAL | mode);
        ChannelSlot & slot = Slot(mixer.Play(sound));
        slot.SetPaused(isPaused);
        EXPECT_EQ(slot.Set3DOcclusion(WALL, 0, false), RESULT_OK);
        mixer.MixBlocks(1);
        EXPECT_NEAR(slot.directOcclusion, soon, 0.03f) << mode << isPaused;
        mixer.MixBlocks(40);
        EXPECT_EQ(slot.directOcclusion, late) << mode << isPaused;
        AudioSoundRelease(sound);
    }
}

TEST(Channels, VolumeChangesWithoutClick) {
    constexpr i16 LEVEL = 16000;
    for (const u32 soundChannels : {1u, 2u}) {
        Mixer mixer;
        SoundI * const sound = mixer.Create(std::vector<i16>(RATE, LEVEL), soundChannels, AUDIO_LOOP_NORMAL);
        const AudioChannel channel = mixer.Play(sound);
        for (const f32 volume : {1.0f, 0.25f, 1.0f, 0.0f, 1.0f, 0.0f}) {
            AudioChannelSetVolume(channel, volume);
            mixer.MixBlocks(1);
        }
        sound->Release();
        const std::vector<i16> output = mixer.FinishAndRead();
        // A stereo sound at full volume starts without a ramp.
        i32 previous = soundChannels == 1 ? 0 : LEVEL;
        for (usize i = 0; i < output.size(); i += 2) {
            ASSERT_NEAR(output[i], previous, LEVEL / RAMP + 1) << soundChannels << " at " << i / 2;
            previous = output[i];
        }
        EXPECT_EQ(previous, 0);
    }
}

TEST(Channels, SentencePositionsInEachUnit) {
    Mixer mixer;
    const std::vector<i16> noise = Noise(1000);
    SoundI * const parent = mixer.Create({0, 0}, 1, 0, 2);
    SoundI * const part = mixer.Create(noise, 1, 0);
    parent->SetSubsound(1, part);
    const u32 order[] = {1, 1, 1};
    EXPECT_EQ(parent->SetSentence(order, 3), RESULT_OK);
    ChannelSlot & slot = Slot(mixer.Play(parent, true));
    EXPECT_EQ(slot.SetPosition(1, AUDIO_UNIT_SENTENCE_ENTRY), RESULT_OK);
    AudioChannelSetPaused(slot.handle, false);
    mixer.MixBlocks(1);
    const struct {
        AudioUnit unit;
        u32 value;
    } cases[] = {{AUDIO_UNIT_PCM, 1000 + BLOCK},
                 {AUDIO_UNIT_SENTENCE_PCM, BLOCK},
                 {AUDIO_UNIT_SENTENCE_PCM_BYTES, BLOCK * 2},
                 {AUDIO_UNIT_SENTENCE_MS, BLOCK / 48},
                 {AUDIO_UNIT_SENTENCE_ENTRY, 1},
                 {AUDIO_UNIT_SENTENCE_SUBSOUND, 1}};
    for (const auto & [unit, expected] : cases) {
        u32 value = 0;
        EXPECT_EQ(slot.GetPosition(&value, unit), RESULT_OK);
        EXPECT_EQ(value, expected) << unit;
    }
    EXPECT_EQ(slot.SetPosition(3, AUDIO_UNIT_SENTENCE_ENTRY), RESULT_BAD_ARGUMENT);
    parent->Release();
    part->Release();
}

// A sound without samples takes no voice, a subsound is counted separately, and sounds may outlive the system.
TEST(Channels, SubsoundsPlayAloneAndOutliveSystem) {
    Mixer mixer(1);
    const std::vector<i16> noise = Noise(1000);
    SoundI * const parent = mixer.Create({0, 0}, 1, 0, 1);
    SoundI * const part = mixer.Create(noise, 1, AUDIO_LOOP_NORMAL);
    parent->SetSubsound(0, part);
    AudioChannel channel = AUDIO_NO_CHANNEL;
    EXPECT_EQ(AudioSystemPlaySound(mixer.system, AUDIO_ANY_CHANNEL, parent, false, &channel),
              RESULT_ONLY_SUBSOUNDS);
    channel = mixer.Play(part);
    EXPECT_FALSE(Slot(channel).IsVirtual()) << "the only voice is free";
    EXPECT_EQ(part->playingCount, 1u);
    AudioChannelStop(channel);
    EXPECT_EQ(part->playingCount, 0u);
    EXPECT_EQ(parent->playingCount, 0u);
    EXPECT_EQ(parent->SetSentence(nullptr, 1), RESULT_OK);
    ChannelGroupI *group = nullptr, *inner = nullptr;  // released with the system
    EXPECT_EQ(mixer.system->CreateChannelGroup("all", &group), RESULT_OK);
    EXPECT_EQ(mixer.system->CreateChannelGroup("some", &inner), RESULT_OK);
    EXPECT_EQ(group->AddGroup(inner), RESULT_OK);
    EXPECT_EQ(AudioSystemRelease(mixer.system), RESULT_OK);
    mixer.system = nullptr;
    EXPECT_EQ(part->Release(), RESULT_OK);
    EXPECT_EQ(parent->Release(), RESULT_OK);
}

// The position must apply before the next system update.
TEST(Channels, PositionAppliesToFirstBlock) {
    for (const bool paused : {true, false}) {
        Mixer mixer;
        AudioSound * const sound =
            mixer.Create(std::vector<i16>(RATE, 8000), 1, AUDIO_3D | AUDIO_LOOP_NORMAL);
        const Coord3f left = {-4, 0, 0}, right = {4, 0, 0};
        if (!paused) AudioSystemSet3DListener(mixer.system, 0, &right, nullptr, nullptr, nullptr);
        const AudioChannel channel = mixer.Play(sound, paused);
        if (paused) {
            AudioChannelSet3DAttributes(channel, &left, nullptr);
            AudioChannelSetPaused(channel, false);
        }
        std::vector<i16> output(BLOCK * 2);
        EXPECT_EQ(mixer.system->graph.Mix(output.data(), BLOCK), RESULT_OK);
        EXPECT_NEAR(output[BLOCK * 2 - 2], 2000, 20) << paused;
        EXPECT_NEAR(output[BLOCK * 2 - 1], 0, 20) << paused;
        AudioSoundRelease(sound);
    }
}

// A channel with volume 0 becomes virtual, and gets a voice again when it is audible.
TEST(Channels, SilentChannelReleasesItsVoice) {
    Mixer mixer(4, 8, AUDIO_INIT_SILENT_IS_VIRTUAL);
    SoundI * const sound = mixer.Create(std::vector<i16>(RATE, 8000), 1, AUDIO_LOOP_NORMAL);
    const AudioChannel channel = mixer.Play(sound);
    mixer.MixBlocks(2);
    EXPECT_FALSE(Slot(channel).IsVirtual());
    AudioChannelSetVolume(channel, 0);
    EXPECT_TRUE(Slot(channel).IsVirtual());
    mixer.MixBlocks(2);
    EXPECT_TRUE(Slot(channel).IsVirtual());
    AudioChannelSetVolume(channel, 0.5f);
    mixer.MixBlocks(2);
    EXPECT_FALSE(Slot(channel).IsVirtual());
    AudioSoundRelease(sound);
    const std::vector<i16> output = mixer.FinishAndRead();
    EXPECT_NEAR(output[(5 * BLOCK + BLOCK / 2) * 2], 2828, 2);
}

TEST(Channels, VirtualChannelCountsLoops) {
    const struct {
        u32 frames;
        i32 loops;
    } cases[] = {{10 * BLOCK, 3}, {BLOCK / 4, 159}};
    for (const auto & [frames, loops] : cases) {
        Mixer mixer(1);
        SoundI * const shortSound = mixer.Create(std::vector<i16>(frames, 4000), 1, AUDIO_LOOP_NORMAL);
        SoundI * const loud = mixer.Create(std::vector<i16>(RATE, 0), 1, AUDIO_LOOP_NORMAL);
        ASSERT_EQ(shortSound->SetLoopCount(loops), RESULT_OK);
        const AudioChannel channel = mixer.Play(shortSound);
        AudioChannelSetVolume(channel, 0.5f);
        mixer.MixBlocks(12);
        const AudioChannel other = mixer.Play(loud);  // takes the only voice
        mixer.MixBlocks(10);
        AudioChannelStop(other);
        u32 blocks = 22;
        for (bool isPlaying = true; blocks < 100 && !AudioChannelIsPlaying(channel, &isPlaying); ++blocks)
            mixer.MixBlocks(1);
        EXPECT_NEAR(blocks, 40, 3) << frames;
        for (SoundI * const sound : {shortSound, loud}) sound->Release();
    }
}

// With 20 sounds and 4 voices, the loudest 4 are heard. A virtual channel keeps its position up to date.
TEST(Channels, LoudestChannelsGetVoices) {
    Mixer mixer(4, 20);
    std::vector<AudioSound *> sounds;
    std::vector<AudioChannel> channels;
    for (u32 i = 0; i < 20; ++i) {
        std::vector<i16> samples(RATE * 2, 1000);
        for (u32 frame = 0; i == 7 && frame < samples.size(); ++frame)
            samples[frame] = static_cast<i16>(frame / 4);
        sounds.push_back(mixer.Create(samples, 1, AUDIO_LOOP_NORMAL));
        channels.push_back(mixer.Play(sounds[i], true));
        AudioChannelSetVolume(channels[i],
                              static_cast<f32>((i * 7) % 20 + 1) / 20);  // the loudest are 17, 14, 11 and 8
    }
    for (const AudioChannel channel : channels) AudioChannelSetPaused(channel, false);
    mixer.MixBlocks(60);
    for (const u32 i : {17u, 14u, 11u, 8u}) EXPECT_FALSE(Slot(channels[i]).IsVirtual()) << i;
    for (u32 i = 0; i < 20; ++i)
        if (i != 7) AudioChannelStop(channels[i]);
    mixer.MixBlocks(20);
    EXPECT_FALSE(Slot(channels[7]).IsVirtual());
    for (AudioSound * const sound : sounds) AudioSoundRelease(sound);
    const std::vector<i16> output = mixer.FinishAndRead();
    EXPECT_NEAR(output[50 * BLOCK * 2], 1000 * (1 + 0.95 + 0.9 + 0.85) * std::sqrt(0.5), 3);
    const f64 volume = 0.5 * std::sqrt(0.5), at = 75 * BLOCK;
    EXPECT_NEAR(output[75 * BLOCK * 2] / volume * 4, at, BLOCK * 2);
}
