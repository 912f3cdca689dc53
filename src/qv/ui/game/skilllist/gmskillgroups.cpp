#include "qv/ui/game/skilllist/gmskillgroups.h"
#include "base/rtl/rtlmath.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliattrib.h"
#include "qv/char/chclihero.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include "qv/const/constskill.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/skill/gmskilltext.h"
#include "qv/ui/uievents.h"
#include <map>
#include <set>
#include <tuple>

// --- grouping

constexpr u32 NO_ATTRIBUTE = ATTRIBUTES, FIRST_TITLE = ATTRIBUTES + 1;

// Returns one group for each text that can name the type.
static u32 GetTypeGroup(const ConstSkill & skillData) {
    const u32 type = skillData.type == SKILL_TYPE_SEAL ? u32{SKILL_TYPE_SPELL} : u32{skillData.type};
    constexpr u32 NO_COMBO = 4, NO_PROFESSION = 11;
    constexpr u32 VARIANT_FACTOR = 1u << 8, COMBO_SHIFT = 20, PROFESSION_BITS = 8;
    u32 combo = NO_COMBO, variant = 0, profession = NO_PROFESSION;
    if (skillData.type == SKILL_TYPE_VOW) variant = (skillData.flags & SKILL_VOW_VARIANT) != 0;
    if (skillData.type == SKILL_TYPE_ATTACK) combo = skillData.comboStep, variant = skillData.weapons;
    if (skillData.type == SKILL_TYPE_GLOBAL) profession = skillData.profession;
    // from the highest bits: combo, variant, type, profession
    return (type + (combo << COMBO_SHIFT) + variant * VARIANT_FACTOR) << PROFESSION_BITS | profession;
}

static u32 GetCostGroup(const ConstSkill & skillData) {
    constexpr u32 ENERGY_GROUP = 0x20000, ADRENALINE_GROUP = 0x10000, ADRENALINE_PER_STRIKE = 25;
    if (const u32 energy = ConstSkillGetEnergyCost(skillData.energy)) return ENERGY_GROUP + energy;
    return skillData.adrenaline
               ? ADRENALINE_GROUP + (skillData.adrenaline + ADRENALINE_PER_STRIKE - 1) / ADRENALINE_PER_STRIKE
               : 0;
}

u32 GmSkillGetGroup(GmSkillSort sort, u32 skill) {
    constexpr f32 MS_PER_SECOND = 1000;
    const ConstSkill & skillData = ConstSkillGet(skill);
    switch (sort) {
    case GM_SKILL_SORT_ATTRIBUTE:
        return skillData.attribute < ATTRIBUTES ? skillData.attribute
               : skillData.title < CONST_TITLES ? FIRST_TITLE + skillData.title
                                                : NO_ATTRIBUTE;
    case GM_SKILL_SORT_CHAPTER: return skillData.chapter;
    case GM_SKILL_SORT_COST: return GetCostGroup(skillData);
    case GM_SKILL_SORT_ELITE: return !(skillData.flags & SKILL_ELITE);
    case GM_SKILL_SORT_PROFESSION: return skillData.profession;
    case GM_SKILL_SORT_RECHARGE: return skillData.recharge;
    case GM_SKILL_SORT_TYPE: return GetTypeGroup(skillData);
    case GM_SKILL_SORT_ACTIVATION: return MathRoundToUnsigned(skillData.activation * MS_PER_SECOND);
    case GM_SKILL_SORTS: break;
    }
    return 0;
}

static const CodedChar * FormatNumber(TextId text, u32 value) {
    return TextEncode(text, {{TEXT_NUM1, value}});
}

