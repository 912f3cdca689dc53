// Drop-down menus and the district selection, operated by mouse and keyboard, with fake servers.
#include "engine/event/event.h"
#include "engine/frame/frameint.h"
#include "qv/mission/mscli.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/controls/menu/uictldistrict.h"
#include "qv/ui/controls/menu/uictldropmenu.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uidistrictcounts.h"
#include "qv/ui/uievents.h"
#include "testlib/uiharness.h"
#include <map>

// Operates the drop-down menu and the district control with simulated mouse and keyboard input,
// while the functions that would talk to the server are replaced here. Requests for district
// counts are only counted in s_queries, and a test delivers the reply itself as an event, so it
// can look at the control in between. ParentProc writes the menu's notifications into s_received
// as words, which the menu tests take and compare. Both fixtures create their control under such a
// parent and wait for a still picture before a test goes on.
static i32 s_account = TERRITORY_EUROPE;
static u32 s_queries;

i32 GcGetAccountTerritory() { return s_account; }
i32 GcGetTerritory() { return s_account; }
// Sends no reply. The control stays in its waiting state until a test calls Answer.
void GcQueueDistrictCounts(u32, u32, u32) { ++s_queries; }

static std::string s_received;  // notifications to the controls' parent

// Writes one word per notification with a space behind it, so a comparison with "chosen:13 "
// checks kind, value, order and number at once. Notifications of other kinds leave no trace.
static void ParentProc(const FrameMsg & msg) {
    if (msg.id != FrameMsgChildNotify::ID) return;
    const FrameNotifyMsg & notify = msg.Data<FrameMsgChildNotify>().notify;
    if (notify.Is<MenuOpened>()) s_received += "opened ";
    if (const auto * chosen = notify.As<MenuChosen>())
        s_received += "chosen:" + std::to_string(chosen->value) + " ";
}
// Empties the record while returning it, so each comparison covers just what arrived since the
// last one.
static std::string TakeReceived() { return std::exchange(s_received, {}); }
// Converts to root coordinates, in which the simulated mouse moves. It is calculated at each call
// and so stays right after the frame has been moved.
static Coord2f GetCentre(FrameId frame) {
    const Coord2f size = FrameGetGeometry(frame).size;
    return FrameMapPoint(frame, {size.x / 2, size.y / 2}, FRAME_ROOT);
}
static const CodedChar * Text(const char16_t * text) { return TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}}); }

// --- menu

static void IconProc(const FrameMsg & msg) {  // value: a colour
    switch (msg.id) {
    // Names the menu button as the base class, which receives what is not handled here through the
    // call at the end.
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = UiCtlDropMenuBtnProc; return;
    case FrameMsgContentRequest::ID: {
        const auto & part = msg.Data<FrameMsgContentRequest>();
        // These parts are left undrawn, and the base class is not asked for them either.
        if (!part.part || part.part == UI_DROP_MENU_PART_HOVERED) return;
        // Parts up to the background fill their rectangle in one dark colour. The ones after it
        // are drawn in the entry's own colour, 4 smaller on each side, so 24 by 24 becomes 16 by
        // 16.
        const bool isBackground = part.part <= UI_DROP_MENU_PART_BACKGROUND;
        const f32 inset = isBackground ? 0 : 4;
        FrameContentAddColor(msg.frame, MathRectAdd(part.rect, {inset, inset, -inset, -inset}),
                             isBackground ? 0xFF2B323D : static_cast<u32>(part.value), part.layer,
                             part.model);
        return;
    }
    }
    FrameCallBaseProc(msg);
}

