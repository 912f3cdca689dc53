// Where frames come to lie.
#include "engine/frame/frameint.h"
#include "testlib/framebench.h"
#include "testlib/loglines.h"
#include <cmath>
#include <cstring>

struct Box {  // what a test's frame answers and was told
    FrameInsets insets = {};
    Coord2f content = {};
    u32 moved = 0;
    u32 sized = 0;
    Coord2f clientSize = {};
};

static u32 s_messages;  // of the layout, to all boxes

static void BoxProc(const FrameMsg & msg) {
    static Box s_plain;
    Box & box = msg.param && *msg.param ? *reinterpret_cast<Box *>(*msg.param) : s_plain;
    switch (msg.id) {
    case FrameMsgCreate::ID:
        *msg.param = reinterpret_cast<uptr>(msg.Data<FrameMsgCreate>().param.As<Box>());
        break;
    case FrameMsgInsets::ID: msg.Data<FrameMsgInsets>().insets = box.insets; break;
    case FrameMsgMeasure::ID: msg.Data<FrameMsgMeasure>().size = box.content; break;
    case FrameMsgMoved::ID: ++box.moved, ++s_messages; break;
    case FrameMsgSize::ID:
        ++box.sized, ++s_messages;
        box.clientSize = msg.Data<FrameMsgSize>().size;
        break;
    default: break;
    }
}

static FrameId Make(FrameId parent, u32 code, Box * box = nullptr, u32 styles = 0,
                    const char16_t * name = nullptr) {
    return FrameCreate(parent, styles, code, BoxProc, box, name);
}

static void ExpectAt(FrameId frame, const Rect2f & rect) {
    const FrameGeometry geometry = FrameGetGeometry(frame);
    EXPECT_NEAR(geometry.position.x, rect.x0, 0.11f);
    EXPECT_NEAR(geometry.position.y, rect.y0, 0.11f);
    EXPECT_NEAR(geometry.size.x, rect.x1 - rect.x0, 0.11f);
    EXPECT_NEAR(geometry.size.y, rect.y1 - rect.y0, 0.11f);
}

TEST(FrameRects, ScreenScales) {
    static constexpr struct {
        Coord2u pixels;
        Coord2f units;
        f32 pixel;
    } CASES[] = {
        {{1024, 768}, {1024, 768}, 1},
        {{800, 600}, {888.889f, 666.667f}, 1 / 0.9f},
        {{640, 480}, {792, 594}, 1},  // the layout keeps its least size
        {{1920, 1080}, {1920, 1080}, 1},
    };
    FrameHarness bench;
    for (const auto & entry : CASES) {
        bench.Resize(entry.pixels);
        ExpectAt(FRAME_ROOT, {0, 0, entry.units.x, entry.units.y});
        EXPECT_FLOAT_EQ(FrameGetPixelSize(), entry.pixel);
    }
    EXPECT_EQ(FrameRoundToPixel(2.005f), 2);
    EXPECT_EQ(FrameRoundToPixel(2.02f), 3);
}

TEST(FrameRects, AnchorsHoldTheirDistances) {
    static constexpr u32 NONE = 0, L = FRAME_ANCHOR_LEFT, R = FRAME_ANCHOR_RIGHT, B = FRAME_ANCHOR_BOTTOM,
                         T = FRAME_ANCHOR_TOP;
    static constexpr struct {
        u32 anchors;
        Rect2f grown;  // {100, 50, 300, 150} when a parent of 1024 x 768 has 200 x 100 more
    } CASES[] = {
        {L | B, {100, 50, 300, 150}},         {R | B, {300, 50, 500, 150}},
        {L | R | B, {100, 50, 500, 150}},     {L | T, {100, 150, 300, 250}},
        {L | T | B, {100, 50, 300, 250}},     {NONE, {200, 100, 400, 200}},
        {R | T | L | B, {100, 50, 500, 250}},
    };
    FrameHarness bench;
    FrameId frames[ArrayLength(CASES)];
    for (u32 i = 0; i < ArrayLength(CASES); ++i) {
        frames[i] = Make(FRAME_ROOT, i);
        FrameSetRectAnchored(frames[i], {100, 50}, {200, 100}, static_cast<FrameAnchors>(CASES[i].anchors));
    }
    bench.Step();
    for (const FrameId frame : frames) ExpectAt(frame, {100, 50, 300, 150});
    bench.Resize({1224, 868});
    for (u32 i = 0; i < ArrayLength(CASES); ++i) ExpectAt(frames[i], CASES[i].grown);
}

