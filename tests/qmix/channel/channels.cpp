#include "qmix/system.h"
#include "testlib/mixer.h"

using namespace qmix;

static ChannelSlot & Slot(AudioChannel channel) {
    ChannelSlot * slot = nullptr;
    EXPECT_EQ(ChannelFromHandle(channel, &slot), RESULT_OK);
    return *slot;
}

TEST(Channels, GroupsOfSoundsHaveALimit) {
    for (const SoundGroupLimit limit : {SOUND_GROUP_FAIL, SOUND_GROUP_STEAL, SOUND_GROUP_MUTE}) {
        Mixer          mixer;
        SoundI * const sound = mixer.Create(std::vector<i16>(RATE * 4, 8000), 1, AUDIO_LOOP_NORMAL);
        SoundGroupI *  group = nullptr;
        EXPECT_EQ(mixer.system->CreateSoundGroup("birds", &group), RESULT_OK);
        group->maxAudible = 2;
        group->limit = limit;
        sound->group = group;
        const AudioChannel first = mixer.Play(sound), second = mixer.Play(sound);
        EXPECT_EQ(group->GetPlayingCount(), 2u);
        AudioChannel      third = AUDIO_NO_CHANNEL;
        const AudioResult result =
            AudioSystemPlaySound(mixer.system, AUDIO_ANY_CHANNEL, sound, false, &third);
        EXPECT_EQ(result, limit == SOUND_GROUP_FAIL ? RESULT_GROUP_FULL : RESULT_OK);
        EXPECT_EQ(group->GetPlayingCount(), limit == SOUND_GROUP_MUTE ? 3u : 2u);
        if (limit == SOUND_GROUP_MUTE) {
            mixer.Run(4);
            EXPECT_EQ(Slot(third).groupFade, 0);
            AudioChannelStop(first);
            mixer.Run(4);
            EXPECT_EQ(Slot(third).groupFade, 1) << "there is room for it now";
        }
        if (limit == SOUND_GROUP_STEAL)
            EXPECT_NE(AudioChannelSetVolume(second, 1), RESULT_OK) << "its place is taken";
        mixer.system->ReleaseSoundGroup(group);
        AudioSoundRelease(sound);
    }
}

// A unit plays in place of a sound, at the speed of its channel; effects stand behind it.
TEST(Channels, PlayUnitsAndEffects) {
    Mixer         mixer;
    DSPI *        tone = nullptr;
    DSPI *        echo = nullptr;
    AudioSystem & system = *mixer.system;
    ASSERT_EQ(system.CreateDsp(DSP_OSCILLATOR, &tone), RESULT_OK);
    ASSERT_EQ(system.CreateDsp(DSP_DISTORTION, &echo), RESULT_OK);
    tone->SetParameter(1, 480);
    echo->SetParameter(0, 1);
    AudioChannel channel = AUDIO_NO_CHANNEL;
    EXPECT_EQ(system.PlayDsp(AUDIO_ANY_CHANNEL, tone, false, &channel), RESULT_OK);
    mixer.Run(40);
    EXPECT_EQ(AudioChannelSetFrequency(channel, RATE * 2), RESULT_OK);
    mixer.Run(40);
    f32 spectrum[256];
    EXPECT_EQ(Slot(channel).voices[0]->GetSpectrum(spectrum, 256, 0, 3), RESULT_OK);  // from now on
    mixer.Run(40);
    EXPECT_EQ(Slot(channel).voices[0]->GetSpectrum(spectrum, 256, 0, 3), RESULT_OK);
    const f32 * const most = std::max_element(spectrum, spectrum + 256);
    EXPECT_NEAR(static_cast<f64>(most - spectrum) * RATE / 512, 960, 60);
    EXPECT_NEAR(*most, 0.62, 0.1);
    EXPECT_EQ(Slot(channel).voices[0]->GetSpectrum(spectrum, 100, 0, 3), RESULT_BAD_ARGUMENT);
    EXPECT_EQ(Slot(channel).AddDsp(echo), RESULT_OK);
    mixer.Run(40);
    system.StopDsp(tone);
    mixer.Run(2);
    for (DSPI * const unit : {tone, echo}) {
        unit->Detach();
        delete unit;
    }
    const std::vector<i16> heard = mixer.Finish();
    const auto             crossings = [&](u32 block) {
        u32 count = 0;
        for (u32 i = block * BLOCK; i < (block + 30) * BLOCK; ++i)
            count += (heard[i * 2] < 0) != (heard[i * 2 + 2] < 0);
        return count;
    };
    EXPECT_NEAR(crossings(5), 160 * 0.96, 2);
    EXPECT_NEAR(crossings(45), 320 * 0.96, 2);
    const std::vector<i16> square(heard.begin() + 125 * BLOCK * 2, heard.begin() + 155 * BLOCK * 2);
    EXPECT_NEAR(Loudness(square, 0), 32767 * std::sqrt(0.5), 800) << "it is distorted";
    EXPECT_EQ(heard.back(), 0);
}

