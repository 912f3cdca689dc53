// Character models in the engine: sequences and attach points that the game requires, plausible movement, and contact sheets.
#include "base/rtl/owner.h"
#include "engine/gr/img/grimage.h"
#include "qv/agentview/char/avanimation.h"
#include "qv/composite/cps.h"
#include "qv/const/constchar.h"
#include "qv/const/constcomposite.h"
#include "qv/const/constitem.h"
#include "sandbox/content/people/files.h"
#include "sandbox/content/people/sequences.h"
#include "sheet.h"
#include <algorithm>
#include <cmath>

class CharacterModelTest : public ContactSheetTest {
protected:
    static constexpr u32 SLOT_FACE = 8, SLOT_HAIR = 9, SLOT_CAPE = 10;

    explicit CharacterModelTest(const Coord2u & cell = {200, 260}) : ContactSheetTest(cell) {}

    static HModel LoadDressed(Sex sex, Outfit outfit, u32 face, u32 hair) {
        static constexpr u32 SKINS[] = {0xFFFFC29A, 0xFFE0A47C, 0xFFFFD0B0, 0xFFB47850, 0xFF7A4C34};
        static constexpr u32 HAIRS[] = {0xFF5A3820, 0xFF302018, 0xFFD8A050, 0xFF888078, 0xFF201810};
        const u32 colors[] = {SKINS[face], HAIRS[hair]};
        const HModel model = Load(BodyFileId(sex));
        const auto setSkin = [&](u32 slot, u32 file) {
            ModelSetSkin(model, slot, ToPath(file).c_str(), 2, colors);
        };
        for (const Piece piece : {TORSO, LEGS, FEET, HANDS})
            setSkin(piece, ClothesFileId(sex, outfit, piece));
        setSkin(SLOT_FACE, FaceFileId(sex, face));
        setSkin(SLOT_HAIR, HairFileId(sex, hair));
        return model;
    }
};

TEST_F(CharacterModelTest, HasRequiredSequencesAndAttachPoints) {
    static constexpr u32 KEYS[] = {AV_ATTACH_CHEST,     AV_ATTACH_HEAD,   AV_ATTACH_HAND_RIGHT,
                                   AV_ATTACH_HAND_LEFT, AV_ATTACH_SHIELD, AV_ATTACH_FOOT_RIGHT,
                                   AV_ATTACH_FOOT_LEFT, AV_ATTACH_GROUND};
    static constexpr u32 SEQUENCES[] = {AV_SEQ_IDLE,
                                        AV_SEQ_IDLE_FIDGET,
                                        AV_SEQ_WALK,
                                        AV_SEQ_RUN,
                                        AV_SEQ_BACK,
                                        AV_SEQ_BACK_LEFT,
                                        AV_SEQ_BACK_RIGHT,
                                        AV_SEQ_SIDE_LEFT,
                                        AV_SEQ_SIDE_RIGHT,
                                        AV_SEQ_TURN_LEFT,
                                        AV_SEQ_TURN_RIGHT,
                                        AV_SEQ_PICK_UP,
                                        AV_SEQ_GET_UP,
                                        AV_SEQ_CAST_SELF_LOOP,
                                        AV_SEQ_CAST_OTHER_LOOP,
                                        AV_SEQ_CAST_SELF,
                                        AV_SEQ_CAST_OTHER,
                                        AV_SEQ_FLINCH,
                                        AV_SEQ_KNOCKED_DOWN,
                                        AV_SEQ_LIE,
                                        AV_SEQ_DIE,
                                        AV_SEQ_SIT,
                                        AV_SEQ_SIT_DOWN,
                                        AV_SEQ_STAND_UP};
    for (const Sex sex : {MALE, FEMALE}) {
        const HModel body = Load(BodyFileId(sex));
        for (const u32 key : KEYS) GetAttachPoint(body, key);
        for (const u32 base : SEQUENCES) GetSequenceIndex(body, AvSeqKey(base, 'u'));
        for (const u32 id : {AV_SEQ_FIRST, AV_SEQ_LIP_SYNC, AV_SEQ_EMOTE_DANCE}) GetSequenceIndex(body, id);
        for (const char letter : {'u', 'w', 'h', 'b', 'c', 'r', 'a'}) {
            GetSequenceIndex(body, AvSeqKey(AV_SEQ_COMBAT_IDLE, letter));
            const f32 hitTime = GetExecuteTime(body, AvSeqKey(AV_SEQ_ATTACK, letter));
            EXPECT_TRUE(hitTime > 0.3f && hitTime < 0.7f) << letter;
        }
        HandleClose(body);
    }
}

