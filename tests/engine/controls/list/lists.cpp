// Frame lists, table lists and drop lists.
#include "engine/controls/controlharness.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/ctltextselectable.h"
#include "engine/controls/list/ctldroplist.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/list/ctllist.h"
#include "engine/text/text.h"
#include <algorithm>
#include <array>

// --- frame lists --------------------------------------------------------------------------------------

static void SizedItemProc(const FrameMsg & msg) {  // height: 10 + last digit of the child code
    // The heights differ between items, so a wrong order also shows in the rectangles: code 37
    // gives 17.
    if (msg.id == FrameMsgMeasure::ID)
        msg.Data<FrameMsgMeasure>().size = {30, static_cast<f32>(10 + FrameGetChildId(msg.frame) % 10)};
}
// True means that `a` belongs after `b`, so the tens ascend. Codes with the same tens, such as 31
// and 37, count as equal.
static bool SortByTens(FrameId a, FrameId b) { return FrameGetChildId(a) / 10 > FrameGetChildId(b) / 10; }

static std::vector<u32> ItemCodes(FrameId list) {
    std::vector<u32> codes;
    // Walks from item to item by code; a result without a frame marks the end.
    for (CtlFrameListItem item = CtlFrameListGetItem(list, CTLFRAMELIST_FIRST); item.frame;
         item = CtlFrameListGetItem(list, CTLFRAMELIST_AFTER, item.code))
        codes.push_back(item.code);
    return codes;
}

TEST(CtlFrameList, OrderMatchesReferenceList) {
    ControlHarness harness(CtlTextProc);
    const FrameId list = harness.AddControl(CtlFrameListProc, 0, nullptr, {200, 0});
    std::vector<u32> expected;
    TestRandom random;
    bool isSorted = false;
    // The same order as SortByTens, but in the form the standard algorithms expect: true if `a`
    // comes first.
    const auto isBefore = [](u32 a, u32 b) { return a / 10 < b / 10; };
    for (u32 round = 0; round < 400; ++round) {
        // Codes run from 1 to 500, few enough for additions and removals to hit existing items
        // often.
        const u32 code = 1 + random.Below(500);
        const auto match = std::ranges::find(expected, code);
        switch (random.Below(6)) {
        case 0:
        case 1:
            // Codes must be unique within the list, so one that is present is not added again.
            if (match != expected.end()) break;
            CtlFrameListAddItem(list, 0, code, SizedItemProc);
            // Unsorted items go to the end. When sorted, 37 added to {31, 45} goes before its
            // equal 31, because that is the first item, but 41 goes behind its equal 45.
            if (!isSorted)
                expected.push_back(code);
            else if (!expected.empty() && !isBefore(expected[0], code))
                expected.insert(expected.begin(),
                                code);  // an item equal to the first one is inserted before it
            else
                expected.insert(std::ranges::upper_bound(expected, code, isBefore), code);
            break;
        case 2:
            if (match == expected.end()) break;
            CtlFrameListRemoveItem(list, code);
            expected.erase(match);
            break;
        case 3:
            // Moving is tried only in an unsorted list, where a position can be chosen freely.
            if (expected.size() < 2 || isSorted) break;
            {
                const u32 moved = expected[random.Below(static_cast<u32>(expected.size()))],
                          sibling = expected[0];
                if (moved == sibling) break;
                CtlFrameListMoveItem(list, moved, CTLFRAMELIST_AFTER, sibling);
                // Removing `moved` leaves the sibling at index 0, so the place after it is index
                // 1.
                std::erase(expected, moved);
                expected.insert(expected.begin() + 1, moved);
            }
            break;
        case 4:
            // Rarely switched, so that both modes last long enough to build up lists.
            if (!random.OneIn(8)) break;
            isSorted = !isSorted;
            CtlFrameListSetSortHandler(list, isSorted ? SortByTens : nullptr);
            // Setting a handler sorts the existing items and keeps equal ones in their order.
            // Taking it away leaves the order as it is.
            if (isSorted) std::ranges::stable_sort(expected, isBefore);
            break;
        case 5: harness.frameHarness.Step(); break;
        }
        ASSERT_EQ(ItemCodes(list), expected) << round;
    }
    // The list must have laid out its items before their rectangles are compared.
    harness.frameHarness.Step();
    f32 height = 0;
    for (const u32 code : expected) {
        // Item rectangles are in root coordinates, and items stack downwards from the top edge.
        // `height` sums the items above: after a first item with code 12, the next one's upper
        // edge is 12 lower.
        EXPECT_EQ(CtlFrameListGetItemRect(list, code).y1,
                  FrameMapPoint(list, {0, FrameGetGeometry(list).size.y - height}, FRAME_ROOT).y);
        height += static_cast<f32>(10 + code % 10);
    }
    // The list was created with height 0 and has grown to the sum of its items.
    EXPECT_EQ(FrameGetGeometry(list).size.y, height);
    CtlFrameListClear(list);
    EXPECT_TRUE(CtlFrameListIsEmpty(list));
}

