#include "engine/controls/ctltext.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/agentview/avchar.h"
#include "qv/const/constskill.h"
#include "qv/const/consttext.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/agent/gmagentwindows.h"
#include "qv/ui/game/agent/gmpop.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/panels/gmpanels.h"
#include "qv/ui/game/skill/gmskillimage.h"
#include "qv/ui/game/skill/gmskilltip.h"

namespace {

constexpr f32 ICON = 32;

f32 LineHeight(FrameId frame) { return FrameGetFontHeight(frame) / 2 + ICON; }

class CLine final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_RELAYOUT_PARENT; }

    void SetHit(u32 skill);
    u32 Skill() const { return m_skill; }  // 0: it has faded
    f32 IdleSeconds() const { return m_idle; }

private:
    enum : u32 {
        CHILD_ICON,
        CHILD_NAME,
        CHILD_COUNT,
    };

    void OnCreate(FrameParam) override {
        constexpr u32 COLOR = 0xFFFF8080;
        FrameIgnoreMouse(Id());
        FrameSetMouseFlags(FrameCreate(Id(), 0, CHILD_ICON, GmSkillImageProc), FRAME_MOUSE_HOVER,
                           FRAME_MOUSE_ALL);
        for (const u32 child : {CHILD_NAME, CHILD_COUNT}) {
            CtlTextSetColor(FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | CTLTEXT_STYLE_SINGLE_LINE, child,
                                        CtlTextProc),
                            COLOR);
            CtlTextSetTextFlags(Child(child), GR_FONT_SHADOW);
            FrameSetTextStyle(Child(child), CONST_STYLE_HEADER_1);
        }
        FrameSubscribe<FrameMsgBeforeRender>(Id());
    }
    void OnBeforeRender(const FrameMsgBeforeRender & render) override;
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {msg.limit.x, LineHeight(Id())}; }
    void OnSize(const FrameMsgSize & msg) override;
    void PlaceIcon();
    bool IsAtRight() const {  // of the screen: then the line is mirrored
        const FrameGeometry own = FrameGetGeometry(Id());
        return FrameMapPoint(Id(), {own.size.x, 0}, FRAME_ROOT).x >
               FrameGetGeometry(FRAME_ROOT).size.x * 0.75f;
    }

    static constexpr GmPop POP = {.from = 0.25f, .peak = 1.5f, .rises = 0.05f, .settles = 0.1f};

    u32 m_skill = 0, m_count = 0;
    f32 m_idle = 0;
    Coord2f m_icon = {0, 0};  // its lower left corner at rest
};

void CLine::SetHit(u32 skill) {
    constexpr TextId TEXT_COUNT{55319};
    m_count = skill == m_skill ? m_count + 1 : 1;
    m_idle = 0;
    FrameSetOpacity(Id(), 1);
    if (std::exchange(m_skill, skill) != skill) {
        const GmSkillTip tip = {.skill = m_skill, .power = GmSkillTip::POWER_ALL_RANKS};
        GmSkillImageSetSkill(Child(CHILD_ICON), m_skill);
        FrameSetTip(Child(CHILD_ICON), 0, GmSkillTipProc, &tip, sizeof(tip));
        CtlTextSetCodedText(Child(CHILD_NAME), TextEncode(ConstSkillGet(m_skill).nameText));
    }
    CtlTextSetCodedText(Child(CHILD_COUNT), TextEncode(TEXT_COUNT, {{TEXT_NUM1, m_count}}));
    FrameShow(Child(CHILD_COUNT), m_count > 1);
    PlaceIcon();
}

// It goes a while after the last blow; the dead may read what has killed them.
void CLine::OnBeforeRender(const FrameMsgBeforeRender & render) {
    constexpr f32 STAYS = 4.75f, FADES = 0.25f, GONE = 0.05f;
    if (!m_skill) return;
    m_idle += render.seconds;
    if (m_idle - render.seconds < POP.Seconds()) PlaceIcon();
    const bool isDead = AvGetHealth(CharCliAgentGetControlled()).status & CHAR_STATUS_DEAD;
    if (m_idle < STAYS || (isDead && !MissionCliIsObserver()) || FrameHasMouseFocus(Child(CHILD_ICON)))
        return;
    const f32 opacity = FrameGetOpacity(Id()) - render.seconds / FADES;
    FrameSetOpacity(Id(), opacity < GONE ? 0 : opacity);  // what is seen a little still has a tip
    if (opacity < GONE) m_skill = 0;
}

