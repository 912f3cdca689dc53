// Gadgets, items on the ground, and target selection.
#include "agentviewtest.h"
#include "base/rtl/owner.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex.h"
#include "engine/gr/tex/grtexddi.h"
#include "qv/agentview/avobject.h"
#include "qv/agentview/avview.h"
#include "qv/gadget/gdcli.h"
#include "sandbox/content/objects/files.h"
#include "testlib/test.h"
#include <set>

static constexpr GadgetData GADGETS[] = {{GADGET_CHEST, 2, 100, nullptr}, {GADGET_CATAPULT, 0, 100, nullptr}};
const GadgetData * GadgetCliGetData(u32 gadget) {
    return gadget < ArrayLength(GADGETS) ? &GADGETS[gadget] : nullptr;
}

class GadgetAndItemTest : public AgentViewTest {
protected:
    GadgetAndItemTest() : AgentViewTest({1400, 700}) {}

    void SetUp() override {
        AgentViewTest::SetUp();
        g_world.player = PlayerId{1};
        g_world.items[7] = {.file = ITEM_COINS, .type = 20};
        AvSetCamera({0, -300, -160}, {0, 0, -30});
        AddCharacter(1, 1, {0, 0}, {0, 1}, 1);
        AvSetFocus(1);
    }
    void AddGadget(u32 agent, u32 gadget, const Coord2f & at) {
        g_world.agents[agent] = {{at.x, at.y}};
        AvCreateGadget(agent, gadget);
    }
    void AddItem(u32 agent, const Coord2f & at) {
        g_world.agents[agent] = {{at.x, at.y}};
        AvCreateItem(agent, 7);
    }
};

// The coins are bound to the chest, and stay hidden until its lid is open.
TEST_F(GadgetAndItemTest, CoinsAppearWhenChestOpensAndCanBePickedUp) {
    AddGadget(200, 0, {0, 60});
    AvItemBind(201, 200);
    AddItem(201, {30, 50});
    AddItem(202, {-40, 30});
    RunSeconds(0.3f);
    EXPECT_TRUE(AvFilter(202, AV_TYPE_ITEM));
    EXPECT_FALSE(AvFilter(201, AV_TYPE_ITEM));
    AvGadgetActivate(200, AV_GADGET_ANIMATE_ACTIVATION);
    RunFrame();
    EXPECT_FALSE(AvFilter(201, AV_TYPE_ITEM)) << "the lid is still closed";
    RunSeconds(3);
    EXPECT_TRUE(AvFilter(201, AV_TYPE_ITEM));
    EXPECT_GT(ManagerFindAgent(201)->renderableCount, 0u);
    AvSelectSetTarget(201);
    SaveScreenshot("things_chest", {60, -110, -90}, {0, 40, -10});

    AvItemBindPicker(201, 1);
    AvItemRemove(201);  // the server removes the item immediately, but the character is still bending down
    EXPECT_FALSE(AvFilter(201, AV_TYPE_ITEM));
    AvCharPickUp(1);
    RunFrame();
    EXPECT_TRUE(ManagerFindAgent(201));
    RunSeconds(2);
    EXPECT_FALSE(ManagerFindAgent(201));
    EXPECT_EQ(AvSelectGetTarget(), 0u);
}

// A chest that was opened before its file arrived must still appear open.
TEST_F(GadgetAndItemTest, GadgetStateSurvivesLateLoading) {
    constexpr u32 LATE_CHEST = 200, OTHER_CHEST = 201;
    const auto getTopZ = [](u32 agent) {
        const CAvView & view = *ManagerFindAgent(agent);
        std::vector<HGrModel> shapes;
        for (u32 i = 0; i < view.renderableCount; ++i)
            shapes.push_back(ManagerGetRenderable(view.firstRenderable + i));
        return GrModelsGetExtent(view.renderableCount, shapes.data(), {view.Position().x, view.Position().y})
            .zMin;
    };
    const DelayedFile chestFile(GADGET_CHEST);
    AddGadget(LATE_CHEST, 0, {-50, 60});
    AvGadgetActivate(LATE_CHEST, AV_GADGET_ANIMATE_ACTIVATION);
    RunSeconds(1);
    chestFile.Arrive();
    AddGadget(OTHER_CHEST, 0, {50, 60});
    RunSeconds(3);
    const f32 closedTopZ = getTopZ(OTHER_CHEST);
    AvGadgetActivate(OTHER_CHEST, AV_GADGET_ANIMATE_ACTIVATION);
    RunSeconds(3);
    EXPECT_LT(getTopZ(OTHER_CHEST), closedTopZ - 1);
    EXPECT_EQ(getTopZ(LATE_CHEST), getTopZ(OTHER_CHEST));
    EXPECT_EQ(ManagerFindAgent(LATE_CHEST)->Height(), ManagerFindAgent(OTHER_CHEST)->Height());
    for (const bool isSeen : {true, false}) {  // changes from before the player's arrival are silent
        g_playedSounds.clear();
        AvGadgetIdle(OTHER_CHEST, isSeen ? AV_GADGET_ANIMATE_RETURN : 0);
        RunFrame();
        AvGadgetActivate(OTHER_CHEST, isSeen ? AV_GADGET_ANIMATE_ACTIVATION : 0);
        EXPECT_EQ(g_playedSounds.size(), isSeen ? 2u : 0u);
    }
}

