#include "qv/ui/game/skill/gmskilltip.h"
#include "base/rtl/rtlmath.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/char/chcliattrib.h"
#include "qv/char/chclititle.h"
#include "qv/const/constkey.h"
#include "qv/const/constskill.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/skill/gmskillstat.h"
#include "qv/ui/game/skill/gmskilltext.h"
#include <algorithm>

namespace {

class CSkillTip final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = UiCtlTipProc; }

private:
    enum ChildCode : u32 {  // below GM_SKILL_STATS: the stats
        CHILD_TEXT = GM_SKILL_STATS,
        CHILD_NAME,
    };
    static constexpr f32 STAT_WIDTH = 35;  // at least
    static constexpr f32 RISES = 4;        // the stats, so that their signs stand level with the name
    static constexpr f32 GAP = 5;          // above the text

    void OnCreate(FrameParam param) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & msg) override;
    f32 StatWidth(u32 type) const { return std::max(STAT_WIDTH, FrameCalcSize(Child(type), {0, 0}).x); }
    void Refresh();
    void OnAttribute(const AttribChanged & changed) {
        if (changed.agent == m_tip.agent && changed.attrib->attribute == ConstSkillGet(m_tip.skill).attribute)
            Refresh();
    }
    void OnTitle(const TitleChanged & changed) {
        if (changed.title == ConstSkillGet(m_tip.skill).title) Refresh();
    }
    void OnFlag(const PrefMsgFlag & changed) {
        if (changed.pref == PREF_FLAG_CONCISE_SKILLS) Refresh();
    }

    GmSkillTip m_tip = {};
};

}  // namespace

void GmSkillTipProc(const FrameMsg & msg) { UiCtlInstanceProc<CSkillTip>(msg); }

void CSkillTip::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<GmSkillTip>())) return;
    m_tip = *param.As<GmSkillTip>();
    if (!VERIFY(m_tip.skill && m_tip.skill < SKILLS)) return;
    for (const GmSkillStatType type : GM_SKILL_STATS_SHOWN) {
        const GmSkillStat stat = {m_tip.skill, type};
        if (GmSkillHasStat(m_tip.skill, type))
            FrameCreate(Id(), FRAME_STYLE_SIZED, type, GmSkillStatProc, &stat);
    }
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_TEXT, CtlTextMlProc);
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_NAME, CtlTextMlProc,
                TextEncode(ConstSkillGet(m_tip.skill).nameText));
    CtlTextMlSetColor(Child(CHILD_TEXT), UI_OFF_WHITE);
    CtlTextMlSetColor(Child(CHILD_NAME), UI_CREAM);
    Refresh();
    if (m_tip.power == GmSkillTip::POWER_AT_AGENT_RANK) {
        Listen<AttribChanged>(&CSkillTip::OnAttribute);
        Listen<TitleChanged>(&CSkillTip::OnTitle);
    }
    Listen<PrefMsgFlag>(&CSkillTip::OnFlag);
}

void CSkillTip::Refresh() {
    constexpr TextId TEXT_KEEP_FROM{54515}, TEXT_LET{56680};  // %str1% a key
    const CodedChar * text = nullptr;
    switch (m_tip.power) {
    case GmSkillTip::POWER_AT_AGENT_RANK:
        text = GmSkillGetDescriptionAtRank(m_tip.skill,
                                           m_tip.agent ? GmSkillGetRank(m_tip.skill, m_tip.agent) : 0);
        break;
    case GmSkillTip::POWER_ALL_RANKS: text = GmSkillGetDescriptionFull(m_tip.skill); break;
    case GmSkillTip::POWER_AT_RANK: text = GmSkillGetDescriptionAtRank(m_tip.skill, m_tip.rank); break;
    }
    if (m_tip.hint != GmSkillTip::HINT_NONE) {
        const u32 key = GmGetActionKey(CONST_KEY_SUPPRESS_ACTION);
        const u32 shown = key < OS_KEYS ? key : u32{CONST_KEY_SUPPRESS_ACTION};
        text = TextAppend(text, TEXT_PARAGRAPH);
        text = TextAppend(text, m_tip.hint == GmSkillTip::HINT_KEEP_HERO_FROM ? TEXT_KEEP_FROM : TEXT_LET,
                          {{TEXT_CODED1, ConstKeyGetName(shown)}});
    }
    CtlTextMlSetCodedText(Child(CHILD_TEXT), text);
}

// The name at the upper left, the stats in a row at the upper right, the text below.
void CSkillTip::OnSize(const FrameMsgSize & msg) {
    constexpr FrameMargins NAME = FRAME_MARGIN_TOP | FRAME_MARGIN_LEFT | FRAME_MARGIN_USE_WIDTH;
    constexpr FrameMargins STAT = FRAME_MARGIN_TOP | FRAME_MARGIN_RIGHT | FRAME_MARGIN_USE_WIDTH;
    constexpr FrameMargins TEXT = FRAME_MARGIN_TOP | FRAME_MARGIN_LEFT;
    const Rect2f all = {0, 0, msg.size.x, msg.size.y};
    Rect2f room = all;
    FrameMarginsParams name;
    FrameMarginsPlace(Child(CHILD_NAME), NAME, &room, &name);
    f32 head = name.size.y;
    room.y1 += RISES;
    for (const GmSkillStatType type : GM_SKILL_STATS_SHOWN) {
        if (!Child(type)) continue;
        const f32 width = StatWidth(type);
        FrameMarginsParams stat = {.inputMask = FrameMarginsParams::WIDTH_IS, .given = {width, 0}};
        FrameMarginsPlace(Child(type), STAT, &room, &stat);
        head = std::max(head, stat.size.y - RISES);
    }
    room = all;
    room.y1 = std::max(room.y1 - head - GAP, room.y0);
    FrameMarginsPlace(Child(CHILD_TEXT), TEXT, &room);
}

void CSkillTip::OnMeasure(FrameMsgMeasure & msg) {
    constexpr f32 LEAST = 200, SPACE = 2;
    const Coord2f name = FrameCalcSize(Child(CHILD_NAME), {0, 0});
    f32 width = name.x + SPACE, head = name.y;
    for (const GmSkillStatType type : GM_SKILL_STATS_SHOWN) {
        if (!Child(type)) continue;
        width += StatWidth(type);
        head = std::max(head, FrameCalcSize(Child(type), {0, 0}).y - RISES);
    }
    if (width < LEAST) width = std::max(width, FrameCalcSize(Child(CHILD_TEXT), {LEAST, 0}).x);
    msg.size = {width, head + GAP + FrameCalcSize(Child(CHILD_TEXT), {width, 0}).y};
}
