/*
 * Tests the reverb of rooms and the occlusion by walls. Most reverb checks play noise through a
 * mixer block by block and compare the level after the noise with the level during it, so a ratio
 * of exactly 0 means that no echo was written at all. Each scene is a callback that GetReverbRatio
 * runs on a fresh system before anything is played. Blended zones are checked by the properties
 * they produce instead. The geometry test needs no mixer: it asks for the occlusion along rays,
 * and compares one world full of walls with many worlds of one wall.
 */
#include "qmix/system.h"
#include "testlib/mixer.h"

using namespace qmix;

// The samples are interleaved stereo, hence two for each frame of a block. The range excludes
// toBlock, which must be greater than fromBlock, or the mean would divide by zero.
static f64 GetRms(const std::vector<i16> & samples, u32 fromBlock, u32 toBlock) {
    f64 sum = 0;
    for (u32 i = fromBlock * BLOCK * 2; i < toBlock * BLOCK * 2; ++i) sum += f64{1} * samples[i] * samples[i];
    return std::sqrt(sum / ((toBlock - fromBlock) * BLOCK * 2));
}

static ReverbProperties HallReverb() {
    ReverbProperties hall;
    hall.environment = 5;
    hall.room = hall.roomHf = 0;
    hall.decayTime = 2;
    hall.diffusion = hall.density = 100;
    return hall;
}

// Plays 20 blocks of noise, and returns the level of the following 20 relative to it.
static f64 GetReverbRatio(const std::function<void(SystemI &)> & prepare, u32 mode,
                          const Coord3f & listener) {
    Mixer mixer;
    SoundI * const sound = mixer.Create(Noise(20 * BLOCK), 1, mode);
    prepare(*mixer.system);
    AudioSystemSet3DListener(mixer.system, 0, &listener, nullptr, nullptr, nullptr);
    // Starts paused, so that the position is set before the first audible sample. The sound is one
    // unit from the listener in every scene, which keeps its direct level comparable.
    const AudioChannel channel = mixer.Play(sound, true);
    const Coord3f beside = {listener.x, listener.y, listener.z + 1};
    AudioChannelSet3DAttributes(channel, &beside, nullptr);
    // Block 0 passes while the channel is paused, so the noise fills blocks 1 to 20.
    mixer.MixBlocks(1);
    AudioChannelSetPaused(channel, false);
    mixer.MixBlocks(45);
    AudioSoundRelease(sound);
    const std::vector<i16> output = mixer.FinishAndRead();
    // Blocks 21 and 22 are skipped, so that the end of the dry sound cannot count as echo. The 46
    // blocks mixed cover both ranges.
    return GetRms(output, 23, 43) / GetRms(output, 1, 21);
}

TEST(Reverb, DependsOnZoneDistanceAndWalls) {
    const auto everywhere = [](SystemI & system) {
        EXPECT_EQ(system.SetReverbProperties(HallReverb()), RESULT_OK);
    };
    const auto addZone = [](ReverbZoneKind kind, bool wall) {
        // Captures by value, since the callback runs after addZone has returned and its parameters
        // are gone.
        return [=](SystemI & system) {
            ReverbI * zone = nullptr;
            ASSERT_EQ(system.CreateReverbZone(kind, &zone), RESULT_OK);
            zone->SetZoneArea({100, 0, 0}, 10, 30, 20);
            ReverbProperties hall = HallReverb();
            EXPECT_EQ(zone->SetProperties(hall), RESULT_OK);
            if (!wall) return;
            GeometryObject * const object = system.geometry.CreateObject();
            GeometryWall side;
            side.corners = {{0, -50, -50}, {0, 50, -50}, {0, 50, 50}, {0, -50, 50}};
            EXPECT_EQ(object->AddWall(side), RESULT_OK);
            // Moves the square of 100 by 100 to x = 90, where it cuts the line from the listener
            // at 85 to the centre of the zone at 100.
            object->SetTransform({90, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1});
        };
    };
    // The zone is centred on x = 100 with distances of 10 and 30. So inside is its centre, near is
    // 15 away and falls between the two, and far is 100 away, beyond both.
    const Coord3f inside = {100, 0, 0}, near = {85, 0, 0}, far = {0, 0, 0};
    const f64 full = GetReverbRatio(everywhere, AUDIO_3D, far);
    EXPECT_GT(full, 0.02);
    EXPECT_EQ(GetReverbRatio([](SystemI &) {}, AUDIO_3D, far), 0) << "no room at all";
    EXPECT_GT(GetReverbRatio(everywhere, AUDIO_2D, far), 0.01);
    EXPECT_NEAR(GetReverbRatio(addZone(REVERB_ZONE_BLEND, false), AUDIO_3D, inside) / full, 1, 0.3);
    EXPECT_NEAR(GetReverbRatio(addZone(REVERB_ZONE_SEPARATE, false), AUDIO_3D, inside) / full, 1, 0.3);
    // A blend zone may leave a faint rest at this distance, but a separate one must be exactly
    // silent.
    EXPECT_LT(GetReverbRatio(addZone(REVERB_ZONE_BLEND, false), AUDIO_3D, far), full / 50);
    EXPECT_EQ(GetReverbRatio(addZone(REVERB_ZONE_SEPARATE, false), AUDIO_3D, far), 0);
    const f64 open = GetReverbRatio(addZone(REVERB_ZONE_BLEND, false), AUDIO_3D, near);
    EXPECT_GT(open, full / 20);
    EXPECT_LT(open, full);
    EXPECT_LT(GetReverbRatio(addZone(REVERB_ZONE_BLEND, true), AUDIO_3D, near), open / 20)
        << "a wall lies between";
}

