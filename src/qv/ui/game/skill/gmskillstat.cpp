#include "qv/ui/game/skill/gmskillstat.h"
#include "engine/controls/ctlimagelist.h"
#include "engine/controls/ctltext.h"
#include "qv/const/constskill.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/skill/gmskilltext.h"
#include "qv/ui/game/skill/skillart.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"
#include <algorithm>

static constexpr struct {
    SkillStatIcon icon;
    TextId tipText;  // %str1% its value
} STATS[GM_SKILL_STATS] = {
    {SKILL_STAT_ICON_NONE, TEXT_UNKNOWN},       {SKILL_STAT_ICON_ADRENALINE, TextId{905}},
    {SKILL_STAT_ICON_FIVE, TextId{906}},        {SKILL_STAT_ICON_ENERGY, TextId{907}},
    {SKILL_STAT_ICON_SACRIFICE, TextId{73188}}, {SKILL_STAT_ICON_ACTIVATION, TextId{910}},
    {SKILL_STAT_ICON_RECHARGE, TextId{908}},    {SKILL_STAT_ICON_UPKEEP, TextId{909}},
    {SKILL_STAT_ICON_NONE_2, TEXT_UNKNOWN},     {SKILL_STAT_ICON_STRAIN, TextId{26205}},
};

bool GmSkillHasStat(u32 skill, GmSkillStatType type) {
    const ConstSkill & row = ConstSkillGet(skill);
    constexpr u32 HAS_STRAIN = 0x1;
    switch (type) {
    case GM_SKILL_STAT_ADRENALINE: return row.adrenaline;
    case GM_SKILL_STAT_ENERGY: return ConstSkillGetEnergyCost(row.energy);
    case GM_SKILL_STAT_SACRIFICE: return row.sacrifice;
    case GM_SKILL_STAT_ACTIVATION: return row.activation != 0;
    case GM_SKILL_STAT_RECHARGE: return row.recharge && row.recharge != SKILL_RECHARGE_NEVER;
    case GM_SKILL_STAT_UPKEEP: return row.valueRanges[2].low == SKILL_IS_UPKEEP;
    case GM_SKILL_STAT_STRAIN: return row.strain && row.flags & HAS_STRAIN;
    default: return false;
    }
}

static const CodedChar * ValueOf(const GmSkillStat & stat) {
    constexpr TextId TEXT_PERCENT{858};
    constexpr u32 STRIKE = 25;
    const ConstSkill & row = ConstSkillGet(stat.skill);
    const auto number = [](u32 value) { return TextEncode(TEXT_NUMBER, {{TEXT_NUM1, value}}); };
    const auto percent = [&](u32 value) { return TextEncode(TEXT_PERCENT, {{TEXT_CODED1, number(value)}}); };
    switch (stat.type) {
    case GM_SKILL_STAT_ADRENALINE: return number((row.adrenaline + STRIKE - 1) / STRIKE);
    case GM_SKILL_STAT_FIVE: return percent(5);
    case GM_SKILL_STAT_ENERGY: return number(ConstSkillGetEnergyCost(row.energy));
    case GM_SKILL_STAT_SACRIFICE: return percent(row.sacrifice);
    case GM_SKILL_STAT_ACTIVATION: return GmSkillFormatSeconds(row.activation);
    case GM_SKILL_STAT_RECHARGE: return number(row.recharge);
    case GM_SKILL_STAT_UPKEEP: return TextEncode(TEXT_NEGATIVE, {{TEXT_NUM1, 1u}});
    case GM_SKILL_STAT_STRAIN: return number(row.strain);
    default: return TextEncode(TEXT_UNKNOWN);
    }
}

namespace {

class CSkillStat final : public GmDockPanel {
public:
    static void OnClassInit() { s_icons.Open(); }
    static void OnClassShutdown() { s_icons.Close(); }

private:
    enum Child : u32 {
        CHILD_ICON,
        CHILD_VALUE,
    };
    static inline UiArtList s_icons{SKILL_ART_STATS};

    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<GmSkillStat>())) return;
        const GmSkillStat stat = *param.As<GmSkillStat>();
        if (!VERIFY(stat.type < GM_SKILL_STATS)) return;
        const CodedChar * value = ValueOf(stat);
        const CtlListImage icon = {s_icons.Get(), STATS[stat.type].icon};
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_ICON, CtlImageListProc, &icon);
        const FrameId text =
            FrameCreate(Id(), FRAME_STYLE_SIZED | CTLTEXT_STYLE_SINGLE_LINE | CTLTEXT_STYLE_RIGHT,
                        CHILD_VALUE, CtlTextProc, value);
        FrameSetTextStyle(text, CONST_STYLE_EMPHASIS);
        for (const FrameId child : {UiCtlInstance::Child(CHILD_ICON), text}) FrameIgnoreMouse(child);
        UiTipSet(Id(), TextEncode(STATS[stat.type].tipText, {{TEXT_CODED1, value}}));
    }
    void Place(GmDockLayout & place) override {
        constexpr f32 AIR = 4;  // towards the one before it, where there is room
        place.Add(UiCtlInstance::Child(CHILD_ICON), GM_DOCK_RIGHT);
        place.Add(UiCtlInstance::Child(CHILD_VALUE),
                  FRAME_MARGIN_FILL_WIDTH | FRAME_MARGIN_USE_WIDTH | FRAME_MARGIN_CENTRE);
        place.AddSpace(AIR, FRAME_MARGIN_LEFT);
    }
};

}  // namespace

void GmSkillStatProc(const FrameMsg & msg) { UiCtlInstanceProc<CSkillStat>(msg); }

void GmSkillStatsCreate(FrameId parent, u32 first, u32 skill) {
    static constexpr struct {  // each takes the first of its stats that the skill has
        const char16_t * name;
        GmSkillStatType types[3];
    } PLACES[GM_SKILL_STAT_PLACES] = {
        {u"SkillStat2", {GM_SKILL_STAT_ENERGY, GM_SKILL_STAT_ADRENALINE}},
        {u"SkillStat3", {GM_SKILL_STAT_ACTIVATION}},
        {u"SkillStat4", {GM_SKILL_STAT_RECHARGE}},
        {u"SkillStat1", {GM_SKILL_STAT_UPKEEP, GM_SKILL_STAT_SACRIFICE, GM_SKILL_STAT_STRAIN}},
    };
    for (u32 place = 0; place < GM_SKILL_STAT_PLACES; ++place) {
        if (const FrameId previous = FrameGetChild(parent, first + place)) FrameDestroy(previous);
        const auto & types = PLACES[place].types;
        const auto type = std::ranges::find_if(
            types, [=](GmSkillStatType one) { return skill && GmSkillHasStat(skill, one); });
        if (type == std::end(types)) continue;
        const GmSkillStat stat = {skill, *type};
        FrameCreate(parent, 0, first + place, GmSkillStatProc, &stat, PLACES[place].name);
    }
}