TEST(CtlFrameList, SelectionSkipsMissingItems) {
    ControlHarness harness(CtlTextProc);
    const auto createList = [&](u32 styles) {
        const FrameId list = harness.AddControl(CtlFrameListSelProc, styles, nullptr, {200, 200});
        for (const u32 code : {1u, 2u, 3u, 4u}) CtlFrameListAddItem(list, 0, code, CtlTextSelectableProc);
        harness.TakeLog();
        return list;
    };
    // 0 stands for no selection, since no item here has that code.
    const auto selection = [](FrameId list) {
        u32 code = 0;
        return CtlFrameListGetSelection(list, &code) ? code : 0;
    };
    FrameId list = createList(CTLFRAMELIST_STYLE_KEEP_SELECTION);
    CtlFrameListSetSelection(list, 2);
    EXPECT_TRUE(CtlTextSelectableIsSelected(CtlFrameListGetItemFrameId(list, 2)));
    EXPECT_EQ(harness.TakeLog(), "select:2 ");
    // With item 3 hidden, the selection must pass over it when item 2 goes, and lands on 4.
    CtlFrameListShowItem(list, 3, false);
    CtlFrameListRemoveItem(list, 2);
    EXPECT_EQ(harness.TakeLog(), "deselect:2 select:4 ");
    FrameDestroy(CtlFrameListGetItemFrameId(list, 4));  // not through the list's functions
    // Nothing follows item 4 and item 3 is hidden, so the selection falls back to 1.
    EXPECT_EQ(selection(list), 1u);
    FrameEnable(CtlFrameListGetItemFrameId(list, 1), false);
    // Item 1 is disabled and item 3 hidden, which leaves nothing to select even with the style
    // that keeps a selection.
    EXPECT_EQ(selection(list), 0u);

    list = createList(0);
    harness.frameHarness.Step();
    const Rect2f second = CtlFrameListGetItemRect(list, 2);
    CtlFrameListSetSelection(list, 1);
    // Sent in the item's name, as if the item itself had asked to be selected; the list then moves
    // the selection from 1 to 2.
    FrameNotify(CtlFrameListGetItemFrameId(list, 2), ItemSelecting{});
    EXPECT_EQ(selection(list), 2u) << second.y0;
    CtlFrameListShowItem(list, 2, false);
    // Without the style that keeps a selection, hiding the selected item selects no other.
    EXPECT_EQ(selection(list), 0u);
    EXPECT_EQ(CtlFrameListGetShownItem(list, CTLFRAMELIST_AFTER, 1).code, 3u);
    // Item 4 is the last, so no shown item follows and the result has no frame.
    EXPECT_FALSE(CtlFrameListGetShownItem(list, CTLFRAMELIST_AFTER, 4).frame);

    list = harness.AddControl(CtlFrameListSelProc, CTLFRAMELIST_STYLE_AUTO_SELECT);
    CtlFrameListAddItem(list, 0, 7, CtlTextSelectableProc);
    CtlFrameListAddItem(list, 0, 8, CtlTextSelectableProc);
    // The first item is selected by being added, without a call.
    EXPECT_EQ(selection(list), 7u);
    // Destroys the list from inside its own selection change; the call below must cope with that
    // and return.
    harness.onNotify = [&](const FrameNotifyMsg & notify) { FrameDestroy(notify.frame); };
    CtlFrameListSetSelection(list, 8);
    EXPECT_FALSE(FrameIsValid(list));
}

