// Creatures, props, gadgets and effects as the engine shows them: what others count on, and contact sheets.
#include "engine/model/mdlfile.h"
#include "sandbox/content/creatures/files.h"
#include "sandbox/content/effects/files.h"
#include "sandbox/content/people/files.h"
#include "sandbox/content/things/files.h"
#include "sheet.h"

class Things : public ModelSheet {
protected:
    Things() : ModelSheet({200, 200}) {}

    static constexpr u32 BEASTS[] = {CREATURE_WOLF, CREATURE_SPIDER, CREATURE_HOUND, MONSTER_BRUTE,
                                     MONSTER_SKELETON};
    static constexpr u32 EFFECTS[] = {
        AV_FILE_HIT,           AV_FILE_HIT_PARRIED,   AV_FILE_HIT_HEAVY,   AV_FILE_DAMAGE,
        AV_FILE_HEAL,          AV_FILE_LEVEL_UP,      AV_FILE_INTERRUPT,   AV_FILE_DROP_GLOW,
        AV_FILE_APPEAR,        AV_FILE_STATUS_MARKER, AV_FILE_TEAM_OBJECT, AV_FILE_TARGET_CURSOR,
        AV_FILE_ARROW_IN_HAND, AV_FILE_FLAG_1,        AV_FILE_FLAG_2,      AV_FILE_FLAG_3,
        AV_FILE_FLAG_4,        AV_FILE_STEP_EARTH,    AV_FILE_STEP_SAND,   AV_FILE_STEP_SNOW,
        AV_FILE_STEP_ASH,      EFFECT_CAST,           EFFECT_CAST_LONG,    EFFECT_BLESS,
        EFFECT_FLAME,          EFFECT_FROST,          EFFECT_GLARE,        EFFECT_SHADE,
        EFFECT_STRIKE,         EFFECT_BOLT,           EFFECT_AURA,         EFFECT_RITUAL,
        EFFECT_SPLASH,         EFFECT_WAKE,           MARKER_FIRST,        MARKER_FIRST + 23};

    // How tall a cell has to be for the whole of it.
    static f32 SizeOf(HModel model) {
        const ModelCylinder all = ModelGetAxisBounds(model, 0);
        return std::max({all.top - all.bottom, all.radius * 1.5f, 6.0f}) * 1.15f;
    }
    void Show(const char * name, u32 columns, std::initializer_list<u32> files) {
        Begin(columns, (static_cast<u32>(files.size()) + columns - 1) / columns);
        for (const u32 file : files) {
            const HModel model = Load(file);
            ModelAnimate(model, 0.3f, nullptr, 0);
            Cell(model, SizeOf(model), {-0.6f, 1, -0.45f});
            HandleClose(model);
        }
        End(name);
    }
};

TEST_F(Things, BeastsFightAndDie) {
    for (const u32 file : BEASTS) {
        SCOPED_TRACE(file);
        const HModel beast = Load(file);
        for (const u32 base : {AV_SEQ_IDLE, AV_SEQ_COMBAT_IDLE, AV_SEQ_WALK, AV_SEQ_RUN, AV_SEQ_FLINCH,
                               AV_SEQ_KNOCKED_DOWN, AV_SEQ_LIE, AV_SEQ_GET_UP})
            IndexOf(beast, AvSeqKey(base, 'u'));
        const f32 strikes = ExecuteTime(beast, AvSeqKey(AV_SEQ_ATTACK, 'u'));
        EXPECT_TRUE(strikes > 0.3f && strikes < 0.7f) << strikes;
        TArray<Coord3f> faces, streaks;
        ModelGetAttachPoints(beast, AV_ATTACH_PORTRAIT, &faces, nullptr);
        EXPECT_EQ(faces.Count(), 1u);
        for (const u32 key : {AV_ATTACH_CHEST, AV_ATTACH_HEAD, AV_ATTACH_GROUND}) PointOf(beast, key);
        const f32 alive = PointOf(beast, AV_ATTACH_HEAD).z;
        ModelSeqPlay(beast, AvSeqKey(AV_SEQ_DIE, 'u'), MODEL_PLAY_NO_BLEND | MODEL_PLAY_ONCE);
        ModelAnimate(beast, 10, nullptr, 0);
        EXPECT_GT(PointOf(beast, AV_ATTACH_HEAD).z, alive * 0.7f) << "it still stands";
        TArray<u32> sounds;
        for (const u32 key : AV_SOUND_PAINS) ModelGetSoundFiles(beast, key, &sounds);
        EXPECT_EQ(sounds.Count(), std::size(AV_SOUND_PAINS));
        HandleClose(beast);
    }
}