TEST(Reverb, EndsWithItsZone) {
    const auto removedZone = [](SystemI & system) {
        ReverbI * zone = nullptr;
        ASSERT_EQ(system.CreateReverbZone(REVERB_ZONE_BLEND, &zone), RESULT_OK);
        zone->SetZoneArea({}, 10, 30, 20);
        EXPECT_EQ(zone->SetProperties(HallReverb()), RESULT_OK);
        // The update runs while the zone still exists, so the release has to end a room that the
        // system has already seen.
        AudioSystemUpdate(&system);
        system.ReleaseReverbZone(zone);
    };
    EXPECT_EQ(GetReverbRatio(removedZone, AUDIO_3D, {}), 0) << "the last zone";
    const auto closed = [](SystemI & system) {
        EXPECT_EQ(system.SetReverbProperties(HallReverb()), RESULT_OK);
        // The second pass replaces the first, so the ambient properties end at their defaults.
        for (const ReverbProperties & around : {HallReverb(), ReverbProperties()})
            EXPECT_EQ(system.Set3DAmbientProperties(around), RESULT_OK);
    };
    EXPECT_GT(GetReverbRatio(closed, AUDIO_3D, {}), 0.02)
        << "in the room of all, once there is none between the zones";

    // The noise fills blocks 0 to 19, the room is off for blocks 20 to 29 and on again from 30.
    // Anything heard from block 32 on could only be content that the reverb kept across the gap.
    Mixer mixer;
    SoundI * const sound = mixer.Create(Noise(20 * BLOCK), 1, AUDIO_2D);
    EXPECT_EQ(mixer.system->SetReverbProperties(HallReverb()), RESULT_OK);
    mixer.Play(sound);
    mixer.MixBlocks(20);
    EXPECT_EQ(mixer.system->SetReverbProperties({}), RESULT_OK);
    mixer.MixBlocks(10);
    EXPECT_EQ(mixer.system->SetReverbProperties(HallReverb()), RESULT_OK);
    mixer.MixBlocks(20);
    AudioSoundRelease(sound);
    EXPECT_EQ(GetRms(mixer.FinishAndRead(), 32, 50), 0) << "an old echo, when the room is on again";
}

TEST(Reverb, OverlappingZonesBlendByLevel) {
    Mixer mixer;
    ReverbI * zones[2];
    for (u32 i = 0; i < 2; ++i) {
        ASSERT_EQ(mixer.system->CreateReverbZone(REVERB_ZONE_BLEND, &zones[i]), RESULT_OK);
        // Both zones have the same area, so they weigh the same.
        zones[i]->SetZoneArea({}, 5, 10, 5);
        ReverbProperties hall = HallReverb();
        hall.room = -1000;
        hall.decayTime = i ? 3 : 1;
        hall.hfReference = i ? 8000 : 2000;
        zones[i]->SetProperties(hall);
    }
    mixer.MixBlocks(1);
    ReverbProperties blend;
    EXPECT_EQ(mixer.system->reverb3d.GetProperties(&blend), RESULT_OK);
    EXPECT_EQ(blend.room, -1000);
    EXPECT_NEAR(blend.decayTime, 2, 1e-5);
    // The frequency blends by ratio, sqrt(2000 * 8000) = 4000, where an arithmetic mean like that
    // of the decay time would give 5000.
    EXPECT_NEAR(blend.hfReference, 4000, 1);
    mixer.system->ReleaseReverbZone(zones[0]);
    mixer.MixBlocks(1);
    mixer.system->reverb3d.GetProperties(&blend);
    EXPECT_NEAR(blend.decayTime, 3, 1e-5);
    // The other values were just read from the system, so only the instance can be the reason for
    // the error.
    blend.instance = 7;
    EXPECT_EQ(mixer.system->SetReverbProperties(blend), RESULT_BAD_REVERB_INSTANCE);
}

