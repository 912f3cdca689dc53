// Character models in windows.
#include "qv/const/constchar.h"
#include "qv/ui/game/panels/gmdoll.h"
#include "testlib/uiharness.h"

static u32 MakeAppearance(u32 sex, u32 style) {
    return CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, 1) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_SEX, sex) |
           CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_STYLE, style);
}

TEST(Doll, RendersFromDifferentViews) {
    UiHarness harness({1000, 640});
    CpsInitialize();
    const struct {
        u32 style, view;
        f32 x, y, size;
    } DOLLS[] = {{DOLL_STYLE_BACKGROUND, DOLL_VIEW_BODY, 10, 10, 480},
                 {DOLL_STYLE_BACKGROUND | DOLL_STYLE_SAME_HEIGHT, DOLL_VIEW_CHEST, 500, 10, 240},
                 {0, DOLL_VIEW_FITTED, 750, 10, 240},
                 {0, 4, 500, 260, 240},
                 {0, 5, 750, 260, 240}};
    std::vector<FrameId> dolls;
    for (u32 i = 0; i < ArrayLength(DOLLS); ++i) {
        const auto & row = DOLLS[i];
        const FrameId doll = FrameCreate(FRAME_ROOT, row.style, i, GmDollProc);
        FrameSetRect(doll, {row.x, row.y}, {row.size, row.size});
        if (row.style & DOLL_STYLE_BACKGROUND) GmDollSetBackgroundColor(doll, 0xFF305078, DOLL_IMMEDIATE);
        if (row.view != DOLL_VIEW_BODY)
            GmDollSetView(doll, row.view, DOLL_IMMEDIATE);  // before the model exists
        GmDollSetAppearance(doll, MakeAppearance(i & 1, i));
        for (const u32 costumePiece : {6u, 7u, 8u, 9u})
            GmDollSetCostume(doll, costumePiece, CPS_MATERIAL_DEFAULT, 5);
        dolls.push_back(doll);
    }
    harness.Advance(1500);
    harness.TakeScreenshot("dolls");
    GmDollSetHiddenParts(dolls[0], ~0u);
    harness.Advance(100);
    GmDollSetHiddenParts(dolls[0], 0);
    GmDollSetComposite(dolls[0], nullptr);
    harness.Advance(100);
    for (const FrameId doll : dolls) FrameDestroy(doll);
    harness.Advance(100);
    CpsShutdown();
}
