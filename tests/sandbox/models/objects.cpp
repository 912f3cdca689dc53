// Monsters, props, gadgets and effects in the engine: sequences and attach points that the game requires, and contact sheets.
#include "base/rtl/owner.h"
#include "engine/model/mdlfile.h"
#include "sandbox/content/creatures/files.h"
#include "sandbox/content/effects/files.h"
#include "sandbox/content/objects/files.h"
#include "sandbox/content/people/files.h"
#include "sheet.h"

class ObjectModelTest : public ContactSheetTest {
protected:
    ObjectModelTest() : ContactSheetTest({200, 200}) {}

    static constexpr u32 MONSTERS[] = {CREATURE_WOLF, CREATURE_SPIDER, CREATURE_HOUND,
                                       CREATURE_BOAR, MONSTER_BRUTE,   MONSTER_SKELETON};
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

    // Returns the height in world units that a cell needs to show the complete model.
    static f32 GetCellHeight(HModel model) {
        const ModelCylinder all = ModelGetAxisBounds(model, 0);
        return std::max({all.top - all.bottom, all.radius * 1.5f, 6.0f}) * 1.15f;
    }
    void DrawModels(const char * name, u32 columns, std::initializer_list<u32> files) {
        BeginSheet(columns, (static_cast<u32>(files.size()) + columns - 1) / columns);
        for (const u32 file : files) {
            const HModel model = Load(file);
            ModelAnimate(model, 0.3f);
            DrawCell(model, GetCellHeight(model), {-0.6f, 1, -0.45f});
            HandleClose(model);
        }
        WriteSheet(name);
    }
};

TEST_F(ObjectModelTest, MonstersHaveCombatSequencesAndSounds) {
    for (const u32 file : MONSTERS) {
        SCOPED_TRACE(file);
        const HModel monster = Load(file);
        for (const u32 base : {AV_SEQ_IDLE, AV_SEQ_COMBAT_IDLE, AV_SEQ_WALK, AV_SEQ_RUN, AV_SEQ_FLINCH,
                               AV_SEQ_KNOCKED_DOWN, AV_SEQ_LIE, AV_SEQ_GET_UP})
            GetSequenceIndex(monster, AvSeqKey(base, 'u'));
        const f32 hitTime = GetExecuteTime(monster, AvSeqKey(AV_SEQ_ATTACK, 'u'));
        EXPECT_TRUE(hitTime > 0.3f && hitTime < 0.7f) << hitTime;
        TArray<Coord3f> faces;
        ModelGetAttachPoints(monster, AV_ATTACH_PORTRAIT, &faces, nullptr);
        EXPECT_EQ(faces.Count(), 1u);
        for (const u32 key : {AV_ATTACH_CHEST, AV_ATTACH_HEAD, AV_ATTACH_GROUND})
            GetAttachPoint(monster, key);
        const f32 headHeight = GetAttachPoint(monster, AV_ATTACH_HEAD).z;
        ModelSeqPlay(monster, AvSeqKey(AV_SEQ_DIE, 'u'), MODEL_PLAY_NO_BLEND | MODEL_PLAY_ONCE);
        ModelAnimate(monster, 10);
        EXPECT_GT(GetAttachPoint(monster, AV_ATTACH_HEAD).z, headHeight * 0.7f)
            << "the dead monster is still upright";
        TArray<u32> sounds;
        for (const u32 key : AV_SOUND_PAINS) ModelGetSoundFiles(monster, key, &sounds);
        EXPECT_EQ(sounds.Count(), std::size(AV_SOUND_PAINS));
        HandleClose(monster);
    }
}

