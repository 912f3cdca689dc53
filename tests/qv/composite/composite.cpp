// Composites: appearance, equipment, invalid data from other players, files that arrive late, icons and tabards.
#include "engine/gr/img/grimage.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/char/chcli.h"
#include "qv/composite/cps.h"
#include "qv/const/constchar.h"
#include "qv/const/constcolor.h"
#include "qv/const/constcomposite.h"
#include "qv/const/constguild.h"
#include "qv/const/constitem.h"
#include "qv/guild/gldcli.h"
#include "qv/item/itcli.h"
#include "testlib/contenttest.h"
#include <map>
#include <random>

// Fake data of the server
static std::map<u32, ItemData> s_items;
static std::map<u32, CharClass> s_classes;
ItemData ItemCliGetData(u32 item) { return s_items[item]; }
const CharClass * CharCliClassGetData(u32 id) { return s_classes.contains(id) ? &s_classes[id] : nullptr; }

static u32 MakeAppearance(std::initializer_list<std::pair<CharAppearance, u32>> slots) {
    u32 appearance = 0;
    for (const auto & [slot, value] : slots) appearance |= CharCliAppearanceMakeSlot(slot, value);
    return appearance;
}

class CompositeTest : public ContentTest {
protected:
    CompositeTest() : ContentTest({1600, 700}) {}

    void SetUp() override {
        s_items = {{1, {.file = 127, .type = 27, .flags = ITEM_COMPOSITE}},
                   {2, {.file = 3005240, .type = 24, .color = 5, .flags = ITEM_DYEABLE}},
                   {3, {.file = 6, .color = 6, .flags = ITEM_COMPOSITE | ITEM_DYEABLE}},
                   {4, {.file = 4000000000, .flags = ITEM_COMPOSITE}}};
        s_classes.clear();
        ContentTest::SetUp();
        CpsInitialize();
    }
    void TearDown() override {
        for (const HComposite composite : m_composites) HandleClose(composite);
        CpsShutdown();
        ContentTest::TearDown();
    }
    HCompositePlayer CreatePerson(u32 appearance, const Coord3f & position = {}) {
        HModel model;
        const HCompositePlayer person = CpsCreatePlayer(appearance, position, &model);
        Keep(model);
        m_composites.push_back(person);
        return person;
    }
    void EquipItems(HCompositePlayer person, std::initializer_list<u32> composites, u32 color) {
        for (const u32 id : composites) CpsSetItem(person, id, color, CPS_MATERIAL_DEFAULT);
    }
    bool HasDyeablePart(HComposite composite,
                        CpsPart part) {  // whether the part has a texture that can be dyed
        const HModel model = CpsGetModel(composite);
        HGrTexture texture, fileTexture;
        const bool isDyeable = ModelGetBlitTexture(model, MODEL_BLIT_DYE, &texture, &fileTexture, part);
        HandleCloseSafe(texture);
        HandleCloseSafe(fileTexture);
        HandleClose(model);
        return isDyeable;
    }

    std::vector<HComposite> m_composites;
};

static const GuildTabard TABARD = {0x98, 0x3C, 0xFE, 3, 1, 3, 0};