TEST_F(CharacterModelTest, HasAttackSequenceForEachWeaponClass) {
    const HModel body = Load(BodyFileId(MALE));
    CAvAnimData * const data = AvAnimDataGet(body, false);
    for (u32 weaponClass = ANIM_CLASS_UNARMED + 1; weaponClass < ANIM_CLASSES; ++weaponClass)
        EXPECT_NE(AvAnimDataResolve(data, static_cast<AvAnimClass>(weaponClass), ANIM_ATTACK).id,
                  AvSeqKey(AV_SEQ_ATTACK, 'u'))
            << weaponClass;
    AvAnimDataRelease(data);
    AvAnimDataShutdown();
    HandleClose(body);
}

// They stand sideways while they aim, but not while they run.
TEST_F(CharacterModelTest, ArchersFaceTheirTargetWhenHit) {
    constexpr f32 AIM_SECONDS = 0.5f, COSINE_45_DEGREES = 0.7071f;
    for (const Sex sex : {MALE, FEMALE})
        for (const AvAnimation action : {ANIM_ATTACK, ANIM_RUN}) {
            const HModel body = Load(BodyFileId(sex));
            CAvAnimData * const data = AvAnimDataGet(body, false);
            ModelSeqPlay(body, AvAnimDataResolve(data, ANIM_CLASS_BOW, action).id, MODEL_PLAY_NO_BLEND);
            ModelAnimate(body, AIM_SECONDS);
            const AvSequence flinch = AvAnimDataResolve(data, ANIM_CLASS_BOW, ANIM_FLINCH);
            ModelSeqPlayLayered(body, static_cast<u32>(flinch.index), 0.05f, 0.2f, 0.5f);
            for (u32 i = 0; i < 10; ++i) {
                ModelAnimate(body, 0.02f);
                TArray<Coord3f> positions, directions;
                ModelGetAttachPoints(body, AV_ATTACH_HEAD, &positions, &directions);
                EXPECT_GT(directions[0].y, COSINE_45_DEGREES) << action << ' ' << i;
            }
            AvAnimDataRelease(data);
            AvAnimDataShutdown();
            HandleClose(body);
        }
}

// A foot on the ground moves backwards relative to the body as fast as the body moves forwards, in each direction.
TEST_F(CharacterModelTest, FeetDoNotSlide) {
    static constexpr f32 STEP = 1.0f / 120, DIAGONAL = 0.70710678f;
    static constexpr struct {
        u32 base;
        f32 speed;
        Coord2f heading;
    } GAITS[] = {{AV_SEQ_WALK, SPEED_WALK, {0, 1}},
                 {AV_SEQ_RUN, SPEED_RUN, {0, 1}},
                 {AV_SEQ_BACK, SPEED_BACK, {0, -1}},
                 {AV_SEQ_SIDE_RIGHT, SPEED_SIDE, {1, 0}},
                 {AV_SEQ_SIDE_LEFT, SPEED_SIDE, {-1, 0}},
                 {AV_SEQ_BACK_LEFT, SPEED_BACK, {-DIAGONAL, -DIAGONAL}},
                 {AV_SEQ_RUN_RIGHT, SPEED_RUN, {DIAGONAL, DIAGONAL}}};
    for (const Sex sex : {MALE, FEMALE}) {
        const HModel body = Load(BodyFileId(sex));
        for (const auto & gait : GAITS) {
            ModelSeqPlay(body, AvSeqKey(gait.base, 'u'), MODEL_PLAY_NO_BLEND);
            for (const u32 foot : {AV_ATTACH_FOOT_RIGHT, AV_ATTACH_FOOT_LEFT}) {
                std::vector<f32> speeds;
                Coord3f previousPosition = GetAttachPoint(body, foot);
                for (u32 i = 0; i < 130; ++i) {
                    ModelAnimate(body, STEP);
                    const Coord3f position = GetAttachPoint(body, foot),
                                  velocity = (position - previousPosition) * (1 / STEP);
                    EXPECT_LT(position.z, 2) << "sinks into the ground";
                    if (position.z > -0.35f && previousPosition.z > -0.35f)
                        speeds.push_back(-velocity.x * gait.heading.x - velocity.y * gait.heading.y);
                    previousPosition = position;
                }
                ASSERT_GT(speeds.size(), 20u);
                std::sort(speeds.begin(), speeds.end());
                EXPECT_NEAR(speeds[speeds.size() / 2], gait.speed, gait.speed * 0.15f)
                    << std::hex << gait.base;
            }
        }
        HandleClose(body);
    }
}

