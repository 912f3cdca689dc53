// Lists against plain vectors: whatever is added, moved, hidden, sorted or chosen, in whatever order texts arrive.
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/ctltextselectable.h"
#include "engine/controls/hand.h"
#include "engine/controls/list/ctldroplist.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/list/ctllist.h"
#include "engine/text/text.h"
#include <algorithm>
#include <array>

// --- frame lists --------------------------------------------------------------------------------------

static void ItemProc(const FrameMsg & msg) {  // its code tells how high it is
    if (msg.id == FrameMsgMeasure::ID)
        msg.Data<FrameMsgMeasure>().size = {30, static_cast<f32>(10 + FrameGetChildId(msg.frame) % 10)};
}
static bool SortByTens(FrameId a, FrameId b) { return FrameGetChildId(a) / 10 > FrameGetChildId(b) / 10; }

static std::vector<u32> Codes(FrameId list) {
    std::vector<u32> codes;
    for (CtlFrameListItem item = CtlFrameListGetItem(list, CTLFRAMELIST_FIRST); item.frame;
         item = CtlFrameListGetItem(list, CTLFRAMELIST_AFTER, item.code))
        codes.push_back(item.code);
    return codes;
}

TEST(FrameList, KeepsItsItemsInOrder) {
    Hand hand(CtlTextProc);
    const FrameId list = hand.Add(CtlFrameListProc, 0, nullptr, {200, 0});
    std::vector<u32> model;
    TestRandom random;
    bool isSorted = false;
    const auto isBefore = [](u32 a, u32 b) { return a / 10 < b / 10; };
    for (u32 round = 0; round < 400; ++round) {
        const u32 code = 1 + random.Below(500);
        const auto at = std::ranges::find(model, code);
        switch (random.Below(6)) {
        case 0:
        case 1:
            if (at != model.end()) break;
            CtlFrameListAddItem(list, 0, code, ItemProc);
            if (!isSorted)
                model.push_back(code);
            else if (!model.empty() && !isBefore(model[0], code))
                model.insert(model.begin(), code);  // at the front also among equals
            else
                model.insert(std::ranges::upper_bound(model, code, isBefore), code);
            break;
        case 2:
            if (at == model.end()) break;
            CtlFrameListRemoveItem(list, code);
            model.erase(at);
            break;
        case 3:
            if (model.size() < 2 || isSorted) break;
            {
                const u32 moved = model[random.Below(static_cast<u32>(model.size()))], sibling = model[0];
                if (moved == sibling) break;
                CtlFrameListMoveItem(list, moved, CTLFRAMELIST_AFTER, sibling);
                std::erase(model, moved);
                model.insert(model.begin() + 1, moved);
            }
            break;
        case 4:
            if (!random.OneIn(8)) break;
            isSorted = !isSorted;
            CtlFrameListSetSortHandler(list, isSorted ? SortByTens : nullptr);
            if (isSorted) std::ranges::stable_sort(model, isBefore);
            break;
        case 5: hand.bench.Step(); break;
        }
        ASSERT_EQ(Codes(list), model) << round;
    }
    hand.bench.Step();
    f32 height = 0;
    for (const u32 code : model) {
        EXPECT_EQ(CtlFrameListGetItemRect(list, code).y1,
                  FrameMapPoint(list, {0, FrameGetGeometry(list).size.y - height}, FRAME_ROOT).y);
        height += static_cast<f32>(10 + code % 10);
    }
    EXPECT_EQ(FrameGetGeometry(list).size.y, height);
    CtlFrameListClear(list);
    EXPECT_TRUE(CtlFrameListIsEmpty(list));
}

