// Layout of frames.
#include "engine/frame/frameint.h"
#include "testlib/frameharness.h"
#include "testlib/logcapture.h"
#include <cmath>
#include <cstring>

struct LayoutParams {  // what a test frame answers, and the messages that it received
    FrameInsets insets = {};
    Coord2f content = {};
    u32 movedCount = 0;
    u32 sizeCount = 0;
    Coord2f clientSize = {};
};

static u32 s_layoutMessageCount;  // layout messages to all test frames

static void BoxProc(const FrameMsg & msg) {
    static LayoutParams s_default;
    LayoutParams & box = msg.param && *msg.param ? *reinterpret_cast<LayoutParams *>(*msg.param) : s_default;
    switch (msg.id) {
    case FrameMsgCreate::ID:
        *msg.param = reinterpret_cast<uptr>(msg.Data<FrameMsgCreate>().param.As<LayoutParams>());
        break;
    case FrameMsgInsets::ID: msg.Data<FrameMsgInsets>().insets = box.insets; break;
    case FrameMsgMeasure::ID: msg.Data<FrameMsgMeasure>().size = box.content; break;
    case FrameMsgMoved::ID: ++box.movedCount, ++s_layoutMessageCount; break;
    case FrameMsgSize::ID:
        ++box.sizeCount, ++s_layoutMessageCount;
        box.clientSize = msg.Data<FrameMsgSize>().size;
        break;
    default: break;
    }
}

static FrameId CreateFrame(FrameId parent, u32 code, LayoutParams * box = nullptr, u32 styles = 0,
                           const char16_t * name = nullptr) {
    return FrameCreate(parent, styles, code, BoxProc, box, name);
}

static void ExpectRect(FrameId frame, const Rect2f & rect) {
    const FrameGeometry geometry = FrameGetGeometry(frame);
    EXPECT_NEAR(geometry.position.x, rect.x0, 0.11f);
    EXPECT_NEAR(geometry.position.y, rect.y0, 0.11f);
    EXPECT_NEAR(geometry.size.x, rect.x1 - rect.x0, 0.11f);
    EXPECT_NEAR(geometry.size.y, rect.y1 - rect.y0, 0.11f);
}

TEST(FrameRects, RootSizeDependsOnScreen) {
    static constexpr struct {
        Coord2u pixels;
        Coord2f units;
        f32 pixel;
    } CASES[] = {
        {{1024, 768}, {1024, 768}, 1},
        {{800, 600}, {888.889f, 666.667f}, 1 / 0.9f},
        {{640, 480}, {792, 594}, 1},  // keeps the minimum size of the layout
        {{1920, 1080}, {1920, 1080}, 1},
    };
    FrameHarness harness;
    for (const auto & entry : CASES) {
        harness.Resize(entry.pixels);
        ExpectRect(FRAME_ROOT, {0, 0, entry.units.x, entry.units.y});
        EXPECT_FLOAT_EQ(FrameGetPixelSize(), entry.pixel);
    }
    EXPECT_EQ(FrameRoundToPixel(2.005f), 2);
    EXPECT_EQ(FrameRoundToPixel(2.02f), 3);
}

TEST(FrameRects, AnchorsKeepDistancesWhenParentGrows) {
    static constexpr u32 NONE = 0, L = FRAME_ANCHOR_LEFT, R = FRAME_ANCHOR_RIGHT, B = FRAME_ANCHOR_BOTTOM,
                         T = FRAME_ANCHOR_TOP;
    static constexpr struct {
        u32 anchors;
        Rect2f grown;  // rectangle after the parent has grown by 200 x 100
    } CASES[] = {
        {L | B, {100, 50, 300, 150}},         {R | B, {300, 50, 500, 150}},
        {L | R | B, {100, 50, 500, 150}},     {L | T, {100, 150, 300, 250}},
        {L | T | B, {100, 50, 300, 250}},     {NONE, {200, 100, 400, 200}},
        {R | T | L | B, {100, 50, 500, 250}},
    };
    FrameHarness harness;
    FrameId frames[ArrayLength(CASES)];
    for (u32 i = 0; i < ArrayLength(CASES); ++i) {
        frames[i] = CreateFrame(FRAME_ROOT, i);
        FrameSetRectAnchored(frames[i], {100, 50}, {200, 100}, static_cast<FrameAnchors>(CASES[i].anchors));
    }
    harness.Step();
    for (const FrameId frame : frames) ExpectRect(frame, {100, 50, 300, 150});
    harness.Resize({1224, 868});
    for (u32 i = 0; i < ArrayLength(CASES); ++i) ExpectRect(frames[i], CASES[i].grown);
}