class DropMenuTest : public testing::Test {
protected:
    DropMenuTest() {
        const UiDropMenuIcon shown = {IconProc, 0xFFD9BE7C};
        parent = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, ParentProc);
        menu = FrameCreate(parent, 0, 1, UiCtlDropMenuProc, &shown);
        FrameSetRect(menu, {100, 400}, {24, 24});
        harness.WaitUntilStill();
    }
    // Opens the menu with a click and then adds the entries, which is repeated for each opening.
    // The click must produce exactly one notification, and earlier ones must have been taken
    // before.
    void Open() {
        harness.Click(GetCentre(menu));
        EXPECT_EQ(TakeReceived(), "opened ");
        UiCtlDropMenuAddEntry(menu, {.value = 11, .icon = {IconProc, 0xFF80C080}, .text = Text(u"By name")});
        UiCtlDropMenuAddEntry(
            menu,
            {.value = 12, .icon = {IconProc, 0xFF8080C0}, .text = Text(u"By price"), .isEnabled = false});
        // The separator counts as an item. The entry with value 13 behind it is therefore Item(3),
        // not Item(2).
        UiCtlDropMenuAddRow(menu);
        UiCtlDropMenuAddEntry(menu, {.value = 13, .text = Text(u"As they came")});
        harness.WaitUntilStill();
    }
    // The list is a child of the menu only while it is open, so the tests also use this as the
    // test for open or closed.
    FrameId List() const { return FrameGetChild(menu, 1); }
    FrameId Item(u32 index) const {
        FrameId item = FrameGetRelative(List(), FRAME_FIRST);
        while (index--) item = FrameGetRelative(List(), FRAME_NEXT, item);
        return item;
    }

    UiHarness harness;
    FrameId parent;
    FrameId menu;
};

TEST_F(DropMenuTest, NotifiesForEnabledEntriesOnly) {
    Open();
    harness.MoveMouse(GetCentre(Item(0)));
    harness.WaitUntilStill();
    harness.TakeScreenshot("controls-menu");
    harness.Click(GetCentre(Item(1)));  // a disabled entry and the separator: no reaction
    harness.Click(GetCentre(Item(2)));
    EXPECT_TRUE(FrameIsValid(List()));
    harness.Click(GetCentre(Item(3)));
    // The parent gets the value of the entry, not its index 3. The exact comparison also proves
    // that the two clicks before sent nothing.
    EXPECT_EQ(TakeReceived(), "chosen:13 ");
    EXPECT_FALSE(List());
    Open();
    harness.Click(GetCentre(menu));  // closes it, and does not open it again
    EXPECT_FALSE(List());
    EXPECT_EQ(TakeReceived(), "");
    FrameMove(menu, {100, 5});  // near the bottom it opens upwards, and leaves the button free
    harness.WaitUntilStill();
    Open();
    harness.TakeScreenshot("controls-menu-up");
    // This click can only reach the button if the list that opened upwards does not cover it.
    harness.Click(GetCentre(menu));
    EXPECT_FALSE(List());
    EXPECT_EQ(TakeReceived(), "");
    Open();
    // Disabling the menu must close its open list at once. Adding a row without a list is an error
    // of the caller and has to trip a check.
    FrameEnable(menu, false);
    EXPECT_FALSE(List());
    EXPECT_VERIFY(UiCtlDropMenuAddRow(menu));
}

// --- districts

static constexpr u32 OUTPOST = 6;  // any outpost except a capital

class DistrictControlTest : public testing::Test {
protected:
    // The harness is a member, so it exists before this body runs and until the destructor's body
    // has ended. The counts are therefore created and destroyed while the frames can still be
    // used.
    DistrictControlTest() {
        DistrictCountsCreate();
        parent = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, ParentProc);
    }
    ~DistrictControlTest() { DistrictCountsDestroy(); }
    // The list is fetched after the district has been set, as child 0 of the control.
    void CreateControl(u32 styles, const UiDistrict & district) {
        control = FrameCreate(parent, styles, 1, UiCtlDistrictProc);
        FrameSetRect(control, {100, 500}, {300, 40});
        UiCtlDistrictSet(control, district);
        list = FrameGetChild(control, 0);
        harness.WaitUntilStill();
    }
    // Posts a reply for OUTPOST in which all counts are zero except the one for the given
    // language, then waits until the control has reacted. A result other than NET_SUCCESS plays
    // the refusal.
    void Answer(u32 result, i32 territory, u32 language, u32 count) {
        GcDistrictCounts answer = {
            .result = result, .map = OUTPOST, .territory = static_cast<u32>(territory)};
        answer.counts[language] = count;
        EventPost(EventContextGetActive(), EVENT_ALSO_IN_PLAYBACK, GC_EVENT_DISTRICT_COUNTS, &answer,
                  sizeof answer);
        harness.WaitUntilStill();
    }
    // Joins all entries into one string and marks the selected one with a star. The cast to char
    // is enough because the expected texts are plain ASCII.
    std::string Items(FrameId of) const {
        std::string items;
        for (u32 i = 0; i < CtlDropListGetCount(of); ++i) {
            for (const char16_t * c = CtlDropListGetItemText(of, i); *c; ++c) items += static_cast<char>(*c);
            items += i == CtlDropListGetSelection(of) ? "* | " : " | ";
        }
        return items;
    }

    void WaitForFade() {  // until the screen behind a dialog has darkened
        harness.Advance(600);
        harness.WaitUntilStill();
    }

    UiHarness harness;
    FrameId parent, control, list;
};