TEST(FrameList, SelectionFollowsWhatIsThere) {
    Hand hand(CtlTextProc);
    const auto make = [&](u32 styles) {
        const FrameId list = hand.Add(CtlFrameListSelProc, styles, nullptr, {200, 200});
        for (const u32 code : {1u, 2u, 3u, 4u}) CtlFrameListAddItem(list, 0, code, CtlTextSelectableProc);
        hand.Heard();
        return list;
    };
    const auto selection = [](FrameId list) {
        u32 code = 0;
        return CtlFrameListGetSelection(list, &code) ? code : 0;
    };
    FrameId list = make(CTLFRAMELIST_STYLE_KEEP_SELECTION);
    CtlFrameListSetSelection(list, 2);
    EXPECT_TRUE(CtlTextSelectableIsSelected(CtlFrameListGetItemFrameId(list, 2)));
    EXPECT_EQ(hand.Heard(), "select:2 ");
    CtlFrameListShowItem(list, 3, false);
    CtlFrameListRemoveItem(list, 2);
    EXPECT_EQ(hand.Heard(), "deselect:2 select:4 ");
    FrameDestroy(CtlFrameListGetItemFrameId(list, 4));  // by somebody else
    EXPECT_EQ(selection(list), 1u);
    FrameEnable(CtlFrameListGetItemFrameId(list, 1), false);
    EXPECT_EQ(selection(list), 0u);

    list = make(0);
    hand.bench.Step();
    const Rect2f second = CtlFrameListGetItemRect(list, 2);
    CtlFrameListSetSelection(list, 1);
    FrameNotify(CtlFrameListGetItemFrameId(list, 2), ItemSelecting{});
    EXPECT_EQ(selection(list), 2u) << second.y0;
    CtlFrameListShowItem(list, 2, false);
    EXPECT_EQ(selection(list), 0u);
    EXPECT_EQ(CtlFrameListGetShownItem(list, CTLFRAMELIST_AFTER, 1).code, 3u);
    EXPECT_FALSE(CtlFrameListGetShownItem(list, CTLFRAMELIST_AFTER, 4).frame);

    list = hand.Add(CtlFrameListSelProc, CTLFRAMELIST_STYLE_AUTO_SELECT);
    CtlFrameListAddItem(list, 0, 7, CtlTextSelectableProc);
    CtlFrameListAddItem(list, 0, 8, CtlTextSelectableProc);
    EXPECT_EQ(selection(list), 7u);
    hand.onNotify = [&](const FrameNotifyMsg & notify) { FrameDestroy(notify.frame); };
    CtlFrameListSetSelection(list, 8);
    EXPECT_FALSE(FrameIsValid(list));
}

// --- tables -------------------------------------------------------------------------------------------

class Table : public testing::Test {
protected:
    FrameId Make(u32 styles = 0, const Coord2f & size = {200, 100}, const CtlListCreate * create = nullptr) {
        list = hand.Add(CtlListProc, styles, create, size);
        hand.Heard();
        return list;
    }
    void Add(uptr value, u32 state = 0, u32 row = CTLLIST_NONE) {
        const CtlListCell cell = {.text = TextEncode(TEXT_EMPTY), .state = state, .value = value};
        CtlListInsertRow(list, &cell, row);
    }
    std::vector<uptr> Values() const {
        std::vector<uptr> values;
        for (u32 row = 0; row < CtlListGetRowCount(list); ++row)
            values.push_back(CtlListGetCell(list, row).value);
        return values;
    }
    void Click(const Coord2f & point) { hand.bench.Click(FrameMapPoint(list, point, FRAME_ROOT)); }

    Hand hand{CtlTextProc};
    FrameId list;
};

TEST_F(Table, FollowsAVector) {
    Make();
    std::vector<uptr> model;
    uptr selected = 0;  // its value
    TestRandom random;
    for (u32 round = 0; round < 500; ++round) {
        const u32 count = static_cast<u32>(model.size()), row = random.Below(count + 1);
        switch (random.Below(6)) {
        case 0:
        case 1:
            Add(round + 1, 0, row);
            model.insert(model.begin() + row, round + 1);
            break;
        case 2:
            if (row == count) break;
            CtlListDeleteRow(list, row);
            if (model[row] == selected)
                selected = row + 1 < count ? model[row + 1] : row ? model[row - 1] : 0;
            model.erase(model.begin() + row);
            break;
        case 3: {
            const u32 to = random.Below(count + 1);
            if (row == count || to == count) break;
            CtlListMoveRow(list, row, to);
            const uptr moved = model[row];
            model.erase(model.begin() + row);
            model.insert(model.begin() + to, moved);
            break;
        }
        case 4:
            if (row == count) break;
            CtlListSetSelection(list, row);
            selected = model[row];
            break;
        case 5: hand.bench.Step(); break;
        }
        ASSERT_EQ(Values(), model) << round;
        const u32 selection = CtlListGetSelection(list);
        ASSERT_EQ(selection == CTLLIST_NONE ? 0 : model[selection], selected) << round;
    }
}

