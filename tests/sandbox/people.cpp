// People of the sandbox, as the engine draws them: to be looked at.
#include "qv/agentview/avkeys.h"
#include "sandbox/content/people/files.h"
#include "testlib/contentstage.h"

// Dresses five people, stands them side by side and writes one picture of them. Person loads a
// body and puts its skins on, Hold links a weapon to a finished person, and the test adds motion,
// capes, transparency and wind before it animates and draws. The checks cover only whether the
// models are loaded.
class People : public ContentTest {
protected:
    People() : ContentTest({1500, 700}) {}

    HModel Person(Sex sex, u32 look, Outfit outfit, const Coord3f & at) {
        static constexpr u32 COLORS[] = {0xFFE8C0A0, 0xFF603820};
        const HModel model = Keep(ModelLoad(PathOf(BodyFileId(sex)).c_str(), at, 0));
        // Goes up with each call of wear, so the order of the calls decides the slots: face 0,
        // hair 1, torso 2, legs 3, feet 4, hands 5.
        u32 slot = 0;
        const auto wear = [&](u32 file) { ModelSetSkin(model, slot++, PathOf(file).c_str(), 2, COLORS); };
        wear(FaceFileId(sex, look));
        wear(HairFileId(sex, look));
        for (const Piece piece : {TORSO, LEGS, FEET, HANDS}) wear(ClothesFileId(sex, outfit, piece));
        return model;
    }
    void Hold(HModel person, u32 itemType) {
        const HModel weapon = ModelLoad(PathOf(WeaponFileId(itemType)).c_str(), {}, 0);
        EXPECT_TRUE(ModelIsLoaded(weapon)) << itemType;
        ModelLink(person, ModelGetAttachKey(weapon), weapon, 0);
        HandleClose(weapon);
    }
};

TEST_F(People, IdleRunAndStandInTheWind) {
    const HModel idle = Person(MALE, 0, PLATE, {130, 0, 0}), runner = Person(FEMALE, 1, LEATHER, {65, 0, 0});
    const HModel caped = Person(MALE, 2, LEATHER, {0, 0, 0}), back = Person(FEMALE, 2, PLATE, {-65, 0, 0});
    const HModel fading = Person(FEMALE, 3, ROBE, {-130, 0, 0});
    Hold(idle, 2);
    Hold(idle, 24);
    ModelSeqPlay(runner, AvSeqKey(AV_SEQ_RUN, 'u'), 0);
    const u32 colors[] = {0xFFE8C0A0, 0xFF603820};
    // Slot 9 lies beyond the slots 0 to 5 that Person fills, so a cape replaces none of the
    // clothes.
    ModelSetSkin(caped, 9, PathOf(CapeFileId(MALE)).c_str(), 2, colors);
    ModelSetSkin(back, 9, PathOf(CapeFileId(FEMALE)).c_str(), 2, colors);
    ModelSetPositionForward(back, {-65, 0, 0}, {-0.3f, -0.95394f, 0});
    ModelSetAlpha(fading, 110);
    ModelSetWind({3, 1, 0});
    Look({0, 240, -60}, {0, 0, -34});
    for (u32 i = 0; i < 60; ++i) Animate(1.0f / 30);
    Picture("people");
    // The wind belongs to no single model, so it is reset here rather than left on for a later
    // test.
    ModelSetWind({});
    for (const HModel model : {idle, runner, caped, back, fading}) EXPECT_TRUE(ModelIsLoaded(model));
}
