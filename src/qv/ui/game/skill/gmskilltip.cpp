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
    enum ChildCode : u32 {  // after the stats, whose codes are their GmSkillStatType
        CHILD_TEXT = GM_SKILL_STATS,
        CHILD_NAME,
    };
    static constexpr f32 MIN_STAT_WIDTH = 35;
    static constexpr f32 STAT_OFFSET_Y = 4;  // aligns the stats' icons with the name
    static constexpr f32 TEXT_GAP = 5;

    void OnCreate(FrameParam param) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & msg) override;
    f32 CalcStatWidth(u32 type) const { return std::max(MIN_STAT_WIDTH, FrameCalcSize(Child(type)).x); }
    void Refresh();
    void OnAttributeChanged(const AttribChanged & changed) {
        if (changed.agent == m_tip.agent && changed.attrib->attribute == ConstSkillGet(m_tip.skill).attribute)
            Refresh();
    }
    void OnTitleChanged(const TitleChanged & changed) {
        if (changed.title == ConstSkillGet(m_tip.skill).title) Refresh();
    }
    void OnPrefFlag(const PrefMsgFlag & changed) {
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
    if (m_tip.rankMode == GmSkillTip::RANK_OF_AGENT) {
        Listen<AttribChanged>(&CSkillTip::OnAttributeChanged);
        Listen<TitleChanged>(&CSkillTip::OnTitleChanged);
    }
    Listen<PrefMsgFlag>(&CSkillTip::OnPrefFlag);
}

void CSkillTip::Refresh() {
    constexpr TextId TEXT_DISABLE_HINT{54515}, TEXT_ENABLE_HINT{56680};  // %str1%: the key
    const CodedChar * text = nullptr;
    switch (m_tip.rankMode) {
    case GmSkillTip::RANK_OF_AGENT:
        text = GmSkillGetDescriptionAtRank(m_tip.skill,
                                           m_tip.agent ? GmSkillGetRank(m_tip.skill, m_tip.agent) : 0);
        break;
    case GmSkillTip::ALL_RANKS: text = GmSkillGetDescriptionFull(m_tip.skill); break;
    case GmSkillTip::FIXED_RANK: text = GmSkillGetDescriptionAtRank(m_tip.skill, m_tip.rank); break;
    }
    if (m_tip.hint != GmSkillTip::HINT_NONE) {
        const u32 key = GmGetActionKey(CONST_KEY_SUPPRESS_ACTION);
        // Without a key, the action's name is shown.
        const u32 shownKey = key < OS_KEYS ? key : u32{CONST_KEY_SUPPRESS_ACTION};
        text = TextAppend(text, TEXT_PARAGRAPH);
        text = TextAppend(
            text, m_tip.hint == GmSkillTip::HINT_DISABLE_FOR_HERO ? TEXT_DISABLE_HINT : TEXT_ENABLE_HINT,
            {{TEXT_CODED1, ConstKeyGetName(shownKey)}});
    }
    CtlTextMlSetCodedText(Child(CHILD_TEXT), text);
}

// Layout: the name at the top left, the stats in a row at the top right, the description below.
void CSkillTip::OnSize(const FrameMsgSize & msg) {
    constexpr FrameMargins NAME_MARGINS = FRAME_MARGIN_TOP | FRAME_MARGIN_LEFT | FRAME_MARGIN_CONSUME_WIDTH;
    constexpr FrameMargins STAT_MARGINS = FRAME_MARGIN_TOP | FRAME_MARGIN_RIGHT | FRAME_MARGIN_CONSUME_WIDTH;
    constexpr FrameMargins TEXT_MARGINS = FRAME_MARGIN_TOP | FRAME_MARGIN_LEFT;
    const Rect2f fullArea = {0, 0, msg.size.x, msg.size.y};
    Rect2f freeArea = fullArea;
    FrameMarginsParams nameParams;
    FrameMarginsPlace(Child(CHILD_NAME), NAME_MARGINS, &freeArea, &nameParams);
    f32 headerHeight = nameParams.size.y;
    freeArea.y1 += STAT_OFFSET_Y;
    for (const GmSkillStatType type : GM_SKILL_STATS_SHOWN) {
        if (!Child(type)) continue;
        const f32 width = CalcStatWidth(type);
        FrameMarginsParams statParams = {.inputMask = FrameMarginsParams::WIDTH_IS, .childSize = {width, 0}};
        FrameMarginsPlace(Child(type), STAT_MARGINS, &freeArea, &statParams);
        headerHeight = std::max(headerHeight, statParams.size.y - STAT_OFFSET_Y);
    }
    freeArea = fullArea;
    freeArea.y1 = std::max(freeArea.y1 - headerHeight - TEXT_GAP, freeArea.y0);
    FrameMarginsPlace(Child(CHILD_TEXT), TEXT_MARGINS, &freeArea);
}

void CSkillTip::OnMeasure(FrameMsgMeasure & msg) {
    constexpr f32 MIN_WIDTH = 200, NAME_SPACING = 2;
    const Coord2f nameSize = FrameCalcSize(Child(CHILD_NAME));
    f32 width = nameSize.x + NAME_SPACING, headerHeight = nameSize.y;
    for (const GmSkillStatType type : GM_SKILL_STATS_SHOWN) {
        if (!Child(type)) continue;
        width += CalcStatWidth(type);
        headerHeight = std::max(headerHeight, FrameCalcSize(Child(type)).y - STAT_OFFSET_Y);
    }
    if (width < MIN_WIDTH) width = std::max(width, FrameCalcSize(Child(CHILD_TEXT), {MIN_WIDTH, 0}).x);
    msg.size = {width, headerHeight + TEXT_GAP + FrameCalcSize(Child(CHILD_TEXT), {width, 0}).y};
}
