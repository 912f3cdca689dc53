// hand.h - a hand on one control: what the frame system would tell it, and what its parent hears.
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
#include "testlib/framebench.h"

// Puts one control under a parent frame, sends it mouse, key and timer messages directly, and
// records what it notifies. The parent's procedure is a plain static function and reaches the
// object through `s_hand`, so notifications go to the Hand constructed last. Listen turns each one
// that is not from the system into a word of the log and then calls `onNotify`, which may destroy
// the control; the senders therefore look the frame up before each message. Heard returns the log
// and empties it.
class Hand {
public:
    // A parent that notes what controls tell as "word" or "word:value", and may answer with `onNotify`.
    Hand(FrameProc proc, u32 styles = 0, FrameParam param = nullptr, const Coord2f & size = {100, 20}) {
        // Set before any frame exists, because a control may notify its parent while it is being
        // created.
        s_hand = this;
        parent = FrameCreate(FRAME_ROOT, 0, 1, Listen);
        FrameSetRect(parent, {0, 0}, {800, 600});
        control = Add(proc, styles, param, size);
    }
    ~Hand() {
        // A handler may already have destroyed the parent. The harness `bench` is still alive
        // here, since members are destroyed after this body.
        if (FrameIsValid(parent)) FrameDestroy(parent);
    }
    FrameId Add(FrameProc proc, u32 styles = 0, FrameParam param = nullptr,
                const Coord2f & size = {100, 20}) {
        // Codes count up from 101, so that controls added to the same parent stay distinct.
        const FrameId frame = FrameCreate(parent, styles, ++m_codes, proc, param);
        if (frame) FrameSetRect(frame, {0, 0}, size);
        // The step lets the frame system process the new frame and its size before the test uses
        // it.
        bench.Step();
        return frame;
    }

    void Press(const Coord2f & point = {5, 5}) { Tell<FrameMsgMouseDown>(point, true, 1); }
    // Sent with a button held, so this is a drag; Release reports no button held.
    void Move(const Coord2f & point, bool isInside = true) { Tell<FrameMsgMouseMove>(point, isInside, 1); }
    void Release(const Coord2f & point = {5, 5}, bool isInside = true) {
        Tell<FrameMsgMouseUp>(point, isInside, 0);
    }
    void Click(const Coord2f & point = {5, 5}) {
        Press(point);
        Release(point);
    }
    void Key(u32 key) {
        if (Frame * frame = FrameFind(control)) FrameSend<FrameMsgKeyDown>(frame, {{key, false, 0}});
        // Looked up again, because the key press may have destroyed the control.
        if (Frame * frame = FrameFind(control)) FrameSend<FrameMsgKeyUp>(frame, {{key, false, 0}});
    }
    void Timer() {  // the one that the control has set
        if (Frame * frame = FrameFind(control)) FrameSend<FrameMsgTimer>(frame, {0, 0.1f});
    }
    std::string Heard() { return std::exchange(m_heard, {}); }

    FrameHarness bench;
    FrameId parent;
    FrameId control;
    std::function<void(const FrameNotifyMsg &)> onNotify;

private:
    template <class M>
    void Tell(const Coord2f & point, bool isInside, u32 buttons) {
        M mouse;
        // The mouse messages share the base FrameMouse, so one assignment fills whichever of them
        // M is.
        static_cast<FrameMouse &>(mouse) = {FRAME_BUTTON_LEFT, false, point, isInside, buttons, 0, 0};
        if (Frame * frame = FrameFind(control)) FrameSend<M>(frame, mouse);
    }
    static void Listen(const FrameMsg & msg) {
        if (msg.id != FrameMsgChildNotify::ID) return;
        const FrameNotifyMsg & notify = msg.Data<FrameMsgChildNotify>().notify;
        if (notify.isFromSystem) return;
        // Noted before the handler runs, so that the log has the word even if the handler destroys
        // the control.
        Note(notify);
        if (s_hand->onNotify) s_hand->onNotify(notify);
    }
    static void Note(const FrameNotifyMsg & notify) {
        // Each call below writes only if the notification has its type, so the whole list can be
        // tried in turn.
        Word<BtnClicked>(notify, "click");
        Word(notify, "check", &BtnChecked::isChecked);
        Word(notify, "link", &LinkClicked::link);
        Word<TextRewriteQuery>(notify, "rewrite");
        Word<TextDecoded>(notify, "text");
        Word<ItemSelecting>(notify, "selecting");
        Word<ItemDeselecting>(notify, "deselecting");
        Word<ItemActivated>(notify, "acted");
        Word(notify, "select", &ListSelected::item);
        Word(notify, "deselect", &ListDeselected::item);
        Word<DropListOpened>(notify, "open");
        Word<DropListClosed>(notify, "close");
        Word<EditChanged>(notify, "edit");
        Word(notify, "focus", &EditFocusChanged::hasFocus);
        Word<EditEnter>(notify, "enter");
        Word<EditEscape>(notify, "escape");
        Word<EditTab>(notify, "tab");
        Word<SliderPressed>(notify, "press");
        Word(notify, "slide", &SliderChanged::value);
        Word(notify, "release", &SliderReleased::value);
        Word<ProgressDone>(notify, "done");
        // A step counts either lines or pages. A nonzero line count is logged as "line:1",
        // otherwise the page count as "page:1".
        if (const auto * step = notify.As<ScrollStepped>())
            Word(notify, step->lines ? "line" : "page",
                 step->lines ? &ScrollStepped::lines : &ScrollStepped::pages);
        Word(notify, "move", &ScrollMoved::pos);
        Word(notify, "page", &PageSelected::page);
        Word<DlgYes>(notify, "yes");
        Word<DlgNo>(notify, "no");
        Word<DlgOk>(notify, "ok");
        Word<DlgCancel>(notify, "cancel");
    }
    template <class N, class V = char>
    static void Word(const FrameNotifyMsg & notify, const char * word, V N::* value = nullptr) {
        // Null if the notification is of another type. Without a member pointer the word stands
        // alone, as in "click "; with one the value follows, as in "select:2 ". V defaults to char
        // because it cannot be deduced from an omitted argument.
        const N * const told = notify.As<N>();
        if (!told) return;
        s_hand->m_heard += word;
        if (value) s_hand->m_heard += ':' + std::to_string(told->*value);
        s_hand->m_heard += ' ';
    }

    static inline Hand * s_hand;
    std::string m_heard;
    u32 m_codes = 100;
};