// Loops are seamless, lying and dead characters are flat, and no part sinks into the ground.
TEST_F(CharacterModelTest, SequencesAreSeamlessAndAboveGround) {
    static constexpr u32 POINTS[] = {AV_ATTACH_CHEST,     AV_ATTACH_HEAD,       AV_ATTACH_HAND_RIGHT,
                                     AV_ATTACH_HAND_LEFT, AV_ATTACH_FOOT_RIGHT, AV_ATTACH_FOOT_LEFT};
    const HModel body = Load(BodyFileId(MALE));
    TArray<u32> ids;
    ModelSeqGetIds(body, &ids);
    for (u32 index = 0; index < ids.Count(); ++index) {
        SCOPED_TRACE(testing::Message() << std::hex << ids[index]);
        const f32 seconds = ModelSeqGetInfo(body, index).seconds;
        for (u32 i = 0; i <= 10; ++i) {
            ModelSeqPlayIndex(body, index, MODEL_PLAY_NO_BLEND | MODEL_PLAY_ONCE);
            ModelAnimate(body, seconds * static_cast<f32>(i) / 10);
            for (const u32 key : POINTS)
                EXPECT_LT(GetAttachPoint(body, key).z, 2) << "at " << i << " tenths, point " << key;
        }
        if (ids[index] == AvSeqKey(AV_SEQ_DIE, 'u') || ids[index] == AvSeqKey(AV_SEQ_KNOCKED_DOWN, 'u')) {
            for (const u32 key : POINTS) EXPECT_GT(GetAttachPoint(body, key).z, -12);
            for (const u32 hand : {AV_ATTACH_HAND_RIGHT, AV_ATTACH_HAND_LEFT}) {
                TArray<Coord3f> positions, weaponDirections;
                ModelGetAttachPoints(body, hand, &positions, &weaponDirections);
                EXPECT_NEAR(weaponDirections[0].z, 0, 0.3f) << "the weapon is upright";
            }
        }
    }
    for (const u32 base :
         {AV_SEQ_IDLE, AV_SEQ_WALK, AV_SEQ_RUN, AV_SEQ_COMBAT_IDLE, AV_SEQ_LIE, AV_SEQ_SIT}) {
        const u32 index = GetSequenceIndex(body, AvSeqKey(base, 'u'));
        Coord3f ends[2];
        for (u32 i = 0; i < 2; ++i) {
            ModelSeqPlayIndex(body, index, MODEL_PLAY_NO_BLEND | MODEL_PLAY_ONCE);
            ModelAnimate(body, i ? ModelSeqGetInfo(body, index).seconds : 0);
            ends[i] = GetAttachPoint(body, AV_ATTACH_HAND_RIGHT);
        }
        EXPECT_LT(MathLengthSq3(ends[1] - ends[0]), 0.1f) << std::hex << base;
    }
    HandleClose(body);
}

TEST_F(CharacterModelTest, RendersOutfitsAndWeapons) {
    BeginSheet(8, 4);
    for (const Sex sex : {MALE, FEMALE})
        for (const Coord3f & eye : {Coord3f{-0.35f, 1, -0.1f}, Coord3f{0.5f, -1, -0.2f}})
            for (u32 i = 0; i < 8; ++i) {
                const HModel person =
                    LoadDressed(sex, static_cast<Outfit>(i % OUTFITS), i % FACES, (i + 2) % HAIR_STYLES);
                if (i > 3) {
                    static constexpr u32 WEAPONS[] = {27, 15, 26, 5};
                    const HModel weapon = Load(WeaponFileId(WEAPONS[i - 4]));
                    ModelLink(person, ModelGetAttachKey(weapon), weapon);
                    HandleClose(weapon);
                    ModelSeqPlay(person, AvSeqKey(AV_SEQ_COMBAT_IDLE, "whcb"[i - 4]), MODEL_PLAY_NO_BLEND);
                }
                ModelAnimate(person, 0.2f);
                DrawCell(person, 84, eye);
                HandleClose(person);
            }
    WriteSheet("models_people");
}