TEST(FrameRects, MissingSizeIsMeasured) {
    FrameHarness harness;
    LayoutParams box = {.insets = {1, 2, 3, 4}, .content = {50, 20}};
    const FrameId measured = CreateFrame(FRAME_ROOT, 0, &box);
    FrameSetRect(measured, {10, 10}, {0, 0});
    const FrameId hanging = CreateFrame(FRAME_ROOT, 1, &box);  // anchored at the top, so it grows downwards
    FrameSetRectAnchored(hanging, {10, 500}, {30, 0}, FRAME_ANCHOR_LEFT | FRAME_ANCHOR_TOP);
    const FrameId popup = CreateFrame(FRAME_ROOT, 2, nullptr, FRAME_STYLE_POPUP);  // kept on the screen
    FrameSetRect(popup, {1000, -50}, {100, 100});
    const FrameId modal = CreateFrame(FRAME_ROOT, 3, nullptr, FRAME_STYLE_POPUP | FRAME_STYLE_MODAL);
    FrameSetRect(modal, {0, 0}, {24, 68});
    const FrameId small = CreateFrame(FRAME_ROOT, 4);
    FrameSetRect(small, {0, 0}, {5, 5});
    FrameSetMinSize(small, {20, 0});
    harness.Step();
    ExpectRect(measured, {10, 10, 64, 36});
    ExpectRect(hanging, {10, 474, 40, 500});
    ExpectRect(popup, {924, 0, 1024, 100});
    ExpectRect(modal, {500, 350, 524, 418});
    ExpectRect(small, {0, 0, 20, 5});
    EXPECT_EQ(box.clientSize, (Coord2f{26, 20}));

    box.content = {80, 20};
    FrameRecalcSize(measured);
    harness.Step();
    ExpectRect(measured, {10, 10, 94, 36});
    EXPECT_EQ(FrameMapPoint(measured, {1, 1}, FRAME_ROOT), (Coord2f{12, 13}));
}

TEST(FrameRects, ScrolledAndClippedFramesAreInvisible) {
    FrameHarness harness;
    const FrameId view = CreateFrame(FRAME_ROOT, 0, nullptr, FRAME_STYLE_VIEWPORT);
    const FrameId child = CreateFrame(view, 0);
    FrameSetRect(view, {100, 100}, {200, 200});
    FrameSetRect(child, {0, 0}, {50, 50});
    harness.Step();
    EXPECT_TRUE(FrameIsVisible(child));
    FrameSetScrollOffset(view, {0, 40000});  // more than 16 bits
    harness.Step();
    ExpectRect(child, {0, 40000, 50, 40050});
    EXPECT_FALSE(FrameIsVisible(child));
    FrameSetScrollOffset(view, {0, -20});
    harness.Step();
    EXPECT_TRUE(FrameIsVisible(child));

    const FrameId popup = CreateFrame(view, 1, nullptr, FRAME_STYLE_VIEWPORT | FRAME_STYLE_POPUP);
    const FrameId inside = CreateFrame(popup, 0), outside = CreateFrame(popup, 1);
    FrameSetRect(popup, {250, 0}, {100, 100});  // outside of the view
    FrameSetRect(inside, {50, 0}, {20, 20});
    FrameSetRect(outside, {120, 0}, {20, 20});
    harness.Step();
    EXPECT_TRUE(FrameIsVisible(inside));
    EXPECT_FALSE(FrameIsVisible(outside)) << "it cuts its own children all the same";
}

