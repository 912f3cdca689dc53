// Controls shared by the game windows: grids, drag and drop, text fields, groups and rows.
#include "engine/controls/ctltextselectable.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/const/constkey.h"
#include "qv/const/constmission.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmdrag.h"
#include "qv/ui/game/controls/gmgroup.h"
#include "qv/ui/game/controls/gmgrouplist.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/controls/gmiconbtn.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/controls/gmtext.h"
#include "testlib/uiharness.h"

// --- grids

TEST(GameControls, GridFitsIntoAnyRectangle) {
    const struct {
        Coord2f size;
        u32 cellCount;
        f32 overlap;
        u32 columns;
        f32 side;
    } CASES[] = {{{512, 64}, 8, 0, 8, 64},       {{256, 128}, 8, 0, 4, 64},     {{128, 128}, 8, 0, 2, 32},
                 {{64, 512}, 8, 0, 1, 64},       {{125, 100}, 8, 0, 2, 25},     {{400, 0}, 8, 0, 8, 0},
                 {{325, 100}, 4, 0.25f, 4, 100}, {{175, 175}, 4, 0.25f, 2, 100}};
    for (const auto & testCase : CASES) {
        const GmGrid grid = GmGridFit(testCase.size, testCase.cellCount, testCase.overlap);
        EXPECT_EQ(grid.columns, testCase.columns) << testCase.size.x;
        EXPECT_FLOAT_EQ(grid.cellSize, testCase.side) << testCase.size.x;
        const Coord2f size = GmGridGetSize(grid);
        EXPECT_LE(size.x, testCase.size.x + 0.01f);
        for (u32 cell = 0; grid.cellSize > 0 && cell < testCase.cellCount; ++cell) {
            const Coord2f position = GmGridGetPosition(grid, cell, testCase.size.y);
            EXPECT_TRUE(position.x >= 0 && position.y >= -0.01f &&
                        position.x + grid.cellSize <= testCase.size.x + 0.01f)
                << cell;
        }
    }
}

TEST(GameControls, KeyLabelsAreFound) {
    for (const auto & [key, label] : {std::pair{u32{'1'}, 0u},
                                      {'9', 8},
                                      {'0', 9},
                                      {0x60, 0},
                                      {0x5F, 9},
                                      {0x20, 10},
                                      {0x2B, 21},
                                      {'A', GM_KEY_NO_LABEL},
                                      {OS_KEYS, GM_KEY_NO_LABEL}})
        EXPECT_EQ(GmKeyGetLabelCell(key), label) << key;
}

TEST(GameControls, DragBeginsAfterMinimumDistance) {
    const auto makeMouse = [](f32 x, f32 y) {
        FrameMouse mouse = {};
        mouse.point = {x, y};
        return mouse;
    };
    GmDragSource source;
    source.Press(makeMouse(10, 10));
    EXPECT_FALSE(source.TryBeginDrag(makeMouse(12, 12)));
    EXPECT_TRUE(source.Release()) << "a click";
    EXPECT_FALSE(source.TryBeginDrag(makeMouse(50, 50))) << "nothing is pressed";
    source.Press(makeMouse(10, 10));
    EXPECT_TRUE(source.TryBeginDrag(makeMouse(13, 10)));
    EXPECT_FALSE(source.TryBeginDrag(makeMouse(30, 10))) << "the drag has already begun";
    EXPECT_FALSE(source.Release());
}

// --- groups and rows

namespace {

enum Child : u32 {
    CHILD_ICON,
    CHILD_NAME,
};
constexpr SkinArt ICONS = SKIN_MARK;

class CIcon final : public GmIconBtn<ICONS> {
    u32 GetCell() override { return m_isOn; }
    void Press() override {
        m_isOn = !m_isOn;
        Refresh();
    }
    bool m_isOn = false;
};

class CRow final : public GmRow {
    void OnCreate(FrameParam name) override {
        GmRow::OnCreate(name);
        FrameCreate(Id(), 0, CHILD_ICON, UiCtlInstanceProc<CIcon>);
        FrameCreate(Id(), 0, CHILD_NAME, CtlTextMlProc, GmEscapeMarkup(name.As<char16_t>()));
    }
    void OnLayout(GmDockLayout & layout) {
        layout.Add(Child(CHILD_ICON), GM_DOCK_LEFT);
        layout.AddSpace(4, FRAME_MARGIN_LEFT);
        layout.Add(Child(CHILD_NAME), GM_DOCK_LEFT);
    }
    void OnSize(const FrameMsgSize & msg) override {
        GmDockLayout layout(msg);
        OnLayout(layout);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        GmDockLayout layout(&msg);
        OnLayout(layout);
    }
};

}  // namespace

