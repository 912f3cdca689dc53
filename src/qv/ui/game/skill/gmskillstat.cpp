#include "qv/ui/game/skill/gmskillstat.h"
#include "engine/controls/ctlimagelist.h"
#include "engine/controls/ctltext.h"
#include "qv/const/constskill.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/skill/gmskilltext.h"
#include "qv/ui/game/skill/skillart.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"
#include <algorithm>

static constexpr struct {
    SkillStatIcon icon;
    TextId tipText;  // %str1%: the value
} STATS[GM_SKILL_STATS] = {
    {SKILL_STAT_ICON_NONE, TEXT_UNKNOWN},       {SKILL_STAT_ICON_ADRENALINE, TextId{905}},
    {SKILL_STAT_ICON_FIVE, TextId{906}},        {SKILL_STAT_ICON_ENERGY, TextId{907}},
    {SKILL_STAT_ICON_SACRIFICE, TextId{73188}}, {SKILL_STAT_ICON_ACTIVATION, TextId{910}},
    {SKILL_STAT_ICON_RECHARGE, TextId{908}},    {SKILL_STAT_ICON_UPKEEP, TextId{909}},
    {SKILL_STAT_ICON_NONE_2, TEXT_UNKNOWN},     {SKILL_STAT_ICON_STRAIN, TextId{26205}},
};

bool GmSkillHasStat(u32 skill, GmSkillStatType type) {
    const ConstSkill & skillData = ConstSkillGet(skill);
    constexpr u32 HAS_STRAIN = 0x1;
    switch (type) {
    case GM_SKILL_STAT_ADRENALINE: return skillData.adrenaline;
    case GM_SKILL_STAT_ENERGY: return ConstSkillGetEnergyCost(skillData.energy);
    case GM_SKILL_STAT_SACRIFICE: return skillData.sacrifice;
    case GM_SKILL_STAT_ACTIVATION: return skillData.activation != 0;
    case GM_SKILL_STAT_RECHARGE: return skillData.recharge && skillData.recharge != SKILL_RECHARGE_NEVER;
    case GM_SKILL_STAT_UPKEEP: return skillData.valueRanges[2].low == SKILL_IS_UPKEEP;  // a mark, not a value
    case GM_SKILL_STAT_STRAIN: return skillData.strain && skillData.flags & HAS_STRAIN;
    default: return false;
    }
}

static const CodedChar * FormatValue(const GmSkillStat & stat) {
    constexpr TextId TEXT_PERCENT{858};
    constexpr u32 ADRENALINE_PER_STRIKE = 25;
    const ConstSkill & skillData = ConstSkillGet(stat.skill);
    const auto formatNumber = [](u32 value) { return TextEncode(TEXT_NUMBER, {{TEXT_NUM1, value}}); };
    const auto formatPercent = [&](u32 value) {
        return TextEncode(TEXT_PERCENT, {{TEXT_CODED1, formatNumber(value)}});
    };
    switch (stat.type) {
    case GM_SKILL_STAT_ADRENALINE:
        return formatNumber((skillData.adrenaline + ADRENALINE_PER_STRIKE - 1) / ADRENALINE_PER_STRIKE);
    case GM_SKILL_STAT_FIXED_FIVE: return formatPercent(5);
    case GM_SKILL_STAT_ENERGY: return formatNumber(ConstSkillGetEnergyCost(skillData.energy));
    case GM_SKILL_STAT_SACRIFICE: return formatPercent(skillData.sacrifice);
    case GM_SKILL_STAT_ACTIVATION: return GmSkillFormatSeconds(skillData.activation);
    case GM_SKILL_STAT_RECHARGE: return formatNumber(skillData.recharge);
    case GM_SKILL_STAT_UPKEEP: return TextEncode(TEXT_NEGATIVE, {{TEXT_NUM1, 1u}});
    case GM_SKILL_STAT_STRAIN: return formatNumber(skillData.strain);
    default: return TextEncode(TEXT_UNKNOWN);
    }
}

namespace {

class CSkillStat final : public GmDockPanel {
public:
    static void OnClassInit() { s_icons.Open(); }
    static void OnClassShutdown() { s_icons.Close(); }

private:
    enum ChildCode : u32 {
        CHILD_ICON,
        CHILD_VALUE,
    };
    static inline UiArtList s_icons{SKILL_ART_STATS};

    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<GmSkillStat>())) return;
        const GmSkillStat stat = *param.As<GmSkillStat>();
        if (!VERIFY(stat.type < GM_SKILL_STATS)) return;
        const CodedChar * value = FormatValue(stat);
        const CtlListImage icon = {s_icons.Get(), STATS[stat.type].icon};
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_ICON, CtlImageListProc, &icon);
        const FrameId valueText =
            FrameCreate(Id(), FRAME_STYLE_SIZED | CTLTEXT_STYLE_SINGLE_LINE | CTLTEXT_STYLE_RIGHT,
                        CHILD_VALUE, CtlTextProc, value);
        FrameSetTextStyle(valueText, CONST_STYLE_EMPHASIS);
        for (const FrameId child : {Child(CHILD_ICON), valueText}) FrameIgnoreMouse(child);
        UiTipSet(Id(), TextEncode(STATS[stat.type].tipText, {{TEXT_CODED1, value}}));
    }
    void OnLayout(GmDockLayout & layout) override {
        constexpr f32 MIN_SPACING = 4;  // to the next stat on the left
        layout.Add(Child(CHILD_ICON), GM_DOCK_RIGHT);
        layout.Add(Child(CHILD_VALUE),
                   FRAME_MARGIN_FILL_WIDTH | FRAME_MARGIN_CONSUME_WIDTH | FRAME_MARGIN_CENTRE);
        layout.AddSpace(MIN_SPACING, FRAME_MARGIN_LEFT);
    }
};

}  // namespace

void GmSkillStatProc(const FrameMsg & msg) { UiCtlInstanceProc<CSkillStat>(msg); }

void GmSkillStatsCreate(FrameId parent, u32 firstChild, u32 skill) {
    static constexpr struct {  // Each slot shows the first of its stats that the skill has.
        const char16_t * name;
        GmSkillStatType types[3];
    } SLOTS[GM_SKILL_STAT_SLOTS] = {
        {u"SkillStat2", {GM_SKILL_STAT_ENERGY, GM_SKILL_STAT_ADRENALINE}},
        {u"SkillStat3", {GM_SKILL_STAT_ACTIVATION}},
        {u"SkillStat4", {GM_SKILL_STAT_RECHARGE}},
        {u"SkillStat1", {GM_SKILL_STAT_UPKEEP, GM_SKILL_STAT_SACRIFICE, GM_SKILL_STAT_STRAIN}},
    };
    for (u32 slot = 0; slot < GM_SKILL_STAT_SLOTS; ++slot) {
        if (const FrameId previousStat = FrameGetChild(parent, firstChild + slot)) FrameDestroy(previousStat);
        const auto & slotTypes = SLOTS[slot].types;
        const auto shownType = std::ranges::find_if(
            slotTypes, [=](GmSkillStatType candidate) { return skill && GmSkillHasStat(skill, candidate); });
        if (shownType == std::end(slotTypes)) continue;
        const GmSkillStat stat = {skill, *shownType};
        FrameCreate(parent, FRAME_STYLE_NONE, firstChild + slot, GmSkillStatProc, &stat, SLOTS[slot].name);
    }
}
