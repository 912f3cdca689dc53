// People put together from what others say of them: how they look, what they wear, and what happens when that is wrong
// or still on its way.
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
#include "testlib/contentstage.h"
#include <map>
#include <random>

// The server's words, as the test wants them.
static std::map<u32, ItemData> s_items;
static std::map<u32, CharClass> s_classes;
ItemData ItemCliGetData(u32 item) { return s_items[item]; }
const CharClass * CharCliClassGetData(u32 id) { return s_classes.contains(id) ? &s_classes[id] : nullptr; }

static u32 WordOf(std::initializer_list<std::pair<CharAppearance, u32>> slots) {
    u32 appearance = 0;
    for (const auto & [slot, value] : slots) appearance |= CharCliAppearanceMakeSlot(slot, value);
    return appearance;
}

class Composites : public ContentTest {
protected:
    Composites() : ContentTest({1600, 700}) {}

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
    HCompositePlayer Person(u32 appearance, const Coord3f & at = {}) {
        HModel model;
        const HCompositePlayer person = CpsCreatePlayer(appearance, at, &model, nullptr);
        Keep(model);
        m_composites.push_back(person);
        return person;
    }
    void Dress(HCompositePlayer person, std::initializer_list<u32> composites, u32 color) {
        for (const u32 id : composites) CpsSetItem(person, id, color, CPS_MATERIAL_DEFAULT);
    }
    bool Shows(HComposite composite, CpsPart part) {  // something is there to be dyed
        const HModel model = CpsGetModel(composite);
        HGrTexture own, file;
        const bool shows = ModelGetBlitTexture(model, MODEL_BLIT_DYE, &own, &file, part);
        HandleCloseSafe(own);
        HandleCloseSafe(file);
        HandleClose(model);
        return shows;
    }

    std::vector<HComposite> m_composites;
};

static const GuildTabard TABARD = {0x98, 0x3C, 0xFE, 3, 1, 3, 0};

TEST_F(Composites, LookAsOthersSay) {
    const HCompositePlayer first = Person(0, {250, 0, 0});  // as he was made
    const HCompositePlayer plate =
        Person(WordOf({{CHAR_APPEARANCE_HAIR_STYLE, 2}, {CHAR_APPEARANCE_SKIN_COLOR, 5}}), {185, 0, 0});
    const HCompositePlayer robe =
        Person(WordOf({{CHAR_APPEARANCE_SEX, 1}, {CHAR_APPEARANCE_FACE, 3}, {CHAR_APPEARANCE_HAIR_COLOR, 3}}),
               {120, 0, 0});
    const HCompositePlayer small =
        Person(WordOf({{CHAR_APPEARANCE_HEIGHT, 8}, {CHAR_APPEARANCE_RACE, 1}}), {55, 0, 0});
    const HCompositePlayer tall =
        Person(WordOf({{CHAR_APPEARANCE_SEX, 1}, {CHAR_APPEARANCE_HEIGHT, 7}, {CHAR_APPEARANCE_RACE, 2}}),
               {0, 0, 0});
    const HCompositePlayer guild = Person(WordOf({{CHAR_APPEARANCE_FACE, 1}}), {-65, 0, 0});
    const HCompositePlayer team = Person(WordOf({{CHAR_APPEARANCE_SEX, 1}}), {-130, 0, 0});
    Dress(plate, {6, 7, 8, 9, 10}, 6);
    CpsSetSlotItem(plate, CPS_SLOT_MAIN_HAND, 1, 0);
    CpsSetSlotItem(plate, CPS_SLOT_OFF_HAND, 2, 0);
    Dress(robe, {11, 12, 13, 14, 15, 126}, 0x57);
    Dress(small, {1, 2, 3, 4}, 4);
    Dress(tall, {6, 7, 8, 9, 200, 201}, 12);
    Dress(guild, {1, 2, 3, 4}, 9);
    Dress(team, {6, 7, 8, 9}, 9);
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
    Look({30, 330, -70}, {30, 0, -36});
    for (u32 i = 0; i < 20; ++i) Animate(1.0f / 30);
    Picture("composites");

    const HCompositePlayer all[] = {first, plate, robe, small, tall, guild, team};
    for (const HCompositePlayer person : all)
        CpsSetPartMask(person, 1u << CPS_PART_FACE | 1u << CPS_PART_HAIR);
    Look({-5, 130, -74}, {-5, 0, -64});
    Animate(0);
    Picture("composites_heads");
}

