// Lists, summaries and codes of templates.
#include "base/os/system/appinfo.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/frame/frameint.h"
#include "host/system/file.h"
#include "qv/char/chclistate.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/game/templates/tmpllist.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uievents.h"
#include "testlib/path.h"
#include "testlib/player/gameharness.h"

static u32 CountRows(FrameId list) {
    constexpr u32 CHILD_ROWS = 0;
    const FrameId rows = FrameGetChild(list, CHILD_ROWS);
    u32 count = 0;
    for (CtlFrameListItem row = CtlFrameListGetItem(rows, CTLFRAMELIST_FIRST); row.frame; ++count)
        row = CtlFrameListGetItem(rows, CTLFRAMELIST_AFTER, row.code);
    return count;
}

static TemplateBuild MakeFullEquipment() {
    TemplateBuild build = {.type = TEMPLATE_EQUIPMENT, .equipment = {.count = TEMPLATE_PIECES}};
    for (u32 i = 0; i < TEMPLATE_PIECES; ++i)
        build.equipment.pieces[i] = {.slot = i, .pvpItem = 8 + i, .unlockCount = 1, .unlocks = {2 + i}};
    return build;
}

TEST(TemplateLists, AllOpenListsFollowFiles) {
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
    for (const FrameId list : lists) EXPECT_EQ(CountRows(list), 3u);

    u32 firstTemplate = 0;
    ASSERT_TRUE(AcctCliTemplateNext(TEMPLATE_SKILLS, u"\\", &firstTemplate));
    TmplListSelect(lists[0], {TmplSelection::TEMPLATE, firstTemplate});
    const std::u16string otherFile = AcctCliTemplateGetRoot(TEMPLATE_SKILLS) + u"\\Night walk.txt";
    ASSERT_TRUE(HostPathDelete(otherFile.c_str()));  // by another program
    TmplListRefresh(lists[1]);
    for (const FrameId list : lists) EXPECT_EQ(CountRows(list), 2u);
    EXPECT_EQ(TmplListGetSelection(lists[0]).id, firstTemplate);
    harness.WaitUntilStill();
    harness.TakeScreenshot("template lists");
    const FrameId templateRow = CtlFrameListGetItemFrameId(FrameGetChild(lists[1], 0), 2 * firstTemplate + 1);
    harness.MoveMouse(FrameMapPoint(templateRow, {40, 8}, FRAME_ROOT));
    harness.Advance(1000);
    harness.TakeScreenshot("template tip");
    ASSERT_TRUE(FrameGetTip());
    EXPECT_GE(FrameGetTip()->outer.y0, FrameFind(templateRow)->outer.y1) << "the tip must not cover the row";

    u32 ferryFolder = 0;
    ASSERT_TRUE(AcctCliTemplateNextFolder(TEMPLATE_SKILLS, u"\\", &ferryFolder));
    TmplListSelect(lists[0], {TmplSelection::FOLDER, ferryFolder});
    TmplListOpenFolder(lists[0]);
    EXPECT_EQ(CountRows(lists[0]), 2u) << "the parent folder and one template";
    ASSERT_EQ(AcctCliTemplateSave(u"\\", u"Dawn", build), TEMPLATE_DONE);
    EXPECT_EQ(CountRows(lists[0]), 2u);
    EXPECT_EQ(CountRows(lists[1]), 3u);
    ASSERT_EQ(AcctCliTemplateSave(u"\\", u"Arena\\Spear", build), TEMPLATE_DONE);
    EXPECT_EQ(CountRows(lists[1]), 4u) << "the new folder must be listed";
}