TEST_F(DistrictControlTest, RequestsCountsWhenListOpens) {
    CreateControl(0, {OUTPOST, TERRITORY_EUROPE, TEXT_FRENCH, 5});
    // Before any counts are known, the list holds the entry for any district, district 1 and the
    // current district 5. The other languages and the last entry, which leads to the dialog,
    // follow.
    EXPECT_EQ(
        Items(list),
        "Europe (French) - Any district | Europe (French) - District 1 | Europe (French) - District 5* | "
        "Europe (English) - Any district | International - Any district | Other districts... | ");
    harness.Click(GetCentre(list));
    EXPECT_EQ(s_queries, 1u);
    // The click does not open the list yet. It sends the request and disables the list until the
    // reply is there.
    EXPECT_FALSE(FrameIsEnabled(list));
    Answer(NET_SUCCESS, TERRITORY_EUROPE, TEXT_FRENCH, 3);
    EXPECT_TRUE(CtlDropListIsOpen(list));
    // Six entries before, eight now: with a count of 3, districts 2 and 3 join district 1 and the
    // current district 5.
    EXPECT_EQ(CtlDropListGetCount(list), 8u);
    harness.TakeScreenshot("controls-district");
    CtlDropListClose(list);
    harness.Click(GetCentre(list));  // the answer is fresh
    EXPECT_EQ(s_queries, 1u);
    EXPECT_TRUE(CtlDropListIsOpen(list));
    TakeReceived();
    harness.PressKey(OS_KEY_DOWN);
}

TEST_F(DistrictControlTest, ListOpensAfterRefusedCounts) {
    CreateControl(0, {OUTPOST, TERRITORY_AMERICA, TEXT_ENGLISH, 1});
    // A refusal is not remembered like a good answer, so the second click has to ask again. Each
    // time the list must still open, or the player could not choose anything.
    for (const u32 query : {1u, 2u}) {
        CtlDropListClose(list);
        harness.Click(GetCentre(list));
        EXPECT_EQ(s_queries, query);
        Answer(1, TERRITORY_AMERICA, TEXT_ENGLISH, 0);
        EXPECT_TRUE(FrameIsEnabled(list));
        EXPECT_TRUE(CtlDropListIsOpen(list));
    }
    UiCtlDistrictSet(control, {OUTPOST, 4711, TEXT_ENGLISH, 1});  // an invalid territory from the server
    EXPECT_EQ(CtlDropListGetCount(list), 4u);
}

TEST_F(DistrictControlTest, CancelRestoresSelection) {
    CreateControl(0, {OUTPOST, TERRITORY_EUROPE, TEXT_ENGLISH, UI_DISTRICT_ANY});  // as on the world map
    // The entry that opens the dialog for other districts is the last one.
    const u32 others = CtlDropListGetCount(list) - 1;
    CtlDropListSetSelection(list, others);
    // Setting the selection is done by code here, so the notification that follows a player's
    // choice is sent by hand.
    FrameNotify(list, ListSelected{others});
    WaitForFade();
    ASSERT_TRUE(FrameGetChild(control, 1));
    harness.PressKey(OS_KEY_ESCAPE);
    WaitForFade();
    EXPECT_FALSE(FrameGetChild(control, 1));
    // Cancelling must not leave "Other districts..." selected. Entry 0 is the one for any
    // district, with which the control was created.
    EXPECT_EQ(CtlDropListGetSelection(list), 0u);

    harness.Click(GetCentre(list));  // the map changes while the counts are pending
    EXPECT_FALSE(FrameIsEnabled(list));
    // The pending reply would be for the earlier map, so the control must stop waiting for it and
    // enable the list again.
    UiCtlDistrictSet(control, {OUTPOST + 1, TERRITORY_EUROPE, TEXT_ENGLISH, UI_DISTRICT_ANY});
    EXPECT_TRUE(FrameIsEnabled(list));
}