// Loads all files of the composites, and renders the undyed starter clothes of each profession, without hats.
TEST_F(CharacterModelTest, CompositeFilesExist) {
    constexpr u32 PROFESSIONS = CHAR_PROFESSIONS - 1, COLORS[] = {0xFFE0A47C, 0xFF302018};
    for (u32 id = 0; id < CPS_COMPOSITES; ++id)
        for (const ConstCompositeFiles & files : {ConstCompositeGet(id).men, ConstCompositeGet(id).women})
            for (const u32 file : files.pieces)
                if (file) HandleClose(Load(file));
    BeginSheet(PROFESSIONS, 2);
    for (const Sex sex : {MALE, FEMALE})
        for (u32 profession = 1; profession <= PROFESSIONS; ++profession) {
            const HModel person = LoadDressed(sex, LEATHER, 1, 2);
            for (const ConstStarterType type : STARTER_CLOTHES) {
                u32 dye;
                const ConstComposite & piece =
                    ConstCompositeGet(ConstItemGetStarter(1, profession, type, &dye));
                const u32 file = (sex == MALE ? piece.men : piece.women).pieces[0];
                ModelSetSkin(person, type - STARTER_TORSO, ToPath(file).c_str(), 2, COLORS);
            }
            DrawCell(person, 84, {-0.2f, 1, 0});
            HandleClose(person);
        }
    WriteSheet("models_professions");
}

// With white and with black hair, in full detail and as at a distance.
TEST_F(CharacterModelTest, BeardsHaveHairColour) {
    constexpr u32 SKIN = 0xFFE0A47C, HAIRS[] = {0xFFF0ECE4, 0xFF201810}, SHAVEN[] = {0, 2, 4};
    constexpr f32 HEAD_HEIGHT = 18, HEAD_Z = 60;  // above the feet
    BeginSheet(4, FACES);
    for (u32 face = 0; face < FACES; ++face) {
        for (const u32 hair : HAIRS) {
            const u32 colors[] = {SKIN, hair};
            const HModel man = Load(BodyFileId(MALE));
            ModelSetSkin(man, SLOT_FACE, ToPath(FaceFileId(MALE, face)).c_str(), 2, colors);
            ModelSetPositionDefault(man, {0, 0, HEAD_Z});
            for (const f32 distanceFactor : {1.0f, LOD_DISTANCE_FACTOR * 10})
                DrawCell(man, HEAD_HEIGHT, {-0.5f, 1, -0.12f}, distanceFactor);
            HandleClose(man);
        }
        const bool isShaven = std::count(std::begin(SHAVEN), std::end(SHAVEN), face);
        for (const u32 cell : {4 * face, 4 * face + 1})
            EXPECT_EQ(CountDifferentPixels(cell, cell + 2) < 1000, isShaven) << cell;
    }
    WriteSheet("models_beards");
}

