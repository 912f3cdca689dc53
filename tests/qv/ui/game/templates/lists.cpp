// The lists of templates: several windows show one at the same time, and each can look at the disk again.
#include "base/os/system/appinfo.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/frame/frameint.h"
#include "host/system/file.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/game/templates/tmpllist.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uievents.h"
#include "testlib/path.h"
#include "testlib/player/gameharness.h"

static u32 Lines(FrameId list) {
    constexpr u32 LINES = 0;
    const FrameId lines = FrameGetChild(list, LINES);
    u32 count = 0;
    for (CtlFrameListItem line = CtlFrameListGetItem(lines, CTLFRAMELIST_FIRST); line.frame; ++count)
        line = CtlFrameListGetItem(lines, CTLFRAMELIST_AFTER, line.code);
    return count;
}

static TemplateBuild FullEquipment() {
    TemplateBuild build = {.type = TEMPLATE_EQUIPMENT, .equipment = {.count = TEMPLATE_PIECES}};
    for (u32 i = 0; i < TEMPLATE_PIECES; ++i)
        build.equipment.pieces[i] = {.slot = i, .item = 8 + i, .unlockCount = 1, .unlocks = {2 + i}};
    return build;
}

TEST(TemplateLists, AllFollowTheDisk) {
    TestFolder folder;
    GameHarness harness({});
    OsSetDataFolder(ToProgramPath(folder.Path()).c_str());
    const TemplateBuild build = {.type = TEMPLATE_SKILLS};
    for (const char16_t * name : {u"Harbour watch", u"Night walk", u"Ferry\\Toll"})
        ASSERT_EQ(AcctCliTemplateSave(u"\\", name, build), TEMPLATE_DONE);
    const TemplateType type = TEMPLATE_SKILLS;
    FrameId lists[2];
    for (u32 i = 0; i < 2; ++i) {
        lists[i] = FrameCreate(FRAME_ROOT, 0, 1 + i, TmplListProc, &type);
        FrameSetRect(lists[i], {40 + 320 * static_cast<f32>(i), 40}, {300, 300});
    }
    harness.WaitUntilStill();
    for (const FrameId list : lists) EXPECT_EQ(Lines(list), 3u);

    u32 first = 0;
    ASSERT_TRUE(AcctCliTemplateNext(TEMPLATE_SKILLS, u"\\", &first));
    TmplListSelect(lists[0], {TmplSelection::TEMPLATE, first});
    const std::u16string other = AcctCliTemplateGetRoot(TEMPLATE_SKILLS) + u"\\Night walk.txt";
    ASSERT_TRUE(HostPathDelete(other.c_str()));  // by somebody else
    TmplListRefresh(lists[1]);
    for (const FrameId list : lists) EXPECT_EQ(Lines(list), 2u);
    EXPECT_EQ(TmplListGetSelection(lists[0]).id, first);
    harness.WaitUntilStill();
    harness.TakeScreenshot("template lists");
    const FrameId line = CtlFrameListGetItemFrameId(FrameGetChild(lists[1], 0), 2 * first + 1);
    harness.MoveMouse(FrameMapPoint(line, {40, 8}, FRAME_ROOT));
    harness.Advance(1000);
    harness.TakeScreenshot("template tip");
    ASSERT_TRUE(FrameGetTip());
    EXPECT_GE(FrameGetTip()->outer.y0, FrameFind(line)->outer.y1) << "above the line";

    u32 ferry = 0;
    ASSERT_TRUE(AcctCliTemplateNextFolder(TEMPLATE_SKILLS, u"\\", &ferry));
    TmplListSelect(lists[0], {TmplSelection::FOLDER, ferry});
    TmplListOpenFolder(lists[0]);
    EXPECT_EQ(Lines(lists[0]), 2u) << "the way back, and what lies there";
    ASSERT_EQ(AcctCliTemplateSave(u"\\", u"Dawn", build), TEMPLATE_DONE);
    EXPECT_EQ(Lines(lists[0]), 2u);
    EXPECT_EQ(Lines(lists[1]), 3u);
    ASSERT_EQ(AcctCliTemplateSave(u"\\", u"Arena\\Spear", build), TEMPLATE_DONE);
    EXPECT_EQ(Lines(lists[1]), 4u) << "its folder is new, too";
}