// The item's file arrives after the item.
TEST_F(GadgetAndItemTest, ItemIsDyedAfterLateLoading) {
    constexpr u32 SHIELD = 3005240, LATE_ITEM = 201, OTHER_ITEM = 202;
    g_world.items[7] = {.file = SHIELD, .type = 24, .color = 5, .flags = ITEM_DYEABLE};
    const auto getColor = [](u32 agent) {
        HandleOwner<HGrTexture> dyedTexture, fileTexture;
        u32 pixel = 0, levels, flags;  // the smallest mipmap has one pixel
        Coord2u dims;
        if (ModelGetBlitTexture(ManagerFindAgent(agent)->Model(), MODEL_BLIT_DYE, dyedTexture.Out(),
                                fileTexture.Out())) {
            GrTextureData * const data = GrTextureFromHandle(dyedTexture)->Data();
            data->Update();
            DdiTextureGetDescription(data->Id(), &dims, &levels, &flags);
            DdiTextureBlt(data->Id(), &pixel, GR_FORMAT_ARGB8888, 4, levels - 1);
        }
        return pixel;
    };
    const DelayedFile shieldFile(SHIELD);
    AddItem(LATE_ITEM, {-50, 60});
    RunSeconds(1);
    shieldFile.Arrive();
    AddItem(OTHER_ITEM, {50, 60});
    RunSeconds(1);
    EXPECT_EQ(getColor(LATE_ITEM), getColor(OTHER_ITEM));
    EXPECT_NE(getColor(LATE_ITEM), 0u);
}

// The source of an item, or the character picking it up, can disappear first.
TEST_F(GadgetAndItemTest, RemovedAgentReleasesItsItems) {
    AddGadget(200, 0, {0, 60});
    AddCharacter(2, 1, {50, 0});
    AvItemBind(201, 200);
    AddItem(201, {30, 50});
    AddItem(202, {-30, 50});
    AvItemBindPicker(202, 2);
    AvDestroyGadget(200);
    EXPECT_TRUE(AvFilter(201, AV_TYPE_ITEM));
    AddItem(203, {0, 50});
    AvItemSetOwner(203, 2);
    EXPECT_TRUE(ManagerFindAgent(203)->Flags() & AV_FLAG_NO_TAG);
    g_world.agents.erase(2);
    AvDestroyChar(2);
    EXPECT_FALSE(ManagerFindAgent(202));
    EXPECT_FALSE(ManagerFindAgent(203)->Flags() & AV_FLAG_NO_TAG) << "no longer reserved";
}

TEST_F(GadgetAndItemTest, CatapultDamagesOnImpact) {
    AddGadget(200, 1, {0, -100});
    AddCharacter(100, 3, {0, 300});
    AvCharStatMax(100, AV_STAT_HEALTH, 100);
    AvGadgetLaunch(200);
    AvGadgetProjectile(200, 5, 1.5f, 625, {0, 300});
    AvGadgetProjectileHit(200, 5, 0);
    AvCharDamage(100, 200, -0.5f, 0, 0);
    RunSeconds(0.3f);
    SaveScreenshot("things_catapult", {500, 60, -200}, {0, 90, -60});
    RunSeconds(0.8f);
    EXPECT_EQ(AvGetHealth(100).fraction, 1) << "damage before the impact";
    AvDestroyGadget(200);  // the stone still lands
    RunSeconds(4);
    EXPECT_NEAR(AvGetHealth(100).fraction, 0.5f, 0.001f);
}

