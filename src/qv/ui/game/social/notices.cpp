// Notices of the server: a few lines in the middle of the screen, for about 20 seconds.
//
// The frame is the only item of its queue (UiFrameQueue), and joins the queue again with each new notice.
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/char/chclidialog.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/social/socialwindows.h"
#include "qv/ui/shared/uiframequeue.h"
#include "qv/ui/uiapi.h"
#include <algorithm>

namespace {

class CNoticeLine final : public GmDockPanel {  // createParam: a CharNotice
public:
    // Titles have no bullet, hence the null test. The layout is redone because a shown or hidden
    // bullet changes the space for the text.
    void ShowBullet(bool isShown) {
        if (const FrameId bullet = Child(CHILD_BULLET)) FrameShow(bullet, isShown);
        FrameInvalidateLayout(Id());
    }

private:
    enum ChildCode : u32 {
        CHILD_TEXT,
        CHILD_BULLET,
    };

    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<CharNotice>())) return;
        const auto & notice = *param.As<CharNotice>();
        const FrameId text = FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_TEXT, CtlTextMlProc);
        FrameIgnoreMouse(text);
        FrameSetTextStyle(text, notice.isTitle ? CONST_STYLE_HEADER_2 : CONST_STYLE_HEADER_1);
        if (notice.isTitle) CtlTextMlSetColor(text, UI_CREAM);
        CtlTextMlSetCodedText(text, notice.text);
        if (!notice.isTitle)
            UiCtlBulletSetDone(FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_BULLET, UiCtlBulletProc), false);
    }
    void OnInsets(FrameMsgInsets & msg) override { msg.insets = {0, 2, 0, 2}; }
    void OnLayout(GmDockLayout & layout) override {
        layout.Add(Child(CHILD_BULLET), GM_DOCK_LEFT_TOP);
        layout.Add(Child(CHILD_TEXT), GM_DOCK_FILL);
    }
};

class CNotices final : public UiCtlInstance {
public:
    // Makes the frame a popup based on the tip control, with a close button whose message OnClose
    // handles.
    static void OnClass(FrameMsgClassQuery & query) {
        *query.styles |= FRAME_STYLE_POPUP;
        query.baseProc = UiCtlTipProc;
        query.baseFlags = UI_TIP_CLOSE;
    }

private:
    enum Timer : u32 {
        TIMER_LEAVE_QUEUE,
        TIMER_HIDE,
    };
    static constexpr u32 CHILD_LIST = 0;
    static constexpr f32 FADE_SECONDS = 1;

    void OnCreate(FrameParam) override {
        const FrameId list =
            FrameCreate(Id(), FRAME_STYLE_SIZED | FRAME_STYLE_FILL_PARENT, CHILD_LIST, CtlFrameListProc);
        FrameIgnoreMouse(list);
        Handle<UiFrameQueueMsgStart>(&CNotices::ShowNotices);
        Handle<UiFrameQueueMsgDismiss>(&CNotices::OnDismiss);
        Listen<NoticeAdded>(&CNotices::OnNoticeAdded);
        Listen<NoticesCleared>(&CNotices::OnNoticesCleared);
        // Invisible until the queue starts it and ShowNotices fades it in.
        FrameSetOpacity(Id(), 0);
        u32 cursor = 0;
        CharNotice notice;
        while (CharCliNoticeEnum(&cursor, &notice)) AddNotice(notice);
        if (!cursor) FrameSetUserData(Id(), UI_FRAME_NOT_QUEUED);  // until the first notice
    }