void CLine::PlaceIcon() {
    const f32 side = ICON * POP.Scale(m_idle), margin = (ICON - side) / 2;
    FrameSetRect(Child(CHILD_ICON), {m_icon.x + margin, m_icon.y + margin}, {side, side});
}

void CLine::OnSize(const FrameMsgSize & msg) {
    constexpr f32 COUNT_WIDTH = 25, LEAST_NAME = 100;
    if (msg.size.x <= 0 || msg.size.y <= 0) return;
    const bool isRight = IsAtRight();
    const f32 air = FrameGetFontHeight(Id()) / 2;
    const FrameMargins start = isRight ? FRAME_MARGIN_RIGHT : FRAME_MARGIN_LEFT;
    m_icon = {isRight ? msg.size.x - ICON : 0, msg.size.y - ICON};
    PlaceIcon();
    if (isRight)
        FrameSetTipPlacement(Child(CHILD_ICON), FRAME_TIP_TOP | FRAME_TIP_LEFT,
                             FRAME_TIP_TOP | FRAME_TIP_RIGHT);
    else
        FrameSetTipPlacement(Child(CHILD_ICON), FRAME_TIP_TOP | FRAME_TIP_RIGHT,
                             FRAME_TIP_TOP | FRAME_TIP_LEFT);
    GmDockLayout place(msg);
    place.AddSpace(air, FRAME_MARGIN_BOTTOM);
    place.AddSpace(air + ICON, start);
    if (FrameIsShown(Child(CHILD_COUNT)))
        place.Add(Child(CHILD_COUNT), isRight ? GM_DOCK_RIGHT : GM_DOCK_LEFT,
                  GmDockLayout::MinWidth(COUNT_WIDTH));
    else
        place.AddSpace(COUNT_WIDTH, start);  // the name stands still at the second blow
    place.AddSpace(2 * air, start);
    const bool hasRoom = place.Free().x1 - place.Free().x0 >= LEAST_NAME;
    FrameShow(Child(CHILD_NAME), hasRoom);
    if (hasRoom) place.Add(Child(CHILD_NAME), start | FRAME_MARGIN_CENTRE);
}

// --- the monitor --------------------------------------------------------------------------------------------

class CDamageMonitor final : public UiCtlInstance {
    enum : u32 {
        CHILD_LINES,
    };

    void OnCreate(FrameParam) override {
        FrameIgnoreMouse(Id());
        FrameIgnoreMouse(FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_LINES, CtlFrameListProc));
        Listen<PlayerDamaged>(&CDamageMonitor::OnPlayerDamaged);
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = msg.limit; }
    void OnSize(const FrameMsgSize & msg) override {
        if (msg.size.x <= 0 || msg.size.y <= 0) return;
        m_height = msg.size.y;
        for (const u32 most = static_cast<u32>(m_height / LineHeight(Id())) + 1; m_lines > most;)
            CtlFrameListRemoveItem(Child(CHILD_LINES), --m_lines);
    }
    void OnPlayerDamaged(const PlayerDamaged & hurt) {
        if (!hurt.skill) return;
        HelpGuideNoteSkill(hurt.skill);
        CtlCall(LineFor(hurt.skill), &CLine::SetHit, hurt.skill);
    }
    // The skill's own, or one that has faded, or a new one while there is room, or the one that waits longest.
    FrameId LineFor(u32 skill) {
        const FrameId list = Child(CHILD_LINES);
        FrameId free = FRAME_NONE, oldest = FRAME_NONE;
        f32 longest = -1;
        for (u32 i = 0; i < m_lines; ++i) {
            const FrameId line = CtlFrameListGetItemFrameId(list, i);
            const u32 shown = CtlCall(line, &CLine::Skill);
            const f32 idle = CtlCall(line, &CLine::IdleSeconds);
            if (shown == skill) return line;
            if (!shown && !free) free = line;
            if (idle > longest) longest = idle, oldest = line;
        }
        if (free) return free;
        if (oldest && m_height < LineHeight(Id()) * static_cast<f32>(m_lines + 1)) return oldest;
        return CtlFrameListAddItem(list, 0, m_lines++, UiCtlInstanceProc<CLine>);
    }

    f32 m_height = 0;
    u32 m_lines = 0;  // their codes count from 0
};

}  // namespace

void GmDamageMonitorProc(const FrameMsg & msg) { UiCtlInstanceProc<CDamageMonitor>(msg); }