// Every word that a server or another player can send gives somebody, and the handles go with him.
TEST_F(Composites, TakesAnything) {
    std::mt19937 random(TestSeed());
    u32 before = 0;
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
            default: ModelAnimate(model, 0.1f, &renderables, 0); renderables.Clear();
            }
        }
        HandleClose(model);
        HandleClose(person);
        CpsReleaseCaches();
        ModelShutdown();
        if (!round) before = HandleCount();
        ASSERT_EQ(HandleCount(), before) << round;
    }
}

TEST_F(Composites, ChangeInPlaceUnlessTheBodyIsAnother) {
    const HCompositePlayer person = Person(WordOf({{CHAR_APPEARANCE_PROFESSION, 2}}));
    CpsSetItem(person, 6, 3, 7);
    const HModel model = CpsGetModel(person);
    f32 scale = 0;
    EXPECT_TRUE(CpsUpdateAppearance(
        person,
        WordOf({{CHAR_APPEARANCE_PROFESSION, 2}, {CHAR_APPEARANCE_HEIGHT, 8}, {CHAR_APPEARANCE_FACE, 3}}),
        &scale));
    EXPECT_FLOAT_EQ(scale, 0.88f);
    EXPECT_FLOAT_EQ(ModelGetScale(model), 0.88f);
    EXPECT_TRUE(Shows(person, CPS_PART_TORSO));
    for (const auto & [slot, value] :
         {std::pair{CHAR_APPEARANCE_PROFESSION, 3u}, {CHAR_APPEARANCE_RACE, 1u}, {CHAR_APPEARANCE_SEX, 1u}})
        EXPECT_FALSE(CpsUpdateAppearance(
            person,
            WordOf(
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

TEST_F(Composites, TellWhatIsSeenOfThem) {
    constexpr u32 ROBE = 200, CIRCLET = 201;
    const HCompositePlayer person = Person(0);
    Dress(person, {1, 2, 3, 4, 5, ROBE, CIRCLET}, 3);
    CpsSummary summary;
    CpsGetSummary(person, &summary);
    ASSERT_EQ(summary.itemCount, 2u) << "there is no room for what they cover";
    EXPECT_EQ(summary.items[0].compositeId, ROBE);
    EXPECT_EQ(summary.items[1].compositeId, CIRCLET);
}

// A costume covers clothes, a helmet hair; what another slot is made for is not worn.
TEST_F(Composites, WearWhatTheyHave) {
    const HCompositePlayer person = Person(0);
    EXPECT_FALSE(Shows(person, CPS_PART_TORSO));
    CpsSetSlotItem(person, CPS_SLOT_LEGS, 3, 0);  // a breastplate
    EXPECT_FALSE(Shows(person, CPS_PART_LEGS));
    CpsSetSlotItem(person, CPS_SLOT_TORSO, 3, 0);
    EXPECT_TRUE(Shows(person, CPS_PART_TORSO));
    EXPECT_EQ(CpsGetSlotItem(person, CPS_SLOT_TORSO), 3u);
    CpsSetSlotItem(person, CPS_SLOT_TORSO, 4, 0);  // there is no such composite
    EXPECT_FALSE(Shows(person, CPS_PART_TORSO));

    CpsSetSlotItem(person, CPS_SLOT_OFF_HAND, 2, 0);
    const HModel shield = CpsGetSlotModel(person, CPS_SLOT_OFF_HAND);
    ASSERT_NE(shield, nullptr);
    EXPECT_TRUE(ModelIsLoaded(shield));
    HandleClose(shield);
    EXPECT_EQ(CpsGetSlotModel(person, CPS_SLOT_MAIN_HAND), nullptr);

    constexpr u32 DAGGERS = 132;
    const HCompositePlayer other = Person(0);
    CpsSetItem(other, DAGGERS, 0, 0);
    for (const CpsSlot hand : {CPS_SLOT_MAIN_HAND, CPS_SLOT_OFF_HAND}) {
        const HModel dagger = CpsGetSlotModel(other, hand);
        ASSERT_NE(dagger, nullptr) << "there are two of them";
        EXPECT_TRUE(ModelIsLoaded(dagger));
        HandleClose(dagger);
    }

    const HComposite beast = CpsCreateMonster(3000010, 0, {}, nullptr, nullptr);
    CpsSetSlotItem(beast, CPS_SLOT_TORSO, 3, 0);  // creatures wear nothing
    EXPECT_EQ(CpsGetSlotItem(beast, CPS_SLOT_TORSO), 0u);
    HandleClose(beast);
}

TEST_F(Composites, ShareWhatIsDyedAlike) {
    const auto pictureOf = [this](u32 color) {
        const HCompositePlayer person = Person(0);
        Dress(person, {6}, color);
        const HModel model = CpsGetModel(person);
        HGrTexture own, file;
        EXPECT_TRUE(ModelGetBlitTexture(model, MODEL_BLIT_DYE, &own, &file, CPS_PART_TORSO));
        const void * picture = own->object;
        for (HandleRec * handle : std::initializer_list<HandleRec *>{own, file, model}) HandleClose(handle);
        return picture;
    };
    const void * const red = pictureOf(6);
    EXPECT_NE(pictureOf(5), red);
    EXPECT_EQ(pictureOf(6), red);
}

// The archive lacks a breastplate until it has been fetched.
TEST_F(Composites, PutOnWhatArrives) {
    constexpr u32 BREASTPLATE = 3003200;
    const HFile file = FileOpenId(BREASTPLATE, FILE_OPEN_READ);
    u32 bytes;
    const void * const data = FileLock(file, &bytes);
    const std::string content(static_cast<const char *>(data), bytes);
    FileUnlock(file, data);
    HandleClose(file);
    ASSERT_TRUE(FileDelete(nullptr, BREASTPLATE));

    const HCompositePlayer person = Person(0);
    CpsSetItem(person, 6, 0, 0);
    EXPECT_FALSE(Shows(person, CPS_PART_TORSO));
    CpsUpdate(1);
    EXPECT_FALSE(Shows(person, CPS_PART_TORSO));
    const HFile arrived = FileOpenId(BREASTPLATE, FILE_OPEN_WRITE);
    ASSERT_TRUE(FileWrite(arrived, content.data(), bytes));
    HandleClose(arrived);
    CpsUpdate(1);
    EXPECT_TRUE(Shows(person, CPS_PART_TORSO));
}

// --- Pictures -----------------------------------------------------------------------------------------

static void Save(HGrTexture sheet, const std::filesystem::path & path, const char * name) {
    ASSERT_TRUE(GrTextureSave(sheet, Inside(path.string()).c_str()));
    const HFile file = FileOpen(Inside(path.string()).c_str(), FILE_OPEN_READ);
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

TEST_F(Composites, PicturesOfThingsAndTabards) {
    const HGrTexture sheet = GrTextureCreateBlank(GR_FORMAT_ARGB8888, {1024, 1024}, 0, 0);
    const auto lay = [&](HGrTexture texture, u32 x, u32 y) {
        GrTextureBlt(sheet, {x, y}, texture, GR_BLT_ALPHA_BLEND);
        HandleClose(texture);
    };
    GrTextureAdjustColor(sheet, {.brightness = 0.35f});
    GrTextureSetModificationBudget(false);
    u32 count = 0;
    for (u32 id = 1; id < CPS_COMPOSITES; ++id) {
        if (!CpsItemIsValid(id)) continue;
        for (const u32 color : {0u, 6u, 12u}) {
            s_items[9] = {
                .file = id, .color = static_cast<u16>(color), .flags = ITEM_COMPOSITE | ITEM_DYEABLE};
            lay(CpsCreateItemIcon(9), count % 16 * 64, count / 16 * 64);
            ++count;
        }
    }
    for (u32 i = 0; i < 16; ++i) {
        const GuildTabard tabard = {
            i * 16 + 8, (i * 5 & 15) << 4 | 12, (i * 7 & 15) << 4 | 14, i % GUILD_PATTERNS, i * 5, i * 11, 0};
        const HGrTexture texture = CpsCreateEmblemTexture(true);
        CpsPaintEmblem(texture, true, i > 13 ? i - 13 : 0, i == 15 ? nullptr : &tabard);
        lay(texture, i % 4 * 256, 512 + i / 4 * 128);
    }
    Frame();
    GrDeviceEndFrame(device);
    GrTextureSetModificationBudget(true);
    Save(sheet, m_folder.File("sheet.dds"), "composites_icons");
    HandleClose(sheet);
}
