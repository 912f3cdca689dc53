// controlharness.h - creates one control, sends it input, and logs the notifications that its parent receives.
#pragma once
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctlprogress.h"
#include "engine/controls/ctlscroll.h"
#include "engine/controls/ctlslider.h"
#include "engine/controls/edit/ctledit.h"
#include "engine/controls/list/ctldroplist.h"
#include "engine/controls/view/ctlpage.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/controls/view/dlgmsg.h"
#include "engine/frame/frameint.h"
#include "testlib/frameharness.h"

// Hosts controls under one parent frame and turns their notifications into a string that tests can
// compare. Input is sent as messages straight to `control`, without a search for the frame under
// the mouse or the one with focus. Notifications come back through ParentProc, which appends to
// the log. Use one harness at a time, since ParentProc finds it through a static pointer.
class ControlHarness {
public:
    // The parent frame logs each notification as "name" or "name:value", then calls `onNotify`.
    ControlHarness(FrameProc proc, u32 styles = 0, FrameParam param = nullptr,
                   const Coord2f & size = {100, 20}) {
        // Must be set before the first control is created, because a control may notify its parent
        // while it is being created.
        s_harness = this;
        parent = FrameCreate(FRAME_ROOT, 0, 1, ParentProc);
        FrameSetRect(parent, {0, 0}, {800, 600});
        control = AddControl(proc, styles, param, size);
    }
    ~ControlHarness() {
        // A test may have destroyed the parent already. Otherwise it goes here, while the log and
        // frameHarness still exist, as members are destroyed after this body.
        if (FrameIsValid(parent)) FrameDestroy(parent);
    }
    // Does not change `control`: a caller that wants to send input to the new frame must assign
    // the result. Added controls share the parent's top left corner and so overlap.
    FrameId AddControl(FrameProc proc, u32 styles = 0, FrameParam param = nullptr,
                       const Coord2f & size = {100, 20}) {
        const FrameId frame = FrameCreate(parent, styles, ++m_lastChildCode, proc, param);
        if (frame) FrameSetRect(frame, {0, 0}, size);
        frameHarness.Step();
        return frame;
    }

    void PressMouse(const Coord2f & point = {5, 5}) { SendMouse<FrameMsgMouseDown>(point, true, 1); }
    // `isInside` is passed on as given and not worked out from `point`, so a move to a place
    // outside the control must also pass false.
    void MoveMouse(const Coord2f & point, bool isInside = true) {
        SendMouse<FrameMsgMouseMove>(point, isInside, 1);
    }
    void ReleaseMouse(const Coord2f & point = {5, 5}, bool isInside = true) {
        SendMouse<FrameMsgMouseUp>(point, isInside, 0);
    }
    void Click(const Coord2f & point = {5, 5}) {
        PressMouse(point);
        ReleaseMouse(point);
    }
    void PressKey(u32 key) {
        // The frame is looked up again for the key-up, because the key-down may have led to a
        // callback that destroyed the control.
        if (Frame * frame = FrameFind(control)) FrameSend<FrameMsgKeyDown>(frame, {{key, false, 0}});
        if (Frame * frame = FrameFind(control)) FrameSend<FrameMsgKeyUp>(frame, {{key, false, 0}});
    }
    void FireTimer() {
        if (Frame * frame = FrameFind(control)) FrameSend<FrameMsgTimer>(frame, {0, 0.1f});
    }
    // Returns the log and leaves it empty, so the next call reports only what came in between.
    std::string TakeLog() { return std::exchange(m_log, {}); }

    FrameHarness frameHarness;
    FrameId parent;
    FrameId control;
    std::function<void(const FrameNotifyMsg &)> onNotify;

private:
    template <class M>
    void SendMouse(const Coord2f & point, bool isInside, u32 buttons) {
        M mouse;
        // Fills the FrameMouse part that the three mouse messages share, so one template can serve
        // them all.
        static_cast<FrameMouse &>(mouse) = {FRAME_BUTTON_LEFT, false, point, isInside, buttons, 0, 0};
        if (Frame * frame = FrameFind(control)) FrameSend<M>(frame, mouse);
    }
    static void ParentProc(const FrameMsg & msg) {
        if (msg.id != FrameMsgChildNotify::ID) return;
        const FrameNotifyMsg & notify = msg.Data<FrameMsgChildNotify>().notify;
        // Notifications marked as coming from the system are neither logged nor passed to
        // `onNotify`.
        if (notify.isFromSystem) return;
        // Logging comes first because `onNotify` may destroy the frame that sent the notification.
        LogNotification(notify);
        if (s_harness->onNotify) s_harness->onNotify(notify);
    }
    static void LogNotification(const FrameNotifyMsg & notify) {
        LogIf<BtnClicked>(notify, "click");
        LogIf(notify, "check", &BtnChecked::isChecked);
        LogIf(notify, "link", &LinkClicked::linkId);
        LogIf<TextRewriteQuery>(notify, "rewrite");
        LogIf<TextDecoded>(notify, "text");
        LogIf<ItemSelecting>(notify, "selecting");
        LogIf<ItemDeselecting>(notify, "deselecting");
        LogIf<ItemActivated>(notify, "acted");
        LogIf(notify, "select", &ListSelected::item);
        LogIf(notify, "deselect", &ListDeselected::item);
        LogIf<DropListOpened>(notify, "open");
        LogIf<DropListClosed>(notify, "close");
        LogIf<EditChanged>(notify, "edit");
        LogIf(notify, "focus", &EditFocusChanged::hasFocus);
        LogIf<EditEnter>(notify, "enter");
        LogIf<EditEscape>(notify, "escape");
        LogIf<EditTab>(notify, "tab");
        LogIf<SliderPressed>(notify, "press");
        LogIf(notify, "slide", &SliderChanged::value);
        LogIf(notify, "release", &SliderReleased::value);
        LogIf<ProgressDone>(notify, "done");
        // A step is logged by lines if that count is not zero, otherwise by pages: 0 lines and 1
        // page give "page:1". PageSelected uses the same name below, so the two look alike in the
        // log.
        if (const auto * step = notify.As<ScrollStepped>())
            LogIf(notify, step->lines ? "line" : "page",
                  step->lines ? &ScrollStepped::lines : &ScrollStepped::pages);
        LogIf(notify, "move", &ScrollMoved::pos);
        LogIf(notify, "page", &PageSelected::page);
        LogIf<DlgYes>(notify, "yes");
        LogIf<DlgNo>(notify, "no");
        LogIf<DlgOk>(notify, "ok");
        LogIf<DlgCancel>(notify, "cancel");
    }
    // Does nothing unless the notification is of type N. A member pointer supplies both N and the
    // value: BtnChecked with isChecked true adds "check:1 ". Without one, N must be named and only
    // the name is added. The space after each entry is why expected logs end with a space.
    template <class N, class V = char>
    static void LogIf(const FrameNotifyMsg & notify, const char * name, V N::* value = nullptr) {
        const N * const data = notify.As<N>();
        if (!data) return;
        s_harness->m_log += name;
        if (value) s_harness->m_log += ':' + std::to_string(data->*value);
        s_harness->m_log += ' ';
    }

    static inline ControlHarness * s_harness;
    std::string m_log;
    u32 m_lastChildCode = 100;
};