TEST_F(Table, ScrollsToWhatIsSelected) {
    const f32 line = FrameGetFontHeight(hand.control);
    for (const u32 styles : {0u, CTLLIST_STYLE_ORIGIN_BOTTOM}) {
        Make(styles, {200, 4 * line});
        for (u32 i = 0; i < 20; ++i) Add(i, i == 1 ? CTLLIST_STATE_DISABLED : 0);
        CtlListSetSelection(list, 3);
        hand.bench.Step();
        EXPECT_EQ(CtlListGetTopRow(list), 0u);
        EXPECT_EQ(CtlListHitTest(list, {5, styles ? line / 2 : 3.5f * line}).row, 0u);
        CtlListSetSelection(list, 10);
        EXPECT_EQ(CtlListGetTopRow(list), 7u);
        CtlListSetSelection(list, 0);
        EXPECT_EQ(CtlListGetTopRow(list), 0u);
        hand.Heard();
        hand.control = list;
        hand.Key(OS_KEY_DOWN);  // over the one that cannot be chosen
        EXPECT_EQ(hand.Heard(), "select:2 ");
        hand.Key(OS_KEY_F4);
        EXPECT_EQ(hand.Heard(), "select:2 ");
        CtlListSetSelection(list, 1);
        EXPECT_EQ(CtlListGetSelection(list), CTLLIST_NONE);
        hand.bench.Move(FrameMapPoint(list, {5, line}, FRAME_ROOT));
        hand.bench.Wheel(styles ? 1 : -1);
        EXPECT_EQ(CtlListGetTopRow(list), 1u);
        CtlListScrollTo(list, 19);
        EXPECT_EQ(CtlListGetTopRow(list), 16u);
        CtlListClear(list);
        EXPECT_EQ(CtlListGetRowCount(list), 0u);
    }
}

TEST_F(Table, ShowsWhatIsSelectedAmongRowsOfAnyHeight) {
    constexpr u32 ROWS = 10;
    hand.onNotify = [](const FrameNotifyMsg & notify) {
        if (auto * own = notify.As<CtlListOwnerMeasure>())
            own->size = {50, own->row % 4 == 3 ? 45.0f : 20.0f};
    };
    Make(CTLLIST_STYLE_OWNER_CELLS);
    for (u32 i = 0; i < ROWS; ++i) Add(i);
    hand.bench.Step();
    const auto isShown = [&](u32 row) {
        for (f32 y = 0; y < 100; ++y)
            if (CtlListHitTest(list, {50, y}).row == row) return true;
        return false;
    };
    for (u32 i = 0; i < 2 * ROWS; ++i) {
        const u32 row = i < ROWS ? i : 2 * ROWS - 1 - i;
        CtlListSetSelection(list, row);
        hand.bench.Step();
        EXPECT_TRUE(isShown(row)) << row;
    }
}

TEST_F(Table, TellsOfClicksInItsCells) {
    constexpr f32 WIDTHS[] = {0.5f, 0.3f};
    const CtlListCell header[3] = {{.value = 90}, {.value = 91}, {.value = 92}};
    const CtlListCreate create = {3, WIDTHS, header};
    Make(CTLLIST_STYLE_HEADER, {200, 100}, &create);
    const CtlListCell cells[3] = {{.text = TextEncode(TEXT_EMPTY), .value = 1}, {.value = 2}, {.value = 3}};
    CtlListInsertRow(list, cells);
    hand.bench.Step();
    EXPECT_VERIFY(CtlListDeleteRow(list, 0));
    std::string places;
    hand.onNotify = [&](const FrameNotifyMsg & notify) {
        const auto * press = notify.As<ListPressed>();
        if (!press) return;
        places += std::to_string(press->row) + "," + std::to_string(press->column) + "=" +
                  std::to_string(press->value) + " ";
    };
    const f32 line = FrameGetFontHeight(list);
    const f32 y = 100 - 3 - line / 2;  // below the header, which has no text
    for (const f32 x : {5.f, 105.f, 165.f}) Click({x, y});
    Click({5, 99});
    Click({5, 10});
    EXPECT_EQ(places, "1,0=1 1,1=2 1,2=3 ");
    EXPECT_EQ(CtlListFindRow(list, 1, CTLLIST_VALUE, {.value = 2}), 1u);
    EXPECT_EQ(CtlListFindRow(list, 1, CTLLIST_VALUE, {.value = 91}), CTLLIST_NONE);
    constexpr u32 IMAGE = 3;
    EXPECT_VERIFY(CtlListSetCell(list, 1, 0, CTLLIST_IMAGES, {.imageCount = 1, .images = &IMAGE}));
    CtlListSetCell(list, 1, 0, CTLLIST_VALUE, {.value = 8, .color = 5});
    EXPECT_EQ(CtlListGetCell(list, 1).value, 8u);
    EXPECT_EQ(CtlListGetCell(list, 1).color, 0u);
}