// Those who sit have their skirt on the ground, not below it.
TEST_F(CharacterModelTest, RendersSkirtsInMotion) {
    constexpr u32 TIMES_PER_SEQUENCE = 8, COLORS[] = {0xFFE0A47C, 0xFF302018};
    constexpr u32 ROWS_TO_GROUND = 246, MAX_PIXELS_BELOW = 400;
    constexpr Trade TRADES_WITH_SKIRTS[] = {TRADES, ASHES, STORMS, FRINGES,
                                            LETTERS};  // TRADES: an ordinary robe
    BeginSheet(2 * TIMES_PER_SEQUENCE + 1, std::size(TRADES_WITH_SKIRTS) * SEXES);
    u32 sittingCell = 2 * TIMES_PER_SEQUENCE;
    for (const Trade trade : TRADES_WITH_SKIRTS)
        for (const Sex sex : {MALE, FEMALE}) {
            const HModel person = LoadDressed(sex, ROBE, 1, 2);
            for (const Piece piece : {TORSO, LEGS})
                if (trade != TRADES)
                    ModelSetSkin(person, piece, ToPath(TradeClothesFileId(sex, trade, piece)).c_str(), 2,
                                 COLORS);
            for (const u32 gait : {AV_SEQ_WALK, AV_SEQ_RUN}) {
                const u32 index = GetSequenceIndex(person, AvSeqKey(gait, 'u'));
                const f32 seconds = ModelSeqGetInfo(person, index).seconds;
                for (u32 i = 0; i < TIMES_PER_SEQUENCE; ++i) {
                    ModelSeqPlayIndex(person, index, MODEL_PLAY_NO_BLEND | MODEL_PLAY_ONCE);
                    ModelAnimate(person, seconds * static_cast<f32>(i) / TIMES_PER_SEQUENCE);
                    DrawCell(person, 84, {1, 0.4f, -0.1f});
                }
            }
            ModelSeqPlay(person, AvSeqKey(AV_SEQ_SIT, 'u'), MODEL_PLAY_NO_BLEND);
            ModelAnimate(person, 0);
            DrawCell(person, 84, {1, 0, 0});
            u32 pixelsBelowGround = 0;
            for (u32 y = ROWS_TO_GROUND; y < 260; ++y)
                for (u32 x = 0; x < 200; ++x) pixelsBelowGround += Pixel(sittingCell, x, y) != BACKGROUND;
            EXPECT_LT(pixelsBelowGround, MAX_PIXELS_BELOW) << "cell " << sittingCell;
            sittingCell += 2 * TIMES_PER_SEQUENCE + 1;
            HandleClose(person);
        }
    WriteSheet("models_skirts");
}

// Renders long skirts from four sides in all standing poses, without boots and with high ones.
TEST_F(CharacterModelTest, SkirtsCoverHighBoots) {
    constexpr u32 COLORS[] = {0xFFE0A47C, 0xFF302018}, ROWS_ABOVE_HEM = 211, MAX_PIXELS = 5;
    constexpr Coord3f EYES[] = {{0, 1, 0}, {1, 0, 0}, {0, -1, 0}, {-1, 0, 0}};
    for (const Sex sex : {MALE, FEMALE}) {
        const HModel person = LoadDressed(sex, ROBE, 1, 2), barefoot = LoadDressed(sex, ROBE, 1, 2);
        ModelSetSkin(person, FEET, ToPath(ClothesFileId(sex, LEATHER, FEET)).c_str(), 2, COLORS);
        ModelSetSkin(barefoot, FEET, ToPath(ClothesFileId(sex, BARE, FEET)).c_str(), 2, COLORS);
        std::vector<u32> poses;
        for (const char letter : {'u', 's', 'c'}) {
            u32 count = 0, first = 0;
            ASSERT_TRUE(ModelSeqGetRange(person, AvSeqKey(AV_SEQ_IDLE, letter), &count, &first));
            for (u32 i = 0; i < count; ++i) poses.push_back(first + i);
        }
        BeginSheet(2 * static_cast<u32>(std::size(EYES)), static_cast<u32>(poses.size()));
        u32 cell = 0;
        for (const u32 pose : poses)
            for (const Coord3f & eye : EYES) {
                for (const HModel model : {barefoot, person}) {
                    ModelSeqPlayIndex(model, pose, MODEL_PLAY_NO_BLEND | MODEL_PLAY_ONCE);
                    ModelAnimate(model, ModelSeqGetInfo(model, pose).seconds / 2);
                    DrawCell(model, 84, eye);
                }
                u32 visiblePixels = 0;
                for (u32 y = 0; y < ROWS_ABOVE_HEM; ++y)
                    for (u32 x = 0; x < 200; ++x) visiblePixels += Pixel(cell, x, y) != Pixel(cell + 1, x, y);
                EXPECT_LE(visiblePixels, MAX_PIXELS) << "sex " << sex << ", cell " << cell + 1;
                cell += 2;
            }
        WriteSheet(sex ? "models_skirts_women" : "models_skirts_men");
        for (const HModel model : {person, barefoot}) HandleClose(model);
    }
}

