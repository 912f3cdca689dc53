// Visual effects of combat, magic and the ground.
#include "sandbox/builder/model/materials.h"
#include "sandbox/content/effects/effect.h"
#include "sandbox/content/effects/files.h"
#include "sandbox/content/sounds/files.h"
#include <algorithm>

namespace {

constexpr Glow GOLDEN = {0xFFF4C8, 0xFFC850, 0xA04808}, GREEN = {0xE8FFD0, 0x78E860, 0x186820},
               RED = {0xFFD0B0, 0xF04028, 0x600808}, BLUE = {0xE0F4FF, 0x58A8FF, 0x102880};
constexpr Glow FIRE = {0xFFF0B0, 0xFF8828, 0x801808}, ICE = {0xFFFFFF, 0xA0DCFF, 0x3060A0},
               STEELY = {0xFFFFFF, 0xFFE0A0, 0x904010};
constexpr Glow PALE = {0xFFFFFF, 0xFFF4C0, 0x807040}, DUSKY = {0xD8C0FF, 0x7048C0, 0x201040},
               STORMY = {0xFFFFFF, 0xB0A8FF, 0x4028A0};
constexpr Glow MARINE = {0xE8FFF8, 0x48C8B0, 0x084858}, SILVERY = {0xFFFFFF, 0xC8D4F0, 0x485078},
               EARTHY = {0xFFE8B8, 0xB08848, 0x402810}, LEAFY = {0xC8F080, 0x88B840, 0x284808},
               CRIMSON = {0xFF90A0, 0xB80828, 0x500010};
// Not for glowing particles, but for dust.
constexpr Glow SAND = {0xC0A880, 0xA89068, 0x847050}, CHAFF = {0xF4E4A4, 0xE0C468, 0xB89848},
               ASH = {0x6C6460, 0x3C3836, 0x1C1818}, MIST = {0xE0E8E0, 0xC4D2C8, 0xA4B4AC};

struct SpikeColors {
    Color shadow;
    Color light;
    Color tip;
};
constexpr SpikeColors ICICLES = {{0.13f, 0.30f, 0.42f}, {0.50f, 0.74f, 0.84f}, {0.92f, 0.98f, 1}},
                      THORNS = {{0.09f, 0.14f, 0.05f}, {0.30f, 0.40f, 0.14f}, {0.72f, 0.62f, 0.36f}};

Mesh MakeSpikes(const SpikeColors & colors) {  // a ring of spikes around the feet
    SdfModel spikes;
    for (u32 i = 0; i < 11; ++i) {
        const f32 angle = static_cast<f32>(i) * 0.571f + 0.5f * HashFraction(i, 1, 4),
                  height = 14 + 40 * HashFraction(i, 2, 4), distance = 22 + 12 * HashFraction(i, 3, 4),
                  x = std::sin(angle), y = std::cos(angle);
        spikes.Add(SdfRoundCone(ZUp(x * distance, y * distance, -4),
                                ZUp(x * (distance + height * 0.4f), y * (distance + height * 0.4f), height),
                                3 + height * 0.06f, 0.2f));
    }
    return MeshMakeRigid(
        spikes, {{-58, -58, -58}, {58, 58, 6}},
        {.cellSize = 1.8f, .maxTriangles = 280, .painter = [&](const SurfacePoint & point) {
             const f32 heightFraction = Clamp(-point.position.z / 42), crack = Noise(point.position * 0.3f),
                       side = Clamp(0.5f + 0.5f * point.normal.x - 0.3f * point.normal.z);
             const Color color = Mix(Mix(colors.shadow, colors.light, side), colors.tip,
                                     0.7f * heightFraction * heightFraction);
             return LayerColors{color * (0.65f + 0.6f * crack), color * (0.35f * heightFraction * crack)};
         }});
}

void WriteHits() {
    Effect hit(AV_FILE_HIT, 0.5f);
    hit.AddSparks(STEELY, {.count = 16,
                           .size = 1.7f,
                           .lifeSeconds = 0.38f,
                           .speed = 85,
                           .radius = 1,
                           .acceleration = {0, 0, 120}});
    hit.AddLight(0xFFD890, 17, 0, 0.04f, 0.2f);
    hit.Write();
    Effect parried(AV_FILE_HIT_PARRIED, 0.45f);
    parried.AddSparks({0xFFFFFF, 0xC8DCFF, 0x304070}, {9, 1.4f, 0.3f, 70, 1, {}, {0, 0, 90}});
    parried.AddRing(0xC0D4FF, 2, 17, 0, 0.32f, {}, VEC_FRONT);
    parried.Write();
    Effect heavy(AV_FILE_HIT_HEAVY, 0.7f);
    heavy.AddSparks(FIRE, {.count = 30,
                           .size = 2.6f,
                           .lifeSeconds = 0.55f,
                           .speed = 125,
                           .radius = 2,
                           .acceleration = {0, 0, 130}});
    heavy.AddLight(0xFFC070, 32, 0, 0.05f, 0.3f), heavy.AddRing(0xFFB060, 4, 34, 0, 0.35f, {}, VEC_FRONT);
    heavy.Write();
}

void WriteDamageAndHealing() {
    Effect damage(AV_FILE_DAMAGE, 1.3f);
    damage.AddSparks(RED, {.count = 46,
                           .size = 4,
                           .lifeSeconds = 0.9f,
                           .speed = 5,
                           .radius = 15,
                           .velocity = {0, 0, -30},
                           .acceleration = {0, 0, 46},
                           .lastSeconds = 0.6f,
                           .position = ZUp(0, 0, 30)});
    damage.AddRing(0xD02818, 22, 8, 0, 0.7f);
    damage.Write();
    Effect heal(AV_FILE_HEAL, 1.7f);
    heal.AddSparks(GREEN, {.count = 64,
                           .size = 3.2f,
                           .lifeSeconds = 1.1f,
                           .speed = 5,
                           .radius = 17,
                           .velocity = {0, 0, -44},
                           .acceleration = {0, 0, -12},
                           .lastSeconds = 1,
                           .position = ZUp(0, 0, 8),
                           .isFlat = true});
    heal.AddRing(0x70F060, 6, 30, 0, 0.9f), heal.AddPillar(0x58D858, 36, 74, 0.05f, 0.4f, 1.4f);
    heal.Write();
}

void WriteLevelUp() {
    Effect level(AV_FILE_LEVEL_UP, 2.8f);  // centred on the body
    level.AddSparks(GOLDEN, {.count = 110,
                             .size = 3.4f,
                             .lifeSeconds = 1.5f,
                             .speed = 8,
                             .radius = 22,
                             .velocity = {0, 0, -58},
                             .acceleration = {0, 0, -10},
                             .lastSeconds = 1.6f,
                             .position = ZUp(0, 0, -32),
                             .isFlat = true});
    level.AddSparks(GOLDEN, {.count = 50,
                             .size = 2.4f,
                             .lifeSeconds = 1.1f,
                             .speed = 70,
                             .radius = 3,
                             .velocity = {0, 0, -30},
                             .acceleration = {0, 0, 70},
                             .firstSeconds = 0.45f,
                             .lastSeconds = 0.6f,
                             .position = ZUp(0, 0, 18)});
    level.AddRing(0xFFD060, 8, 62, 0.1f, 1.3f, ZUp(0, 0, -35)),
        level.AddRing(0xFFE090, 6, 44, 0.5f, 1.6f, ZUp(0, 0, -35)),
        level.AddLight(0xFFD880, 66, 0.3f, 0.6f, 1.9f);
    level.model.AddSound(AV_SOUND_IMPACT, SOUND_RISES);
    level.Write();
}

void WriteInterrupt() {
    Effect stop(AV_FILE_INTERRUPT, 0.8f, AV_ATTACH_CHEST);
    stop.AddSparks({0xFFFFFF, 0xD070F0, 0x401060}, {26, 2.4f, 0.5f, 75, 4});
    stop.AddRing(0xC868F0, 26, 5, 0, 0.4f, {}, VEC_FRONT), stop.AddLight(0xE0A0FF, 26, 0, 0.08f, 0.4f);
    stop.Write();
}

void WriteStrike() {
    Effect strike(EFFECT_STRIKE, 0.6f, AV_ATTACH_HAND_RIGHT);
    strike.AddSparks(
        STEELY,
        {.count = 14, .size = 1.3f, .lifeSeconds = 0.35f, .speed = 20, .radius = 2, .lastSeconds = 0.3f}),
        strike.AddLight(0xFFE8C0, 12, 0, 0.15f, 0.5f);
    strike.Write();
}

// Large rings hover at the height of the knees: lower down, slopes would hide one side of them.
constexpr Coord3f HEART = ZUp(0, 0, 38), KNEES = ZUp(0, 0, 22), FEET = ZUp(0, 0, 2);

// Particles that spread from a disc at the feet.
constexpr Effect::Sparks MakeCloud(u32 count, f32 size, f32 speed, f32 radius, f32 riseSpeed,
                                   f32 acceleration) {
    return {.count = count,
            .size = size,
            .lifeSeconds = 0.6f,
            .speed = speed,
            .radius = radius,
            .velocity = {0, 0, -riseSpeed},
            .acceleration = {0, 0, acceleration},
            .firstSeconds = 0.05f,
            .lastSeconds = 0.9f,
            .position = FEET,
            .isFlat = true};
}

// Explosions around the target, which then burns, freezes, shines or darkens.
constexpr struct {
    u32 file;
    Glow glow;
    f32 sparkSize;
    f32 acceleration;  // positive: down; smoke and light rise
    u32 sound;
    void (*addFollowUp)(Effect * blast);
} BLASTS[] = {
    // file, colours, size and acceleration of the sparks, sound, second phase
    {EFFECT_FLAME, FIRE, 11, -70, SOUND_FIRE,
     [](Effect * blast) { blast->AddSparks(FIRE, MakeCloud(110, 15, 10, 26, 70, -60)); }},
    {EFFECT_FROST, ICE, 2.5f, 60, SOUND_COLD,
     [](Effect * blast) { blast->AddMesh(MakeSpikes(ICICLES), 0, 1.4f); }},
    {EFFECT_GLARE, PALE, 6, -20, SOUND_LIGHT,
     [](Effect * blast) { blast->AddPillar(PALE.middleColor, 54, 130, 0, 0.1f, 0.8f); }},
    {EFFECT_SHADE, DUSKY, 11, 30, SOUND_DARK,  // drawn in from all sides
     [](Effect * blast) { blast->AddSparks(DUSKY, MakeCloud(80, 12, 6, 30, 46, 20)); }},
    {EFFECT_POISON, LEAFY, 9, -20, SOUND_DARK,
     [](Effect * blast) { blast->AddSparks(LEAFY, MakeCloud(70, 11, 8, 28, 24, -20)); }},
    {EFFECT_BLOOD, CRIMSON, 6, 110, SOUND_DARK,
     [](Effect * blast) { blast->AddSparks(CRIMSON, MakeCloud(60, 5, 6, 18, 90, 200)); }},
    {EFFECT_THORNS, LEAFY, 3, 90, SOUND_EARTH,
     [](Effect * blast) { blast->AddMesh(MakeSpikes(THORNS), 0, 1.4f); }},
    {EFFECT_SONG, MARINE, 5, 70, SOUND_LIGHT,
     [](Effect * blast) {  // waves of sound
         for (const f32 begin : {0.15f, 0.35f, 0.55f})
             blast->AddRing(MARINE.middleColor, 14, 62, begin, begin + 0.6f, HEART);
     }},
    {EFFECT_GLASS, SILVERY, 4, 210, SOUND_COLD, [](Effect * blast) {  // splinters fall and glitter
         blast->AddSparks(SILVERY, {.count = 70,
                                    .size = 3,
                                    .lifeSeconds = 0.7f,
                                    .speed = 24,
                                    .radius = 22,
                                    .acceleration = {0, 0, 180},
                                    .firstSeconds = 0.1f,
                                    .lastSeconds = 0.7f,
                                    .position = ZUp(0, 0, 64)});
     }}};

void WriteBlasts() {
    for (const auto & [file, glow, sparkSize, acceleration, sound, addFollowUp] : BLASTS) {
        Effect blast(file, 1.5f, AV_ATTACH_GROUND);
        blast.AddSparks(glow, {.count = 70,
                               .size = sparkSize,
                               .lifeSeconds = 0.8f,
                               .speed = 62,
                               .radius = 9,
                               .acceleration = {0, 0, acceleration},
                               .lastSeconds = 0.2f,
                               .position = HEART});
        blast.AddSparks(glow, {.count = 34,
                               .size = 2.4f,
                               .lifeSeconds = 0.9f,
                               .speed = 130,
                               .radius = 2,
                               .acceleration = {0, 0, 130},
                               .lastSeconds = 0.06f,
                               .position = HEART});
        blast.AddLight(glow.middleColor, 74, 0, 0.08f, 0.7f, HEART);
        blast.AddRing(glow.middleColor, 22, 82, 0, 0.6f, KNEES);
        addFollowUp(&blast);
        blast.model.AddSound(AV_SOUND_IMPACT, sound);
        blast.Write();
    }
}

void WriteDustClouds() {
    constexpr struct {
        u32 file;
        Glow dust;
        f32 size;
        f32 opacity;
        f32 speed;
        f32 height;        // of the emitter
        f32 fallSpeed;     // negative: rises
        f32 acceleration;  // positive: down
        u32 sound;
    } CLOUDS[] = {{EFFECT_DUST, SAND, 13, 0.55f, 46, 18, -16, 30, SOUND_EARTH},
                  {EFFECT_CHAFF, CHAFF, 3.5f, 0.95f, 110, 20, -40, 70, SOUND_EARTH},
                  {EFFECT_ASH, ASH, 8, 0.95f, 16, 66, 60, 60, SOUND_FIRE},
                  {EFFECT_FOG, MIST, 17, 0.33f, 20, 16, 0, -4, SOUND_DARK}};
    for (const auto & [file, dust, size, opacity, speed, height, fallSpeed, acceleration, sound] : CLOUDS) {
        Effect cloud(file, 1.6f, AV_ATTACH_GROUND);
        cloud.AddSparks(dust, {.count = 130,
                               .size = size,
                               .lifeSeconds = 1,
                               .speed = speed,
                               .radius = 24,
                               .velocity = {0, 0, fallSpeed},
                               .acceleration = {0, 0, acceleration},
                               .lastSeconds = 0.6f,
                               .position = ZUp(0, 0, height),
                               .isFlat = true,
                               .isDust = true,
                               .dustOpacity = opacity});
        cloud.model.AddSound(AV_SOUND_IMPACT, sound);
        cloud.Write();
    }
}

void WriteEmberRain() {
    Effect rain(EFFECT_EMBERS, 2, AV_ATTACH_GROUND);
    rain.AddSparks(FIRE, {.count = 80,
                          .size = 8,
                          .lifeSeconds = 0.9f,
                          .speed = 8,
                          .radius = 62,
                          .velocity = {0, 0, 190},
                          .acceleration = {0, 0, 60},
                          .lastSeconds = 1.2f,
                          .position = ZUp(0, 0, 150),
                          .isFlat = true});
    rain.AddSparks(FIRE, {.count = 60,  // where they land
                          .size = 10,
                          .lifeSeconds = 0.5f,
                          .speed = 10,
                          .radius = 62,
                          .velocity = {0, 0, -40},
                          .acceleration = {0, 0, -40},
                          .firstSeconds = 0.45f,
                          .lastSeconds = 1.6f,
                          .position = FEET,
                          .isFlat = true});
    rain.AddRing(FIRE.endColor, 40, 74, 0, 1.2f, KNEES);
    rain.model.AddSound(AV_SOUND_IMPACT, SOUND_FIRE);
    rain.Write();
}

void WriteCastLights() {  // in the hands
    for (const u32 file : {EFFECT_CAST, EFFECT_CAST_LONG}) {
        const f32 seconds = file == EFFECT_CAST ? 1.2f : 5.5f;
        Effect cast(file, seconds, AV_ATTACH_BOTH_HANDS);  // one effect per hand
        const u32 sparks = static_cast<u32>(48 * seconds);
        cast.AddSparks(BLUE, {.count = sparks,
                              .size = 2.6f,
                              .lifeSeconds = 0.5f,
                              .speed = 13,
                              .radius = 3,
                              .acceleration = {0, 0, -14},
                              .lastSeconds = seconds - 0.1f}),
            cast.AddLight(BLUE.middleColor, 20, 0, seconds - 0.9f, seconds);
        cast.Write();
    }
}

void WriteSchoolSigns() {  // on the ground below the caster
    constexpr struct {
        u32 file;
        Glow glow;
        Effect::Sign sign;
        f32 sparkSize, riseSpeed;
        f32 acceleration;  // positive: down
    } SCHOOLS[] = {
        {EFFECT_CAST_FLAME, FIRE, {.lines = 9, .swirl = 0.2f, .rimHeight = 0.16f}, 4, 30, -50},
        {EFFECT_CAST_FROST, ICE, {.lines = 6}, 2, 40, 60},
        {EFFECT_CAST_STORM, STORMY, {.lines = 4, .zigzag = 0.05f}, 1.6f, 90, 0},
        {EFFECT_CAST_GLARE, GOLDEN, {.lines = 16}, 2, 50, 0},
        {EFFECT_CAST_SHADE, DUSKY, {.lines = 3, .swirl = 0.6f}, 4, 25, 20},
        {EFFECT_CAST_WATER, MARINE, {.lines = 8, .zigzag = 0.02f, .rimHeight = 0.1f}, 2.4f, 60, 90},
        {EFFECT_CAST_DUST, EARTHY, {.lines = 4, .rimHeight = 0.3f}, 3, 50, 100},
        {EFFECT_CAST_LEAF, LEAFY, {.lines = 5, .swirl = 0.1f, .rimHeight = 0.4f}, 2.4f, 40, 0}};
    for (const auto & [file, glow, sign, sparkSize, riseSpeed, acceleration] : SCHOOLS) {
        Effect cast(file, 2, AV_ATTACH_GROUND);
        cast.AddSign(glow.middleColor, sign, 26, 40, 0, 2);
        cast.AddSparks(glow, {.count = 80,
                              .size = sparkSize,
                              .lifeSeconds = 0.9f,
                              .speed = 6,
                              .radius = 34,
                              .velocity = {0, 0, -riseSpeed},
                              .acceleration = {0, 0, acceleration},
                              .lastSeconds = 1.4f,
                              .position = FEET,
                              .isFlat = true});
        cast.Write();
    }
}

void WriteJolt() {  // on the target of a bolt
    Effect jolt(EFFECT_JOLT, 0.9f, AV_ATTACH_CHEST);
    jolt.AddSparks(STORMY, {.count = 50,
                            .size = 2,
                            .lifeSeconds = 0.4f,
                            .speed = 110,
                            .radius = 10,
                            .acceleration = {0, 0, 90},
                            .lastSeconds = 0.4f});
    for (const f32 begin : {0.0f, 0.16f, 0.34f})  // flickers
        jolt.AddLight(STORMY.middleColor, 66 - 60 * begin, begin, begin + 0.03f, begin + 0.16f);
    jolt.AddRing(STORMY.middleColor, 20, 70, 0, 0.4f, ZUp(0, 0, -34));
    jolt.Write();
}

void WriteBlessings() {
    constexpr struct {
        u32 file;
        Glow glow;
        u32 light;
    } BLESSINGS[] = {{EFFECT_BLESS, GOLDEN, 0xFFE0A0}, {EFFECT_SOOTHE, MARINE, 0x80E0D0}};
    for (const auto & [file, glow, light] : BLESSINGS) {
        Effect bless(file, 2);
        bless.AddSparks(glow, {.count = 70,
                               .size = 2.6f,
                               .lifeSeconds = 1.1f,
                               .speed = 4,
                               .radius = 19,
                               .velocity = {0, 0, 42},
                               .lastSeconds = 1.2f,
                               .position = ZUp(0, 0, 92),
                               .isFlat = true});
        bless.AddPillar(light, 48, 130, 0, 0.35f, 1.7f), bless.AddRing(light, 30, 10, 0.2f, 1.3f);
        bless.model.AddSound(AV_SOUND_IMPACT, SOUND_LIGHT);
        bless.Write();
    }
}

void WriteRitual() {
    Effect ritual(EFFECT_RITUAL, 2, AV_ATTACH_GROUND);
    ritual.AddSparks(GOLDEN, {.count = 34,
                              .size = 1.7f,
                              .lifeSeconds = 0.9f,
                              .speed = 2,
                              .radius = 18,
                              .velocity = {0, 0, -17},
                              .lastSeconds = 1.8f,
                              .position = ZUp(0, 0, 3),
                              .isFlat = true}),
        ritual.AddRing(0xFFC860, 14, 30, 0, 2);
    ritual.Write();
}

// A band of light that rotates around the agent while the skill lasts.
void WriteAura() {
    Effect aura(EFFECT_AURA, 4, AV_ATTACH_GROUND);
    aura.AddSparks(GOLDEN, {.count = 56,
                            .size = 1.7f,
                            .lifeSeconds = 1.5f,
                            .speed = 2,
                            .radius = 18,
                            .velocity = {0, 0, -17},
                            .lastSeconds = 4,
                            .position = ZUp(0, 0, 3),
                            .isFlat = true});
    aura.AddRing(0xFFC860, 23, 23, -0.5f, 100);
    aura.sequence.tracks.erase(std::remove_if(aura.sequence.tracks.begin(), aura.sequence.tracks.end(),
                                              [](const SequenceTrack & t) {
                                                  return t.type == MDL_TRACK_ALPHA ||
                                                         t.type == MDL_TRACK_SCALE;
                                              }),
                               aura.sequence.tracks.end());
    for (u32 i = 0; i <= 16; ++i) {
        std::vector<BonePose> key(aura.model.file.bones.Count());
        key[1].rotation = RotationAbout({0, 0, 1}, static_cast<f32>(i) * 22.5f);
        aura.sequence.keys.push_back(key);
    }
    aura.sequence.tracks.push_back({MDL_TRACK_SCALE, 1, {{0, 24}, {2, 25.5f}, {4, 24}}});
    aura.Write();
}

void WriteBolt() {  // connects two agents
    ModelFile bolt(EFFECT_BOLT);
    const u32 light = bolt.AddGlowMaterial(ImagePaint(
        32, 32,
        [](f32, f32 v) { return Color{0.72f, 0.86f, 1, std::pow(Clamp(1 - std::fabs(v * 2 - 1)), 1.6f)}; },
        IMAGE_NOT_DITHERED));
    const auto end = MdlLightningEndpoint{MDL_NONE, {GR_LIGHTNING_EP_BALL, {0, 2}, {}}};
    // needed on both agents, otherwise the bolt connects nothing
    bolt.file.header.attachKey = AV_ATTACH_CHEST;
    bolt.file.header.flags = MDL_FLAG_BEAM | MDL_FLAG_NO_SHADOW | MDL_FLAG_NEVER_FADES;
    bolt.file.lightnings.Add({light,
                              0,
                              {0, {0.12f, 0.22f}, 24, 14, 2, 60, 3.6f, 0.09f, GR_LIGHTNING_RANDOM_PHASE},
                              0.05f,
                              end,
                              end,
                              2});
    bolt.file.colors.Add({0, 0xFFC8E4FF}), bolt.file.colors.Add({0.22f, 0x004080FF});
    bolt.AddSound(AV_SOUND_IMPACT, SOUND_LIGHTNING);
    SequencesWrite({{.id = AV_SEQ_FIRST,
                     .seconds = 0.8f,
                     .boneMask = 0,
                     .tracks = {{MDL_TRACK_SWITCH, 0, {{0, 1}, {0.55f, 0}}}}}},
                   &bolt.file);
    bolt.Write();
}

void WriteTargetCursor() {  // the location that the player walks to
    Effect cursor(AV_FILE_TARGET_CURSOR, 0.8f);
    cursor.AddRing(0xFFD870, 20, 5, 0, 0.7f), cursor.AddRing(0xFFF0B0, 30, 9, 0.12f, 0.8f),
        cursor.AddSparks(GOLDEN, {.count = 9,
                                  .size = 1.4f,
                                  .lifeSeconds = 0.5f,
                                  .speed = 6,
                                  .radius = 6,
                                  .velocity = {0, 0, -16},
                                  .lastSeconds = 0.2f,
                                  .isFlat = true});
    cursor.Write();
}

void WriteDropEffects() {  // for items on the ground: a glow, and a flash when they appear
    Effect drop(AV_FILE_DROP_GLOW, 3);
    drop.AddSparks(GOLDEN, {.count = 22,
                            .size = 1.3f,
                            .lifeSeconds = 1.3f,
                            .speed = 2,
                            .radius = 7,
                            .velocity = {0, 0, -13},
                            .lastSeconds = 3,
                            .isFlat = true}),
        drop.AddLight(0xFFD890, 13, 0, 1.5f, 3, ZUp(0, 0, 13));
    drop.Write();
    Effect appear(AV_FILE_APPEAR, 0.9f, AV_ATTACH_CHEST);
    appear.AddSparks(GOLDEN, {.count = 36,
                              .size = 1.9f,
                              .lifeSeconds = 0.6f,
                              .speed = 34,
                              .radius = 3,
                              .velocity = {0, 0, -14},
                              .acceleration = {0, 0, 30},
                              .lastSeconds = 0.2f}),
        appear.AddLight(0xFFE8B0, 24, 0, 0.15f, 0.7f, ZUp(0, 0, 23)),
        appear.AddRing(0xFFE0A0, 3, 22, 0, 0.5f);
    appear.Write();
}

void WriteStepDust() {
    constexpr struct {
        u32 file;
        Glow dust;
        f32 size;
    } STEPS[] = {{AV_FILE_STEP_EARTH, {0x8A7860, 0x8A7860, 0x9A8A70}, 5},
                 {AV_FILE_STEP_SAND, {0xC8B488, 0xC8B488, 0xD0C098}, 7},
                 {AV_FILE_STEP_SNOW, {0xF0F4F8, 0xE8F0F8, 0xE0E8F0}, 6},
                 {AV_FILE_STEP_ASH, {0x605C60, 0x605C60, 0x706C70}, 7}};
    for (const auto & step : STEPS) {
        Effect puff(step.file, 0.7f);
        puff.AddSparks(step.dust, {.count = 6,
                                   .size = step.size,
                                   .lifeSeconds = 0.65f,
                                   .speed = 10,
                                   .radius = 2.5f,
                                   .velocity = {0, 0, -8},
                                   .acceleration = {0, 0, 8},
                                   .lastSeconds = 0.05f,
                                   .position = ZUp(0, 0, 2),
                                   .isFlat = true,
                                   .isDust = true});
        puff.Write();
    }
}

constexpr Glow WATER = {0xE8F4FF, 0x90B8D0, 0x204860};
constexpr Coord3f WATER_SURFACE = ZUp(0, 0, 1);

void WriteSplash() {
    Effect splash(EFFECT_SPLASH, 1);
    splash.AddSparks(WATER, {.count = 40,
                             .size = 1.8f,
                             .lifeSeconds = 0.7f,
                             .speed = 30,
                             .radius = 6,
                             .velocity = {0, 0, -62},
                             .acceleration = {0, 0, 190},
                             .lastSeconds = 0.1f,
                             .isFlat = true}),
        splash.AddRing(0x90B8D0, 5, 32, 0, 0.9f, WATER_SURFACE);
    splash.model.file.header.fileFlags = 0;  // stays in place when the agent walks on
    splash.Write();
}

// Rings around an agent in water, and foam behind it while it moves.
void WriteWake() {
    Effect wake(EFFECT_WAKE, 1.6f);
    wake.AddRing(0x7898A8, 8, 30, 0, 1.5f, WATER_SURFACE);
    wake.AddRing(0x587888, 6, 22, 0.7f, 1.6f, WATER_SURFACE);
    wake.AddSparks(WATER, {.count = 22,
                           .size = 2.2f,
                           .lifeSeconds = 0.6f,
                           .speed = 12,
                           .radius = 8,
                           .velocity = {0, 0, -14},
                           .acceleration = {0, 0, 60},
                           .lastSeconds = 1.6f,
                           .isFlat = true});
    const u32 bones = wake.model.file.bones.Count();
    Sequence still = wake.sequence, moving = wake.sequence;
    still.id = AV_SEQ_WAKE_STILL, moving.id = AV_SEQ_WAKE_MOVING, moving.seconds = 0.8f;
    still.tracks.back().keys = {{0, 0}};
    for (SequenceTrack & track : moving.tracks)
        for (auto & key : track.keys) key.first *= 0.5f;
    for (Sequence * sequence : {&wake.sequence, &still, &moving})
        sequence->keys = {std::vector<BonePose>(bones)}, sequence->boneMask = 0;
    SequencesWrite({wake.sequence, still, moving}, &wake.model.file);
    wake.model.Write();
}

// --- floating markers

std::vector<std::vector<BonePose>> MakeHoverKeys(u32 steps) {  // rotates once and bobs twice
    std::vector<std::vector<BonePose>> keys;  // for the root, which does not move, and the marker
    for (u32 i = 0; i <= steps; ++i) {
        const f32 t = static_cast<f32>(i) / static_cast<f32>(steps);
        keys.push_back({{}, {RotationAbout({0, 0, 1}, t * 360), ZUp(0, 0, 1.4f * std::sin(2 * TWO_PI * t))}});
    }
    return keys;
}

void WriteFloatingMarker(u32 fileId, const SdfModel & shape, const Coord3f & offset, const Color & color,
                         f32 size = 1, u32 attachKey = AV_ATTACH_CHEST) {
    ModelFile model(fileId, {{MDL_NONE, {}}, {0, offset}});
    Mesh mesh = MeshMakeRigid(
        shape, {{-7, -4, -18}, {7, 4, 2}},
        {.cellSize = 0.5f,
         .maxTriangles = 150,
         .width = 64,
         .height = 64,
         .painter = [=](const SurfacePoint & point) {
             const f32 shine =
                 0.35f + 0.65f * SmoothStep(-0.5f, 0.8f, -point.normal.z * 0.7f + point.normal.x * 0.3f);
             return LayerColors{color * shine, color * (0.45f * shine)};
         }});
    constexpr u8 MARKER_BONE = 1;
    MeshTransform(&mesh, offset, UNROTATED, size, MARKER_BONE);
    model.AddTexturedMesh(mesh, FINISH_GLOWING);
    model.file.header.attachKey = attachKey;
    model.file.header.flags = MDL_FLAG_NO_SHADOW;
    SequencesWrite({{.id = AV_SEQ_FIRST, .seconds = 4, .keys = MakeHoverKeys(24)}}, &model.file);
    model.Write();
}

SdfModel MakeMarkerShape(u32 kind) {  // flat, about 14 units high, with its lower end at 0
    SdfModel point;
    const auto bar = [&](f32 x0, f32 h0, f32 x1, f32 h1, f32 r) {
        point.Add(SdfRoundCone(ZUp(x0, 0, h0), ZUp(x1, 0, h1), r, r), 0.2f);
    };
    switch (kind) {
    case 0:
        point.Add(SdfRoundCone(ZUp(0, 0, 5), ZUp(0, 0, 13.5f), 1.0f, 2.1f)),
            point.Add(SdfSphere(ZUp(0, 0, 1.6f), 1.6f));
        break;  // !
    case 1:     // ?
        for (u32 i = 0; i < 7; ++i) {
            const f32 a = -1.5f + static_cast<f32>(i) * 0.62f, b = a + 0.62f;
            bar(3.2f * std::sin(a), 11 + 3.2f * std::cos(a), 3.2f * std::sin(b), 11 + 3.2f * std::cos(b),
                1.05f);
        }
        bar(0.9f, 8, 0, 5, 1.1f), point.Add(SdfSphere(ZUp(0, 0, 1.6f), 1.5f));
        break;
    case 2:
        point.Add(SdfBox(ZUp(0, 0, 9.5f), {6, 1.2f, 4}, 1.1f)),
            point.Add(SdfRoundCone(ZUp(-2, 0, 6), ZUp(-3.6f, 0, 1.5f), 1.4f, 0.3f), 0.3f);
        break;  // speech
    case 3:     // a star
        for (u32 i = 0; i < 5; ++i)
            point.Add(SdfRoundCone(ZUp(0, 0, 8),
                                   ZUp(6.4f * std::sin(static_cast<f32>(i) * 1.2566f), 0,
                                       8 + 6.4f * std::cos(static_cast<f32>(i) * 1.2566f)),
                                   2.4f, 0.35f),
                      0.4f);
        break;
    case 4:
        point.Add(SdfIntersect(SdfInfiniteCylinder(ZUp(0, 0, 8), VEC_FRONT, 5.6f),
                               SdfBox(ZUp(0, 0, 8), {7, 1.1f, 7}, 0.2f))),
            point.Subtract(SdfTorus(ZUp(0, 1.2f, 8), VEC_FRONT, 3.8f, 0.5f)),
            point.Subtract(SdfTorus(ZUp(0, -1.2f, 8), VEC_FRONT, 3.8f, 0.5f));
        break;  // a coin
    case 5:
        point.Add(SdfBox(ZUp(0, 0, 12), {5, 1.8f, 2.2f}, 0.4f)), bar(0, 2, 0, 11, 1);
        break;  // a hammer
    // a pointer
    case 6: point.Add(SdfRoundCone(ZUp(0, 0, 2), ZUp(0, 0, 8), 0.3f, 4.4f)), bar(0, 8, 0, 14, 1.7f); break;
    default:  // a book
        for (const f32 side : {1.0f, -1.0f})
            point.Add(SdfBox(ZUp(side * 2.9f, 0.4f, 8), {3, 0.9f, 4.4f}, 0.3f, {0, 0, side * 0.28f}));
    }
    if (kind == 6) point.Intersect(SdfBox(ZUp(0, 0, 8), {7, 1.6f, 9}, 0.3f));
    return point;
}

void WriteMarkers() {
    constexpr f32 SIZE = 1.8f;  // large enough to be found across a town square
    constexpr Color COLORS[MARKER_COLORS] = {
        {1.0f, 0.76f, 0.22f}, {0.36f, 0.86f, 0.42f}, {0.40f, 0.70f, 1.0f}};
    for (u32 kind = 0; kind < MARKER_KINDS; ++kind)
        for (u32 color = 0; color < MARKER_COLORS; ++color)
            WriteFloatingMarker(MARKER_FIRST + color * MARKER_KINDS + kind, MakeMarkerShape(kind),
                                ZUp(0, 0, 33), COLORS[color], SIZE);
    SdfModel gem, crown;
    gem.Add(SdfIntersect(SdfEllipsoid(ZUp(0, 0, 5), {3.4f, 3.4f, 5}),
                         SdfBox(ZUp(0, 0, 5), {2.7f, 2.7f, 6}, 0.1f)));
    WriteFloatingMarker(AV_FILE_STATUS_MARKER, gem, ZUp(0, 0, 33), {0.55f, 0.72f, 1.0f});
    crown.Add(SdfTorus(ZUp(0, 0, 2), VEC_UP, 3.4f, 0.75f));
    for (u32 i = 0; i < 5; ++i)
        crown.Add(SdfRoundCone(ZUp(3.4f * std::sin(static_cast<f32>(i) * 1.2566f),
                                   3.4f * std::cos(static_cast<f32>(i) * 1.2566f), 2),
                               ZUp(3.9f * std::sin(static_cast<f32>(i) * 1.2566f),
                                   3.9f * std::cos(static_cast<f32>(i) * 1.2566f), 6),
                               0.8f, 0.25f),
                  0.2f);
    WriteFloatingMarker(AV_FILE_TEAM_OBJECT, crown, ZUp(0, 0, 12), {1.0f, 0.80f, 0.36f}, 1, AV_ATTACH_HEAD);
}

// Flags for the positions of party members, in the same colours as on the compass.
void WriteFlags() {
    constexpr struct {
        u32 file;
        Color color;
        u32 stripes;
    } FLAGS[] = {{AV_FILE_FLAG_1, {0.80f, 0.62f, 0.20f}, 0},
                 {AV_FILE_FLAG_2, {0.62f, 0.14f, 0.12f}, 1},
                 {AV_FILE_FLAG_3, {0.20f, 0.48f, 0.22f}, 2},
                 {AV_FILE_FLAG_4, {0.16f, 0.34f, 0.62f}, 3}};
    SdfModel pole;
    pole.Add(SdfRoundCone(ZUp(0, 0, -4), ZUp(0, 0, 72), 1.1f, 0.8f));
    pole.Add(SdfEllipsoid(ZUp(0, 0, 74), {1.5f, 1.5f, 3}), 0.2f);
    const Mesh wood =
        MeshMakeRigid(pole, {{-3, -3, -79}, {3, 3, 5}},
                      {.cellSize = 0.7f,
                       .maxTriangles = 60,
                       .width = 32,
                       .height = 64,
                       .painter = [](const SurfacePoint & point) {
                           return LayerColors{-point.position.z > 71.5f ? MetalColor(point, GOLD)
                                                                        : WoodColor(point, WOOD, VEC_UP)};
                       }});
    for (const auto & flag : FLAGS) {
        ModelFile model(flag.file);
        model.AddTexturedMesh(wood, FINISH_PLAIN);
        const u32 cloth = model.AddTexture(ImagePaint(64, 64, [&](f32 u, f32 v) {
            const f32 firstStripeU = 0.5f - 0.09f * (static_cast<f32>(flag.stripes) - 1),
                      stripePosition = (u - firstStripeU) / 0.18f;
            const f32 stripeWeight =
                flag.stripes && stripePosition > -0.5f &&
                        stripePosition < static_cast<f32>(flag.stripes) - 0.5f
                    ? SmoothStep(0.30f, 0.24f, std::fabs(std::remainder(stripePosition, 1.0f))) *
                          SmoothBand(v, 0.22f, 0.78f, 0.03f)
                    : 0;
            const f32 discWeight =
                flag.stripes ? 0 : SmoothStep(0.26f, 0.23f, std::hypot(u - 0.5f, v - 0.5f));
            return Mix(flag.color, Color{0.93f, 0.90f, 0.82f}, std::max(stripeWeight, discWeight)) *
                   (0.86f + 0.2f * Noise({u * 50, v * 50, 0}));
        }));
        model.AddCloth(
            {.columns = 8,
             .rows = 6,
             .bone = 0,
             .material = model.AddMaterial(
                 {.blend = GR_TEXOP_LOAD, .sortOrder = GR_SORT_DEFAULT, .isLit = true, .color = MDL_NONE},
                 {{.texture = cloth, .blit = MDL_NONE, .op = GR_TEXOP_LOAD}}),
             // The cloth hangs from its first row: the pole.
             .position = [](f32 u, f32 v) { return ZUp(1 + 34 * v, 0, 70 - 25 * u); },
             .uv = [](f32 u, f32 v) { return Coord2f{v, u}; },
             .stiffness = 16});
        SequencesWrite({{.id = AV_SEQ_FIRST, .seconds = 1, .keys = {{{}}}}}, &model.file);
        model.Write();
    }
}

// Emotes of achievements: sparks in many colours. Several ids share an effect.
void WriteAchievementEffects() {
    constexpr u32 SMALL[] = {143808, 143811, 151825, 157995, 345363},
                  GREAT[] = {344776, 344787, 344798, 344801, 344804, 344807,
                             344810, 344813, 344816, 344819, 344822, 344825};
    constexpr Glow COLORS[] = {GOLDEN, BLUE, GREEN, RED, ICE};
    for (u32 i = 0; i < std::size(SMALL); ++i) {
        Effect feat(SMALL[i], 2, AV_ATTACH_CHEST);
        feat.AddSparks(COLORS[i], {60, 2.2f, 1, 50, 3, {0, 0, -50}, {0, 0, 80}, 0, 0.7f, ZUp(0, 0, 20)}),
            feat.AddLight(COLORS[i].middleColor, 30, 0, 0.3f, 1.4f, ZUp(0, 0, 24));
        feat.Write();
    }
    Effect great(GREAT[0], 3, AV_ATTACH_CHEST);
    for (u32 i = 0; i < 4; ++i) {
        const f32 index = static_cast<f32>(i), angle = index * 1.57f;
        great.AddSparks(COLORS[i], {46,
                                    3,
                                    1.1f,
                                    90,
                                    2,
                                    {},
                                    {0, 0, 60},
                                    0.2f + 0.45f * index,
                                    0.27f + 0.45f * index,
                                    ZUp(26 * std::sin(angle), 26 * std::cos(angle), 62 + 9 * index)});
        great.AddLight(COLORS[i].middleColor, 36, 0.18f + 0.45f * index, 0.24f + 0.45f * index,
                       0.7f + 0.45f * index, ZUp(26 * std::sin(angle), 26 * std::cos(angle), 62 + 9 * index));
    }
    great.Write();
    for (u32 i = 1; i < std::size(GREAT); ++i) ContentLink(GREAT[i], GREAT[0]);
    for (const u32 fileId : {352171u, 352174u}) ContentLink(fileId, GREAT[0]);
}

// An arrow in the right hand while the bow is drawn.
void WriteArrowInHand() {
    ModelFile model(AV_FILE_ARROW_IN_HAND);
    SdfModel arrow;
    arrow.Add(SdfRoundCone({0, -4, 0}, {0, 30, 0}, 0.3f, 0.3f));
    arrow.Add(SdfRoundCone({0, 29.5f, 0}, {0, 33.5f, 0}, 0.95f, 0.1f));
    Mesh mesh = MeshMakeRigid(
        arrow, {{-2, -6, -2}, {2, 35, 2}},
        {.cellSize = 0.3f,
         .maxTriangles = 50,
         .width = 32,
         .height = 32,
         .painter = [](const SurfacePoint & point) {  // steel tip, feathers, wooden shaft
             return LayerColors{point.position.y > 29  ? MetalColor(point, STEEL)
                                : point.position.y < 1 ? ClothColor(point, {0.74f, 0.70f, 0.62f})
                                                       : WoodColor(point, WOOD * 1.2f, VEC_FRONT)};
         }});
    // Points towards the bow, in the coordinates of the hand at rest.
    const Rotation rotation =
        RotationBetween(VEC_FRONT, {0, 0, 1}, Normalize({0.655f, -0.3f, 0.69f}), VEC_FRONT);
    for (MeshVertex & v : mesh.vertices) v.position = rotation * v.position, v.normal = rotation * v.normal;
    model.AddTexturedMesh(mesh, FINISH_PLAIN);
    model.file.header.attachKey = AV_ATTACH_HAND_RIGHT;
    SequencesWrite({{.id = AV_SEQ_FIRST, .seconds = 1, .keys = {{{}}}}}, &model.file);
    model.Write();
}

}  // namespace

void ContentWriteAll() {
    ContentSetDownloadTime(DOWNLOAD_IN_BACKGROUND);
    WriteHits(), WriteDamageAndHealing(), WriteLevelUp(), WriteInterrupt(), WriteStrike();
    WriteBlasts(), WriteDustClouds(), WriteEmberRain();
    WriteCastLights(), WriteSchoolSigns(), WriteJolt(), WriteBlessings(), WriteRitual(), WriteAura(),
        WriteBolt();
    WriteTargetCursor(), WriteDropEffects(), WriteStepDust(), WriteSplash(), WriteWake();
    WriteMarkers(), WriteFlags(), WriteAchievementEffects(), WriteArrowInHand();
}