// --- drop lists ---------------------------------------------------------------------------------------

class DropList : public testing::Test {
protected:
    FrameId Make(u32 styles = CTL_STYLE_TAB_STOP) {
        hand.control = list = hand.Add(CtlDropListProc, styles, nullptr, {100, 20});
        FrameMove(list, {300, 300});
        hand.bench.Step();
        hand.Heard();
        return list;
    }
    void Add(const char16_t * text, uptr data, bool isDisabled = false) {
        (isDisabled ? CtlDropListAddItemDisabled : CtlDropListAddItem)(list, TextEncode(TEXT_EMPTY), data);
        if (text) Arrive(CtlDropListGetCount(list) - 1, text);
    }
    void Arrive(u32 item, const char16_t * text) {  // items are numbered as they were added
        FrameSend<FrameMsgDecodedText>(FrameFind(list), {(item + 1) * 2, text});
    }
    uptr Selected() const {
        const u32 selection = CtlDropListGetSelection(list);
        return selection == CTLDROPLIST_NONE ? 0 : CtlDropListGetItemData(list, selection);
    }
    static bool ByText(const char16_t * a, uptr, const char16_t * b, uptr) {
        return CtlTextSelectableCompareNatural(a, b) > 0;
    }

    Hand hand{CtlTextProc};
    FrameId list;
};

TEST_F(DropList, KeepsTheChoiceWhileItIsSorted) {
    Make();
    CtlDropListSetSortHandler(list, ByText);
    for (u32 i = 0; i < 4; ++i) Add(nullptr, i + 1);
    CtlDropListSetSelection(list, 2);
    for (u32 i = 0; i < 4; ++i) Arrive(i, std::array{u"d", u"c", u"b", u"a"}[i]);
    EXPECT_EQ(Selected(), 3u);
    EXPECT_EQ(CtlDropListGetSelection(list), 1u);
    for (u32 i = 0; i < 4; ++i) Arrive(i, std::array{u"1", u"2", u"3", u"4"}[i]);  // another language
    EXPECT_EQ(Selected(), 3u);
    CtlDropListSetSelection(list, CTLDROPLIST_LAST);
    EXPECT_EQ(Selected(), 4u);
    EXPECT_EQ(hand.Heard(), "");
    CtlDropListClear(list);
    EXPECT_EQ(CtlDropListGetSelection(list), CTLDROPLIST_NONE);
}

TEST_F(DropList, IsOperatedByKeys) {
    Make();
    Add(u"Birch", 1);
    Add(u"Ash", 2, true);
    Add(u"Bramble", 3);
    hand.Key(OS_KEY_UP);
    EXPECT_EQ(hand.Heard(), "");
    hand.Key(OS_KEY_DOWN);
    EXPECT_EQ(hand.Heard(), "open ");
    EXPECT_TRUE(CtlDropListIsOpen(list));
    hand.Key(OS_KEY_DOWN);
    hand.Key(OS_KEY_DOWN);  // not the grey one
    hand.Key(OS_KEY_DOWN);
    EXPECT_EQ(hand.Heard(), "select:0 select:2 ");
    hand.Key(OS_KEY_ENTER);
    EXPECT_EQ(hand.Heard(), "close ");
    hand.Key('B');
    EXPECT_EQ(Selected(), 1u);
    hand.Key('R');
    EXPECT_EQ(Selected(), 3u);
    hand.Timer();
    hand.Key('A');
    EXPECT_EQ(Selected(), 3u);
}

