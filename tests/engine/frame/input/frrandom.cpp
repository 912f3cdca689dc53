// A wild player, while frames come, go, hide and turn modal: whoever was pressed is released, and nobody below a modal
// frame hears of anything new.
#include "engine/frame/frameint.h"
#include "testlib/framebench.h"
#include <algorithm>
#include <set>

static std::vector<FrameId> s_frames, s_modals;
static std::set<std::pair<u32, u32>> s_buttons, s_keys;  // held, by frame
static u32 s_presses, s_releases;

static void Forget(FrameId frame) {
    const auto isIts = [frame](const auto & entry) { return entry.first == frame; };
    std::erase_if(s_buttons, isIts);
    std::erase_if(s_keys, isIts);
    std::erase(s_frames, frame);
    std::erase(s_modals, frame);
}

static FrameId TopModal() {
    const auto at =
        std::find_if(s_modals.rbegin(), s_modals.rend(), [](FrameId frame) { return FrameIsVisible(frame); });
    return at == s_modals.rend() ? FRAME_NONE : *at;
}

static bool IsInReach(FrameId frame) { return !TopModal() || FrameIsDescendant(TopModal(), frame); }

// What came up over a modal frame has the mouse, though not the keys.
static void ExpectMouse(FrameId frame) {
    const auto order = [](FrameId id) { return FrameCacheGetDrawOrder(FrameFromId(id)); };
    EXPECT_TRUE(IsInReach(frame) || order(frame) > order(TopModal())) << "below a modal frame";
}

static void WatchProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgDestroy::ID: return Forget(msg.frame);
    case FrameMsgMouseMove::ID:
    case FrameMsgMouseWheel::ID: return ExpectMouse(msg.frame);
    case FrameMsgMouseDown::ID:
        ExpectMouse(msg.frame);
        EXPECT_TRUE(s_buttons.insert({msg.frame, msg.Data<FrameMsgMouseDown>().button}).second);
        ++s_presses;
        break;
    case FrameMsgMouseUp::ID:
        EXPECT_EQ(s_buttons.erase({msg.frame, msg.Data<FrameMsgMouseUp>().button}), 1u);
        ++s_releases;
        break;
    case FrameMsgKeyDown::ID:
        EXPECT_TRUE(IsInReach(msg.frame) || FrameHasFocus(msg.frame)) << "below a modal frame";
        EXPECT_TRUE(s_keys.insert({msg.frame, msg.Data<FrameMsgKeyDown>().key.key}).second);
        ++s_presses;
        break;
    case FrameMsgKeyUp::ID:
        EXPECT_EQ(s_keys.erase({msg.frame, msg.Data<FrameMsgKeyUp>().key.key}), 1u);
        ++s_releases;
        break;
    default: break;
    }
}

static void Disturb(TestRandom & random) {
    const FrameId frame =
        s_frames.empty() ? FRAME_NONE : s_frames[random.Below(static_cast<u32>(s_frames.size()))];
    if (!frame || (s_frames.size() < 20 && random.OneIn(2))) {
        static constexpr u32 STYLES[] = {0,
                                         0,
                                         0,
                                         FRAME_STYLE_POPUP,
                                         FRAME_STYLE_MODAL | FRAME_STYLE_POPUP,
                                         FRAME_STYLE_EPHEMERAL | FRAME_STYLE_POPUP};
        const u32 styles = STYLES[random.Below(ArrayLength(STYLES))];
        const FrameId made = FrameCreate(random.OneIn(2) ? FRAME_ROOT : frame, styles, 0, WatchProc);
        if (!made) return;
        s_frames.push_back(made);
        if (styles & FRAME_STYLE_MODAL) s_modals.push_back(made);
        FrameSetRect(made, {random.Unit() * 500, random.Unit() * 400}, {300, 300});
        FrameSetMouseFlags(made, FRAME_MOUSE_ALL, FRAME_MOUSE_NONE);
        return;
    }
    switch (random.Below(6)) {
    case 0: FrameDestroy(frame); break;
    case 1: FrameShow(frame, random.OneIn(2)); break;
    case 2: FrameEnable(frame, !random.OneIn(3)); break;
    case 3:
        if (IsInReach(frame)) FrameSetFocus(frame);
        break;
    case 4: FrameRegisterKey(frame, 'A' + random.Below(3), FRAME_KEY_PRIORITY); break;
    case 5:
        if (IsInReach(frame)) FrameDragStart(frame, {.type = 1});
        break;
    }
}

TEST(FrameInputAtRandom, EveryPressIsReleasedWhereItWent) {
    FrameHarness bench;
    TestRandom random;
    for (u32 i = 0; i < 12000 && !HasFailure(); ++i) {
        const auto button = static_cast<FrameButton>(random.Below(FRAME_BUTTONS));
        const auto key = static_cast<OsKey>('A' + random.Below(3));
        switch (random.Below(8)) {
        case 0: bench.Press(button); break;
        case 1: bench.Release(button); break;
        case 2: bench.KeyDown(key); break;
        case 3: bench.KeyUp(key); break;
        case 4: bench.Wheel(1); break;
        case 5: bench.Move({random.Unit() * 800, random.Unit() * 700}); break;
        default: Disturb(random); break;
        }
    }
    for (u32 button = 0; button < FRAME_BUTTONS; ++button) bench.Release(static_cast<FrameButton>(button));
    for (u32 key = 'A'; key < 'D'; ++key) bench.KeyUp(static_cast<OsKey>(key));
    EXPECT_TRUE(s_buttons.empty() && s_keys.empty());
    EXPECT_GT(s_presses, 200u);
    EXPECT_GT(s_releases, 100u);
}