// --- table lists -------------------------------------------------------------------------------------------

class CtlListTest : public testing::Test {
protected:
    FrameId CreateList(u32 styles = 0, const Coord2f & size = {200, 100},
                       const CtlListCreate * create = nullptr) {
        list = harness.AddControl(CtlListProc, styles, create, size);
        harness.TakeLog();
        return list;
    }
    void AddRow(uptr value, u32 state = 0, u32 row = CTLLIST_NONE) {
        // A row appended with the default CTLLIST_NONE lands at the end, so rows added in a loop
        // have their index as position.
        const CtlListCell cell = {.text = TextEncode(TEXT_EMPTY), .state = state, .value = value};
        CtlListInsertRow(list, &cell, row);
    }
    std::vector<uptr> Values() const {
        std::vector<uptr> values;
        for (u32 row = 0; row < CtlListGetRowCount(list); ++row)
            values.push_back(CtlListGetCell(list, row).value);
        return values;
    }
    // Points are given relative to the list, while the harness expects root coordinates.
    void Click(const Coord2f & point) { harness.frameHarness.Click(FrameMapPoint(list, point, FRAME_ROOT)); }

    ControlHarness harness{CtlTextProc};
    FrameId list;
};

TEST_F(CtlListTest, RandomChangesMatchReferenceList) {
    CreateList();
    std::vector<uptr> expected;
    // Tracked by value rather than index, since insertions and moves shift indexes. Row values
    // start at 1, so 0 means no selection.
    uptr selected = 0;  // value of the selected row
    TestRandom random;
    for (u32 round = 0; round < 500; ++round) {
        // `row` may equal the count: that is a valid place to insert, but no existing row for the
        // other actions.
        const u32 count = static_cast<u32>(expected.size()), row = random.Below(count + 1);
        switch (random.Below(6)) {
        case 0:
        case 1:
            AddRow(round + 1, 0, row);
            expected.insert(expected.begin() + row, round + 1);
            break;
        case 2:
            if (row == count) break;
            CtlListDeleteRow(list, row);
            // The selection passes to the next row, else to the previous one, else to none: from
            // {5, 7, 9} deleting 7 selects 9, and deleting 9 selects 7. This is computed before
            // the erase, while the old indexes still hold.
            if (expected[row] == selected)
                selected = row + 1 < count ? expected[row + 1] : row ? expected[row - 1] : 0;
            expected.erase(expected.begin() + row);
            break;
        case 3: {
            // The target is the index after the row has been taken out: moving row 0 of {5, 7, 9}
            // to 2 gives {7, 9, 5}.
            const u32 to = random.Below(count + 1);
            if (row == count || to == count) break;
            CtlListMoveRow(list, row, to);
            const uptr moved = expected[row];
            expected.erase(expected.begin() + row);
            expected.insert(expected.begin() + to, moved);
            break;
        }
        case 4:
            if (row == count) break;
            CtlListSetSelection(list, row);
            selected = expected[row];
            break;
        case 5: harness.frameHarness.Step(); break;
        }
        ASSERT_EQ(Values(), expected) << round;
        const u32 selection = CtlListGetSelection(list);
        ASSERT_EQ(selection == CTLLIST_NONE ? 0 : expected[selection], selected) << round;
    }
}