// In the world lists have no focus, and what is chosen there is done at once.
TEST_F(DropList, KeysOnlyMarkWhereNoFormIs) {
    Make(0);
    for (u32 i = 0; i < 4; ++i) Add(u"Birch", i + 1, i == 1);
    hand.bench.Key(OS_KEY_DOWN);
    EXPECT_FALSE(CtlDropListIsOpen(list));
    CtlDropListOpen(list);
    hand.Heard();
    for (u32 i = 0; i < 3; ++i) hand.bench.Key(OS_KEY_DOWN);
    EXPECT_EQ(hand.Heard(), "");
    hand.bench.Key(OS_KEY_UP);
    hand.bench.Key(OS_KEY_ENTER);
    EXPECT_EQ(hand.Heard(), "select:2 close ");
    EXPECT_EQ(Selected(), 3u);
    // The pointer is over a disabled row, so no row is marked.
    CtlDropListOpen(list);
    hand.bench.Step();
    const Coord2f corner = FrameMapPoint(list, {0, 0}, FRAME_ROOT);
    hand.bench.Move({corner.x + 5, corner.y - 1.5f * FrameGetFontHeight(list)});
    hand.bench.Key(OS_KEY_ENTER);
    EXPECT_EQ(hand.Heard(), "close ");
    EXPECT_EQ(Selected(), 3u);
}

// As with half a line in the chat.
TEST_F(DropList, AnOpenOneHasItsKeysWhileHeWritesElsewhere) {
    static std::string s_written;
    s_written.clear();
    Make(0);
    for (u32 i = 0; i < 3; ++i) Add(u"Birch", i + 1);
    const FrameId chat = FrameCreate(FRAME_ROOT, FRAME_STYLE_POPUP, 2, [](const FrameMsg & msg) {
        if (msg.id == FrameMsgKeyDown::ID)
            s_written += std::to_string(msg.Data<FrameMsgKeyDown>().key.key) + ' ';
    });
    FrameSetRect(chat, {0, 0}, {50, 20});
    hand.bench.Step();
    ASSERT_TRUE(FrameSetFocus(chat));
    CtlDropListOpen(list);
    hand.bench.Step();
    hand.Heard();
    for (const u32 key : {OS_KEY_DOWN, OS_KEY_DOWN, OS_KEY_ENTER}) hand.bench.Key(static_cast<OsKey>(key));
    EXPECT_EQ(hand.Heard(), "select:1 close ");
    EXPECT_EQ(s_written, "");
    hand.bench.Key(OS_KEY_ENTER);
    EXPECT_EQ(s_written, std::to_string(OS_KEY_ENTER) + ' ') << "it is closed";
    FrameDestroy(chat);
}

TEST_F(DropList, AnOpenOneKeepsEnterFromTheDialogsButton) {
    static u32 s_presses;
    s_presses = 0;
    Make();
    Add(u"Birch", 1);
    const FrameId buy = hand.Add(CtlBtnProc, CTLBTN_STYLE_DEFAULT, nullptr, {60, 20});
    hand.onNotify = [buy](const FrameNotifyMsg & notify) {
        if (notify.childCode == FrameGetChildId(buy) && notify.Is<BtnClicked>()) ++s_presses;
    };
    FrameSetFocus(list);
    CtlDropListOpen(list);
    hand.bench.Step();
    hand.bench.Key(OS_KEY_ENTER);
    EXPECT_FALSE(CtlDropListIsOpen(list));
    EXPECT_EQ(s_presses, 0u);
    hand.bench.Key(OS_KEY_ENTER);
    EXPECT_EQ(s_presses, 1u);
}

