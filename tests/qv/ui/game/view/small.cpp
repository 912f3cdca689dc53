// On the smallest screen letters are largest beside the windows. As small as the player can make them, their texts still
// have room.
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
            continue;  // they scroll
        if (!Player::GetFrameText(child->id).empty()) texts->push_back(child);
        FindTexts(child, texts);
    }
}

static void ExpectApart(const Frame * window) {
    constexpr f32 SLACK = 4;  // of letters without a descender
    std::vector<const Frame *> texts;
    FindTexts(window, &texts);
    for (const Frame * text : texts) {
        const Rect2f &at = text->outer, &all = window->outer;
        const std::string name = Player::GetFrameText(text->id);
        EXPECT_GE(at.x0, all.x0) << name;
        EXPECT_LE(at.x1, all.x1) << name;
        EXPECT_GE(at.y0, all.y0) << name;
        EXPECT_LE(at.y1, all.y1) << name;
        for (const Frame * other : texts) {
            const Rect2f & there = other->outer;
            const bool isWithin =
                FrameIsDescendant(text->id, other->id) || FrameIsDescendant(other->id, text->id);
            EXPECT_TRUE(isWithin || std::min(at.x1, there.x1) - std::max(at.x0, there.x0) < SLACK ||
                        std::min(at.y1, there.y1) - std::max(at.y0, there.y0) < SLACK)
                << name << " lies over " << Player::GetFrameText(other->id);
        }
    }
}

TEST(SmallWindows, HaveRoomForTheirTexts) {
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
        ExpectApart(FrameFind(frame));
        player.TakeScreenshot("small_" + ToUtf8(GmWindowGetRow(window).name));
        FrameDestroy(frame);
    }
}

// From now on the system has no file in memory.
static void ReadFromTheDisk() {
    static const ExeOps s_host = ExeOpsGet();
    static ExeOps s_late = s_host;
    s_late.fileRead = [](IoFile * file, u64 offset, void * buffer, u32 bytes, u32 flags, void * user) {
        return flags & IO_ONLY_IF_CACHED ? 0 : s_host.fileRead(file, offset, buffer, bytes, flags, user);
    };
    ExeOpsSet(&s_late);
}

TEST(Windows, HaveRoomForTextsThatComeLate) {
    constexpr u32 FORGOTTEN_MS = 61000;  // then they are read again
    Player player;
    EnterTown(player);
    ReadFromTheDisk();
    TextUpdate(FORGOTTEN_MS);
    const FrameId window = GmViewOpenWindow(GameView(), GM_WINDOW_PARTY_SEARCH);
    FrameLayoutPass();  // the first picture of it
    const Frame * box = FrameFind(player.WaitForFrame("List my party"));
    const Rect2f seen = box->outer;
    FrameRelayoutAll();
    player.WaitForFrame("List my party");
    EXPECT_EQ(box->outer, seen);
    ExpectApart(FrameFind(window));
    FrameDestroy(window);

    player.PressKey('I');
    const Frame * hand = FrameFind(player.WaitForFrame("PrimaryHand"));
    TextUpdate(FORGOTTEN_MS);
    player.Hover("PrimaryHand");
    player.WaitUntil([] { return FrameGetTip() && FrameGetTip()->outer.x1 - FrameGetTip()->outer.x0 > 60; });
    player.TakeScreenshot("late_tip");
    EXPECT_NEAR(FrameGetTip()->outer.x1, hand->outer.x0, 8)
        << "it covers what it is about, or lies elsewhere";
}