TEST_F(CompositeTest, AppearanceFollowsPackedValues) {
    const HCompositePlayer first = CreatePerson(0, {250, 0, 0});  // the default appearance
    const HCompositePlayer plate = CreatePerson(
        MakeAppearance({{CHAR_APPEARANCE_HAIR_STYLE, 2}, {CHAR_APPEARANCE_SKIN_COLOR, 5}}), {185, 0, 0});
    const HCompositePlayer robe = CreatePerson(
        MakeAppearance(
            {{CHAR_APPEARANCE_SEX, 1}, {CHAR_APPEARANCE_FACE, 3}, {CHAR_APPEARANCE_HAIR_COLOR, 3}}),
        {120, 0, 0});
    const HCompositePlayer small =
        CreatePerson(MakeAppearance({{CHAR_APPEARANCE_HEIGHT, 8}, {CHAR_APPEARANCE_RACE, 1}}), {55, 0, 0});
    const HCompositePlayer tall = CreatePerson(
        MakeAppearance({{CHAR_APPEARANCE_SEX, 1}, {CHAR_APPEARANCE_HEIGHT, 7}, {CHAR_APPEARANCE_RACE, 2}}),
        {0, 0, 0});
    const HCompositePlayer guild = CreatePerson(MakeAppearance({{CHAR_APPEARANCE_FACE, 1}}), {-65, 0, 0});
    const HCompositePlayer team = CreatePerson(MakeAppearance({{CHAR_APPEARANCE_SEX, 1}}), {-130, 0, 0});
    EquipItems(plate, {6, 7, 8, 9, 10}, 6);
    CpsSetSlotItem(plate, CPS_SLOT_MAIN_HAND, 1, 0);
    CpsSetSlotItem(plate, CPS_SLOT_OFF_HAND, 2, 0);
    EquipItems(robe, {11, 12, 13, 14, 15, 126}, 0x57);
    EquipItems(small, {1, 2, 3, 4}, 4);
    EquipItems(tall, {6, 7, 8, 9, 200, 201}, 12);
    EquipItems(guild, {1, 2, 3, 4}, 9);
    EquipItems(team, {6, 7, 8, 9}, 9);
    CpsSetTabard(guild, &TABARD, 0);
    CpsSetTabard(team, &TABARD, 1);
    for (const HCompositePlayer back : {guild, team}) {
        const HModel model = CpsGetModel(back);
        ModelSetPositionForward(model, {back == guild ? -65.0f : -130.0f, 0, 0}, {0, -1, 0});
        HandleClose(model);
    }
    s_classes[7] = {.id = 7, .profession = PROFESSION_BANNERLING};
    HModel villager;
    m_composites.push_back(CpsCreateMonsterById(3, 7, {-195, 0, 0}, &villager, nullptr));
    Keep(villager);
    SetCamera({30, 330, -70}, {30, 0, -36});
    for (u32 i = 0; i < 20; ++i) Animate(1.0f / 30);
    RenderImage("composites");

    const HCompositePlayer all[] = {first, plate, robe, small, tall, guild, team};
    for (const HCompositePlayer person : all)
        CpsSetPartMask(person, 1u << CPS_PART_FACE | 1u << CPS_PART_HAIR);
    SetCamera({-5, 130, -74}, {-5, 0, -64});
    Animate(0);
    RenderImage("composites_heads");
}

// Random values, as other players could send them, always create a character and leak no handles.
TEST_F(CompositeTest, InvalidValuesLeakNothing) {
    std::mt19937 random(TestSeed());
    u32 initialHandleCount = 0;
    for (u32 round = 0; round < 40; ++round) {
        HModel model;
        f32 scale;
        const u32 appearance = static_cast<u32>(random());
        const HCompositePlayer person = CpsCreatePlayer(appearance, {}, &model, &scale);
        EXPECT_GE(scale, 0.88f);
        EXPECT_LE(scale, 1.105f);
        for (u32 i = 0; i < 12; ++i) {
            const GuildTabard tabard = {
                static_cast<u32>(random()), static_cast<u32>(random()), ~0u, static_cast<u32>(random()),
                static_cast<u32>(random()), static_cast<u32>(random()), 0};
            switch (random() % 7) {
            case 0:
                CpsSetItem(person, static_cast<u32>(random()) % 4000, static_cast<u32>(random()), 0);
                break;
            case 1:
                CpsSetSlotItem(person, static_cast<u32>(random()) % CPS_SLOTS, static_cast<u32>(random()) % 6,
                               0);
                break;
            case 2: CpsSetTabard(person, &tabard, static_cast<u32>(random()) % 9); break;
            case 3: CpsClearItems(person); break;
            case 4: CpsSetPartMask(person, static_cast<u32>(random())); break;
            case 5: CpsUpdateAppearance(person, static_cast<u32>(random()), &scale); break;
            default: ModelAnimate(model, 0.1f, &renderables); renderables.Clear();
            }
        }
        HandleClose(model);
        HandleClose(person);
        CpsReleaseCaches();
        ModelShutdown();
        if (!round) initialHandleCount = HandleCount();
        ASSERT_EQ(HandleCount(), initialHandleCount) << round;
    }
}