TEST_F(CtlListTest, ScrollsToSelectedRow) {
    const f32 lineHeight = FrameGetFontHeight(harness.control);
    for (const u32 styles : {0u, CTLLIST_STYLE_ORIGIN_BOTTOM}) {
        // Exactly four rows fit, which the expected top rows below rely on.
        CreateList(styles, {200, 4 * lineHeight});
        for (u32 i = 0; i < 20; ++i) AddRow(i, i == 1 ? CTLLIST_STATE_DISABLED : 0);
        CtlListSetSelection(list, 3);
        harness.frameHarness.Step();
        EXPECT_EQ(CtlListGetTopRow(list), 0u);
        // Row 0 is the lowest line if the origin is at the bottom, otherwise the highest of the
        // four.
        EXPECT_EQ(CtlListHitTest(list, {5, styles ? lineHeight / 2 : 3.5f * lineHeight}).row, 0u);
        CtlListSetSelection(list, 10);
        // Scrolls just far enough: rows 7 to 10 are visible, with the selected one at the edge.
        EXPECT_EQ(CtlListGetTopRow(list), 7u);
        CtlListSetSelection(list, 0);
        EXPECT_EQ(CtlListGetTopRow(list), 0u);
        harness.TakeLog();
        // PressKey sends to `harness.control`, which is still the first control until now.
        harness.control = list;
        harness.PressKey(OS_KEY_DOWN);  // skips the disabled row 1
        EXPECT_EQ(harness.TakeLog(), "select:2 ");
        harness.PressKey(OS_KEY_F4);
        // F4 reports the current selection once more without moving it.
        EXPECT_EQ(harness.TakeLog(), "select:2 ");
        CtlListSetSelection(list, 1);
        // Selecting a disabled row clears the selection.
        EXPECT_EQ(CtlListGetSelection(list), CTLLIST_NONE);
        harness.frameHarness.MoveMouse(FrameMapPoint(list, {5, lineHeight}, FRAME_ROOT));
        // The wheel direction for the same scrolling is reversed when row 0 is at the bottom.
        harness.frameHarness.Wheel(styles ? 1 : -1);
        EXPECT_EQ(CtlListGetTopRow(list), 1u);
        CtlListScrollTo(list, 19);
        // With 20 rows and four visible, 16 is the last possible top row.
        EXPECT_EQ(CtlListGetTopRow(list), 16u);
        CtlListClear(list);
        EXPECT_EQ(CtlListGetRowCount(list), 0u);
    }
}

TEST_F(CtlListTest, SelectedRowIsVisibleAmongUnequalHeights) {
    constexpr u32 ROWS = 10;
    harness.onNotify = [](const FrameNotifyMsg & notify) {
        // Rows 3 and 7 are 45 high and the others 20, so the number of rows that fit in 100
        // depends on the position: rows 0 to 3 already need 105.
        if (auto * query = notify.As<CtlListOwnerMeasure>())
            query->size = {50, query->row % 4 == 3 ? 45.0f : 20.0f};
    };
    CreateList(CTLLIST_STYLE_OWNER_CELLS);
    for (u32 i = 0; i < ROWS; ++i) AddRow(i);
    harness.frameHarness.Step();
    const auto isShown = [&](u32 row) {
        // Probes each unit of height, so a row counts as shown even if it is partly cut off.
        for (f32 y = 0; y < 100; ++y)
            if (CtlListHitTest(list, {50, y}).row == row) return true;
        return false;
    };
    for (u32 i = 0; i < 2 * ROWS; ++i) {
        // Runs down and up again: i = 9 and i = 10 both give row 9, and i = 19 gives row 0.
        const u32 row = i < ROWS ? i : 2 * ROWS - 1 - i;
        CtlListSetSelection(list, row);
        harness.frameHarness.Step();
        EXPECT_TRUE(isShown(row)) << row;
    }
}

TEST_F(CtlListTest, ClickReportsCell) {
    // Two widths for three columns; the last takes the rest. At width 200 the columns begin at 0,
    // 100 and 160, and the clicks below hit one each.
    constexpr f32 WIDTHS[] = {0.5f, 0.3f};
    const CtlListCell header[3] = {{.value = 90}, {.value = 91}, {.value = 92}};
    const CtlListCreate create = {3, WIDTHS, header};
    CreateList(CTLLIST_STYLE_HEADER, {200, 100}, &create);
    const CtlListCell cells[3] = {{.text = TextEncode(TEXT_EMPTY), .value = 1}, {.value = 2}, {.value = 3}};
    CtlListInsertRow(list, cells);
    harness.frameHarness.Step();
    // The header is row 0 and cannot be deleted, so the inserted row has index 1.
    EXPECT_VERIFY(CtlListDeleteRow(list, 0));
    std::string presses;
    harness.onNotify = [&](const FrameNotifyMsg & notify) {
        const auto * press = notify.As<ListPressed>();
        if (!press) return;
        presses += std::to_string(press->row) + "," + std::to_string(press->column) + "=" +
                   std::to_string(press->value) + " ";
    };
    const f32 lineHeight = FrameGetFontHeight(list);
    const f32 y = 100 - 3 - lineHeight / 2;  // below the header, which has no text
    for (const f32 x : {5.f, 105.f, 165.f}) Click({x, y});
    // This click hits the header and the next one the empty space below the only row. Neither may
    // report a press.
    Click({5, 99});
    Click({5, 10});
    EXPECT_EQ(presses, "1,0=1 1,1=2 1,2=3 ");
    EXPECT_EQ(CtlListFindRow(list, 1, CTLLIST_VALUE, {.value = 2}), 1u);
    // 91 exists only in the header, which the search skips by starting at row 1.
    EXPECT_EQ(CtlListFindRow(list, 1, CTLLIST_VALUE, {.value = 91}), CTLLIST_NONE);
    constexpr u32 IMAGE = 3;
    EXPECT_VERIFY(CtlListSetCell(list, 1, 0, CTLLIST_IMAGES, {.imageCount = 1, .images = &IMAGE}));
    // Only the fields named by the flag are written, so the colour given here is ignored.
    CtlListSetCell(list, 1, 0, CTLLIST_VALUE, {.value = 8, .color = 5});
    EXPECT_EQ(CtlListGetCell(list, 1).value, 8u);
    EXPECT_EQ(CtlListGetCell(list, 1).color, 0u);
}