TEST(GameControls, TextFieldLosesFocusByClickOnButton) {
    UiHarness harness;
    const FrameId field = FrameCreate(FRAME_ROOT, 0, 1, GmEditProc);
    FrameSetRect(field, {60, 60}, {200, 24});
    FrameSetRect(FrameCreate(FRAME_ROOT, CTLBTN_STYLE_PLAIN, 2, UiCtlBtnProc), {300, 60}, {80, 28});
    harness.WaitUntilStill();
    harness.Click({80, 70});
    EXPECT_TRUE(FrameHasFocus(field));
    harness.Click({340, 70});
    EXPECT_FALSE(FrameHasFocus(field)) << "keys must reach the game view again";
}

TEST(GameControls, GroupOpensAndRowIsSelectedByClick) {
    UiHarness harness;
    const FrameId window = FrameCreate(FRAME_ROOT, 0, 1, CtlFrameListProc);
    FrameSetRect(window, {60, 60}, {300, 400});
    FrameSubclass(window, UiCtlDlgProc);
    FrameId lists[2];
    for (u32 groupIndex = 0; groupIndex < 2; ++groupIndex) {
        const GmGroup group = {
            TextEncode(TEXT_PLAIN, {{TEXT_STR1, groupIndex ? u"Closed at first" : u"Open at first"}}),
            !groupIndex, nullptr, CtlFrameListSelProc};
        lists[groupIndex] = GmGroupGetList(CtlFrameListAddItem(window, 0, groupIndex, GmGroupProc, &group));
        for (u32 row = 0; row < 3; ++row)
            CtlFrameListAddItem(lists[groupIndex], 0, row, UiCtlInstanceProc<CRow>,
                                row == 1 ? u"<c=red>Ann</c> & <br>" : u"Tess");
    }
    harness.WaitUntilStill();
    u32 selectedRow = 99;
    const Rect2f rowRect = CtlFrameListGetItemRect(lists[0], 1);
    const f32 closedHeight = FrameCalcSize(window, {300, 0}).y;
    EXPECT_FALSE(CtlFrameListGetSelection(lists[0], &selectedRow));
    harness.Click({rowRect.x1 - 10, (rowRect.y0 + rowRect.y1) / 2});
    EXPECT_TRUE(CtlFrameListGetSelection(lists[0], &selectedRow) && selectedRow == 1);
    GmGroupSetOpen(FrameGetParent(lists[1]), true);
    harness.WaitUntilStill();
    EXPECT_GT(FrameCalcSize(window, {300, 0}).y, closedHeight + 60);
    harness.TakeScreenshot("game-controls");
}

TEST(GameControls, EmptyGroupIsRemoved) {
    UiHarness harness;
    const FrameId list = FrameCreate(FRAME_ROOT, 0, 1, GmGroupListProc);
    FrameSetRect(list, {60, 60}, {300, 400});
    for (const u32 groupCode : {1, 2})
        GmGroupListAddItem(list, {groupCode, {TextEncode(TEXT_NUMBER, {{TEXT_NUM1, groupCode}})}}, groupCode,
                           UiCtlInstanceProc<CRow>, u"Ann");
    GmGroupListSelect(list, 1);
    GmGroupListRemoveItem(list, 1);
    harness.WaitUntilStill();
    EXPECT_FALSE(GmGroupListGetGroup(list, 1));
    FrameCreate(FRAME_ROOT, 0, 2, CtlTextMlProc);  // may reuse the frame ID of the removed row
    GmGroupListSelect(list, 2);
    EXPECT_EQ(GmGroupListGetSelection(list), 2u);
}