// Next and previous go by distance, left and right by the position on the screen.
TEST_F(GadgetAndItemTest, TargetCycleVisitsFoesByDistance) {
    constexpr AvMask FOES = AvAllegianceMask(CHAR_ENEMY) | AV_MASK_EXCLUDE_DEAD;
    SetCamera({0, -300, -160}, {0, 0, -30});
    AddCharacter(101, 3, {-60, 100});
    AddCharacter(102, 3, {0, 200});
    AddCharacter(103, 3, {90, 300});
    AddCharacter(104, 3, {0, 4600});  // too far
    RunFrame();
    EXPECT_EQ(AvTargetNearest(FOES), 101u);
    EXPECT_EQ(AvTargetNext(FOES), 102u);
    EXPECT_EQ(AvTargetNext(FOES), 103u);
    EXPECT_EQ(AvTargetNext(FOES), 101u);
    EXPECT_EQ(AvTargetPrevious(FOES), 103u);
    AvDestroyChar(103);
    EXPECT_EQ(AvSelectGetTarget(), 0u);
    EXPECT_EQ(AvTargetNext(FOES), 102u);
    EXPECT_EQ(AvTargetRight(FOES), 101u) << "wraps to the other side";
    EXPECT_EQ(AvTargetRight(FOES), 102u);
    EXPECT_EQ(AvTargetLeft(FOES), 101u);
    AddCharacter(103, 3, {90, 300});
    EXPECT_EQ(AvTargetNext(AV_TYPE_GADGET), 0u);

    // Hidden views cannot be targets. The previous target returns with the views, or with its own view.
    AvSelectSetTarget(102);
    AvHide();
    EXPECT_EQ(AvSelectGetTarget(), 0u);
    AvShow();
    EXPECT_EQ(AvSelectGetTarget(), 102u);
    AvDestroyChar(102);
    EXPECT_EQ(AvSelectGetTarget(), 0u);
    AvCreateChar(102, 3);
    EXPECT_EQ(AvSelectGetTarget(), 102u);
}

TEST_F(GadgetAndItemTest, AutoTargetIsFoeInCameraDirection) {
    AddCharacter(101, 3, {-400, 0});  // beside the player
    AddCharacter(102, 3, {0, 500});
    AddItem(201, {20, 20});
    AvSelectSetAutoNearest(true);
    EXPECT_EQ(AvSelectGetAutoTarget(), 201u);
    AvSelectSetAutoScore(true);
    EXPECT_EQ(AvSelectGetAutoTarget(), 102u);
    AvSetCamera({300, 0, -160}, {0, 0, -30});
    RunSeconds(0.5f);
    EXPECT_EQ(AvSelectGetAutoTarget(), 101u);
    AvCharStatus(101, CHAR_STATUS_DEAD);
    RunSeconds(1);
    EXPECT_NE(AvSelectGetAutoTarget(), 101u);
}

TEST_F(GadgetAndItemTest, PickFindsAgentUnderMouse) {
    const Coord3f eye = {0, -700, -300};
    AddCharacter(101, 3, {0, 200});
    AddGadget(200, 0, {150, 200});
    AvSetCamera(eye, {0, 200, -20});
    RunSeconds(0.2f);
    SetCamera(eye, {0, 200, -20});
    EXPECT_EQ(AvPick(~0u & ~AV_MASK_NO_FOCUS & ~0x00FE0000u, {0, 0}), 101u);
    EXPECT_TRUE(ManagerFindAgent(101)->Flags() & AV_FLAG_UNDER_CURSOR);
    SetCamera(eye, {150, 200, -10});
    EXPECT_EQ(AvPick(AV_TYPE_CHAR | AV_TYPE_GADGET, {0, 0}), 200u);
    EXPECT_EQ(AvPick(AV_TYPE_CHAR, {0, 0}), 0u);
    SetCamera(eye, {0, 0, -20});
    EXPECT_NE(AvPick(AV_TYPE_CHAR, {0, 0}), 101u);

    constexpr u32 FRIEND = 2;  // dies lying on its back
    const Coord3f corpseChest = {-150, 165, -5};
    g_world.classes[1].flags |= CHAR_CLASS_TARGET_WHEN_DEAD;
    AddCharacter(FRIEND, 1, {-150, 200});
    AvCharStatus(FRIEND, CHAR_STATUS_DEAD);
    AvSetCamera(eye, corpseChest);
    RunSeconds(3);
    SetCamera(eye, corpseChest);
    EXPECT_EQ(AvPick(AV_TYPE_CHAR | AV_MASK_DEAD_LAST, {0, 0}), FRIEND);

    const u32 focusAgent = AvGetFocusAgent();  // first person, facing a character at close range
    ASSERT_TRUE(focusAgent);
    const Coord3f position = AvGetPosition(focusAgent),
                  eyePosition = {position.x, position.y, position.z - 60};
    AddCharacter(102, 3, {position.x, position.y + 100});
    AddCharacter(103, 3, {position.x, position.y + 180});
    AvSetBaseAlpha(focusAgent, 0);
    RunSeconds(0.5f);
    const Coord3f foeChest = {position.x, position.y + 100, position.z - 40};
    AvSetCamera(eyePosition, foeChest);
    RunSeconds(0.2f);
    SetCamera(eyePosition, foeChest);
    EXPECT_EQ(AvPick(AV_TYPE_CHAR, {0, 0}), 102u);
}

