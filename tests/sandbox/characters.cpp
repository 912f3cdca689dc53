// Renders characters of the sandbox for visual inspection.
#include "qv/agentview/avkeys.h"
#include "sandbox/content/people/files.h"
#include "testlib/contenttest.h"

class CharacterRenderTest : public ContentTest {
protected:
    CharacterRenderTest() : ContentTest({1500, 700}) {}

    HModel LoadCharacter(Sex sex, u32 appearance, Outfit outfit, const Coord3f & at) {
        static constexpr u32 COLORS[] = {0xFFE8C0A0, 0xFF603820};
        const HModel model = Keep(ModelLoad(ToPath(BodyFileId(sex)).c_str(), at));
        u32 slot = 0;
        const auto setSkin = [&](u32 file) { ModelSetSkin(model, slot++, ToPath(file).c_str(), 2, COLORS); };
        setSkin(FaceFileId(sex, appearance));
        setSkin(HairFileId(sex, appearance));
        for (const Piece piece : {TORSO, LEGS, FEET, HANDS}) setSkin(ClothesFileId(sex, outfit, piece));
        return model;
    }
    void AttachWeapon(HModel character, u32 itemType) {
        const HModel weapon = ModelLoad(ToPath(WeaponFileId(itemType)).c_str(), {});
        EXPECT_TRUE(ModelIsLoaded(weapon)) << itemType;
        ModelLink(character, ModelGetAttachKey(weapon), weapon);
        HandleClose(weapon);
    }
};

TEST_F(CharacterRenderTest, RendersAnimationsCapesAndTransparency) {
    const HModel idle = LoadCharacter(MALE, 0, PLATE, {130, 0, 0}),
                 runner = LoadCharacter(FEMALE, 1, LEATHER, {65, 0, 0});
    const HModel cape = LoadCharacter(MALE, 2, LEATHER, {0, 0, 0}),
                 capeFromBehind = LoadCharacter(FEMALE, 2, PLATE, {-65, 0, 0});
    const HModel fading = LoadCharacter(FEMALE, 3, ROBE, {-130, 0, 0});
    AttachWeapon(idle, 2);
    AttachWeapon(idle, 24);
    ModelSeqPlay(runner, AvSeqKey(AV_SEQ_RUN, 'u'), 0);
    const u32 colors[] = {0xFFE8C0A0, 0xFF603820};
    ModelSetSkin(cape, 9, ToPath(CapeFileId(MALE)).c_str(), 2, colors);
    ModelSetSkin(capeFromBehind, 9, ToPath(CapeFileId(FEMALE)).c_str(), 2, colors);
    ModelSetPositionForward(capeFromBehind, {-65, 0, 0}, {-0.3f, -0.95394f, 0});
    ModelSetAlpha(fading, 110);
    ModelSetWind({3, 1, 0});
    SetCamera({0, 240, -60}, {0, 0, -34});
    for (u32 i = 0; i < 60; ++i) Animate(1.0f / 30);
    RenderImage("people");
    ModelSetWind({});
    for (const HModel model : {idle, runner, cape, capeFromBehind, fading}) EXPECT_TRUE(ModelIsLoaded(model));
}