// The wince is laid over all that a body does, with full weight: his feet go on under it.
TEST_F(Things, RunOnWhenTheyAreStruck) {
    constexpr u32 FEET[] = {AV_ATTACH_FOOT_RIGHT, AV_ATTACH_FOOT_LEFT};
    std::vector<u32> bodies = {BodyFileId(MALE), BodyFileId(FEMALE)};
    bodies.insert(bodies.end(), std::begin(BEASTS), std::end(BEASTS));
    for (const u32 file : bodies) {
        const HModel one = Load(file), other = Load(file);
        for (const HModel body : {one, other})
            ModelSeqPlay(body, AvSeqKey(AV_SEQ_RUN, 'u'), MODEL_PLAY_NO_BLEND);
        ModelSeqPlayLayered(one, IndexOf(one, AvSeqKey(AV_SEQ_FLINCH, 'u')), 0.05f, 0.2f, 0.5f);
        for (u32 i = 0; i < 10; ++i) {
            for (const HModel body : {one, other}) ModelAnimate(body, 0.02f, nullptr, 0);
            for (const u32 foot : FEET)
                EXPECT_LT(MathLengthSq3(PointOf(one, foot) - PointOf(other, foot)), 1) << file << ' ' << i;
        }
        for (const HModel body : {one, other}) HandleClose(body);
    }
}

TEST_F(Things, GadgetsItemsAndMissilesWork) {
    for (const u32 file : {GADGET_CHEST, GADGET_GATE, GADGET_LEVER, GADGET_CATAPULT}) {
        const HModel gadget = Load(file);
        IndexOf(gadget, AV_SEQ_GADGET_IDLE);
        EXPECT_GT(ExecuteTime(gadget, AV_SEQ_GADGET_ACTIVATE), 0) << file;
        if (file == GADGET_CATAPULT) {
            EXPECT_GT(ExecuteTime(gadget, AV_SEQ_GADGET_LAUNCH), 0);
            PointOf(gadget, AV_ATTACH_GADGET_LAUNCH);
        }
        HandleClose(gadget);
    }
    static constexpr u32 LYING[] = {ITEM_POUCH, ITEM_COINS, ITEM_BOTTLE, WeaponFileId(27), WeaponFileId(24)};
    for (const u32 file : LYING) {
        const HModel item = Load(file);
        ModelSeqPlay(item, AV_SEQ_ITEM, MODEL_PLAY_NO_BLEND);
        ModelAnimate(item, 0, nullptr, 0);
        IndexOf(item, AV_SEQ_ITEM);
        HandleClose(item);
    }
    for (const u32 file : {PROJECTILE_ARROW, PROJECTILE_FIRE, PROJECTILE_STONE, PROJECTILE_GLEAM}) {
        const HModel missile = Load(file);
        IndexOf(missile, AV_SEQ_PROJECTILE);
        HandleClose(missile);
    }
}

// The chest of the body, or what the effect itself asks for, has to be there to carry it.
TEST_F(Things, EffectsFitTheirBearers) {
    const HModel man = Load(BodyFileId(MALE));
    for (const u32 file : EFFECTS) {
        const HModel effect = Load(file);
        IndexOf(effect, AV_SEQ_FIRST);
        const u32 key = ModelGetAttachKey(effect);
        if (key && key != AV_ATTACH_BOTH_HANDS) PointOf(man, key);
        EXPECT_TRUE(key || !(ModelGetFlags(effect) & MDL_FLAG_BEAM)) << file << " joins nobody";
        HandleClose(effect);
    }
    for (const u32 file :
         {u32{AV_FILE_DAMAGE}, u32{AV_FILE_HEAL}, u32{AV_FILE_LEVEL_UP}, u32{EFFECT_BLESS}}) {
        const HModel effect = Load(file);
        EXPECT_TRUE(ModelGetFileFlags(effect) & MDL_FILE_FOLLOWS_AGENT) << file << " stays behind";
        HandleClose(effect);
    }
    HandleClose(man);
}

TEST_F(Things, Props) {
    Show("models_things", 7,
         {PROP_OAK,         PROP_PINE,        PROP_BUSH,        PROP_ROCK,      PROP_HOUSE,
          PROP_TOWER,       PROP_WALL,        PROP_FENCE,       PROP_WELL,      PROP_STALL,
          PROP_BANNER,      PROP_CAMPFIRE,    PROP_BRIDGE,      PROP_BARREL,    PROP_CRATE,
          PROP_LANTERN,     PROP_GRASS,       PROP_FLOWERS,     GADGET_CHEST,   GADGET_GATE,
          GADGET_LEVER,     GADGET_CATAPULT,  ITEM_POUCH,       ITEM_COINS,     ITEM_BOTTLE,
          PROJECTILE_ARROW, PROJECTILE_FIRE,  PROJECTILE_STONE, PROP_STONE,     PROP_BANNER_SUN,
          PROP_BANNER_PEAK, PROP_BANNER_REED, PROP_BANNER_WAVE, PROP_QUAY_GOLD, PROP_COTTON});
}

