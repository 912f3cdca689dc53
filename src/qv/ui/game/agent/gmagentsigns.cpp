/*
 * Shows an agent's conditions and its stage in an attack chain as a row of small icons. All icon
 * frames are created hidden at the start; SetAgent reads the current state, and events then show
 * or hide them. Each change in visibility asks for a new layout, since the row's width depends on
 * how many icons are shown.
 */
#include "qv/ui/game/agent/gmagentsigns.h"
#include "engine/controls/ctlimagelist.h"
#include "qv/agentview/avchar.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/agent/agentart.h"
#include "qv/ui/uiart.h"
#include <algorithm>

namespace {

// Must keep the order of AgentIcon: the same index selects the flag here, the child frame and the
// cell of the art.
constexpr u32 STATUS[AGENT_ICONS] = {CHAR_STATUS_VOW, CHAR_STATUS_AILMENT, CHAR_STATUS_BANE,
                                     CHAR_STATUS_EDGE};

class CAgentSigns final : public UiCtlInstance {
public:
    // The art is static and shared by all labels of this class, so it is opened and closed with
    // the class, not with an instance.
    static void OnClassInit() { s_signs.Open(), s_blows.Open(); }
    static void OnClassShutdown() { s_signs.Close(), s_blows.Close(); }

    void SetAgent(u32 agent) {
        m_agent = agent;
        ShowSigns(AvGetCharFlags(m_agent));
        ShowBlow(AvGetCombo(m_agent));
    }

private:
    enum : u32 {
        CHILD_BLOW,
        CHILD_SIGN,  // AGENT_ICONS of them
        CHILDREN = CHILD_SIGN + AGENT_ICONS,
    };
    static constexpr f32 SIDE = 16;

    void OnCreate(FrameParam) override;
    void OnMeasure(FrameMsgMeasure & msg) override;
    void OnSize(const FrameMsgSize & msg) override;

    void OnFlags(const AgentFlagsChanged & event) {
        if (event.agent == m_agent) ShowSigns(event.flags);
    }
    // Only one agent at a time is in the middle of a series.
    void OnBlow(const AgentComboChanged & event) { ShowBlow(event.agent == m_agent ? event.state : 0); }

    void ShowSigns(u32 flags) {
        for (u32 i = 0; i < AGENT_ICONS; ++i) ShowIcon(CHILD_SIGN + i, flags & STATUS[i]);
    }
    void ShowBlow(u32 state) {
        // States 1 to 3 show cells 0 to 2. State 0 and states beyond the art hide the icon, and
        // the index is then left alone.
        const bool isShown = state && state <= AGENT_ART_COMBO_HITS.cells;
        if (isShown) CtlImageListSetIndex(Child(CHILD_BLOW), state - 1);
        ShowIcon(CHILD_BLOW, isShown);
    }
    void ShowIcon(u32 child, bool isShown) {
        // Without this test, each event would cause a layout even if nothing changed.
        if (FrameIsShown(Child(child)) == isShown) return;
        FrameShow(Child(child), isShown);
        FrameRelayout(Id());
    }

    static inline UiArtList s_signs{AGENT_ART_ICONS}, s_blows{AGENT_ART_COMBO_HITS};

    u32 m_agent = 0;
};

}  // namespace

void GmAgentSignsProc(const FrameMsg & msg) { UiCtlInstanceProc<CAgentSigns>(msg); }
void GmAgentSignsSetAgent(FrameId signs, u32 agent) { CtlCall(signs, &CAgentSigns::SetAgent, agent); }

void CAgentSigns::OnCreate(FrameParam) {
    FrameIgnoreMouse(Id());
    for (u32 child = 0; child < CHILDREN; ++child) {
        const CtlListImage image = child == CHILD_BLOW ? CtlListImage{s_blows.Get(), 0}
                                                       : CtlListImage{s_signs.Get(), child - CHILD_SIGN};
        FrameIgnoreMouse(FrameCreate(Id(), FRAME_STYLE_HIDDEN, child, CtlImageListProc, &image));
    }
    Listen<AgentFlagsChanged>(&CAgentSigns::OnFlags);
    Listen<AgentComboChanged>(&CAgentSigns::OnBlow);
}

void CAgentSigns::OnMeasure(FrameMsgMeasure & msg) {
    // A height limit of 0 or less counts as no limit. With a limit of 12 and three icons shown,
    // the size is 36 by 12.
    const f32 side = msg.limit.y > 0 ? std::min(msg.limit.y, SIDE) : SIDE;
    u32 shown = 0;
    for (u32 child = 0; child < CHILDREN; ++child) shown += FrameIsShown(Child(child));
    msg.size = {side * static_cast<f32>(shown), side};
}

void CAgentSigns::OnSize(const FrameMsgSize & msg) {
    const f32 side = std::min(msg.size.y, SIDE);
    // Icons are placed from the right edge leftwards: at a width of 48 and a side of 16, three
    // icons start at 32, 16 and 0. The blow is child 0 and so takes the rightmost place.
    f32 x = msg.size.x;
    for (u32 child = 0; child < CHILDREN; ++child)
        if (FrameIsShown(Child(child)))
            FrameSetRect(Child(child), {x -= side, (msg.size.y - side) / 2}, {side, side});
}