TEST_F(CompositeTest, AppearanceChangesInPlaceExceptForAnotherBody) {
    const HCompositePlayer person = CreatePerson(MakeAppearance({{CHAR_APPEARANCE_PROFESSION, 2}}));
    CpsSetItem(person, 6, 3, 7);
    const HModel model = CpsGetModel(person);
    f32 scale = 0;
    EXPECT_TRUE(CpsUpdateAppearance(
        person,
        MakeAppearance(
            {{CHAR_APPEARANCE_PROFESSION, 2}, {CHAR_APPEARANCE_HEIGHT, 8}, {CHAR_APPEARANCE_FACE, 3}}),
        &scale));
    EXPECT_FLOAT_EQ(scale, 0.88f);
    EXPECT_FLOAT_EQ(ModelGetScale(model), 0.88f);
    EXPECT_TRUE(HasDyeablePart(person, CPS_PART_TORSO));
    for (const auto & [slot, value] :
         {std::pair{CHAR_APPEARANCE_PROFESSION, 3u}, {CHAR_APPEARANCE_RACE, 1u}, {CHAR_APPEARANCE_SEX, 1u}})
        EXPECT_FALSE(CpsUpdateAppearance(
            person,
            MakeAppearance(
                {{CHAR_APPEARANCE_PROFESSION, slot == CHAR_APPEARANCE_PROFESSION ? 0 : 2u}, {slot, value}}),
            &scale));
    HandleClose(model);

    CpsSetDefaultPlayer(person);
    CpsSummary summary;
    CpsGetSummary(nullptr, &summary);
    ASSERT_EQ(summary.itemCount, 1u);
    EXPECT_EQ(summary.items[0].compositeId, 6u);
    EXPECT_EQ(summary.items[0].color, 3u);
    EXPECT_EQ(summary.items[0].material, 7u);
    CpsSetDefaultPlayer(nullptr);
}

TEST_F(CompositeTest, SummaryListsOnlyVisibleItems) {
    constexpr u32 ROBE = 200, CIRCLET = 201;
    const HCompositePlayer person = CreatePerson(0);
    EquipItems(person, {1, 2, 3, 4, 5, ROBE, CIRCLET}, 3);
    CpsSummary summary;
    CpsGetSummary(person, &summary);
    ASSERT_EQ(summary.itemCount, 2u) << "covered items must not be listed";
    EXPECT_EQ(summary.items[0].compositeId, ROBE);
    EXPECT_EQ(summary.items[1].compositeId, CIRCLET);
}