TEST(TemplateSummaries, EquipmentIconsHaveTips) {
    constexpr u32 SUMMARY = 5, FIRST_PIECE = 32;
    TestFolder folder;
    GameHarness harness({});
    OsSetDataFolder(ToProgramPath(folder.Path()).c_str());
    const TemplateBuild build = MakeFullEquipment();
    ASSERT_EQ(AcctCliTemplateSave(u"\\", u"Harbour watch", build), TEMPLATE_DONE);
    const TemplateSave saveParam = {TEMPLATE_EQUIPMENT, 0, &build};
    const FrameId window = FrameCreate(FRAME_ROOT, FRAME_STYLE_POPUP, 1, TmplSaveProc, &saveParam);
    FrameSubclass(window, UiCtlDlgProc, UI_DLG_TITLE);
    FrameSetRect(window, {200, 200}, {420, 200});
    harness.WaitUntilStill();
    harness.ClickText("Harbour watch");
    harness.TakeScreenshot("template summary");
    EXPECT_TRUE(FrameIsEnabled(harness.Find("Replace"))) << "an existing template is selected";
    for (const u32 iconIndex : {0, 1}) {
        const FrameId icon = FrameGetChild(FrameGetChild(window, SUMMARY), FIRST_PIECE + iconIndex);
        EXPECT_TRUE(FrameHasTip(icon)) << iconIndex;
    }
}

TEST(TemplateCodes, SurroundingSpacesAreIgnored) {
    GameHarness harness({});
    const std::u16string code = AcctCliTemplateEncode({.type = TEMPLATE_SKILLS});
    for (const auto & [typedCode, isValidCode] :
         {std::pair{code, true}, {u" " + code + u"\u00A0 ", true}, {code + u"!", false}}) {
        const TemplateCode codeParam = {0, TEMPLATE_SKILLS, typedCode.c_str(), nullptr};
        const FrameId window = FrameCreate(FRAME_ROOT, 0, 1, TmplCodeProc, &codeParam);
        FrameSetRect(window, {100, 100}, {500, 400});
        harness.WaitUntilStill();
        EXPECT_EQ(FrameIsEnabled(harness.Find("Save")), isValidCode);
        constexpr u32 SUMMARY = 6, FIRST_SKILL = 16;
        EXPECT_TRUE(FrameGetChild(FrameGetChild(window, SUMMARY), FIRST_SKILL))
            << "invalid codes show an empty summary";
        FrameDestroy(window);
    }
}

TEST(TemplateCodeWindow, DisabledLoadButtonHasReason) {
    GameHarness harness({});
    CharGetState().controlledAgent = 1;
    const std::u16string code = AcctCliTemplateEncode({.type = TEMPLATE_SKILLS, .skills = {.primary = 3}});
    const TemplateCode codeParam = {0, TEMPLATE_SKILLS, code.c_str(), nullptr};
    FrameSetRect(FrameCreate(FRAME_ROOT, 0, 1, TmplCodeProc, &codeParam), {100, 100}, {500, 400});
    harness.WaitUntilStill();
    const FrameId loadButton = harness.Find("Load");
    EXPECT_FALSE(FrameIsEnabled(loadButton));
    EXPECT_TRUE(FrameHasTip(loadButton)) << "the template is for another profession";
}

TEST(TemplateCodeWindow, SevenPiecesFit) {
    constexpr u32 SUMMARY = 6, LAST_PIECE = 32 + 4 * (TEMPLATE_PIECES - 1);
    GameHarness harness({});
    const std::u16string equipment = AcctCliTemplateEncode(MakeFullEquipment());
    const TemplateCode equipmentCode = {0, TEMPLATE_EQUIPMENT, equipment.c_str(), u"Harbour watch"},
                       invalidCode = {0, TEMPLATE_SKILLS, u"no code", u"Night walk"};
    const FrameId windows[] = {FrameCreate(FRAME_ROOT, FRAME_STYLE_POPUP, 1, TmplCodeProc, &equipmentCode),
                               FrameCreate(FRAME_ROOT, FRAME_STYLE_POPUP, 2, TmplCodeProc, &invalidCode)};
    for (const FrameId window : windows) FrameSubclass(window, UiCtlDlgProc, UI_DLG_TITLE);
    FrameSetRect(windows[0], {20, 100}, {460, 440});
    FrameSetRect(windows[1], {500, 100}, {460, 300});
    harness.WaitUntilStill();
    harness.TakeScreenshot("template codes");
    const FrameId summary = FrameGetChild(windows[0], SUMMARY);
    EXPECT_GE(FrameGetGeometry(FrameGetChild(summary, LAST_PIECE)).position.y, 0);
}