TEST(FrameRects, SizesAreFound) {
    FrameHarness bench;
    Box box = {.insets = {1, 2, 3, 4}, .content = {50, 20}};
    const FrameId measured = Make(FRAME_ROOT, 0, &box);
    FrameSetRect(measured, {10, 10}, {0, 0});
    const FrameId hanging = Make(FRAME_ROOT, 1, &box);  // grows down from its top line
    FrameSetRectAnchored(hanging, {10, 500}, {30, 0}, FRAME_ANCHOR_LEFT | FRAME_ANCHOR_TOP);
    const FrameId popup = Make(FRAME_ROOT, 2, nullptr, FRAME_STYLE_POPUP);  // stays on the screen
    FrameSetRect(popup, {1000, -50}, {100, 100});
    const FrameId modal = Make(FRAME_ROOT, 3, nullptr, FRAME_STYLE_POPUP | FRAME_STYLE_MODAL);
    FrameSetRect(modal, {0, 0}, {24, 68});
    const FrameId small = Make(FRAME_ROOT, 4);
    FrameSetRect(small, {0, 0}, {5, 5});
    FrameSetMinSize(small, {20, 0});
    bench.Step();
    ExpectAt(measured, {10, 10, 64, 36});
    ExpectAt(hanging, {10, 474, 40, 500});
    ExpectAt(popup, {924, 0, 1024, 100});
    ExpectAt(modal, {500, 350, 524, 418});
    ExpectAt(small, {0, 0, 20, 5});
    EXPECT_EQ(box.clientSize, (Coord2f{26, 20}));

    box.content = {80, 20};
    FrameRecalcSize(measured);
    bench.Step();
    ExpectAt(measured, {10, 10, 94, 36});
    EXPECT_EQ(FrameMapPoint(measured, {1, 1}, FRAME_ROOT), (Coord2f{12, 13}));
}

TEST(FrameRects, ScrollAndClip) {
    FrameHarness bench;
    const FrameId view = Make(FRAME_ROOT, 0, nullptr, FRAME_STYLE_VIEWPORT);
    const FrameId child = Make(view, 0);
    FrameSetRect(view, {100, 100}, {200, 200});
    FrameSetRect(child, {0, 0}, {50, 50});
    bench.Step();
    EXPECT_TRUE(FrameIsVisible(child));
    FrameSetScrollOffset(view, {0, 40000});  // further than 16 bits reach
    bench.Step();
    ExpectAt(child, {0, 40000, 50, 40050});
    EXPECT_FALSE(FrameIsVisible(child));
    FrameSetScrollOffset(view, {0, -20});
    bench.Step();
    EXPECT_TRUE(FrameIsVisible(child));

    const FrameId popup = Make(view, 1, nullptr, FRAME_STYLE_VIEWPORT | FRAME_STYLE_POPUP);
    const FrameId inside = Make(popup, 0), outside = Make(popup, 1);
    FrameSetRect(popup, {250, 0}, {100, 100});  // beyond the view's edge
    FrameSetRect(inside, {50, 0}, {20, 20});
    FrameSetRect(outside, {120, 0}, {20, 20});
    bench.Step();
    EXPECT_TRUE(FrameIsVisible(inside));
    EXPECT_FALSE(FrameIsVisible(outside)) << "it cuts its own children all the same";
}