// Items in the wrong slot are invisible.
TEST_F(CompositeTest, ItemsAreVisibleOnlyInTheirSlots) {
    const HCompositePlayer person = CreatePerson(0);
    EXPECT_FALSE(HasDyeablePart(person, CPS_PART_TORSO));
    CpsSetSlotItem(person, CPS_SLOT_LEGS, 3, 0);  // a breastplate
    EXPECT_FALSE(HasDyeablePart(person, CPS_PART_LEGS));
    CpsSetSlotItem(person, CPS_SLOT_TORSO, 3, 0);
    EXPECT_TRUE(HasDyeablePart(person, CPS_PART_TORSO));
    EXPECT_EQ(CpsGetSlotItem(person, CPS_SLOT_TORSO), 3u);
    CpsSetSlotItem(person, CPS_SLOT_TORSO, 4, 0);  // an unknown composite
    EXPECT_FALSE(HasDyeablePart(person, CPS_PART_TORSO));

    CpsSetSlotItem(person, CPS_SLOT_OFF_HAND, 2, 0);
    const HModel shield = CpsGetSlotModel(person, CPS_SLOT_OFF_HAND);
    ASSERT_NE(shield, nullptr);
    EXPECT_TRUE(ModelIsLoaded(shield));
    HandleClose(shield);
    EXPECT_EQ(CpsGetSlotModel(person, CPS_SLOT_MAIN_HAND), nullptr);

    constexpr u32 DAGGERS = 132;
    const HCompositePlayer other = CreatePerson(0);
    CpsSetItem(other, DAGGERS, 0, 0);
    for (const CpsSlot hand : {CPS_SLOT_MAIN_HAND, CPS_SLOT_OFF_HAND}) {
        const HModel dagger = CpsGetSlotModel(other, hand);
        ASSERT_NE(dagger, nullptr) << "a pair needs a model per hand";
        EXPECT_TRUE(ModelIsLoaded(dagger));
        HandleClose(dagger);
    }

    const HComposite monster = CpsCreateMonster(3000010, 0, {});
    CpsSetSlotItem(monster, CPS_SLOT_TORSO, 3, 0);  // monsters wear no clothes
    EXPECT_EQ(CpsGetSlotItem(monster, CPS_SLOT_TORSO), 0u);
    HandleClose(monster);
}

TEST_F(CompositeTest, HatsReplaceOnlyHairThatPiercesThem) {
    constexpr u32 CROP = 0, SPIKES = 4, HOOD = 5, CIRCLET = 15, STRAW_HAT = 41;
    const HCompositePlayer person = CreatePerson(0);
    SetCamera({0, -60, -76}, {0, 0, -66});
    const auto render = [&](u32 hairStyle, u32 headgear, u32 partMask = ~0u) {
        f32 scale;
        CpsUpdateAppearance(person, MakeAppearance({{CHAR_APPEARANCE_HAIR_STYLE, hairStyle}}), &scale);
        CpsSetItem(person, headgear, 0, 0);
        CpsSetPartMask(person, partMask);
        Animate(0);
        RenderImage("composites_hat");
        return pixels;
    };
    struct {
        u32 hairStyle, headgear;
        bool isHairVisible;
    } constexpr CASES[] = {{CROP, HOOD, false}, {SPIKES, CIRCLET, true}, {SPIKES, STRAW_HAT, true}};
    for (const auto & [hairStyle, headgear, isHairVisible] : CASES)
        EXPECT_EQ(render(hairStyle, headgear, ~(1u << CPS_PART_HAIR)) != render(hairStyle, headgear),
                  isHairVisible)
            << "hair " << hairStyle << ", headgear " << headgear;
    EXPECT_NE(render(SPIKES, CIRCLET), render(CROP, CIRCLET));
    EXPECT_EQ(render(SPIKES, STRAW_HAT), render(CROP, STRAW_HAT)) << "spikes pierce the hat";
}

TEST_F(CompositeTest, EqualDyesShareOneTexture) {
    const auto getTexture = [this](u32 color) {
        const HCompositePlayer person = CreatePerson(0);
        EquipItems(person, {6}, color);
        const HModel model = CpsGetModel(person);
        HGrTexture texture, fileTexture;
        EXPECT_TRUE(ModelGetBlitTexture(model, MODEL_BLIT_DYE, &texture, &fileTexture, CPS_PART_TORSO));
        const void * textureObject = texture->object;
        for (HandleRec * handle : std::initializer_list<HandleRec *>{texture, fileTexture, model})
            HandleClose(handle);
        return textureObject;
    };
    const void * const red = getTexture(6);
    EXPECT_NE(getTexture(5), red);
    EXPECT_EQ(getTexture(6), red);
}

