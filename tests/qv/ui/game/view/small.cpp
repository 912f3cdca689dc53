// The layout of windows at their minimum size. Texts must not overlap, even on the smallest screen, where fonts are
// largest in relation to the windows.
#include "base/os/exe/ops.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/list/ctllist.h"
#include "engine/controls/view/ctlview.h"
#include "engine/frame/frameint.h"
#include "engine/frame/input/frinput.h"
#include "engine/text/text.h"
#include "qv/ui/game/view/gmview.h"
#include "qv/ui/game/view/gmwindows.h"
#include "testlib/player/town.h"

static void FindTexts(const Frame * frame, std::vector<const Frame *> * texts) {
    for (const Frame * child : frame->children) {
        if (!FrameIsShown(child->id)) continue;
        if (FrameHasClass(child->id, CtlViewProc) || FrameHasClass(child->id, CtlListProc))
            continue;  // scrollable, so their texts can be larger
        if (!Player::GetFrameText(child->id).empty()) texts->push_back(child);
        FindTexts(child, texts);
    }
}

static void ExpectNoOverlap(const Frame * window) {
    constexpr f32 TOLERANCE = 4;  // most letters have no descender
    std::vector<const Frame *> texts;
    FindTexts(window, &texts);
    for (const Frame * text : texts) {
        const Rect2f &textRect = text->outer, &windowRect = window->outer;
        const std::string name = Player::GetFrameText(text->id);
        EXPECT_GE(textRect.x0, windowRect.x0) << name;
        EXPECT_LE(textRect.x1, windowRect.x1) << name;
        EXPECT_GE(textRect.y0, windowRect.y0) << name;
        EXPECT_LE(textRect.y1, windowRect.y1) << name;
        for (const Frame * otherText : texts) {
            const Rect2f & otherRect = otherText->outer;
            const bool isNested =
                FrameIsDescendant(text->id, otherText->id) || FrameIsDescendant(otherText->id, text->id);
            EXPECT_TRUE(isNested ||
                        std::min(textRect.x1, otherRect.x1) - std::max(textRect.x0, otherRect.x0) <
                            TOLERANCE ||
                        std::min(textRect.y1, otherRect.y1) - std::max(textRect.y0, otherRect.y0) < TOLERANCE)
                << name << " overlaps " << Player::GetFrameText(otherText->id);
        }
    }
}

TEST(GameWindows, TextsDoNotOverlapAtMinimumSize) {
    constexpr GmWindow WINDOWS[] = {GM_WINDOW_ATTRIBUTES, GM_WINDOW_TOURNAMENT,   GM_WINDOW_DECK_BUILDER,
                                    GM_WINDOW_FRIENDS,    GM_WINDOW_GUILD,        GM_WINDOW_HELP,
                                    GM_WINDOW_OBSERVE,    GM_WINDOW_PARTY_SEARCH, GM_WINDOW_QUESTS,
                                    GM_WINDOW_SCORES};
    Player player({.screen = {800, 600}});
    EnterTown(player);
    for (const GmWindow window : WINDOWS) {
        SCOPED_TRACE(ToUtf8(GmWindowGetRow(window).name));
        const FrameId frame = GmViewOpenWindow(GameView(), window);
        player.Wait(300);
        FrameSetSize(frame, {1, 1});
        player.Wait(100);
        ExpectNoOverlap(FrameFind(frame));
        player.TakeScreenshot("small_" + ToUtf8(GmWindowGetRow(window).name));
        FrameDestroy(frame);
    }
}

// Lets every file access behave as if the file were not in the system's cache.
static void SimulateUncachedFiles() {
    static const ExeOps s_hostOps = ExeOpsGet();
    static ExeOps s_uncachedOps = s_hostOps;
    s_uncachedOps.fileRead = [](IoFile * file, u64 offset, void * buffer, u32 bytes, u32 flags, void * user) {
        return flags & IO_ONLY_IF_CACHED ? 0 : s_hostOps.fileRead(file, offset, buffer, bytes, flags, user);
    };
    ExeOpsSet(&s_uncachedOps);
}

TEST(GameWindows, LayoutIsUpdatedWhenTextsLoadLate) {
    constexpr u32 TEXT_CACHE_MS = 61000;  // after this time, unused texts must be loaded again
    Player player;
    EnterTown(player);
    SimulateUncachedFiles();
    TextUpdate(TEXT_CACHE_MS);
    const FrameId window = GmViewOpenWindow(GameView(), GM_WINDOW_PARTY_SEARCH);
    FrameLayoutPass();  // layout of the first frame, without texts
    const Frame * checkbox = FrameFind(player.WaitForFrame("List my party"));
    const Rect2f previousRect = checkbox->outer;
    FrameRelayoutAll();
    player.WaitForFrame("List my party");
    EXPECT_EQ(checkbox->outer, previousRect);
    ExpectNoOverlap(FrameFind(window));
    FrameDestroy(window);

    player.PressKey('I');
    const Frame * weaponSlot = FrameFind(player.WaitForFrame("PrimaryHand"));
    TextUpdate(TEXT_CACHE_MS);
    player.Hover("PrimaryHand");
    player.WaitUntil([] { return FrameGetTip() && FrameGetTip()->outer.x1 - FrameGetTip()->outer.x0 > 60; });
    player.TakeScreenshot("late_tip");
    EXPECT_NEAR(FrameGetTip()->outer.x1, weaponSlot->outer.x0, 8)
        << "the tip must be next to the item, and not cover it";
}