    void AddNotice(const CharNotice & notice) {
        const FrameId list = Child(CHILD_LIST);
        // Lines of a cleared set stay for the fade-out and are removed only now. The exchange
        // stands on the left so that the flag is reset even when the notice replaces the others
        // anyway.
        if (std::exchange(m_isCleared, false) || notice.replacesOthers) CtlFrameListClear(list);
        const bool isFirst = CtlFrameListIsEmpty(list);
        m_needsSound |= isFirst;
        CtlFrameListAddItem(list, FRAME_STYLE_NONE, m_nextLine++, UiCtlInstanceProc<CNoticeLine>, &notice);
        constexpr u32 MAX_LINES = 64;
        const u32 oldestLine = m_nextLine - MAX_LINES - 1;
        if (CtlFrameListGetItemFrameId(list, oldestLine)) CtlFrameListRemoveItem(list, oldestLine);
        const FrameId firstLine = CtlFrameListGetItem(list, CTLFRAMELIST_FIRST).frame;
        // A single notice needs no bullet. The first line gets its bullet back when a second line
        // arrives.
        if (firstLine) CtlCall(firstLine, &CNoticeLine::ShowBullet, !isFirst);
    }
    void OnNoticeAdded(const NoticeAdded & added) {
        AddNotice({added.text, added.isTitle, added.replacesOthers});
        // The queue answers by filling in isActive. If the notices are on screen, their time
        // simply starts again; otherwise the frame rejoins the queue and waits for the start
        // message, which calls ShowNotices.
        QueueItemActiveQuery queue;
        Notify(queue);
        if (queue.isActive) return ShowNotices();
        m_needsSound = true;
        Notify(QueueRejoin{});
    }
    void OnNoticesCleared() {
        m_isCleared = true;
        LeaveQueue();
    }

    void ShowNotices() {
        constexpr f32 SHOWN_SECONDS = 21;
        constexpr u32 NOTICE_SOUND = 175323;
        StopTimers();
        // Starts from the current opacity, so a notice that arrives during a fade-out brings the
        // frame back without a jump.
        FrameFadeOpacity(Id(), FrameGetOpacity(Id()), 1, FADE_SECONDS);
        FrameSetTimer(Id(), TIMER_LEAVE_QUEUE, SHOWN_SECONDS);
        if (std::exchange(m_needsSound, false)) UiPlaySound(NOTICE_SOUND);
        FrameActivate(Id());
    }
    void FadeOut() {
        StopTimers();
        FrameFadeOpacity(Id(), FrameGetOpacity(Id()), 0, FADE_SECONDS);
        // The frame is hidden only when the fade has ended; OnTimer then sends QueueHide.
        FrameSetTimer(Id(), TIMER_HIDE, FADE_SECONDS);
    }
    void LeaveQueue() {
        FadeOut();
        // staysShown keeps the frame visible for its fade although it has already left the queue.
        Notify(QueueLeave{.staysShown = true});
    }
    void OnDismiss(UiFrameQueueMsgDismiss & msg) {
        // Tells the queue that the frame is not hidden yet, as it still fades out and hides itself
        // by timer.
        msg.isHidden = false;
        FadeOut();
    }
    void OnTimer(const FrameMsgTimer & timer) override {
        if (timer.code == TIMER_LEAVE_QUEUE) return LeaveQueue();
        Notify(QueueHide{});
    }
    void StopTimers() {
        FrameKillTimer(Id(), TIMER_LEAVE_QUEUE);
        FrameKillTimer(Id(), TIMER_HIDE);
    }

    // The quick way out, for the close button and a double click: no fade-out, and no staysShown,
    // unlike LeaveQueue.
    void DismissNotices() {
        StopTimers();
        FrameFadeOpacity(Id(), 0, 0, 0, FRAME_FADE_FROM_SOURCE);  // ends a running fade
        Notify(QueueLeave{});
    }
    void OnClose(FrameMsgClose & close) override {  // hides the frame, which is reused for the next notice
        close.isRefused = true;
        DismissNotices();
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.isDoubleClick && mouse.button == FRAME_BUTTON_LEFT) DismissNotices();
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 MAX_WIDTH = 500;
        // A limit of 0 means unlimited. A limit of 300 gives 300, while 800 and 0 both give 500.
        // The height then follows from the lines at that width.
        const f32 width = msg.limit.x > 0 ? std::min(msg.limit.x, MAX_WIDTH) : MAX_WIDTH;
        msg.size = FrameCalcSize(Child(CHILD_LIST), {width, 0});
    }

    u32 m_nextLine = 0;
    bool m_isCleared = false;  // the next notice removes all previous ones
    bool m_needsSound = false;
};

}  // namespace

void NoticesProc(const FrameMsg & msg) { UiCtlInstanceProc<CNotices>(msg); }