// --- drop lists ---------------------------------------------------------------------------------------

class CtlDropListTest : public testing::Test {
protected:
    FrameId CreateDropList(u32 styles = CTL_STYLE_TAB_STOP) {
        // Also becomes the harness's control, so that PressKey and FireTimer reach this list.
        harness.control = list = harness.AddControl(CtlDropListProc, styles, nullptr, {100, 20});
        // High enough on the screen for the popup to open below the box.
        FrameMove(list, {300, 300});
        harness.frameHarness.Step();
        harness.TakeLog();
        return list;
    }
    void AddItem(const char16_t * text, uptr data, bool isDisabled = false) {
        (isDisabled ? CtlDropListAddItemDisabled : CtlDropListAddItem)(list, TextEncode(TEXT_EMPTY), data);
        // The item is added with an empty text, and its real text arrives as a decoding result.
        // Null leaves it undecoded.
        if (text) DecodeItemText(CtlDropListGetCount(list) - 1, text);
    }
    void DecodeItemText(u32 item, const char16_t * text) {
        // The first value identifies the text by item: item 0 uses 2, item 3 uses 8.
        FrameSend<FrameMsgDecodedText>(FrameFind(list), {(item + 1) * 2, text});
    }
    uptr SelectedData() const {
        const u32 selection = CtlDropListGetSelection(list);
        // The tests number item data from 1, so 0 is free to mean no selection.
        return selection == CTLDROPLIST_NONE ? 0 : CtlDropListGetItemData(list, selection);
    }
    static bool ByText(const char16_t * a, uptr, const char16_t * b, uptr) {
        // True puts `a` after `b`, which sorts in ascending order.
        return CtlTextSelectableCompareNatural(a, b) > 0;
    }

    ControlHarness harness{CtlTextProc};
    FrameId list;
};

TEST_F(CtlDropListTest, SortingKeepsSelection) {
    CreateDropList();
    CtlDropListSetSortHandler(list, ByText);
    for (u32 i = 0; i < 4; ++i) AddItem(nullptr, i + 1);
    CtlDropListSetSelection(list, 2);
    // The texts arrive after the selection was made and reverse the order to a, b, c, d with data
    // 4, 3, 2, 1. The selected item, data 3, moves from index 2 to index 1.
    for (u32 i = 0; i < 4; ++i) DecodeItemText(i, std::array{u"d", u"c", u"b", u"a"}[i]);
    EXPECT_EQ(SelectedData(), 3u);
    EXPECT_EQ(CtlDropListGetSelection(list), 1u);
    for (u32 i = 0; i < 4; ++i) DecodeItemText(i, std::array{u"1", u"2", u"3", u"4"}[i]);  // another language
    EXPECT_EQ(SelectedData(), 3u);
    CtlDropListSetSelection(list, CTLDROPLIST_LAST);
    // The second set of texts has restored the first order, so the last item is data 4 again.
    EXPECT_EQ(SelectedData(), 4u);
    // Neither sorting nor a selection made by the program notifies the parent.
    EXPECT_EQ(harness.TakeLog(), "");
    CtlDropListClear(list);
    EXPECT_EQ(CtlDropListGetSelection(list), CTLDROPLIST_NONE);
}