// Renders an archer from the left, in the first row with an arrow, in the second without.
TEST_F(CharacterModelTest, ArrowPointsForwards) {
    constexpr u32 BOW = 5, TIMES_PER_SEQUENCE = 8, DRAWN_CELL = 3, MIDDLE = 100;
    BeginSheet(TIMES_PER_SEQUENCE, 2);
    for (const bool hasArrow : {true, false}) {
        const HModel archer = LoadDressed(FEMALE, LEATHER, 1, 2), bow = Load(WeaponFileId(BOW)),
                     arrow = Load(AV_FILE_ARROW_IN_HAND);
        ModelLink(archer, ModelGetAttachKey(bow), bow);
        if (hasArrow) ModelLink(archer, ModelGetAttachKey(arrow), arrow);
        const u32 shot = GetSequenceIndex(archer, AvSeqKey(AV_SEQ_ATTACK, 'b'));
        for (u32 i = 0; i < TIMES_PER_SEQUENCE; ++i) {
            ModelSeqPlayIndex(archer, shot, MODEL_PLAY_NO_BLEND | MODEL_PLAY_ONCE);
            ModelAnimate(archer, 0.18f * static_cast<f32>(i));
            DrawCell(archer, 84, {1, -0.2f, -0.1f});
        }
        for (const HModel model : {archer, bow, arrow}) HandleClose(model);
    }
    WriteSheet("models_archers");
    u32 pixelsBehindHand = 0, pixelsAheadOfHand = 0;  // pixels of the arrow
    for (u32 y = 0; y < 260; ++y)
        for (u32 x = 0; x < 200; ++x)
            if (Pixel(DRAWN_CELL, x, y) != Pixel(DRAWN_CELL + TIMES_PER_SEQUENCE, x, y))
                ++(x < MIDDLE ? pixelsBehindHand : pixelsAheadOfHand);
    EXPECT_GT(pixelsAheadOfHand, 20u);
    EXPECT_GT(pixelsAheadOfHand, pixelsBehindHand * 3) << "pixels behind the hand";
}

class FaceRenderTest : public CharacterModelTest {
protected:
    static constexpr Coord2u CELL = {300, 340};

    FaceRenderTest() : CharacterModelTest(CELL) {}

    HGrLight AddLight(HGrLightZone zone, const Coord3f & direction, u32 color, f32 intensity, u32 ambient = 0,
                      f32 ambientIntensity = 0) {
        const HGrLight light = GrLightCreateInZone(zone, GR_LIGHT_DIRECTIONAL, color, intensity);
        GrLightSetDirection(light, MathNormalizeCopy(direction), GR_WORLD_SPACE);
        GrLightSetColorSecondary(light, ambient, ambientIntensity);
        return light;
    }
};

// From the front, obliquely and from the side, in daylight and in the light of character creation.
TEST_F(FaceRenderTest, RendersFaces) {
    constexpr f32 HEAD = 13, ABOVE[] = {61, 58.5f};
    const HandleOwner<HGrLightZone> zones[] = {
        HandleOwner<HGrLightZone>(GrLightZoneCreate(GR_LIGHT_ZONE_EXCLUSIVE)),
        HandleOwner<HGrLightZone>(GrLightZoneCreate(GR_LIGHT_ZONE_EXCLUSIVE))};
    const HandleOwner<HGrLight> lights[] = {
        HandleOwner<HGrLight>(AddLight(zones[0], {-0.6f, -0.5f, 0.62f}, 0xFFFFF0D8, 0.9f, 0xFFB8CCF2, 0.72f)),
        HandleOwner<HGrLight>(
            AddLight(zones[1], {-0.263263f, -0.801802f, -0.177177f}, 0xFF5792B7, 1.1f, 0xFF8B552B, 1)),
        HandleOwner<HGrLight>(AddLight(zones[1], {0.5195122f, 0.8090923f, 0.2747301f}, 0xFF464950, 1.24f))};
    constexpr u32 SKINS[] = {0xFFF2D6C2, 0xFFDDB294, 0xFFB98563, 0xFF84573C, 0xFFE9C5AB};
    constexpr u32 HAIRS[] = {0xFF4A2F1B, 0xFF2A1D14, 0xFFCF9A3E, 0xFF2A1D14, 0xFF8C3A1C};
    for (const Sex sex : {MALE, FEMALE}) {
        BeginSheet(6, FACES);
        for (u32 face = 0; face < FACES; ++face) {
            const HModel person = LoadDressed(sex, sex ? ROBE : LEATHER, face, face);
            const u32 colors[] = {SKINS[face], HAIRS[face]};
            for (const auto & [slot, file] :
                 {std::pair{SLOT_FACE, FaceFileId(sex, face)}, {SLOT_HAIR, HairFileId(sex, face)}})
                ModelSetSkin(person, slot, ToPath(file).c_str(), 2, colors);
            ModelSetPositionDefault(person, {0, 0, ABOVE[sex]});
            for (const auto & zone : zones) {
                GrLightZoneSetCurrent(zone);
                for (const Coord3f & eye : {Coord3f{0, 1, 0}, Coord3f{-0.7f, 1, -0.1f}, Coord3f{1, 0.15f, 0}})
                    DrawCell(person, HEAD, eye);
            }
            GrLightZoneResetCurrent();
            HandleClose(person);
        }
        WriteSheet(sex ? "models_faces_women" : "models_faces_men");
    }
}