TEST(FrameRects, MarginsShrinkByDockedFrame) {
    static constexpr struct {
        u32 flags;
        u32 mask;
        Rect2f dockedRect;  // for a frame of 30 x 20
        Rect2f margins;     // after docking; before: {0, 0, 100, 50}
    } CASES[] = {
        {0x85, 0, {0, 0, 30, 20}, {30, 0, 100, 50}},
        {0x89, 0, {70, 0, 100, 20}, {0, 0, 70, 50}},
        {0x02, 0, {35, 15, 65, 35}, {0, 0, 100, 50}},
        {0xA1, 0, {0, 0, 100, 20}, {50, 0, 50, 50}},
        {0x130, 0, {0, 30, 100, 50}, {0, 0, 100, 30}},
        {0x05, FrameMarginsParams::WIDTH_AT_LEAST, {0, 0, 40, 20}, {0, 0, 100, 50}},
        {0x05, FrameMarginsParams::WIDTH_AT_MOST, {0, 0, 30, 20}, {0, 0, 100, 50}},
    };
    FrameHarness harness;
    LayoutParams box = {.content = {30, 20}};
    const FrameId frame = CreateFrame(FRAME_ROOT, 0, &box);
    for (const auto & entry : CASES) {
        Rect2f margins = {0, 0, 100, 50}, same = margins;
        Coord2f occupied = {};
        FrameMarginsParams params = {.inputMask = entry.mask, .childSize = {40, 0}};
        FrameMarginsPlace(frame, static_cast<FrameMargins>(entry.flags), &margins, &params);
        FrameMarginsMeasure(frame, static_cast<FrameMargins>(entry.flags), &same, &occupied, &params);
        harness.Step();
        ExpectRect(frame, entry.dockedRect);
        EXPECT_EQ(margins, entry.margins);
        EXPECT_EQ(same, entry.margins);
        EXPECT_EQ(occupied, params.size);
    }
    Rect2f margins = {0, 0, 100, 50};
    EXPECT_VERIFY(FrameMarginsPlace(frame, FRAME_MARGIN_TOP, &margins));  // no horizontal position
    Coord2f occupied = {};
    FrameMarginsAddSpace(200, FRAME_MARGIN_LEFT, &margins, &occupied);  // limited by the opposite edge
    EXPECT_EQ(margins, (Rect2f{100, 0, 100, 50}));
    EXPECT_EQ(occupied, (Coord2f{100, 0}));
}

TEST(FrameRects, AnchoredChildrenAreLaidOutNextToSiblings) {
    FrameHarness harness;
    LayoutParams boxes[5] = {{.content = {40, 20}},
                             {.content = {60, 30}},
                             {.content = {50, 10}},
                             {.content = {10, 10}},
                             {.content = {20, 20}}};
    const FrameId parent = CreateFrame(FRAME_ROOT, 0);
    FrameId child[5];
    for (u32 i = 0; i < 5; ++i) child[i] = CreateFrame(parent, i, &boxes[i]);
    FrameSetRect(parent, {0, 0}, {300, 200});
    FrameAnchorChild(parent, 0, FRAME_LAYOUT_TOP | FRAME_LAYOUT_LEFT);
    FrameAnchorChild(parent, 1, FRAME_LAYOUT_RIGHT_OF | FRAME_LAYOUT_TOP | FRAME_LAYOUT_SPACED);
    FrameAnchorChild(parent, 2, FRAME_LAYOUT_BELOW | FRAME_LAYOUT_LEFT | FRAME_LAYOUT_MATCH_SIBLING, 0);
    FrameAnchorChild(parent, 3, FRAME_LAYOUT_ANCHORED | FRAME_LAYOUT_RIGHT);
    FrameAnchorChild(parent, 4, FRAME_LAYOUT_ANCHORED | FRAME_LAYOUT_BOTTOM | FRAME_LAYOUT_FILL_WIDTH);
    harness.Step();
    const f32 space = FrameTextStyleGetFontHeight(0);
    ExpectRect(child[0], {0, 180, 40, 200});
    ExpectRect(child[1], {40 + space, 170, 100 + space, 200});
    ExpectRect(child[2], {0, 170, 40, 180});
    ExpectRect(child[3], {290, 95, 300, 105});
    ExpectRect(child[4], {0, 0, 300, 20});

    boxes[0].content.x = 70;  // a child that grows moves the others
    FrameRecalcSize(child[0]);
    harness.Step();
    ExpectRect(child[1], {70 + space, 170, 130 + space, 200});
    FrameDestroy(child[0]);  // so does the removal of a child
    harness.Step();
    ExpectRect(child[1], {space, 170, 60 + space, 200});

    const FrameId fitted = CreateFrame(FRAME_ROOT, 1);  // its size depends on its children
    CreateFrame(fitted, 0, &boxes[1]);
    CreateFrame(fitted, 1, &boxes[2]);
    FrameAnchorChild(fitted, 0, FRAME_LAYOUT_BOTTOM | FRAME_LAYOUT_LEFT);
    FrameAnchorChild(fitted, 1, FRAME_LAYOUT_ANCHORED | FRAME_LAYOUT_BOTTOM | FRAME_LAYOUT_RIGHT);
    EXPECT_EQ(FrameCalcSize(fitted, {}), (Coord2f{60 + 50 + space, 30}));

    const FrameId beside = CreateFrame(FRAME_ROOT, 2);  // the second child is centred, and right of the first
    for (u32 i = 0; i < 3; ++i) CreateFrame(beside, i, &boxes[i + 1]);
    FrameAnchorChild(beside, 0, FRAME_LAYOUT_BOTTOM | FRAME_LAYOUT_LEFT);
    FrameAnchorChild(beside, 1, FRAME_LAYOUT_ANCHORED | FRAME_LAYOUT_TOP | FRAME_LAYOUT_RIGHT_OF);
    FrameAnchorChild(beside, 2, FRAME_LAYOUT_ANCHORED | FRAME_LAYOUT_LEFT);
    EXPECT_EQ(FrameCalcSize(beside, {}).x, 2 * 60 + 50);
}

