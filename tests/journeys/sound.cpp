// The client is listened to: what comes out of its loudspeakers on the way from the login into the world.
#include "engine/sound/sound.h"
#include "base/os/input/osinput.h"
#include "host/audio/audio.h"
#include "testlib/player/town.h"
#include <cmath>

class Loudspeakers {
public:
    Loudspeakers() {
        static constexpr HostAudioDevice STEREO = {"Loudspeakers", {48000, 2}};
        static constexpr HostAudioSimulation MACHINE = {{&STEREO, nullptr}, {1, 0}, 0, false};
        HostAudioSimulate(&MACHINE);
    }
    ~Loudspeakers() { HostAudioSimulate(nullptr); }
};

class Listening {
public:
    explicit Listening(Player * player) : m_player(player) {}

    // Of the next half second
    f32 Loudness() {
        constexpr u32 FRAMES = 768, BLOCKS = 30;  // a block for each step of the client
        f64 sum = 0;
        u32 blocks = 0;
        m_player->Until([&] {
            f32 frames[FRAMES * 2];
            HostAudioSimulatePlay(frames, FRAMES, 2);
            for (const f32 each : frames) sum += f64{each} * f64{each};
            return ++blocks == BLOCKS;
        });
        return static_cast<f32>(std::sqrt(sum / (FRAMES * 2 * BLOCKS)));
    }
    bool Hears() {
        return TestUntil([&] { return Loudness() > AUDIBLE; });
    }
    bool HearsNothing() {
        return TestUntil([&] { return Loudness() < AUDIBLE / 100; });
    }

private:
    static constexpr f32 AUDIBLE = 0.003f;
    Player * m_player;
};

TEST(Sound, IsHeardOnTheWayIntoTheWorld) {
    const Loudspeakers loudspeakers;
    Player player;
    Listening ears(&player);
    OsInputPostEvent(
        {.type = OS_INPUT_FOCUS_LOST});  // some versions of SDL give it to a window that nobody sees
    for (u32 i = 0; i < 6; ++i) EXPECT_EQ(ears.Loudness(), 0) << "the window has opened behind others";
    OsInputPostEvent({.type = OS_INPUT_FOCUS_GAINED});
    EXPECT_TRUE(ears.Hears()) << "music in front of the world";
    EnterTown(player);
    SndSetVolume(SND_TYPE_BACKGROUND, 0);
    EXPECT_TRUE(ears.Hears()) << "music of the town";
    SndSetVolume(SND_TYPE_MUSIC, 0);
    EXPECT_TRUE(ears.HearsNothing());
    EXPECT_TRUE(TestUntil([&] {
        Hold(player, 'W', 500);
        return ears.Loudness() > 0.001f;
    })) << "his own steps";
    SndSetVolume(SND_TYPE_EFFECT, 0);
    SndSetVolume(SND_TYPE_BACKGROUND, 1);
    EXPECT_TRUE(ears.Hears()) << "the sea";
    SndSetAppActive(false);
    EXPECT_TRUE(ears.HearsNothing()) << "he is at another program";
    SndSetAppActive(true);
    EXPECT_TRUE(ears.Hears());
}