TEST(Channels, PlacesInASentence) {
    Mixer                  mixer;
    const std::vector<i16> noise = Noise(1000);
    AudioExtraInfo         info;
    info.channels = 1;
    info.frequency = RATE;
    info.format = AUDIO_FORMAT_PCM16;
    info.length = 4;
    info.subsounds = 2;
    SoundI * whole = nullptr;
    ASSERT_EQ(mixer.system->CreateSound(noise.data(), MODE, &info, &whole), RESULT_OK);
    SoundI * const part = mixer.Create(noise, 1, 0);
    whole->SetSubsound(1, part);
    const u32 order[] = {1, 1, 1};
    EXPECT_EQ(whole->SetSentence(order, 3), RESULT_OK);
    ChannelSlot & slot = Slot(mixer.Play(whole, true));
    EXPECT_EQ(slot.SetPosition(1, AUDIO_UNIT_SENTENCE_ENTRY), RESULT_OK);
    AudioChannelSetPaused(slot.handle, false);
    mixer.Run(1);
    const struct {
        AudioUnit unit;
        u32       value;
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
    whole->Release();
    part->Release();
}

// What cannot play takes no voice away; a part that plays alone counts for itself; and all of them may outlive the system.
TEST(Channels, PlayPartsAlone) {
    Mixer                  mixer(1);
    const std::vector<i16> noise = Noise(1000);
    AudioExtraInfo         info;
    info.channels = 1;
    info.frequency = RATE;
    info.format = AUDIO_FORMAT_PCM16;
    info.length = 4;
    info.subsounds = 1;
    SoundI * whole = nullptr;
    ASSERT_EQ(mixer.system->CreateSound(noise.data(), MODE, &info, &whole), RESULT_OK);
    SoundI * const part = mixer.Create(noise, 1, AUDIO_LOOP_NORMAL);
    whole->SetSubsound(0, part);
    AudioChannel channel = AUDIO_NO_CHANNEL;
    EXPECT_EQ(AudioSystemPlaySound(mixer.system, AUDIO_ANY_CHANNEL, whole, false, &channel),
              RESULT_ONLY_SUBSOUNDS);
    channel = mixer.Play(part);
    EXPECT_FALSE(Slot(channel).IsVirtual()) << "the only voice is free";
    EXPECT_EQ(part->playing, 1u);
    AudioChannelStop(channel);
    EXPECT_EQ(part->playing, 0u);
    EXPECT_EQ(whole->playing, 0u);
    EXPECT_EQ(whole->SetSentence(nullptr, 1), RESULT_OK);
    EXPECT_EQ(AudioSystemRelease(mixer.system), RESULT_OK);
    mixer.system = nullptr;
    EXPECT_EQ(part->Release(), RESULT_OK);
    EXPECT_EQ(whole->Release(), RESULT_OK);
}

// The mixer does not wait for the next update.
TEST(Channels, AreHeardWhereTheyAreFromTheStart) {
    for (const bool paused : {true, false}) {
        Mixer              mixer;
        AudioSound * const sound =
            mixer.Create(std::vector<i16>(RATE, 8000), 1, AUDIO_3D | AUDIO_LOOP_NORMAL);
        const Coord3f left = {-4, 0, 0}, right = {4, 0, 0};
        if (!paused) AudioSystemSet3DListener(mixer.system, 0, &right, nullptr, nullptr, nullptr);
        const AudioChannel channel = mixer.Play(sound, paused);
        if (paused) {
            AudioChannelSet3DAttributes(channel, &left, nullptr);
            AudioChannelSetPaused(channel, false);
        }
        std::vector<i16> heard(BLOCK * 2);
        EXPECT_EQ(mixer.system->graph.Mix(heard.data(), BLOCK), RESULT_OK);
        EXPECT_NEAR(heard[BLOCK * 2 - 2], 2000, 20) << paused;
        EXPECT_NEAR(heard[BLOCK * 2 - 1], 0, 20) << paused;
        AudioSoundRelease(sound);
    }
}

// Who is not heard needs no voice, and has one again as soon as he is.
TEST(Channels, SilentOnesGiveTheirVoiceAway) {
    Mixer              mixer(4, 8, AUDIO_INIT_SILENT_IS_VIRTUAL);
    SoundI * const     sound = mixer.Create(std::vector<i16>(RATE, 8000), 1, AUDIO_LOOP_NORMAL);
    const AudioChannel channel = mixer.Play(sound);
    mixer.Run(2);
    EXPECT_FALSE(Slot(channel).IsVirtual());
    AudioChannelSetVolume(channel, 0);
    EXPECT_TRUE(Slot(channel).IsVirtual());
    mixer.Run(2);
    EXPECT_TRUE(Slot(channel).IsVirtual());
    AudioChannelSetVolume(channel, 0.5f);
    mixer.Run(2);
    EXPECT_FALSE(Slot(channel).IsVirtual());
    AudioSoundRelease(sound);
    const std::vector<i16> heard = mixer.Finish();
    EXPECT_NEAR(heard[(5 * BLOCK + BLOCK / 2) * 2], 2828, 2);
}

// Twenty sounds and four voices: the loudest four are heard. One that comes back is where it would be by now.
TEST(Channels, TheLoudestHaveTheVoices) {
    Mixer                     mixer(4, 20);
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
    mixer.Run(60);
    for (const u32 i : {17u, 14u, 11u, 8u}) EXPECT_FALSE(Slot(channels[i]).IsVirtual()) << i;
    for (u32 i = 0; i < 20; ++i)
        if (i != 7) AudioChannelStop(channels[i]);
    mixer.Run(20);
    EXPECT_FALSE(Slot(channels[7]).IsVirtual());
    for (AudioSound * const sound : sounds) AudioSoundRelease(sound);
    const std::vector<i16> heard = mixer.Finish();
    EXPECT_NEAR(heard[50 * BLOCK * 2], 1000 * (1 + 0.95 + 0.9 + 0.85) * std::sqrt(0.5), 3);
    const f64 volume = 0.5 * std::sqrt(0.5), at = 75 * BLOCK;
    EXPECT_NEAR(heard[75 * BLOCK * 2] / volume * 4, at, BLOCK * 2);
}