static GmSkillGroup DescribeProfessionGroup(u32 profession, u32 agent) {
    constexpr TextId TEXT_COMMON{57818}, TEXT_OTHER{57819}, TEXT_PRIMARY{57820}, TEXT_ANY{57821},
        TEXT_SECONDARY{57822};
    const CodedChar * name = TextEncode(ConstCharGetProfessionName(profession));
    const auto makeGroup = [&](u32 order, TextId text) {
        return GmSkillGroup{profession, order, TextEncode(text, {{TEXT_CODED1, name}})};
    };
    enum Order : u32 {
        ORDER_COMMON,
        ORDER_PRIMARY,
        ORDER_SECONDARY,
        ORDER_OTHER,
        ORDER_ANY
    };
    if (!profession) return makeGroup(ORDER_COMMON, TEXT_COMMON);
    if (!agent) return makeGroup(ORDER_ANY, TEXT_ANY);
    if (profession == CharCliAgentGetProfessionPrimary(agent)) return makeGroup(ORDER_PRIMARY, TEXT_PRIMARY);
    if (profession == CharCliAgentGetProfessionSecondary(agent))
        return makeGroup(ORDER_SECONDARY, TEXT_SECONDARY);
    return makeGroup(ORDER_OTHER, TEXT_OTHER);
}

GmSkillGroup GmSkillDescribeGroup(GmSkillSort sort, u32 skill, u32 agent) {
    constexpr TextId TEXT_NO_ATTRIBUTE{886}, TEXT_ALL_CHAPTERS{888}, TEXT_FREE{892};
    constexpr TextId TEXT_ENERGY{58916}, TEXT_STRIKES{58915}, TEXT_ELITE{59869}, TEXT_NORMAL{59870};
    constexpr TextId TEXT_NO_RECHARGE{58917}, TEXT_NO_REUSE{58918}, TEXT_RECHARGE{58919};
    constexpr TextId TEXT_INSTANT{58920}, TEXT_ACTIVATION{58921};
    const ConstSkill & skillData = ConstSkillGet(skill);
    const u32 group = GmSkillGetGroup(sort, skill);
    switch (sort) {
    case GM_SKILL_SORT_ATTRIBUTE:
        if (group < NO_ATTRIBUTE) return {group, 0, TextEncode(ConstAttribGetName(group))};
        if (group > NO_ATTRIBUTE) return {group, 1, TextEncode(ConstTitleGetName(skillData.title))};
        return {group, 2, TextEncode(TEXT_NO_ATTRIBUTE)};
    case GM_SKILL_SORT_CHAPTER:
        return {group, group, TextEncode(group ? ConstChapterGetLabel(group) : TEXT_ALL_CHAPTERS)};
    case GM_SKILL_SORT_COST:
        if (!group) return {group, group, TextEncode(TEXT_FREE)};
        return {group, group, FormatNumber(group >> 17 ? TEXT_ENERGY : TEXT_STRIKES, group & 0xFFFF)};
    case GM_SKILL_SORT_ELITE: return {group, group, TextEncode(group ? TEXT_NORMAL : TEXT_ELITE)};
    case GM_SKILL_SORT_PROFESSION: return DescribeProfessionGroup(group, agent);
    case GM_SKILL_SORT_RECHARGE:
        return {group, group,
                FormatNumber(!group                          ? TEXT_NO_RECHARGE
                             : group == SKILL_RECHARGE_NEVER ? TEXT_NO_REUSE
                                                             : TEXT_RECHARGE,
                             group == SKILL_RECHARGE_NEVER ? 0 : group)};
    case GM_SKILL_SORT_TYPE:
        return {group, 0, TextEncode(GmSkillGetTypeText(skill, GM_SKILL_TYPE_FOR_GROUP))};
    case GM_SKILL_SORT_ACTIVATION:
        if (!group) return {group, group, TextEncode(TEXT_INSTANT)};
        return {group, group,
                TextEncode(TEXT_ACTIVATION, {{TEXT_CODED1, GmSkillFormatSeconds(skillData.activation)}})};
    case GM_SKILL_SORTS: break;
    }
    return {group, 0};
}

// --- open groups

namespace {

constexpr u32 USER_ID_PLAYER = 0, USER_ID_NONE = ~0u;  // A hero's user id is 1 + the hero's id.

struct GroupStates {
    std::map<std::tuple<u32, u32, u32, u32>, bool> openStates;  // key: user, kind, sort order, group
    std::set<std::pair<u32, u32>> attributesWithPoints;         // user, attribute
};

}  // namespace