TEST(TemplateSummaries, TellOfEquipmentAndLeaveRoomForTheList) {
    constexpr u32 SUMMARY = 5, FIRST_PIECE = 32;
    TestFolder folder;
    GameHarness harness({});
    OsSetDataFolder(ToProgramPath(folder.Path()).c_str());
    const TemplateBuild build = FullEquipment();
    ASSERT_EQ(AcctCliTemplateSave(u"\\", u"Harbour watch", build), TEMPLATE_DONE);
    const TemplateSave opened = {TEMPLATE_EQUIPMENT, 0, &build};
    const FrameId window = FrameCreate(FRAME_ROOT, FRAME_STYLE_POPUP, 1, TmplSaveProc, &opened);
    FrameSubclass(window, UiCtlDlgProc, UI_DLG_TITLE);
    FrameSetRect(window, {200, 200}, {420, 200});
    harness.WaitUntilStill();
    harness.ClickText("Harbour watch");
    harness.TakeScreenshot("template summary");
    EXPECT_TRUE(FrameIsEnabled(harness.Find("Replace"))) << "it was chosen";
    for (const u32 part : {0, 1}) {
        const FrameId picture = FrameGetChild(FrameGetChild(window, SUMMARY), FIRST_PIECE + part);
        EXPECT_TRUE(FrameHasTip(picture)) << part;
    }
}

TEST(TemplateCodes, AreTakenWithTheBlanksAroundThem) {
    GameHarness harness({});
    const std::u16string code = AcctCliTemplateEncode({.type = TEMPLATE_SKILLS});
    for (const auto & [typed, isCode] :
         {std::pair{code, true}, {u" " + code + u"\u00A0 ", true}, {code + u"!", false}}) {
        const TemplateCode opened = {0, TEMPLATE_SKILLS, typed.c_str(), nullptr};
        const FrameId window = FrameCreate(FRAME_ROOT, 0, 1, TmplCodeProc, &opened);
        FrameSetRect(window, {100, 100}, {500, 400});
        harness.WaitUntilStill();
        EXPECT_EQ(FrameIsEnabled(harness.Find("Save")), isCode);
        constexpr u32 SUMMARY = 6, FIRST_SKILL = 16;
        EXPECT_TRUE(FrameGetChild(FrameGetChild(window, SUMMARY), FIRST_SKILL)) << "empty, if it is no code";
        FrameDestroy(window);
    }
}

TEST(TemplateCodeWindow, ShowsSevenPieces) {
    constexpr u32 SUMMARY = 6, LAST_PIECE = 32 + 4 * (TEMPLATE_PIECES - 1);
    GameHarness harness({});
    const std::u16string equipment = AcctCliTemplateEncode(FullEquipment());
    const TemplateCode opened = {0, TEMPLATE_EQUIPMENT, equipment.c_str(), u"Harbour watch"},
                       invalid = {0, TEMPLATE_SKILLS, u"no code", u"Night walk"};
    const FrameId windows[] = {FrameCreate(FRAME_ROOT, FRAME_STYLE_POPUP, 1, TmplCodeProc, &opened),
                               FrameCreate(FRAME_ROOT, FRAME_STYLE_POPUP, 2, TmplCodeProc, &invalid)};
    for (const FrameId window : windows) FrameSubclass(window, UiCtlDlgProc, UI_DLG_TITLE);
    FrameSetRect(windows[0], {20, 100}, {460, 440});
    FrameSetRect(windows[1], {500, 100}, {460, 300});
    harness.WaitUntilStill();
    harness.TakeScreenshot("template codes");
    const FrameId summary = FrameGetChild(windows[0], SUMMARY);
    EXPECT_GE(FrameGetGeometry(FrameGetChild(summary, LAST_PIECE)).position.y, 0);
}