TEST(FrameRects, MarginsShrink) {
    static constexpr struct {
        u32 flags;
        u32 mask;
        Rect2f placed;   // a frame of 30 x 20
        Rect2f margins;  // {0, 0, 100, 50} afterwards
    } CASES[] = {
        {0x85, 0, {0, 0, 30, 20}, {30, 0, 100, 50}},
        {0x89, 0, {70, 0, 100, 20}, {0, 0, 70, 50}},
        {0x02, 0, {35, 15, 65, 35}, {0, 0, 100, 50}},
        {0xA1, 0, {0, 0, 100, 20}, {50, 0, 50, 50}},
        {0x130, 0, {0, 30, 100, 50}, {0, 0, 100, 30}},
        {0x05, FrameMarginsParams::WIDTH_AT_LEAST, {0, 0, 40, 20}, {0, 0, 100, 50}},
        {0x05, FrameMarginsParams::WIDTH_AT_MOST, {0, 0, 30, 20}, {0, 0, 100, 50}},
    };
    FrameHarness bench;
    Box box = {.content = {30, 20}};
    const FrameId frame = Make(FRAME_ROOT, 0, &box);
    for (const auto & entry : CASES) {
        Rect2f margins = {0, 0, 100, 50}, same = margins;
        Coord2f occupied = {};
        FrameMarginsParams params = {.inputMask = entry.mask, .given = {40, 0}};
        FrameMarginsPlace(frame, static_cast<FrameMargins>(entry.flags), &margins, &params);
        FrameMarginsMeasure(frame, static_cast<FrameMargins>(entry.flags), &same, &occupied, &params);
        bench.Step();
        ExpectAt(frame, entry.placed);
        EXPECT_EQ(margins, entry.margins);
        EXPECT_EQ(same, entry.margins);
        EXPECT_EQ(occupied, params.size);
    }
    Rect2f margins = {0, 0, 100, 50};
    EXPECT_VERIFY(FrameMarginsPlace(frame, FRAME_MARGIN_TOP, &margins));  // where to across?
    Coord2f occupied = {};
    FrameMarginsAddSpace(200, FRAME_MARGIN_LEFT, &margins, &occupied);  // no further than the other edge
    EXPECT_EQ(margins, (Rect2f{100, 0, 100, 50}));
    EXPECT_EQ(occupied, (Coord2f{100, 0}));
}

TEST(FrameRects, AnchoredChildren) {
    FrameHarness bench;
    Box boxes[5] = {{.content = {40, 20}},
                    {.content = {60, 30}},
                    {.content = {50, 10}},
                    {.content = {10, 10}},
                    {.content = {20, 20}}};
    const FrameId parent = Make(FRAME_ROOT, 0);
    FrameId child[5];
    for (u32 i = 0; i < 5; ++i) child[i] = Make(parent, i, &boxes[i]);
    FrameSetRect(parent, {0, 0}, {300, 200});
    FrameAnchorChild(parent, 0, FRAME_LAYOUT_TOP | FRAME_LAYOUT_LEFT);
    FrameAnchorChild(parent, 1, FRAME_LAYOUT_RIGHT_OF | FRAME_LAYOUT_TOP | FRAME_LAYOUT_SPACED);
    FrameAnchorChild(parent, 2, FRAME_LAYOUT_BELOW | FRAME_LAYOUT_LEFT | FRAME_LAYOUT_MATCH_SIBLING, 0);
    FrameAnchorChild(parent, 3, FRAME_LAYOUT_ANCHORED | FRAME_LAYOUT_RIGHT);
    FrameAnchorChild(parent, 4, FRAME_LAYOUT_ANCHORED | FRAME_LAYOUT_BOTTOM | FRAME_LAYOUT_FILL_WIDTH);
    bench.Step();
    const f32 space = FrameTextStyleGetFontHeight(0);
    ExpectAt(child[0], {0, 180, 40, 200});
    ExpectAt(child[1], {40 + space, 170, 100 + space, 200});
    ExpectAt(child[2], {0, 170, 40, 180});
    ExpectAt(child[3], {290, 95, 300, 105});
    ExpectAt(child[4], {0, 0, 300, 20});

    boxes[0].content.x = 70;  // a child that grows moves the others
    FrameRecalcSize(child[0]);
    bench.Step();
    ExpectAt(child[1], {70 + space, 170, 130 + space, 200});
    FrameDestroy(child[0]);  // as does one that goes
    bench.Step();
    ExpectAt(child[1], {space, 170, 60 + space, 200});

    const FrameId fitted = Make(FRAME_ROOT, 1);  // as large as its children
    Make(fitted, 0, &boxes[1]);
    Make(fitted, 1, &boxes[2]);
    FrameAnchorChild(fitted, 0, FRAME_LAYOUT_BOTTOM | FRAME_LAYOUT_LEFT);
    FrameAnchorChild(fitted, 1, FRAME_LAYOUT_ANCHORED | FRAME_LAYOUT_BOTTOM | FRAME_LAYOUT_RIGHT);
    EXPECT_EQ(FrameCalcSize(fitted, {}), (Coord2f{60 + 50 + space, 30}));

    const FrameId beside = Make(FRAME_ROOT, 2);  // the second is in the middle, and right of the first
    for (u32 i = 0; i < 3; ++i) Make(beside, i, &boxes[i + 1]);
    FrameAnchorChild(beside, 0, FRAME_LAYOUT_BOTTOM | FRAME_LAYOUT_LEFT);
    FrameAnchorChild(beside, 1, FRAME_LAYOUT_ANCHORED | FRAME_LAYOUT_TOP | FRAME_LAYOUT_RIGHT_OF);
    FrameAnchorChild(beside, 2, FRAME_LAYOUT_ANCHORED | FRAME_LAYOUT_LEFT);
    EXPECT_EQ(FrameCalcSize(beside, {}).x, 2 * 60 + 50);
}