static Coord2f RandomPosition(TestRandom * random, f32 range) {
    const f32 x = random->Unit() - 0.5f, y = random->Unit() - 0.5f;
    return {x * 2 * range, y * 2 * range};
}

// Random events: the target always exists, and its view is marked as the target.
TEST_F(GadgetAndItemTest, TargetAlwaysHasAView) {
    TestRandom random;
    for (u32 i = 0; i < 1500; ++i) {
        const u32 agent = 2 + random.Below(12);
        switch (random.Below(12)) {
        case 0: AddCharacter(agent + 100, 3, RandomPosition(&random, 300)); break;
        case 1: AvDestroyChar(agent + 100); break;
        case 2: AddItem(agent + 200, RandomPosition(&random, 100)); break;
        case 3: AvItemRemove(agent + 200); break;
        case 4: AddGadget(agent + 300, 0, RandomPosition(&random, 100)); break;
        case 5: AvDestroyGadget(agent + 300); break;
        case 6: AvItemBind(agent + 200, random.Below(2) ? agent + 300 : agent + 100); break;
        case 7: AvItemBindPicker(agent + 200, agent + 100); break;
        case 8: AvTargetNext(AvAllegianceMask(CHAR_ENEMY) | AV_TYPE_ITEM); break;
        case 9: AvTargetLeft(AvAllegianceMask(CHAR_ENEMY) | AV_TYPE_ITEM); break;
        case 10: AvGadgetActivate(agent + 300, AV_GADGET_ANIMATE_ACTIVATION); break;
        default: RunFrame(); break;
        }
        const u32 target = AvSelectGetTarget();
        const CAvView * const view = ManagerFindAgent(target);
        ASSERT_TRUE(!target || (view && view->Flags() & AV_FLAG_TARGET)) << i;
    }
}

TEST_F(GadgetAndItemTest, FlagsAreHiddenWithTheViews) {
    const CpsSummaryItem clothes[] = {{127, 0, CPS_MATERIAL_DEFAULT}};
    AvMannequinPlace(3, {-260, 200, 0}, {0, -1});
    AvMannequinSet(3, 0, 1, clothes);
    AvHide();
    AvFlagPlace(0, {120, 120});  // hidden until the views are shown
    AvShow();
    for (u32 flag = 1; flag < 4; ++flag) AvFlagPlace(flag, {120.0f + 70 * static_cast<f32>(flag), 120});
    EXPECT_TRUE(AvFlagRemove(3));
    EXPECT_FALSE(AvFlagRemove(3));
    const auto countModels = [&] {
        RunSeconds(0.3f);
        return renderables.Count();
    };
    const u32 modelCount = countModels();
    AvHide();
    EXPECT_EQ(countModels(), modelCount - 3)
        << "flags are hidden in screenshots without interface and in cinematics";
    AvShow();
    EXPECT_EQ(countModels(), modelCount);
    const MapPos cursor = {0, -90};
    AvSelectSetCursor(&cursor);
    SaveScreenshot("things_flags", {60, -420, -260}, {30, 60, -30});
    RunSeconds(4);               // the cursor has deleted itself
    AvSelectSetCursor(nullptr);  // must not use the deleted cursor
}

TEST_F(GadgetAndItemTest, HiddenViewsStayHiddenOnNextMap) {
    AvHide();
    AvShutdown();
    AvInit();
    EXPECT_FALSE(AvIsShown());
    AvShow();
    EXPECT_TRUE(AvIsShown());
}