TEST_F(CtlDropListTest, KeysOpenAndSelect) {
    CreateDropList();
    AddItem(u"Birch", 1);
    AddItem(u"Ash", 2, true);
    AddItem(u"Bramble", 3);
    harness.PressKey(OS_KEY_UP);
    EXPECT_EQ(harness.TakeLog(), "");
    harness.PressKey(OS_KEY_DOWN);
    EXPECT_EQ(harness.TakeLog(), "open ");
    EXPECT_TRUE(CtlDropListIsOpen(list));
    harness.PressKey(OS_KEY_DOWN);
    harness.PressKey(OS_KEY_DOWN);  // skips the disabled item
    // Already at the last item, so this press selects nothing and logs nothing.
    harness.PressKey(OS_KEY_DOWN);
    EXPECT_EQ(harness.TakeLog(), "select:0 select:2 ");
    harness.PressKey(OS_KEY_ENTER);
    EXPECT_EQ(harness.TakeLog(), "close ");
    // From Bramble the search wraps around to Birch.
    harness.PressKey('B');
    EXPECT_EQ(SelectedData(), 1u);
    // Letters typed in succession form a prefix: "BR" no longer fits Birch but does fit Bramble.
    harness.PressKey('R');
    EXPECT_EQ(SelectedData(), 3u);
    // The timer ends the prefix, so 'A' starts a new one. Its only match is disabled, and the
    // selection stays.
    harness.FireTimer();
    harness.PressKey('A');
    EXPECT_EQ(SelectedData(), 3u);
}

// Without a tab stop a list never has focus, and a selection takes effect immediately: arrow keys must only highlight.
TEST_F(CtlDropListTest, WithoutTabStopArrowKeysOnlyHighlight) {
    CreateDropList(0);
    for (u32 i = 0; i < 4; ++i) AddItem(u"Birch", i + 1, i == 1);
    // Goes through the frame system instead of straight to the control, which has no focus here.
    harness.frameHarness.PressKey(OS_KEY_DOWN);
    EXPECT_FALSE(CtlDropListIsOpen(list));
    CtlDropListOpen(list);
    harness.TakeLog();
    // Item 1 is disabled, so the highlight goes over 0 and 2 to 3. Up then returns to 2, and Enter
    // selects it.
    for (u32 i = 0; i < 3; ++i) harness.frameHarness.PressKey(OS_KEY_DOWN);
    EXPECT_EQ(harness.TakeLog(), "");
    harness.frameHarness.PressKey(OS_KEY_UP);
    harness.frameHarness.PressKey(OS_KEY_ENTER);
    EXPECT_EQ(harness.TakeLog(), "select:2 close ");
    EXPECT_EQ(SelectedData(), 3u);
    // The pointer is over a disabled row, so no row is marked.
    CtlDropListOpen(list);
    harness.frameHarness.Step();
    const Coord2f corner = FrameMapPoint(list, {0, 0}, FRAME_ROOT);
    // The popup hangs below the box, so one and a half rows under its lower edge is the middle of
    // row 1, the disabled one.
    harness.frameHarness.MoveMouse({corner.x + 5, corner.y - 1.5f * FrameGetFontHeight(list)});
    harness.frameHarness.PressKey(OS_KEY_ENTER);
    EXPECT_EQ(harness.TakeLog(), "close ");
    EXPECT_EQ(SelectedData(), 3u);
}