TEST_F(DropList, IsOperatedByTheMouse) {
    Make();
    Add(u"one", 1);
    Add(u"two", 2, true);
    Add(u"three", 3);
    const Coord2f box = FrameMapPoint(list, {5, 5}, FRAME_ROOT);
    const auto row = [&](u32 index) {  // a point in the popup
        const f32 height = FrameGetFontHeight(list);
        return Coord2f{box.x,
                       FrameMapPoint(list, {0, 0}, FRAME_ROOT).y - (static_cast<f32>(index) + 0.5f) * height};
    };
    hand.bench.Click(box);
    EXPECT_EQ(hand.Heard(), "open ");
    hand.bench.Click(row(1));  // grey: nothing
    EXPECT_TRUE(CtlDropListIsOpen(list));
    hand.bench.Click(row(2));
    EXPECT_EQ(hand.Heard(), "select:2 close ");
    hand.bench.Move(box);  // in one go
    hand.bench.Press();
    hand.bench.Move(row(0));
    hand.bench.Release();
    EXPECT_EQ(hand.Heard(), "open select:0 close ");
    hand.bench.Click(box);
    hand.bench.Click(box);
    EXPECT_FALSE(CtlDropListIsOpen(list));
    hand.bench.Click(box);
    hand.bench.Click({700, 50});
    EXPECT_FALSE(CtlDropListIsOpen(list));
    EXPECT_EQ(hand.Heard(), "open close open close ");
    FrameMove(list, {300, 5});  // near the bottom it opens upwards
    hand.bench.Step();
    CtlDropListOpen(list);
    hand.bench.Step();
    EXPECT_GT(FrameMapPoint(FrameGetRelative(list, FRAME_FIRST), {0, 0}, FRAME_ROOT).y, 20);
}

// A list that has no room on either side would lie under the pointer, and the click that opens it would choose.
TEST_F(DropList, LongOnesLeaveTheirBoxFree) {
    constexpr u32 ITEMS = 60;
    Make();
    for (u32 i = 0; i < ITEMS; ++i) Add(u"item", i + 1);
    CtlDropListSetSelection(list, 0);
    const Coord2f box = FrameMapPoint(list, {5, 5}, FRAME_ROOT);
    hand.bench.Click(box);
    EXPECT_EQ(hand.Heard(), "open ");
    ASSERT_TRUE(CtlDropListIsOpen(list));
    const FrameId popup = FrameGetRelative(list, FRAME_FIRST);
    const f32 row = FrameGetFontHeight(list), low = FrameMapPoint(popup, {0, 0}, FRAME_ROOT).y;
    EXPECT_TRUE(low > box.y || low + FrameGetGeometry(popup).size.y < box.y);
    CtlListScrollTo(popup, ITEMS - 1);
    hand.bench.Step();
    hand.bench.Click({box.x, low + row / 2});
    EXPECT_EQ(Selected(), ITEMS);
}

// As the party's does when a friend takes somebody along.
TEST_F(DropList, StaysUnderThePointerWhileItsBoxMoves) {
    Make(0);
    for (u32 i = 0; i < 4; ++i) Add(u"item", i + 1);
    hand.bench.Click(FrameMapPoint(list, {5, 5}, FRAME_ROOT));
    const FrameId popup = FrameGetRelative(list, FRAME_FIRST);
    const Coord2f low = FrameMapPoint(popup, {5, 0}, FRAME_ROOT);
    const f32 row = FrameGetFontHeight(list);
    for (const f32 y : {283.0f, 266.0f}) {
        FrameMove(list, {300, y});
        hand.bench.Step();
    }
    FrameSetWidth(list, 90);  // beside a scroll bar, which has come with him
    hand.bench.Step();
    hand.bench.Click({low.x, low.y + 1.5f * row});
    EXPECT_EQ(Selected(), 3u);
    hand.bench.Click(FrameMapPoint(list, {5, 5}, FRAME_ROOT));
    EXPECT_LT(FrameMapPoint(FrameGetRelative(list, FRAME_FIRST), {5, 0}, FRAME_ROOT).y, low.y - row);
}

TEST_F(DropList, MayGoWithEachNotification) {
    for (u32 survived = 0; survived < 4; ++survived) {
        hand.onNotify = nullptr;
        Make();
        Add(u"one", 1);
        Add(u"two", 2);
        u32 left = survived;
        hand.onNotify = [&](const FrameNotifyMsg & notify) {
            if (!left--) FrameDestroy(notify.frame);
        };
        hand.Press();
        hand.Key(OS_KEY_DOWN);
        hand.Key(OS_KEY_DOWN);
        hand.Key(OS_KEY_ENTER);
        hand.onNotify = nullptr;
        if (FrameIsValid(list)) FrameDestroy(list);
    }
}