static GroupStates s_groupStates;

static u32 GetUserId(u32 agent) {
    if (agent && agent == CharCliAgentGetControlled()) return USER_ID_PLAYER;
    const ActiveHero * hero = CharCliHeroGetByAgent(agent);
    return hero ? 1 + hero->heroId : USER_ID_NONE;
}

static bool IsOpenByDefault(GmSkillListKind kind, GmSkillSort sort, u32 group) {
    return kind != GM_SKILL_LIST_DECK || sort != GM_SKILL_SORT_ATTRIBUTE || group >= NO_ATTRIBUTE;
}

bool GmSkillGroupIsOpen(u32 agent, GmSkillListKind kind, GmSkillSort sort, u32 group) {
    const u32 userId = GetUserId(agent);
    if (userId == USER_ID_NONE || kind >= GM_SKILL_LIST_KINDS) return true;
    const auto savedState = s_groupStates.openStates.find({userId, kind, sort, group});
    return savedState == s_groupStates.openStates.end() ? IsOpenByDefault(kind, sort, group)
                                                        : savedState->second;
}

void GmSkillGroupSetOpen(u32 agent, GmSkillListKind kind, GmSkillSort sort, u32 group, bool isOpen) {
    const u32 userId = GetUserId(agent);
    if (userId == USER_ID_NONE || kind >= GM_SKILL_LIST_KINDS ||
        GmSkillGroupIsOpen(agent, kind, sort, group) == isOpen)
        return;
    s_groupStates.openStates[{userId, kind, sort, group}] = isOpen;
    FrameBroadcast(SkillGroupExpanded{agent, kind, sort, group, isOpen});
}

static void UpdateAttributeGroup(u32 agent, u32 attribute) {
    const u32 userId = GetUserId(agent);
    if (userId == USER_ID_NONE || attribute >= ATTRIBUTES) return;
    const AttribRecord * record = CharCliAttribGet(agent, attribute);
    const bool hasPoints = record && record->baseLevel;
    if (s_groupStates.attributesWithPoints.contains({userId, attribute}) == hasPoints) return;
    if (hasPoints)
        s_groupStates.attributesWithPoints.insert({userId, attribute});
    else
        s_groupStates.attributesWithPoints.erase({userId, attribute});
    GmSkillGroupSetOpen(agent, GM_SKILL_LIST_DECK, GM_SKILL_SORT_ATTRIBUTE, attribute, hasPoints);
}

static void UpdateAttributeGroups(u32 agent) {
    for (u32 attribute = 0; attribute < ATTRIBUTES; ++attribute) UpdateAttributeGroup(agent, attribute);
}

namespace {

class CSkillGroups final : public UiCtlInstance {
    void OnCreate(FrameParam) override {
        FrameIgnoreMouse(Id());
        Listen<AttribRemoved>(&CSkillGroups::OnAttributeRemoved);
        Listen<AttribChanged>(&CSkillGroups::OnAttributeChanged);
        Listen<PartyHeroAdded>(&CSkillGroups::OnHeroAdded);
        UpdateAttributeGroups(CharCliAgentGetControlled());
        for (u32 cursor = 0; const ActiveHero * hero = CharCliHeroEnum(&cursor);)
            UpdateAttributeGroups(hero->agent);
    }
    void OnAttributeRemoved(const AttribRemoved & removed) {
        UpdateAttributeGroup(removed.agent, removed.attrib);
    }
    void OnAttributeChanged(const AttribChanged & changed) {
        if (changed.attrib) UpdateAttributeGroup(changed.agent, changed.attrib->attribute);
    }
    void OnHeroAdded(const PartyHeroAdded & added) {
        if (added.hero && !added.party && added.hero->owner == MissionCliGetPlayerId())
            UpdateAttributeGroups(added.hero->agent);
    }
};

}  // namespace

void GmSkillGroupsProc(const FrameMsg & msg) { UiCtlInstanceProc<CSkillGroups>(msg); }
void GmSkillGroupsClear() { s_groupStates = {}; }