// The flinch is layered over the current sequence with full weight. It must not move the feet.
TEST_F(ObjectModelTest, FlinchDoesNotStopFeet) {
    constexpr u32 FEET[] = {AV_ATTACH_FOOT_RIGHT, AV_ATTACH_FOOT_LEFT};
    std::vector<u32> bodies = {BodyFileId(MALE), BodyFileId(FEMALE)};
    bodies.insert(bodies.end(), std::begin(MONSTERS), std::end(MONSTERS));
    for (const u32 file : bodies) {
        const HModel flinchingModel = Load(file), runningModel = Load(file);
        for (const HModel body : {flinchingModel, runningModel})
            ModelSeqPlay(body, AvSeqKey(AV_SEQ_RUN, 'u'), MODEL_PLAY_NO_BLEND);
        ModelSeqPlayLayered(flinchingModel, GetSequenceIndex(flinchingModel, AvSeqKey(AV_SEQ_FLINCH, 'u')),
                            0.05f, 0.2f, 0.5f);
        for (u32 i = 0; i < 10; ++i) {
            for (const HModel body : {flinchingModel, runningModel}) ModelAnimate(body, 0.02f);
            for (const u32 foot : FEET)
                EXPECT_LT(
                    MathLengthSq3(GetAttachPoint(flinchingModel, foot) - GetAttachPoint(runningModel, foot)),
                    1)
                    << file << ' ' << i;
        }
        for (const HModel body : {flinchingModel, runningModel}) HandleClose(body);
    }
}

TEST_F(ObjectModelTest, GadgetsItemsAndProjectilesHaveSequences) {
    for (const u32 file : {GADGET_CHEST, GADGET_PORTCULLIS, GADGET_LEVER, GADGET_CATAPULT}) {
        const HModel gadget = Load(file);
        GetSequenceIndex(gadget, AV_SEQ_GADGET_IDLE);
        EXPECT_GT(GetExecuteTime(gadget, AV_SEQ_GADGET_ACTIVATE), 0) << file;
        if (file == GADGET_CATAPULT) {
            EXPECT_GT(GetExecuteTime(gadget, AV_SEQ_GADGET_LAUNCH), 0);
            GetAttachPoint(gadget, AV_ATTACH_GADGET_LAUNCH);
        }
        HandleClose(gadget);
    }
    static constexpr u32 GROUND_ITEMS[] = {ITEM_POUCH, ITEM_COINS, ITEM_BOTTLE, WeaponFileId(27),
                                           WeaponFileId(24)};
    for (const u32 file : GROUND_ITEMS) {
        const HModel item = Load(file);
        ModelSeqPlay(item, AV_SEQ_ITEM, MODEL_PLAY_NO_BLEND);
        ModelAnimate(item, 0);
        GetSequenceIndex(item, AV_SEQ_ITEM);
        HandleClose(item);
    }
    for (const u32 file : {PROJECTILE_ARROW, PROJECTILE_FIRE, PROJECTILE_STONE, PROJECTILE_GLEAM}) {
        const HModel projectile = Load(file);
        GetSequenceIndex(projectile, AV_SEQ_PROJECTILE);
        HandleClose(projectile);
    }
}

// Characters must have the attach point that an effect requests.
TEST_F(ObjectModelTest, EffectsAttachToCharacters) {
    const HModel character = Load(BodyFileId(MALE));
    for (const u32 file : EFFECTS) {
        const HModel effect = Load(file);
        GetSequenceIndex(effect, AV_SEQ_FIRST);
        const u32 key = ModelGetAttachKey(effect);
        if (key && key != AV_ATTACH_BOTH_HANDS) GetAttachPoint(character, key);
        EXPECT_TRUE(key || !(ModelGetFlags(effect) & MDL_FLAG_BEAM))
            << file << " is a beam without an attach point";
        HandleClose(effect);
    }
    for (const u32 file :
         {u32{AV_FILE_DAMAGE}, u32{AV_FILE_HEAL}, u32{AV_FILE_LEVEL_UP}, u32{EFFECT_BLESS}}) {
        const HModel effect = Load(file);
        EXPECT_TRUE(ModelGetFileFlags(effect) & MDL_FILE_FOLLOWS_AGENT)
            << file << " does not follow its agent";
        HandleClose(effect);
    }
    HandleClose(character);
}

