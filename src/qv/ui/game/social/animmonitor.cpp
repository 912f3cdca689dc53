// For developers: which movement each agent plays that reports it.
#include "engine/controls/ctltext.h"
#include "engine/controls/list/ctlframelist.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/social/socialwindows.h"
#include <algorithm>

namespace {

constexpr u32 COLUMNS = 4;
constexpr struct {  // of the width
    f32 left, width;
} COLUMN[COLUMNS] = {{0, 0.085f}, {0.1f, 0.335f}, {0.45f, 0.16f}, {0.625f, 0.39f}};

void PlaceColumns(FrameId parent, f32 width, f32 bottom, f32 height) {
    for (u32 i = 0; i < COLUMNS; ++i)
        if (const FrameId text = FrameGetChild(parent, i))
            FrameSetRect(text, {COLUMN[i].left * width, bottom}, {COLUMN[i].width * width, height});
}

class CAnimEntry final : public UiCtlInstance {
    void OnCreate(FrameParam) override {
        for (u32 i = 0; i < COLUMNS; ++i) FrameCreate(Id(), 0, i, CtlTextProc);
        Handle<AnimMonitorAdd>(&CAnimEntry::OnReport);
    }
    void OnReport(const AnimMonitorAdd & report) {
        CtlTextSetCodedText(Child(0), TextEncode(TEXT_NUMBER, {{TEXT_NUM1, report.agent}}));
        CtlTextSetCodedText(Child(1), report.name);
        CtlTextSetText(Child(2), report.sequence);
        CtlTextSetText(Child(3), report.animation);
    }
    void OnSize(const FrameMsgSize & msg) override { PlaceColumns(Id(), msg.size.x, 0, msg.size.y); }
    void OnMeasure(FrameMsgMeasure & msg) override {
        for (u32 i = 0; i < COLUMNS; ++i)  // rows do not shrink
            m_height = std::max(m_height, FrameCalcSize(Child(i), {COLUMN[i].width * msg.limit.x, 0}).y);
        msg.size = {msg.limit.x, m_height};
    }

    f32 m_height = 0;
};

class CAnimMonitor final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_LINE = COLUMNS,  // below: the columns' names
        CHILD_LIST,
    };

    void OnCreate(FrameParam) override {
        constexpr u32 HEAD = 0xFF80FFFF;
        static constexpr const char16_t * NAMES[COLUMNS] = {u"Agent", u"Name", u"Sequence", u"Animation"};
        static const CtlViewPage PAGE = {0, CtlFrameListProc};
        FrameSubclass(Id(), UiCtlDlgProc, UI_DLG_CLOSE | UI_DLG_RESIZE);
        FrameSetTitle(Id(), TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Animation Monitor"}}));
        for (u32 i = 0; i < COLUMNS; ++i) {
            FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, i, CtlTextProc,
                        TextEncode(TEXT_PLAIN, {{TEXT_STR1, NAMES[i]}}));
            CtlTextSetColor(FrameGetChild(Id(), i), HEAD);
        }
        FrameCreate(Id(), 0, CHILD_LINE, UiCtlSeparatorProc);
        FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_LIST, UiCtlViewProc, &PAGE);
        FrameShow(Id(), false);
        Listen<AnimMonitorAdd>(&CAnimMonitor::OnReport);
        Listen<AnimMonitorRemove>(&CAnimMonitor::OnGone<AnimMonitorRemove>);
        Listen<AgentViewDestroyed>(&CAnimMonitor::OnGone<AgentViewDestroyed>);
    }
    void OnReport(const AnimMonitorAdd & report) {
        const FrameId list = Child(CHILD_LIST);
        FrameId entry = CtlFrameListGetItemFrameId(list, report.agent);
        if (!entry) entry = CtlFrameListAddItem(list, 0, report.agent, UiCtlInstanceProc<CAnimEntry>);
        FrameShow(Id(), true);
        if (entry) FrameSend(entry, report);
    }
    template <class Event>
    void OnGone(const Event & gone) {
        const FrameId list = Child(CHILD_LIST);
        if (!CtlFrameListGetItemFrameId(list, gone.agent)) return;
        CtlFrameListRemoveItem(list, gone.agent);
        if (CtlFrameListIsEmpty(list)) FrameShow(Id(), false);
    }
    void OnClose(FrameMsgClose & close) override {  // the next report brings it back
        close.isRefused = true;
        FrameShow(Id(), false);
    }
    void OnSize(const FrameMsgSize & msg) override {
        const f32 font = FrameGetFontHeight(Id());
        PlaceColumns(Id(), msg.size.x, msg.size.y - font, font);
        GmDockLayout place(msg);
        place.AddSpace(font, FRAME_MARGIN_TOP);
        place.Add(Child(CHILD_LINE), GM_DOCK_TOP_ROW);
        place.Add(Child(CHILD_LIST), GM_DOCK_FILL);
    }
};

}  // namespace

void AnimMonitorProc(const FrameMsg & msg) { UiCtlInstanceProc<CAnimMonitor>(msg); }