// --- forms

TEST(FrameForms, PlaceChildrenByName) {
    const TestFolder folder;
    const char * text = "[Bag]\nDefSize = 400, 300\n"
                        "Wide = 10, 20, 100, 30, LR\n"
                        "Corner = 300, 250, 80, 40, br\n"
                        "Middle = 150, 100, 100, 50\n"
                        "Least = 0, 0, 10, 10, LT, 30, 15\n"
                        "[Loose]\nEdge = 0, 0, 5, 5, R\n";
    TestWriteFile(folder.File("forms.ini"), text, std::strlen(text));
    FrameHarness bench;
    LogCapture log;
    char16_t path[260] = u"C:";
    for (u32 i = 0; const char c : folder.File("forms.ini"))
        path[2 + i++] = c == '/' ? u'\\' : static_cast<char16_t>(c);
    EXPECT_TRUE(FrameLoadForms(path));
    EXPECT_TRUE(FrameHasForm(u"BAG"));
    EXPECT_FALSE(FrameLoadForms(u"C:\\no such file"));

    const FrameId bag = Make(FRAME_ROOT, 0);
    const FrameId wide = Make(bag, 1, nullptr, 0, u"Wide"), corner = Make(bag, 2, nullptr, 0, u"Corner");
    const FrameId middle = Make(bag, 3, nullptr, 0, u"Middle"), least = Make(bag, 4, nullptr, 0, u"Least");
    FrameSetForm(bag, u"Bag");
    FrameSetForm(bag, u"Unknown");
    EXPECT_NE(log.Take().find("no form 'Unknown'"), std::string::npos);
    EXPECT_EQ(FrameCalcSize(bag, {}), (Coord2f{400, 300}));
    FrameSetRect(bag, {0, 0}, {500, 401});
    bench.Step();
    ExpectAt(wide,
             {10, 301, 210, 331});  // in the middle of what has grown, since neither top nor bottom is named
    ExpectAt(corner, {400, 10, 480, 50});
    ExpectAt(middle, {200, 201, 300, 251});
    ExpectAt(least, {0, 386, 30, 401});
    FrameSetRect(bag, {0, 0}, {250, 300});
    bench.Step();
    EXPECT_EQ(FrameGetGeometry(wide).size.x, 1);  // never less

    static constexpr FrameFormControl CONTROLS[] = {{7, 5, 10, 20, 30, FRAME_FORM_LEFT | FRAME_FORM_TOP}};
    const FrameId table = Make(FRAME_ROOT, 1), cell = Make(table, 7);
    FrameSetRect(table, {0, 0}, {100, 100});
    FrameSetFormFromTable(table, u"Table", {100, 100}, 1, CONTROLS);
    bench.Step();
    ExpectAt(cell, {5, 60, 25, 90});
}