TEST_F(ObjectModelTest, RendersProps) {
    DrawModels("models_things", 7,
               {PROP_OAK,         PROP_PINE,        PROP_BUSH,        PROP_ROCK,      PROP_HOUSE,
                PROP_TOWER,       PROP_WALL,        PROP_FENCE,       PROP_WELL,      PROP_STALL,
                PROP_BANNER,      PROP_CAMPFIRE,    PROP_BRIDGE,      PROP_BARREL,    PROP_CRATE,
                PROP_LANTERN,     PROP_GRASS,       PROP_FLOWERS,     GADGET_CHEST,   GADGET_PORTCULLIS,
                GADGET_LEVER,     GADGET_CATAPULT,  ITEM_POUCH,       ITEM_COINS,     ITEM_BOTTLE,
                PROJECTILE_ARROW, PROJECTILE_FIRE,  PROJECTILE_STONE, PROP_STONE,     PROP_BANNER_SUN,
                PROP_BANNER_PEAK, PROP_BANNER_REED, PROP_BANNER_WAVE, PROP_QUAY_GOLD, PROP_COTTON,
                PROP_RUIN,        PROP_GATEWAY,     PROP_PINE_SNOW,   PROP_ROCK_SNOW, PROP_HOUSE_SNOW,
                PROP_TOWER_SNOW,  PROP_WALL_SNOW,   PROP_ELM,         PROP_BIRCH,     PROP_BRACKEN,
                PROP_MOOR_GRASS,  PROP_GORSE});
}

// Characters keep a distance from the obstacle's outline, but not more than half their width.
TEST_F(ObjectModelTest, HousesDoNotProjectIntoPeopleBesideThem) {
    static constexpr u32 HOUSES[] = {
        PROP_HOUSE,         PROP_HOUSE_OCHRE,  PROP_HOUSE_GREY,   PROP_HOUSE_LOW,   PROP_HOUSE_BOARDS,
        PROP_HOUSE_WING,    PROP_HOUSE_NARROW, PROP_HOUSE_SHED,   PROP_HOUSE_SNOW,  PROP_HOUSE_FORT,
        PROP_HOUSE_COTTAGE, PROP_HOUSE_LODGE,  PROP_HOUSE_GOLD,   PROP_HOUSE_WHITE, PROP_HOUSE_STAIR,
        PROP_HOUSE_ARCADE,  PROP_HOUSE_GABLE,  PROP_HOUSE_LOGGIA, PROP_HOUSE_TWINS, PROP_HOUSE_YARD};
    constexpr f32 DOORSTEP_HEIGHT = 6, PERSON_HEIGHT = 73, MIN_DISTANCE = 9;
    BeginSheet(6, 4);
    for (const u32 id : HOUSES) {
        const HModel model = Load(id);
        DrawCell(model, 330, {-0.3f, 1, -0.35f});
        HandleClose(model);
        HandleOwner<HFile> stored(FileOpenId(id, FILE_OPEN_READ));
        u32 bytes;
        const void * data = FileLock(stored, &bytes);
        MdlFile file;
        ASSERT_EQ(MdlFileRead(bytes, data, &file), nullptr);
        FileUnlock(stored, data);
        Coord2f obstacle = {};
        for (const MdlOutlinePoint & point : file.outline)
            obstacle = {std::max(obstacle.x, point.position.x), std::max(obstacle.y, point.position.y)};
        const u8 * vertex = file.vertices.Data();
        for (const MdlMesh & mesh : file.meshes)
            for (u32 i = 0; i < mesh.vertexCount; ++i, vertex += GrFvfGetStride(mesh.fvf)) {
                const Coord3f position = MemLoad<Coord3f>(vertex);
                if (-position.z < DOORSTEP_HEIGHT || -position.z > PERSON_HEIGHT) continue;
                EXPECT_LT(std::fabs(position.x), obstacle.x - MIN_DISTANCE)
                    << id << " at height " << -position.z;
                EXPECT_LT(std::fabs(position.y), obstacle.y - MIN_DISTANCE)
                    << id << " at height " << -position.z;
            }
    }
    WriteSheet("models_houses");
}

// Renders each model in full detail and in a lower level of detail, at a larger size than in the game.
TEST_F(ObjectModelTest, LevelsOfDetailAreSimilar) {
    static constexpr u32 FILES[] = {PROP_OAK,    PROP_PINE,    PROP_HOUSE,       PROP_TOWER,
                                    PROP_BRIDGE, GADGET_CHEST, MONSTER_SKELETON, CREATURE_WOLF,
                                    PROP_BUSH,   PROP_STALL,   MONSTER_BRUTE,    PROP_LANTERN,
                                    PROP_ELM,    PROP_BIRCH,   PROP_STONE,       PROP_ROCK};
    constexpr u32 SIDE = 200,
                  MAX_DIFFERENT_PIXELS =
                      SIDE * SIDE / 12;  // needed for leaves: other models differ by some hundred pixels
    BeginSheet(8, std::size(FILES) / 4);
    for (const u32 file : FILES) {
        const HModel model = Load(file);
        for (const f32 distanceFactor : {1.0f, LOD_DISTANCE_FACTOR})
            DrawCell(model, GetCellHeight(model), {-0.6f, 1, -0.45f}, distanceFactor);
        HandleClose(model);
    }
    WriteSheet("models_afar");
    for (u32 i = 0; i < std::size(FILES); ++i)
        EXPECT_LT(CountDifferentPixels(2 * i, 2 * i + 1), MAX_DIFFERENT_PIXELS) << FILES[i];
}