// --- forms

TEST(FrameForms, ChildrenAreLaidOutByName) {
    const TestFolder folder;
    const char * text = "[Bag]\nDefSize = 400, 300\n"
                        "Wide = 10, 20, 100, 30, LR\n"
                        "Corner = 300, 250, 80, 40, br\n"
                        "Middle = 150, 100, 100, 50\n"
                        "Least = 0, 0, 10, 10, LT, 30, 15\n"
                        "[Loose]\nEdge = 0, 0, 5, 5, R\n";
    TestWriteFile(folder.File("forms.ini"), text, std::strlen(text));
    FrameHarness harness;
    LogCapture log;
    char16_t path[260] = u"C:";
    for (u32 i = 0; const char c : folder.File("forms.ini"))
        path[2 + i++] = c == '/' ? u'\\' : static_cast<char16_t>(c);
    EXPECT_TRUE(FrameLoadForms(path));
    EXPECT_TRUE(FrameHasForm(u"BAG"));
    EXPECT_FALSE(FrameLoadForms(u"C:\\no such file"));

    const FrameId bag = CreateFrame(FRAME_ROOT, 0);
    const FrameId wide = CreateFrame(bag, 1, nullptr, 0, u"Wide"),
                  corner = CreateFrame(bag, 2, nullptr, 0, u"Corner");
    const FrameId middle = CreateFrame(bag, 3, nullptr, 0, u"Middle"),
                  smallest = CreateFrame(bag, 4, nullptr, 0, u"Least");
    FrameSetForm(bag, u"Bag");
    FrameSetForm(bag, u"Unknown");
    EXPECT_NE(log.Take().find("no form 'Unknown'"), std::string::npos);
    EXPECT_EQ(FrameCalcSize(bag, {}), (Coord2f{400, 300}));
    FrameSetRect(bag, {0, 0}, {500, 401});
    harness.Step();
    ExpectRect(wide, {10, 301, 210, 331});  // vertically centred, since it has no vertical anchor
    ExpectRect(corner, {400, 10, 480, 50});
    ExpectRect(middle, {200, 201, 300, 251});
    ExpectRect(smallest, {0, 386, 30, 401});
    FrameSetRect(bag, {0, 0}, {250, 300});
    harness.Step();
    EXPECT_EQ(FrameGetGeometry(wide).size.x, 1);  // minimum width

    static constexpr FrameFormControl CONTROLS[] = {{7, 5, 10, 20, 30, FRAME_FORM_LEFT | FRAME_FORM_TOP}};
    const FrameId table = CreateFrame(FRAME_ROOT, 1), cell = CreateFrame(table, 7);
    FrameSetRect(table, {0, 0}, {100, 100});
    FrameSetFormFromTable(table, u"Table", {100, 100}, 1, CONTROLS);
    harness.Step();
    ExpectRect(cell, {5, 60, 25, 90});
}