// --- what changed step by step lies as if laid out anew

static FrameAnchors AnyAnchors(TestRandom & random) {
    return static_cast<FrameAnchors>(random.Below(16) << 1);
}

static void Change(TestRandom & random, FrameId frame, Box * box) {
    const auto any = [&](f32 most) { return std::floor(random.Unit() * most); };
    switch (random.Below(9)) {
    case 0:
        FrameSetRectAnchored(frame, {any(200), any(200)}, {any(300), any(300)}, AnyAnchors(random));
        break;
    case 1: FrameMove(frame, {any(300) - 50, any(200)}); break;
    case 2: FrameSetSize(frame, {any(300), any(300)}); break;
    case 3: FrameSetScrollOffset(frame, {any(50), any(100)}); break;
    case 4: FrameSetMinSize(frame, {any(40), any(40)}); break;
    case 5:
        box->insets = {any(9), any(9), any(9), any(9)};
        FrameInvalidateLayout(frame);
        break;
    case 6:
        box->content = {any(99), any(99)};
        FrameRecalcSize(frame);
        break;
    case 7: FrameShow(frame, random.OneIn(2)); break;
    case 8: FrameSetWidth(frame, 0); break;
    }
}

TEST(FrameRects, ChangesLeadWhereANewLayoutDoes) {
    constexpr u32 COUNT = 40;
    FrameHarness bench;
    TestRandom random;
    FrameId frames[COUNT];
    Box boxes[COUNT];
    for (u32 i = 0; i < COUNT; ++i) {
        static constexpr u32 STYLES[] = {0,
                                         0,
                                         0,
                                         FRAME_STYLE_VIEWPORT,
                                         FRAME_STYLE_SIZE_PARENT,
                                         FRAME_STYLE_RELAYOUT_PARENT,
                                         FRAME_STYLE_FILL_PARENT,
                                         FRAME_STYLE_POPUP};
        const FrameId parent = i < 4 || random.OneIn(6) ? FRAME_ROOT : frames[random.Below(i)];
        frames[i] = Make(parent, i, &boxes[i], STYLES[random.Below(ArrayLength(STYLES))]);
        FrameSetRectAnchored(frames[i], {10, 10}, {100, 100}, AnyAnchors(random));
    }
    for (u32 round = 0; round < 200 && !HasFailure(); ++round) {
        for (u32 i = random.Below(4); i--;) {
            const u32 at = random.Below(COUNT);
            Change(random, frames[at], &boxes[at]);
        }
        bench.Step();
        s_messages = 0;
        bench.Step();
        EXPECT_EQ(s_messages, 0u) << "at rest nothing is laid out";

        Frame * const root = FrameRoot();
        struct Place {
            Rect2f outer, client, visible;
            u32 outside;
        };
        const auto places = [&] {
            std::vector<Place> all;
            for (const FrameId frame : frames) {
                const Frame * record = FrameFromId(frame);
                all.push_back(
                    {record->outer, record->client, record->visible, record->state & FRAME_STATE_OUTSIDE});
            }
            return all;
        };
        ASSERT_NE(root, nullptr);
        const std::vector<Place> before = places();
        FrameRelayoutAll();
        bench.Step();
        const std::vector<Place> after = places();
        for (u32 i = 0; i < COUNT; ++i) {
            const auto near = [](const Rect2f & a, const Rect2f & b) {
                constexpr f32 SAME = 0.5f;
                return std::fabs(a.x0 - b.x0) < SAME && std::fabs(a.y0 - b.y0) < SAME &&
                       std::fabs(a.x1 - b.x1) < SAME && std::fabs(a.y1 - b.y1) < SAME;
            };
            EXPECT_TRUE(near(before[i].outer, after[i].outer)) << "round " << round << " frame " << i;
            EXPECT_TRUE(near(before[i].client, after[i].client)) << "round " << round << " frame " << i;
            EXPECT_TRUE(near(before[i].visible, after[i].visible)) << "round " << round << " frame " << i;
        }
    }
}