static TravelToDistrict s_travel;
// Keeps the latest travel request. It gets the event only because the test subscribes a frame with
// this procedure.
static void ListenProc(const FrameMsg & msg) {
    if (msg.Is<TravelToDistrict>()) s_travel = msg.Data<TravelToDistrict>();
}

TEST_F(DistrictControlTest, TravelsAfterConfirmation) {
    FrameSubscribe<TravelToDistrict>(FrameCreate(FRAME_ROOT, 0, 9, ListenProc));
    // With this style, a choice does not just change the selection: the control asks the player
    // and then sends TravelToDistrict.
    CreateControl(UI_DISTRICT_TRAVELS, {OUTPOST, TERRITORY_EUROPE, TEXT_ENGLISH, 1});
    const auto choose = [&](u32 item) {
        CtlDropListSetSelection(list, item);
        FrameNotify(list, ListSelected{item});
        WaitForFade();
    };
    choose(0);
    harness.PressKey(OS_KEY_ESCAPE);  // cancels
    WaitForFade();
    EXPECT_EQ(CtlDropListGetSelection(list), 1u);
    EXPECT_TRUE(FrameIsEnabled(list));
    choose(0);
    harness.TakeScreenshot("controls-district-question");
    harness.Step(500);  // message boxes ignore input at first
    harness.PressKey(OS_KEY_ENTER);
    EXPECT_EQ(s_travel.map, OUTPOST);
    EXPECT_EQ(s_travel.district, 0u);
    // The list stays disabled after the confirmation, while the travel is under way, until
    // TravelAborted gives it back.
    EXPECT_FALSE(FrameIsEnabled(list));
    FrameBroadcast(TravelAborted{});
    EXPECT_TRUE(FrameIsEnabled(list));

    choose(CtlDropListGetCount(list) - 1);
    const FrameId dialog = FrameGetChild(control, 1);
    ASSERT_TRUE(dialog);
    // The dialog's child ids: 4 is the list of regions, 3 the list of languages.
    const FrameId regions = FrameGetChild(dialog, 4), languages = FrameGetChild(dialog, 3);
    EXPECT_EQ(Items(regions), "America | Europe* | Asia | International | ");
    CtlDropListSetSelection(regions, 2);
    FrameNotify(regions, ListSelected{2});
    WaitForFade();
    // Choosing Asia, index 2, fills the second list anew with three entries. There an entry also
    // decides the territory: entry 1 leads to TERRITORY_TAIWAN with language 0 below.
    EXPECT_EQ(CtlDropListGetCount(languages), 3u);
    harness.TakeScreenshot("controls-district-dialog");
    CtlDropListSetSelection(languages, 1);
    FrameNotify(languages, ListSelected{1});
    harness.PressKey(OS_KEY_ENTER);
    EXPECT_EQ(s_travel.territory, static_cast<u32>(TERRITORY_TAIWAN));
    EXPECT_EQ(s_travel.language, 0u);
    EXPECT_FALSE(FrameGetChild(control, 1));
}

TEST_F(DistrictControlTest, ChineseTerritoryOffersNoOthers) {
    // Set before the control is created, since its list depends on the account's territory. Two
    // entries are left, compared with six for the French district above.
    s_account = TERRITORY_CHINA;
    CreateControl(0, {OUTPOST, TERRITORY_CHINA, TEXT_ENGLISH, 1});
    EXPECT_EQ(CtlDropListGetCount(list), 2u);
}