TEST_F(CtlDropListTest, OpenListReceivesKeysBeforeFocusedFrame) {
    static std::string s_chatKeys;
    // The string is static for the sake of the lambda, and would otherwise keep its content if the
    // test is repeated.
    s_chatKeys.clear();
    CreateDropList(0);
    for (u32 i = 0; i < 3; ++i) AddItem(u"Birch", i + 1);
    const FrameId chat = FrameCreate(FRAME_ROOT, FRAME_STYLE_POPUP, 2, [](const FrameMsg & msg) {
        if (msg.id == FrameMsgKeyDown::ID)
            s_chatKeys += std::to_string(msg.Data<FrameMsgKeyDown>().key.key) + ' ';
    });
    FrameSetRect(chat, {0, 0}, {50, 20});
    harness.frameHarness.Step();
    ASSERT_TRUE(FrameSetFocus(chat));
    CtlDropListOpen(list);
    harness.frameHarness.Step();
    harness.TakeLog();
    for (const u32 key : {OS_KEY_DOWN, OS_KEY_DOWN, OS_KEY_ENTER})
        harness.frameHarness.PressKey(static_cast<OsKey>(key));
    // Two presses of Down reach item 1. The keys arrive although `chat` has the focus.
    EXPECT_EQ(harness.TakeLog(), "select:1 close ");
    EXPECT_EQ(s_chatKeys, "");
    harness.frameHarness.PressKey(OS_KEY_ENTER);
    EXPECT_EQ(s_chatKeys, std::to_string(OS_KEY_ENTER) + ' ')
        << "a closed list leaves the key to the focused frame";
    FrameDestroy(chat);
}

TEST_F(CtlDropListTest, EnterInOpenListDoesNotClickDefaultButton) {
    static u32 s_buyClicks;
    s_buyClicks = 0;
    CreateDropList();
    AddItem(u"Birch", 1);
    const FrameId buy = harness.AddControl(CtlBtnProc, CTLBTN_STYLE_DEFAULT, nullptr, {60, 20});
    harness.onNotify = [buy](const FrameNotifyMsg & notify) {
        // The list and the button share a parent, so the child code tells whose notification this
        // is.
        if (notify.childCode == FrameGetChildId(buy) && notify.Is<BtnClicked>()) ++s_buyClicks;
    };
    FrameSetFocus(list);
    CtlDropListOpen(list);
    harness.frameHarness.Step();
    harness.frameHarness.PressKey(OS_KEY_ENTER);
    EXPECT_FALSE(CtlDropListIsOpen(list));
    // The first Enter is used up by closing the list; with the list closed, the next one reaches
    // the default button.
    EXPECT_EQ(s_buyClicks, 0u);
    harness.frameHarness.PressKey(OS_KEY_ENTER);
    EXPECT_EQ(s_buyClicks, 1u);
}

TEST_F(CtlDropListTest, MouseOpensAndSelects) {
    CreateDropList();
    AddItem(u"one", 1);
    AddItem(u"two", 2, true);
    AddItem(u"three", 3);
    const Coord2f box = FrameMapPoint(list, {5, 5}, FRAME_ROOT);
    // Gives the middle of a popup row in root coordinates. Rows count down from the lower edge of
    // the box, so row 2 is two and a half row heights below it.
    const auto row = [&](u32 index) {
        const f32 height = FrameGetFontHeight(list);
        return Coord2f{box.x,
                       FrameMapPoint(list, {0, 0}, FRAME_ROOT).y - (static_cast<f32>(index) + 0.5f) * height};
    };
    harness.frameHarness.Click(box);
    EXPECT_EQ(harness.TakeLog(), "open ");
    harness.frameHarness.Click(row(1));  // a disabled item
    // A click on a disabled item neither selects nor closes.
    EXPECT_TRUE(CtlDropListIsOpen(list));
    harness.frameHarness.Click(row(2));
    EXPECT_EQ(harness.TakeLog(), "select:2 close ");
    harness.frameHarness.MoveMouse(box);  // press on the box, release on an item
    harness.frameHarness.PressMouse();
    harness.frameHarness.MoveMouse(row(0));
    harness.frameHarness.ReleaseMouse();
    EXPECT_EQ(harness.TakeLog(), "open select:0 close ");
    harness.frameHarness.Click(box);
    // A second click on the box closes the list, as does a click far outside it below. Neither
    // selects an item.
    harness.frameHarness.Click(box);
    EXPECT_FALSE(CtlDropListIsOpen(list));
    harness.frameHarness.Click(box);
    harness.frameHarness.Click({700, 50});
    EXPECT_FALSE(CtlDropListIsOpen(list));
    EXPECT_EQ(harness.TakeLog(), "open close open close ");
    FrameMove(list, {300, 5});  // near the bottom of the screen the popup opens upwards
    harness.frameHarness.Step();
    CtlDropListOpen(list);
    harness.frameHarness.Step();
    // The popup is the list's first child. The box spans 5 to 25, so a popup that had opened
    // downwards would start far lower.
    EXPECT_GT(FrameMapPoint(FrameGetRelative(list, FRAME_FIRST), {0, 0}, FRAME_ROOT).y, 20);
}