// --- random changes: the result is the same as that of a complete new layout

static FrameAnchors AnyAnchors(TestRandom & random) {
    return static_cast<FrameAnchors>(random.Below(16) << 1);
}

static void ChangeRandomly(TestRandom & random, FrameId frame, LayoutParams * box) {
    const auto randomUpTo = [&](f32 limit) { return std::floor(random.Unit() * limit); };
    switch (random.Below(9)) {
    case 0:
        FrameSetRectAnchored(frame, {randomUpTo(200), randomUpTo(200)}, {randomUpTo(300), randomUpTo(300)},
                             AnyAnchors(random));
        break;
    case 1: FrameMove(frame, {randomUpTo(300) - 50, randomUpTo(200)}); break;
    case 2: FrameSetSize(frame, {randomUpTo(300), randomUpTo(300)}); break;
    case 3: FrameSetScrollOffset(frame, {randomUpTo(50), randomUpTo(100)}); break;
    case 4: FrameSetMinSize(frame, {randomUpTo(40), randomUpTo(40)}); break;
    case 5:
        box->insets = {randomUpTo(9), randomUpTo(9), randomUpTo(9), randomUpTo(9)};
        FrameInvalidateLayout(frame);
        break;
    case 6:
        box->content = {randomUpTo(99), randomUpTo(99)};
        FrameRecalcSize(frame);
        break;
    case 7: FrameShow(frame, random.OneIn(2)); break;
    case 8: FrameSetWidth(frame, 0); break;
    }
}

TEST(FrameRects, IncrementalLayoutMatchesFullLayout) {
    constexpr u32 COUNT = 40;
    FrameHarness harness;
    TestRandom random;
    FrameId frames[COUNT];
    LayoutParams boxes[COUNT];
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
        frames[i] = CreateFrame(parent, i, &boxes[i], STYLES[random.Below(ArrayLength(STYLES))]);
        FrameSetRectAnchored(frames[i], {10, 10}, {100, 100}, AnyAnchors(random));
    }
    for (u32 round = 0; round < 200 && !HasFailure(); ++round) {
        for (u32 i = random.Below(4); i--;) {
            const u32 at = random.Below(COUNT);
            ChangeRandomly(random, frames[at], &boxes[at]);
        }
        harness.Step();
        s_layoutMessageCount = 0;
        harness.Step();
        EXPECT_EQ(s_layoutMessageCount, 0u) << "at rest nothing is laid out";

        Frame * const root = FrameRoot();
        struct Rects {
            Rect2f outer, client, visible;
            u32 outside;
        };
        const auto getRects = [&] {
            std::vector<Rects> rects;
            for (const FrameId frame : frames) {
                const Frame * record = FrameFromId(frame);
                rects.push_back({record->outer, record->client, record->visibleRect,
                                 record->state & FRAME_STATE_OUTSIDE});
            }
            return rects;
        };
        ASSERT_NE(root, nullptr);
        const std::vector<Rects> before = getRects();
        FrameRelayoutAll();
        harness.Step();
        const std::vector<Rects> after = getRects();
        for (u32 i = 0; i < COUNT; ++i) {
            const auto isNear = [](const Rect2f & a, const Rect2f & b) {
                constexpr f32 TOLERANCE = 0.5f;
                return std::fabs(a.x0 - b.x0) < TOLERANCE && std::fabs(a.y0 - b.y0) < TOLERANCE &&
                       std::fabs(a.x1 - b.x1) < TOLERANCE && std::fabs(a.y1 - b.y1) < TOLERANCE;
            };
            EXPECT_TRUE(isNear(before[i].outer, after[i].outer)) << "round " << round << " frame " << i;
            EXPECT_TRUE(isNear(before[i].client, after[i].client)) << "round " << round << " frame " << i;
            EXPECT_TRUE(isNear(before[i].visible, after[i].visible)) << "round " << round << " frame " << i;
        }
    }
}
