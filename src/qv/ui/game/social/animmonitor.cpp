// Developer window: the animations that agents play, if they report them.
#include "engine/controls/ctltext.h"
#include "engine/controls/list/ctlframelist.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/social/socialwindows.h"
#include <algorithm>

namespace {

enum Column : u32 {
    COLUMN_AGENT,
    COLUMN_NAME,
    COLUMN_SEQUENCE,
    COLUMN_ANIMATION,
    COLUMNS
};
constexpr struct {
    f32 left, width;  // fractions of the window's width
} COLUMN_LAYOUT[COLUMNS] = {{0, 0.085f}, {0.1f, 0.335f}, {0.45f, 0.16f}, {0.625f, 0.39f}};

void LayOutColumns(FrameId parent, f32 width, f32 bottom, f32 height) {
    for (u32 column = 0; column < COLUMNS; ++column)
        if (const FrameId text = FrameGetChild(parent, column))
            FrameSetRect(text, {COLUMN_LAYOUT[column].left * width, bottom},
                         {COLUMN_LAYOUT[column].width * width, height});
}

class CAnimEntry final : public UiCtlInstance {
    void OnCreate(FrameParam) override {
        for (u32 column = 0; column < COLUMNS; ++column)
            FrameCreate(Id(), FRAME_STYLE_NONE, column, CtlTextProc);
        Handle<AnimMonitorAdd>(&CAnimEntry::OnReport);
    }
    void OnReport(const AnimMonitorAdd & report) {
        CtlTextSetCodedText(Child(COLUMN_AGENT), TextEncode(TEXT_NUMBER, {{TEXT_NUM1, report.agent}}));
        CtlTextSetCodedText(Child(COLUMN_NAME), report.name);
        CtlTextSetText(Child(COLUMN_SEQUENCE), report.sequence);
        CtlTextSetText(Child(COLUMN_ANIMATION), report.animation);
    }
    void OnSize(const FrameMsgSize & msg) override { LayOutColumns(Id(), msg.size.x, 0, msg.size.y); }
    void OnMeasure(FrameMsgMeasure & msg) override {
        for (u32 column = 0; column < COLUMNS; ++column)  // rows never shrink, else the list would jump
            m_height = std::max(
                m_height, FrameCalcSize(Child(column), {COLUMN_LAYOUT[column].width * msg.limit.x, 0}).y);
        msg.size = {msg.limit.x, m_height};
    }

    f32 m_height = 0;
};

class CAnimMonitor final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_SEPARATOR = COLUMNS,  // the column headers have the codes of their columns
        CHILD_LIST,
    };

    void OnCreate(FrameParam) override {
        constexpr u32 HEADER_COLOR = 0xFF80FFFF;
        static constexpr const char16_t * NAMES[COLUMNS] = {u"Agent", u"Name", u"Sequence", u"Animation"};
        static const CtlViewPage PAGE = {FRAME_STYLE_NONE, CtlFrameListProc};
        FrameSubclass(Id(), UiCtlDlgProc, UI_DLG_CLOSE | UI_DLG_RESIZE);
        FrameSetTitle(Id(), TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Animation Monitor"}}));
        for (u32 column = 0; column < COLUMNS; ++column) {
            FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, column, CtlTextProc,
                        TextEncode(TEXT_PLAIN, {{TEXT_STR1, NAMES[column]}}));
            CtlTextSetColor(FrameGetChild(Id(), column), HEADER_COLOR);
        }
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_SEPARATOR, UiCtlSeparatorProc);
        FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_LIST, UiCtlViewProc, &PAGE);
        FrameShow(Id(), false);
        Listen<AnimMonitorAdd>(&CAnimMonitor::OnReport);
        Listen<AnimMonitorRemove>(&CAnimMonitor::OnAgentRemoved<AnimMonitorRemove>);
        Listen<AgentViewDestroyed>(&CAnimMonitor::OnAgentRemoved<AgentViewDestroyed>);
    }
    void OnReport(const AnimMonitorAdd & report) {
        const FrameId list = Child(CHILD_LIST);
        FrameId entry = CtlFrameListGetItemFrameId(list, report.agent);
        if (!entry)
            entry = CtlFrameListAddItem(list, FRAME_STYLE_NONE, report.agent, UiCtlInstanceProc<CAnimEntry>);
        FrameShow(Id(), true);
        if (entry) FrameSend(entry, report);
    }
    template <class Event>
    void OnAgentRemoved(const Event & removed) {
        const FrameId list = Child(CHILD_LIST);
        if (!CtlFrameListGetItemFrameId(list, removed.agent)) return;
        CtlFrameListRemoveItem(list, removed.agent);
        if (CtlFrameListIsEmpty(list)) FrameShow(Id(), false);
    }
    void OnClose(FrameMsgClose & close) override {  // the next report shows the window again
        close.isRefused = true;
        FrameShow(Id(), false);
    }
    void OnSize(const FrameMsgSize & msg) override {
        const f32 fontHeight = FrameGetFontHeight(Id());
        LayOutColumns(Id(), msg.size.x, msg.size.y - fontHeight, fontHeight);
        GmDockLayout layout(msg);
        layout.AddSpace(fontHeight, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_SEPARATOR), GM_DOCK_TOP_ROW);
        layout.Add(Child(CHILD_LIST), GM_DOCK_FILL);
    }
};

}  // namespace

void AnimMonitorProc(const FrameMsg & msg) { UiCtlInstanceProc<CAnimMonitor>(msg); }