// Most of a stall seen from above is its awning, a thin sheet with white stripes.
TEST_F(ObjectModelTest, ThinSheetsAreLitOnTheirVisibleSide) {
    constexpr u32 SIDE = 200, MIN_BRIGHTNESS = 0x60;
    BeginSheet(1, 1);
    const HModel stall = Load(PROP_STALL);
    DrawCell(stall, GetCellHeight(stall), {0, 0.1f, -1});
    HandleClose(stall);
    WriteSheet("models_awning");
    u32 brightPixels = 0;
    for (u32 pixel = 0; pixel < SIDE * SIDE; ++pixel)
        brightPixels += (Pixel(0, pixel % SIDE, pixel / SIDE) >> 8 & 0xFF) > MIN_BRIGHTNESS;
    EXPECT_GT(brightPixels, SIDE * SIDE / 10);
}

// Smaller mipmap levels mix the boughs' texels with the holes between them, which must not make the tree transparent.
TEST_F(ObjectModelTest, PineKeepsBoughsAtDistance) {
    constexpr f32 FAR_SCALE = 4;
    BeginSheet(2, 1);
    const HModel pine = Load(PROP_PINE);
    for (const f32 scale : {1.0f, FAR_SCALE}) DrawCell(pine, GetCellHeight(pine) * scale, {-0.6f, 1, -0.1f});
    HandleClose(pine);
    WriteSheet("models_firs");
    EXPECT_GT(CountCoveredPixels(1) * FAR_SCALE * FAR_SCALE, CountCoveredPixels(0) * 0.8f);
}

TEST_F(ObjectModelTest, RendersMonsters) {  // six sequences at four times each
    static constexpr u32 SEQUENCES[] = {AV_SEQ_IDLE,   AV_SEQ_WALK,   AV_SEQ_RUN,
                                        AV_SEQ_ATTACK, AV_SEQ_FLINCH, AV_SEQ_DIE};
    BeginSheet(12, 2 * std::size(MONSTERS));
    for (const u32 file : MONSTERS) {
        const HModel monster = Load(file);
        const f32 size = GetCellHeight(monster);
        for (const u32 sequence : SEQUENCES)
            for (u32 i = 0; i < 4; ++i) {
                const u32 index = GetSequenceIndex(monster, AvSeqKey(sequence, 'u'));
                ModelSeqPlayIndex(monster, index, MODEL_PLAY_NO_BLEND | MODEL_PLAY_ONCE);
                ModelAnimate(monster, ModelSeqGetInfo(monster, index).seconds * static_cast<f32>(i) / 3.01f);
                DrawCell(monster, size, {-0.9f, 0.7f, -0.25f});
            }
        HandleClose(monster);
    }
    WriteSheet("models_beasts");
}

TEST_F(ObjectModelTest, RendersEffects) {  // at four times each
    BeginSheet(16, std::size(EFFECTS) / 4);
    for (const u32 file : EFFECTS) {
        const HModel effect = Load(file);
        if (ModelGetFlags(effect) & MDL_FLAG_BEAM) {
            ModelSetParam(effect, MODEL_PARAM_BEAM_START, {{-40, 0, -20, 0}});
            ModelSetParam(effect, MODEL_PARAM_BEAM_END, {{40, 0, -50, 0}});
        }
        const f32 seconds = ModelSeqGetInfo(effect, GetSequenceIndex(effect, AV_SEQ_FIRST)).seconds;
        for (u32 i = 0; i < 4; ++i) {
            for (u32 step = 0; step < 8; ++step) ModelAnimate(effect, seconds / 34);
            DrawCell(effect, 80);
        }
        HandleClose(effect);
    }
    WriteSheet("models_effects");
}
