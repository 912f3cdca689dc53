/*
 * Keeps a row of small icons in step with one agent: one for each watched status flag, and one for
 * the step of its attack chain. SetAgent reads both states once; after that the two events keep
 * them current, compared with m_agent. The icons are created once and then only shown or hidden.
 * Each change of visibility asks for a new layout, in which OnMeasure counts the shown icons and
 * OnSize places them.
 */
#include "qv/ui/game/agent/gmagentstatusdots.h"
#include "engine/controls/ctlimagelist.h"
#include "qv/agentview/avchar.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/agent/agentart.h"
#include "qv/ui/uiart.h"
#include <algorithm>

namespace {

// Entry i belongs to cell i of the condition art and to child CHILD_CONDITION + i, so its order
// must match the art.
constexpr u32 STATUS_FLAGS[AGENT_ICONS] = {CHAR_STATUS_VOW, CHAR_STATUS_AILMENT, CHAR_STATUS_BANE,
                                           CHAR_STATUS_EDGE};

class CStatusDots final : public UiCtlInstance {
public:
    static void OnClassInit() { s_icons.Open(), s_comboIcons.Open(); }
    static void OnClassShutdown() { s_icons.Close(), s_comboIcons.Close(); }

    void SetAgent(u32 agent) {
        m_agent = agent;
        RefreshConditions(AvGetCharFlags(m_agent));
        RefreshCombo(AvGetCombo(m_agent));
    }

private:
    enum : u32 {
        CHILD_COMBO,
        CHILD_CONDITION,  // AGENT_ICONS codes
        CHILD_COUNT = CHILD_CONDITION + AGENT_ICONS,
    };
    static constexpr f32 ICON_SIZE = 16;

    void OnCreate(FrameParam) override;
    void OnMeasure(FrameMsgMeasure & msg) override;
    void OnSize(const FrameMsgSize & msg) override;

    void OnFlagsChanged(const AgentFlagsChanged & event) {
        if (event.agent == m_agent) RefreshConditions(event.flags);
    }
    // Only one agent can be in an attack chain at a time.
    void OnComboChanged(const AgentComboChanged & event) {
        RefreshCombo(event.agent == m_agent ? event.comboStep : 0);
    }

    void RefreshConditions(u32 flags) {
        for (u32 i = 0; i < AGENT_ICONS; ++i) SetIconVisible(CHILD_CONDITION + i, flags & STATUS_FLAGS[i]);
    }
    void RefreshCombo(u32 stage) {
        // Steps count from 1 and cells from 0: step 3 shows cell 2. Step 0, or one beyond the last
        // cell, hides the icon.
        const bool isShown = stage && stage <= AGENT_ART_COMBO_HITS.cells;
        if (isShown) CtlImageListSetIndex(Child(CHILD_COMBO), stage - 1);
        SetIconVisible(CHILD_COMBO, isShown);
    }
    void SetIconVisible(u32 child, bool isShown) {
        // Events often repeat a known state; without this test each would cause a layout.
        if (FrameIsShown(Child(child)) == isShown) return;
        FrameShow(Child(child), isShown);
        FrameRelayout(Id());
    }

    static inline UiArtList s_icons{AGENT_ART_ICONS}, s_comboIcons{AGENT_ART_COMBO_HITS};

    u32 m_agent = 0;
};

}  // namespace

void GmAgentStatusDotsProc(const FrameMsg & msg) { UiCtlInstanceProc<CStatusDots>(msg); }
void GmAgentStatusDotsSetAgent(FrameId dots, u32 agent) { CtlCall(dots, &CStatusDots::SetAgent, agent); }

void CStatusDots::OnCreate(FrameParam) {
    FrameIgnoreMouse(Id());
    for (u32 child = 0; child < CHILD_COUNT; ++child) {
        const CtlListImage image = child == CHILD_COMBO
                                       ? CtlListImage{s_comboIcons.Get(), 0}
                                       : CtlListImage{s_icons.Get(), child - CHILD_CONDITION};
        FrameIgnoreMouse(FrameCreate(Id(), FRAME_STYLE_HIDDEN, child, CtlImageListProc, &image));
    }
    Listen<AgentFlagsChanged>(&CStatusDots::OnFlagsChanged);
    Listen<AgentComboChanged>(&CStatusDots::OnComboChanged);
}

void CStatusDots::OnMeasure(FrameMsgMeasure & msg) {
    // A limit of 0 or less means no limit. With a limit of 12 and three shown icons the size is 36
    // by 12.
    const f32 iconSize = msg.limit.y > 0 ? std::min(msg.limit.y, ICON_SIZE) : ICON_SIZE;
    u32 shownCount = 0;
    for (u32 child = 0; child < CHILD_COUNT; ++child) shownCount += FrameIsShown(Child(child));
    msg.size = {iconSize * static_cast<f32>(shownCount), iconSize};
}

void CStatusDots::OnSize(const FrameMsgSize & msg) {
    const f32 iconSize = std::min(msg.size.y, ICON_SIZE);
    // Starts at the right edge and steps left before each icon. At 48 by 16 the first shown icon
    // is at x 32, the next at 16; hidden ones leave no gap.
    f32 x = msg.size.x;
    for (u32 child = 0; child < CHILD_COUNT; ++child)
        if (FrameIsShown(Child(child)))
            FrameSetRect(Child(child), {x -= iconSize, (msg.size.y - iconSize) / 2}, {iconSize, iconSize});
}