// A popup that covers the box would take the release of the click that opened it, and select an item.
TEST_F(CtlDropListTest, LongPopupDoesNotCoverItsBox) {
    // Too many rows for the space above or below the box, so the popup cannot show them all at
    // once.
    constexpr u32 ITEMS = 60;
    CreateDropList();
    for (u32 i = 0; i < ITEMS; ++i) AddItem(u"item", i + 1);
    CtlDropListSetSelection(list, 0);
    const Coord2f box = FrameMapPoint(list, {5, 5}, FRAME_ROOT);
    harness.frameHarness.Click(box);
    EXPECT_EQ(harness.TakeLog(), "open ");
    ASSERT_TRUE(CtlDropListIsOpen(list));
    const FrameId popup = FrameGetRelative(list, FRAME_FIRST);
    const f32 row = FrameGetFontHeight(list), low = FrameMapPoint(popup, {0, 0}, FRAME_ROOT).y;
    // The popup lies either wholly above the clicked point or wholly below it.
    EXPECT_TRUE(low > box.y || low + FrameGetGeometry(popup).size.y < box.y);
    // Brings the last row to the lower edge of the popup, where the click half a row above `low`
    // must hit it.
    CtlListScrollTo(popup, ITEMS - 1);
    harness.frameHarness.Step();
    harness.frameHarness.Click({box.x, low + row / 2});
    EXPECT_EQ(SelectedData(), ITEMS);
}

// The box may be moved by a new layout of its parent while the list is open.
TEST_F(CtlDropListTest, OpenPopupStaysWhileItsBoxMoves) {
    CreateDropList(0);
    for (u32 i = 0; i < 4; ++i) AddItem(u"item", i + 1);
    harness.frameHarness.Click(FrameMapPoint(list, {5, 5}, FRAME_ROOT));
    const FrameId popup = FrameGetRelative(list, FRAME_FIRST);
    // Taken before the box moves. The later click uses this point, so it succeeds only if the
    // popup has kept its place on the screen.
    const Coord2f low = FrameMapPoint(popup, {5, 0}, FRAME_ROOT);
    const f32 row = FrameGetFontHeight(list);
    for (const f32 y : {283.0f, 266.0f}) {
        FrameMove(list, {300, y});
        harness.frameHarness.Step();
    }
    FrameSetWidth(list, 90);  // as if a scroll bar had appeared
    harness.frameHarness.Step();
    // One and a half rows above the lower edge is the third of four rows, whose data is 3.
    harness.frameHarness.Click({low.x, low.y + 1.5f * row});
    EXPECT_EQ(SelectedData(), 3u);
    harness.frameHarness.Click(FrameMapPoint(list, {5, 5}, FRAME_ROOT));
    // Opened anew, the popup follows the box, which is now 34 lower than at first.
    EXPECT_LT(FrameMapPoint(FrameGetRelative(list, FRAME_FIRST), {5, 0}, FRAME_ROOT).y, low.y - row);
}

TEST_F(CtlDropListTest, CanBeDestroyedByEachNotification) {
    // The input below leads to four notifications, an opening, two selections and a closing, and
    // each round destroys the list during another one.
    for (u32 notificationsBefore = 0; notificationsBefore < 4; ++notificationsBefore) {
        // Creating the list and adding its items must not count towards the notification that
        // destroys it.
        harness.onNotify = nullptr;
        CreateDropList();
        AddItem(u"one", 1);
        AddItem(u"two", 2);
        u32 remaining = notificationsBefore;
        harness.onNotify = [&](const FrameNotifyMsg & notify) {
            if (!remaining--) FrameDestroy(notify.frame);
        };
        harness.PressMouse();
        harness.PressKey(OS_KEY_DOWN);
        harness.PressKey(OS_KEY_DOWN);
        harness.PressKey(OS_KEY_ENTER);
        // The handler refers to `remaining`, which ends with this round, so it is removed before
        // the list is destroyed.
        harness.onNotify = nullptr;
        if (FrameIsValid(list)) FrameDestroy(list);
    }
}