// The breastplate is missing from the archive at first.
TEST_F(CompositeTest, ClothesAppearWhenTheirFileArrives) {
    constexpr u32 BREASTPLATE = 3003200;
    const HFile file = FileOpenId(BREASTPLATE, FILE_OPEN_READ);
    u32 bytes;
    const void * const data = FileLock(file, &bytes);
    const std::string content(static_cast<const char *>(data), bytes);
    FileUnlock(file, data);
    HandleClose(file);
    ASSERT_TRUE(FileDelete(nullptr, BREASTPLATE));

    const HCompositePlayer person = CreatePerson(0);
    CpsSetItem(person, 6, 0, 0);
    EXPECT_FALSE(HasDyeablePart(person, CPS_PART_TORSO));
    CpsUpdate(1);
    EXPECT_FALSE(HasDyeablePart(person, CPS_PART_TORSO));
    const HFile restoredFile = FileOpenId(BREASTPLATE, FILE_OPEN_WRITE);
    ASSERT_TRUE(FileWrite(restoredFile, content.data(), bytes));
    HandleClose(restoredFile);
    CpsUpdate(1);
    EXPECT_TRUE(HasDyeablePart(person, CPS_PART_TORSO));
}

// --- Icons and tabards --------------------------------------------------------------------------------

static void SaveTexture(HGrTexture sheet, const std::filesystem::path & path, const char * name) {
    ASSERT_TRUE(GrTextureSave(sheet, ToProgramPath(path.string()).c_str()));
    const HFile file = FileOpen(ToProgramPath(path.string()).c_str(), FILE_OPEN_READ);
    u32 bytes, levels;
    GrFormat format;
    const void * data = FileLock(file, &bytes);
    ImgBits image;
    Coord2u dims;
    ASSERT_TRUE(GrImageDecode(data, bytes, &image, nullptr, &format, &dims, &levels));
    FileUnlock(file, data);
    HandleClose(file);
    ASSERT_EQ(format, GR_FORMAT_ARGB8888);
    TestWriteImage(name, reinterpret_cast<const u32 *>(image[0]), dims.x, dims.y);
    GrImageFree(image);
}

TEST_F(CompositeTest, IconsAndTabardsAreDrawn) {
    const HGrTexture sheet = GrTextureCreateBlank(GR_FORMAT_ARGB8888, {1024, 1024}, 0, 0);
    const auto addToSheet = [&](HGrTexture texture, u32 x, u32 y) {
        GrTextureBlt(sheet, {x, y}, texture, GR_BLT_ALPHA_BLEND);
        HandleClose(texture);
    };
    GrTextureAdjustColor(sheet, {.brightness = 0.35f});
    GrTextureLimitModifications(false);
    u32 count = 0;
    for (u32 id = 1; id < CPS_COMPOSITES; ++id) {
        if (!CpsItemIsValid(id)) continue;
        for (const u32 color : {0u, 6u, 12u}) {
            s_items[9] = {
                .file = id, .color = static_cast<u16>(color), .flags = ITEM_COMPOSITE | ITEM_DYEABLE};
            addToSheet(CpsCreateItemIcon(9), count % 16 * 64, count / 16 * 64);
            ++count;
        }
    }
    for (u32 i = 0; i < 16; ++i) {
        const GuildTabard tabard = {
            i * 16 + 8, (i * 5 & 15) << 4 | 12, (i * 7 & 15) << 4 | 14, i % GUILD_PATTERNS, i * 5, i * 11, 0};
        const HGrTexture texture = CpsCreateEmblemTexture();
        CpsPaintEmblem(texture, i > 13 ? i - 13 : 0, i == 15 ? nullptr : &tabard);
        addToSheet(texture, i % 4 * 256, 512 + i / 4 * 128);
    }
    DrawFrame();
    GrDeviceEndFrame(device);
    GrTextureLimitModifications(true);
    SaveTexture(sheet, m_folder.File("sheet.dds"), "composites_icons");
    HandleClose(sheet);
}