// The transmission of several walls is the product of their single transmissions.
TEST(Geometry, WallsMultiplyTheirOcclusion) {
    TestRandom random;
    const auto point = [&](f32 size) {
        return Coord3f{(random.Unit() - 0.5f) * size, (random.Unit() - 0.5f) * size,
                       (random.Unit() - 0.5f) * size};
    };
    GeometryWorld all;
    std::vector<GeometryWorld> alone(200);
    GeometryObject * object = nullptr;
    Coord3f origin = {};
    for (u32 i = 0; i < 200; ++i) {
        if (i % 10 == 0) {
            origin = point(20);
            object = all.CreateObject();
        }
        const Coord3f middle = point(20), a = point(8), b = point(8);
        // Each wall stops at most about a tenth, so that a ray through many walls still keeps a
        // measurable rest.
        GeometryWall wall = {random.Unit() * 0.1f, random.Unit() * 0.1f, random.OneIn(2), {}};
        // The corners go round as middle + a, + b, - a, - b, which gives a flat parallelogram. In
        // another order its edges could cross.
        for (const auto & [x, y] : {std::pair{1.0f, 0.0f}, {0.0f, 1.0f}, {-1.0f, 0.0f}, {0.0f, -1.0f}})
            wall.corners.push_back(
                {middle.x + a.x * x + b.x * y, middle.y + a.y * x + b.y * y, middle.z + a.z * x + b.z * y});
        for (GeometryObject * const each : {object, alone[i].CreateObject()}) {
            EXPECT_EQ(each->AddWall(wall), RESULT_OK);
            // Turns the object and stretches one axis by two, so that an error hidden by an
            // identity transform would show. The shared object gets the same origin again with
            // each of its ten walls.
            each->SetTransform(origin, {0, 0, 2}, {0, 1, 0}, {-1, 0, 0});
        }
    }
    u32 crossed = 0;
    for (u32 i = 0; i < 200; ++i) {
        const Coord3f from = point(40), to = point(40);
        f32 direct, reverb, directThrough = 1, reverbThrough = 1;
        for (GeometryWorld & world : alone) {
            world.GetOcclusion(from, to, &direct, &reverb);
            // Two walls of 0.1 and 0.05 let 0.9 * 0.95 = 0.855 through, so the common world should
            // report 0.145.
            directThrough *= 1 - direct;
            reverbThrough *= 1 - reverb;
            crossed += direct > 0;
        }
        all.GetOcclusion(from, to, &direct, &reverb);
        ASSERT_NEAR(direct, 1 - directThrough, 1e-4) << i;
        ASSERT_NEAR(reverb, 1 - reverbThrough, 1e-4) << i;
    }
    // Rays that miss everything would pass by comparing 0 with 0, so enough of the 40000 pairs of
    // ray and wall must really meet.
    EXPECT_GT(crossed, 200u);

    GeometryWorld world;
    // The cross product of the first two edges points to +x, which is the front. As the wall is
    // one-sided, it stops only rays that come from -x.
    GeometryWall wall = {0.5f, 1, false, {{0, -1, -1}, {0, 1, -1}, {0, 1, 1}, {0, -1, 1}}};
    GeometryObject & door = *world.CreateObject();
    EXPECT_EQ(door.AddWall(wall), RESULT_OK);
    f32 direct, reverb;
    world.GetOcclusion({-1, 0, 0}, {1, 0, 0}, &direct, &reverb);
    EXPECT_TRUE(direct == 0.5f && reverb == 1) << "from behind";
    world.GetOcclusion({1, 0, 0}, {-1, 0, 0}, &direct, &reverb);
    EXPECT_TRUE(direct == 0 && reverb == 0) << "through its front";
    door.SetActive(false);
    world.GetOcclusion({-1, 0, 0}, {1, 0, 0}, &direct, &reverb);
    EXPECT_EQ(direct, 0) << "open";
    wall.corners = {{0, 0, 0}, {1, 1, 1}, {2, 2, 2}};
    EXPECT_EQ(door.AddWall(wall), RESULT_OK) << "a line stops nothing";
    wall.corners.pop_back();
    EXPECT_EQ(door.AddWall(wall), RESULT_BAD_ARGUMENT);
}