// Renders each character in three levels of detail.
TEST_F(CharacterModelTest, LevelsOfDetailAreSimilar) {
    constexpr u32 MAX_DIFFERENT_PIXELS = 900;  // at a larger size than in the game
    BeginSheet(9, 3);
    for (u32 i = 0; i < 9; ++i) {
        const HModel person = LoadDressed(i % 2 ? FEMALE : MALE, static_cast<Outfit>(i % OUTFITS), i % FACES,
                                          (i + 2) % HAIR_STYLES);
        ModelSeqPlay(person, AV_SEQ_EMOTE_DANCE, MODEL_PLAY_NO_BLEND);
        ModelAnimate(person, 0.4f);
        for (const f32 distanceFactor : {1.0f, LOD_DISTANCE_FACTOR, LOD_DISTANCE_FACTOR * 2})
            DrawCell(person, 84, {0.5f, 1, -0.2f}, distanceFactor);
        HandleClose(person);
        EXPECT_LT(CountDifferentPixels(3 * i, 3 * i + 1), MAX_DIFFERENT_PIXELS) << i;
        EXPECT_LT(CountDifferentPixels(3 * i, 3 * i + 2), MAX_DIFFERENT_PIXELS * 2) << i;
    }
    WriteSheet("models_people_afar");
}

TEST_F(CharacterModelTest, RendersAllSequences) {  // at eight times each
    const HModel person = LoadDressed(FEMALE, LEATHER, 1, 3);
    TArray<u32> ids;
    ModelSeqGetIds(person, &ids);
    BeginSheet(16, (ids.Count() + 1) / 2);
    for (u32 index = 0; index < ids.Count(); ++index)
        for (u32 i = 0; i < 8; ++i) {
            ModelSeqPlayIndex(person, index, MODEL_PLAY_NO_BLEND | MODEL_PLAY_ONCE);
            ModelAnimate(person, ModelSeqGetInfo(person, index).seconds * static_cast<f32>(i) / 7.01f);
            DrawCell(person, 92, {-0.9f, 0.6f, -0.15f});
        }
    WriteSheet("models_clips");
    HandleClose(person);
}

// Capes hang down in each sequence. When the character bends down, the cape lies on the back.
TEST_F(CharacterModelTest, CapesHangDown) {
    static constexpr u32 CLIPS[] = {AvSeqKey(AV_SEQ_PICK_UP, 'u'),  AvSeqKey(AV_SEQ_IDLE, 'u'),
                                    AvSeqKey(AV_SEQ_RUN, 'u'),      AvSeqKey(AV_SEQ_FLINCH, 'u'),
                                    AvSeqKey(AV_SEQ_SIT_DOWN, 'u'), AvSeqKey(AV_SEQ_ATTACK, 'w')};
    constexpr u32 TIMES_PER_SEQUENCE = 12, COLORS[] = {0xFFFFFFFF, 0xFFFFFFFF};
    constexpr f32 STEP = 1.0f / 60, MAX_RADIUS = 36;  // around the feet; the cape is 47 long
    BeginSheet(TIMES_PER_SEQUENCE, 2 * ArrayLength(CLIPS));
    for (const Sex sex : {MALE, FEMALE})
        for (const u32 clip : CLIPS) {
            const HModel person = LoadDressed(sex, sex ? ROBE : LEATHER, 1, 2);
            ModelSetSkin(person, SLOT_CAPE, ToPath(CapeFileId(sex)).c_str(), 2, COLORS);
            TArray<HGrModel> renderables;
            const auto animate = [&](u32 steps) {
                for (; steps; --steps) {
                    renderables.Clear();
                    ModelAnimate(person, STEP, &renderables);
                }
            };
            animate(90);
            ModelSeqPlay(person, clip, MODEL_PLAY_ONCE);
            for (u32 i = 0; i < TIMES_PER_SEQUENCE; ++i) {
                animate(6);
                DrawCell(person, 92, {-0.8f, -0.7f, -0.2f});
                if (clip == CLIPS[0])
                    EXPECT_LT(GrModelsGetExtent(renderables.Count(), renderables.Data(), {0, 0}).radius,
                              MAX_RADIUS)
                        << i;
            }
            HandleClose(person);
        }
    WriteSheet("models_capes");
}