// Beside each its coarser self, in more than the size that it is ever seen in.
TEST_F(Things, LookTheSameFromAfar) {
    static constexpr u32 FILES[] = {PROP_OAK,    PROP_PINE,    PROP_HOUSE,       PROP_TOWER,
                                    PROP_BRIDGE, GADGET_CHEST, MONSTER_SKELETON, CREATURE_WOLF,
                                    PROP_BUSH,   PROP_STALL,   MONSTER_BRUTE,    PROP_LANTERN};
    constexpr u32 SIDE = 200, MOST = SIDE * SIDE / 12;  // of leaves; all else differs by some hundred pixels
    Begin(8, std::size(FILES) / 4);
    for (const u32 file : FILES) {
        const HModel model = Load(file);
        for (const f32 afar : {1.0f, AFAR}) Cell(model, SizeOf(model), {-0.6f, 1, -0.45f}, afar);
        HandleClose(model);
    }
    End("models_afar");
    for (u32 i = 0; i < std::size(FILES); ++i) EXPECT_LT(CountDifferent(2 * i, 2 * i + 1), MOST) << FILES[i];
}

// Seen from above, most of a stall is its awning, a sheet with white stripes.
TEST_F(Things, SheetsAreLitOnTheirVisibleSide) {
    constexpr u32 SIDE = 200, BRIGHT = 0x60;
    Begin(1, 1);
    const HModel stall = Load(PROP_STALL);
    Cell(stall, SizeOf(stall), {0, 0.1f, -1});
    HandleClose(stall);
    End("models_awning");
    u32 bright = 0;
    for (u32 at = 0; at < SIDE * SIDE; ++at) bright += (Pixel(0, at % SIDE, at / SIDE) >> 8 & 0xFF) > BRIGHT;
    EXPECT_GT(bright, SIDE * SIDE / 10);
}

// Boughs have holes, and the smaller levels of their picture mix both.
TEST_F(Things, FirsKeepTheirBoughsFromAfar) {
    constexpr f32 TIMES = 4;
    Begin(2, 1);
    const HModel fir = Load(PROP_PINE);
    for (const f32 times : {1.0f, TIMES}) Cell(fir, SizeOf(fir) * times, {-0.6f, 1, -0.1f});
    HandleClose(fir);
    End("models_firs");
    EXPECT_GT(CountCovered(1) * TIMES * TIMES, CountCovered(0) * 0.8f);
}

TEST_F(Things, Beasts) {  // six clips at four moments
    static constexpr u32 CLIPS[] = {AV_SEQ_IDLE,   AV_SEQ_WALK,   AV_SEQ_RUN,
                                    AV_SEQ_ATTACK, AV_SEQ_FLINCH, AV_SEQ_DIE};
    Begin(12, 2 * std::size(BEASTS));
    for (const u32 file : BEASTS) {
        const HModel beast = Load(file);
        const f32 size = SizeOf(beast);
        for (const u32 clip : CLIPS)
            for (u32 i = 0; i < 4; ++i) {
                const u32 index = IndexOf(beast, AvSeqKey(clip, 'u'));
                ModelSeqPlayIndex(beast, index, MODEL_PLAY_NO_BLEND | MODEL_PLAY_ONCE);
                ModelAnimate(beast, ModelSeqGetInfo(beast, index).seconds * static_cast<f32>(i) / 3.01f,
                             nullptr, 0);
                Cell(beast, size, {-0.9f, 0.7f, -0.25f});
            }
        HandleClose(beast);
    }
    End("models_beasts");
}

TEST_F(Things, Effects) {  // at four moments each
    Begin(16, std::size(EFFECTS) / 4);
    for (const u32 file : EFFECTS) {
        const HModel effect = Load(file);
        if (ModelGetFlags(effect) & MDL_FLAG_BEAM) {
            ModelSetParam(effect, MODEL_PARAM_BEAM_START, {{-40, 0, -20, 0}});
            ModelSetParam(effect, MODEL_PARAM_BEAM_END, {{40, 0, -50, 0}});
        }
        const f32 seconds = ModelSeqGetInfo(effect, IndexOf(effect, AV_SEQ_FIRST)).seconds;
        for (u32 i = 0; i < 4; ++i) {
            for (u32 step = 0; step < 8; ++step) ModelAnimate(effect, seconds / 34, nullptr, 0);
            Cell(effect, 80);
        }
        HandleClose(effect);
    }
    End("models_effects");
}
