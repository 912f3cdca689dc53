// Sends random input while frames are created, destroyed, hidden and disabled. Each press must be released in the frame
// that received it, and frames below a modal one must receive no new input.
#include "engine/frame/frameint.h"
#include "testlib/frameharness.h"
#include <algorithm>
#include <set>

static std::vector<FrameId> s_frames, s_modals;
static std::set<std::pair<u32, u32>> s_pressedButtons, s_pressedKeys;  // frame, then button or key
static u32 s_pressCount, s_releaseCount;

// A frame destroyed while a button or key is down needs no release, so its open presses are
// dropped with it. The release count may therefore end below the press count.
static void RemoveFromModel(FrameId frame) {
    const auto isIts = [frame](const auto & entry) { return entry.first == frame; };
    std::erase_if(s_pressedButtons, isIts);
    std::erase_if(s_pressedKeys, isIts);
    std::erase(s_frames, frame);
    std::erase(s_modals, frame);
}

// Searches from the newest modal frame back and takes the first visible one: with modals 3, 7 and
// 9, of which 9 is hidden, the result is 7. Disabled frames still count.
static FrameId TopModal() {
    const auto at =
        std::find_if(s_modals.rbegin(), s_modals.rend(), [](FrameId frame) { return FrameIsVisible(frame); });
    return at == s_modals.rend() ? FRAME_NONE : *at;
}

static bool IsReachable(FrameId frame) { return !TopModal() || FrameIsDescendant(TopModal(), frame); }

// Frames drawn above a modal frame receive the mouse, but not the keys.
static void ExpectMouseIsAllowed(FrameId frame) {
    const auto order = [](FrameId id) { return FrameCacheGetDrawOrder(FrameFromId(id)); };
    // The draw order is read only if IsReachable fails, which implies a visible modal frame, so
    // TopModal() is not FRAME_NONE here.
    EXPECT_TRUE(IsReachable(frame) || order(frame) > order(TopModal())) << "below a modal frame";
}

// All frames of the test share this callback. A release that arrives at another frame than its
// press finds no matching pair, so the erase returns 0 and the check fails.
static void CheckProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgDestroy::ID: return RemoveFromModel(msg.frame);
    case FrameMsgMouseMove::ID:
    case FrameMsgMouseWheel::ID: return ExpectMouseIsAllowed(msg.frame);
    case FrameMsgMouseDown::ID:
        ExpectMouseIsAllowed(msg.frame);
        EXPECT_TRUE(s_pressedButtons.insert({msg.frame, msg.Data<FrameMsgMouseDown>().button}).second);
        ++s_pressCount;
        break;
    case FrameMsgMouseUp::ID:
        // There is no modal check here, because a modal frame may have opened since the press and
        // the release must still arrive below it.
        EXPECT_EQ(s_pressedButtons.erase({msg.frame, msg.Data<FrameMsgMouseUp>().button}), 1u);
        ++s_releaseCount;
        break;
    case FrameMsgKeyDown::ID:
        // A frame may have received the focus before a modal frame opened above it, so the focus
        // alone is enough for keys.
        EXPECT_TRUE(IsReachable(msg.frame) || FrameHasFocus(msg.frame)) << "below a modal frame";
        EXPECT_TRUE(s_pressedKeys.insert({msg.frame, msg.Data<FrameMsgKeyDown>().key.key}).second);
        ++s_pressCount;
        break;
    case FrameMsgKeyUp::ID:
        EXPECT_EQ(s_pressedKeys.erase({msg.frame, msg.Data<FrameMsgKeyUp>().key.key}), 1u);
        ++s_releaseCount;
        break;
    default: break;
    }
}

static void ChangeRandomFrame(TestRandom & random) {
    const FrameId frame =
        s_frames.empty() ? FRAME_NONE : s_frames[random.Below(static_cast<u32>(s_frames.size()))];
    // With fewer than 20 frames, half of the calls create one; from 20 on, frames are only
    // changed, so the list never grows past 20.
    if (!frame || (s_frames.size() < 20 && random.OneIn(2))) {
        static constexpr u32 STYLES[] = {0,
                                         0,
                                         0,
                                         FRAME_STYLE_POPUP,
                                         FRAME_STYLE_MODAL | FRAME_STYLE_POPUP,
                                         FRAME_STYLE_EPHEMERAL | FRAME_STYLE_POPUP};
        const u32 styles = STYLES[random.Below(ArrayLength(STYLES))];
        const FrameId created = FrameCreate(random.OneIn(2) ? FRAME_ROOT : frame, styles, 0, CheckProc);
        if (!created) return;
        s_frames.push_back(created);
        if (styles & FRAME_STYLE_MODAL) s_modals.push_back(created);
        // The largest offsets plus 300 give 800 and 700, the area over which the test moves the
        // mouse.
        FrameSetRect(created, {random.Unit() * 500, random.Unit() * 400}, {300, 300});
        FrameSetMouseFlags(created, FRAME_MOUSE_ALL);
        return;
    }
    switch (random.Below(6)) {
    // The lists are not touched here, since the destroy message makes CheckProc call
    // RemoveFromModel.
    case 0: FrameDestroy(frame); break;
    case 1: FrameShow(frame, random.OneIn(2)); break;
    case 2: FrameEnable(frame, !random.OneIn(3)); break;
    case 3:
        if (IsReachable(frame)) FrameSetFocus(frame);
        break;
    case 4: FrameRegisterKey(frame, 'A' + random.Below(3), FRAME_KEY_PRIORITY); break;
    case 5:
        if (IsReachable(frame)) FrameDragStart(frame, {.type = 1});
        break;
    }
}

TEST(RandomFrameInput, EachPressIsReleasedInSameFrame) {
    FrameHarness harness;
    TestRandom random;
    for (u32 i = 0; i < 12000 && !HasFailure(); ++i) {
        const auto button = static_cast<FrameButton>(random.Below(FRAME_BUTTONS));
        const auto key = static_cast<OsKey>('A' + random.Below(3));
        // Values 6 and 7 reach the default, so about one step in four changes a frame instead of
        // sending input.
        switch (random.Below(8)) {
        case 0: harness.PressMouse(button); break;
        case 1: harness.ReleaseMouse(button); break;
        case 2: harness.KeyDown(key); break;
        case 3: harness.KeyUp(key); break;
        case 4: harness.Wheel(1); break;
        case 5: harness.MoveMouse({random.Unit() * 800, random.Unit() * 700}); break;
        default: ChangeRandomFrame(random); break;
        }
    }
    // Releases everything, held or not. An up message for a button that no frame holds would fail
    // in CheckProc.
    for (u32 button = 0; button < FRAME_BUTTONS; ++button)
        harness.ReleaseMouse(static_cast<FrameButton>(button));
    for (u32 key = 'A'; key < 'D'; ++key) harness.KeyUp(static_cast<OsKey>(key));
    EXPECT_TRUE(s_pressedButtons.empty() && s_pressedKeys.empty());
    // The minimum counts keep the test from passing when hardly any input reaches a frame.
    EXPECT_GT(s_pressCount, 200u);
    EXPECT_GT(s_releaseCount, 100u);
}