// The character turns around and attacks or casts a spell, at normal and at low frame rates. It wears nothing else.
TEST_F(CharacterModelTest, CapeStaysOnBack) {
    constexpr u32 COLORS[] = {0xFFFFFFFF, 0xFFFFFFFF};
    constexpr f32 HALF_TURN = 3.1415927f, TURN_SECONDS = 0.25f, MAX_RADIUS = 34;
    for (const f32 frameSeconds : {1.0f / 60, 1.0f / 6})
        for (const u32 clip : {AvSeqKey(AV_SEQ_ATTACK, 'c'), AvSeqKey(AV_SEQ_ATTACK, 'w'),
                               AvSeqKey(AV_SEQ_CAST_OTHER, 'u'), AvSeqKey(AV_SEQ_COMBAT_IDLE, 'c')}) {
            const HModel person = Load(BodyFileId(FEMALE));
            ModelSetSkin(person, SLOT_CAPE, ToPath(CapeFileId(FEMALE)).c_str(), 2, COLORS);
            const auto animate = [&](f32 angle) {
                TArray<HGrModel> renderables;
                ModelSetPositionForward(person, {}, {std::sin(angle), std::cos(angle), 0});
                ModelAnimate(person, frameSeconds, &renderables);
                return GrModelsGetExtent(renderables.Count(), renderables.Data(), {0, 0}).radius;
            };
            ModelSeqPlay(person, AvSeqKey(AV_SEQ_COMBAT_IDLE, 'c'), 0);
            for (f32 seconds = 0; seconds < 1.5f; seconds += frameSeconds) animate(0);
            ModelSeqPlay(person, clip, MODEL_PLAY_ONCE);
            for (f32 seconds = 0; seconds < 1.5f; seconds += frameSeconds)
                EXPECT_LT(animate(HALF_TURN * std::min(seconds / TURN_SECONDS, 1.0f)), MAX_RADIUS)
                    << std::hex << clip << " at " << seconds << " s, frames of " << frameSeconds << " s";
            HandleClose(person);
        }
}

// In icons of staffs and wands, the glow is added to the wood and does not cover it.
TEST_F(CharacterModelTest, GlowDoesNotHideWoodInIcons) {
    constexpr u32 STAFF = 26, WAND = 22, OPAQUE = 0xF0, MIN_VISIBLE_RED = 0x28;
    for (const u32 type : {STAFF, WAND}) {
        const HandleOwner<HFile> file(
            FileOpenArchiveId(nullptr, WeaponFileId(type), CPS_ICON_STREAM, FILE_OPEN_READ));
        u32 bytes, levels, visibleTexels = 0, opaqueTexels = 0;
        const void * data = FileLock(file, &bytes);
        ImgBits image;
        GrFormat format;
        Coord2u dims;
        ASSERT_TRUE(GrImageDecode(data, bytes, &image, nullptr, &format, &dims, &levels));
        FileUnlock(file, data);
        ASSERT_EQ(format, GR_FORMAT_ARGB8888);
        for (u32 i = 0; i < dims.x * dims.y; ++i) {
            const u32 texel = MemLoad<u32>(image[0] + 4 * i);
            if (texel >> 24 < OPAQUE) continue;
            ++opaqueTexels;
            visibleTexels += (texel >> 16 & 0xFF) > MIN_VISIBLE_RED;
        }
        GrImageFree(image);
        EXPECT_GT(visibleTexels, opaqueTexels / 2) << type;
    }
}
