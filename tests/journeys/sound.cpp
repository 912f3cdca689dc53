// Checks what the client plays on the way from the login screen into the world, with a simulated sound device.
#include "engine/sound/sound.h"
#include "base/os/input/osinput.h"
#include "host/audio/audio.h"
#include "testlib/player/town.h"
#include <cmath>

class SimulatedSpeakers {
public:
    SimulatedSpeakers() {
        static constexpr HostAudioDevice STEREO = {"Loudspeakers", {48000, 2}};
        static constexpr HostAudioSimulation DEVICES = {{&STEREO, nullptr}, {1, 0}, 0, false};
        HostAudioSimulate(&DEVICES);
    }
    ~SimulatedSpeakers() { HostAudioSimulate(nullptr); }
};

class Listener {
public:
    explicit Listener(Player * player) : m_player(player) {}

    // Returns the root mean square of the next half second, 0 to 1.
    f32 MeasureVolume() {
        constexpr u32 BLOCK_FRAMES = 768, BLOCKS = 30;  // one block per step of the client
        f64 sum = 0;
        u32 blocks = 0;
        m_player->WaitUntil([&] {
            f32 samples[BLOCK_FRAMES * 2];
            HostAudioSimulatePlay(samples, BLOCK_FRAMES, 2);
            for (const f32 sample : samples) sum += f64{sample} * f64{sample};
            return ++blocks == BLOCKS;
        });
        return static_cast<f32>(std::sqrt(sum / (BLOCK_FRAMES * 2 * BLOCKS)));
    }
    bool WaitForSound() {
        return TestUntil([&] { return MeasureVolume() > AUDIBLE_VOLUME; });
    }
    bool WaitForSilence() {
        return TestUntil([&] { return MeasureVolume() < AUDIBLE_VOLUME / 100; });
    }

private:
    static constexpr f32 AUDIBLE_VOLUME = 0.003f;
    Player * m_player;
};

TEST(Sound, PlaysMusicStepsAndBackground) {
    const SimulatedSpeakers speakers;
    Player player;
    Listener listener(&player);
    // Some versions of SDL report that the hidden window has the focus.
    OsInputPostEvent({.type = OS_INPUT_FOCUS_LOST});
    for (u32 i = 0; i < 6; ++i) EXPECT_EQ(listener.MeasureVolume(), 0) << "the window is in the background";
    OsInputPostEvent({.type = OS_INPUT_FOCUS_GAINED});
    EXPECT_TRUE(listener.WaitForSound()) << "music of the login screen";
    EnterTown(player);
    SndSetVolume(SND_TYPE_BACKGROUND, 0);
    EXPECT_TRUE(listener.WaitForSound()) << "music of the town";
    SndSetVolume(SND_TYPE_MUSIC, 0);
    EXPECT_TRUE(listener.WaitForSilence());
    EXPECT_TRUE(TestUntil([&] {
        HoldKey(player, 'W', 500);
        return listener.MeasureVolume() > 0.001f;
    })) << "the character's footsteps";
    SndSetVolume(SND_TYPE_EFFECT, 0);
    SndSetVolume(SND_TYPE_BACKGROUND, 1);
    EXPECT_TRUE(listener.WaitForSound()) << "the sea";
    SndSetAppActive(false);
    EXPECT_TRUE(listener.WaitForSilence()) << "the window has lost the focus";
    SndSetAppActive(true);
    EXPECT_TRUE(listener.WaitForSound());
}
