#include "qv/ui/game/skill/gmskilltext.h"
#include "base/rtl/log.h"
#include "base/rtl/rtlmath.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliattrib.h"
#include "qv/char/chclihero.h"
#include "qv/char/chcliskill.h"
#include "qv/char/chclititle.h"
#include "qv/const/constchar.h"
#include "qv/const/constdeck.h"
#include "qv/const/constmission.h"
#include "qv/const/constskill.h"
#include "qv/mission/mscli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/game/chat/gmchat.h"
#include <algorithm>

// --- type texts

namespace {

struct TypeTexts {  // 0: no such text; the plain one is used
    u32 plain, elite, halfRange, eliteHalfRange, touch, eliteTouch;
};
struct AttackTexts {
    u32 weapons, combo;
    u32 plain, elite, halfRange, eliteHalfRange, touch, eliteTouch;
};

}  // namespace

static constexpr TypeTexts TYPE_TEXTS[] = {
    {},
    {34036},
    {931},
    {956, 957},
    {948, 949, 64890, 71977, 64891, 64889},
    {946, 947, 64887, 71976, 64888, 64886},
    {950, 951},
    {936, 937, 82819, 82818, 64885, 64884},
    {940, 941},
    {32224, 32225},
    {960, 961, 71979, 71978, 64895, 64894},
    {32222, 32223},
    {952, 953},
    {52243},
    {},  // attacks: ATTACKS
    {944, 945},
    {942, 943},
    {},
    {},
    {923, 924},
    {938, 939},
    {958, 959},
    {},  // global skills: GetGlobalTypeText
    {32219},
    {32220, 32221},
    {954, 955},
    {38863, 39729},
    {36382, 36383},
    {18450, 18451},
    {51773},
};
static constexpr TypeTexts VOW_VARIANT_TEXTS = {92313, 92312};
static constexpr AttackTexts ATTACK_TEXTS[] = {
    {SKILL_WEAPON_AXE, 0, 913, 914},
    {SKILL_WEAPON_BOW, 0, 915, 916, 64883, 71973},
    {SKILL_WEAPON_HAMMER, 0, 917, 918},
    {SKILL_WEAPON_SCYTHE, 0, 36630, 36631},
    {SKILL_WEAPON_SPEAR, 0, 36632, 36633, 0, 0, 71975, 71974},
    {SKILL_WEAPONS_RANGED, 0, 40705, 40706},
    {SKILL_WEAPON_SWORD, 0, 921, 922},
    {SKILL_WEAPONS_MELEE, 0, 919, 920},
    {SKILL_WEAPONS_ANY, 0, 911, 912},
    {SKILL_WEAPON_DAGGERS, 1, 927, 928},
    {SKILL_WEAPON_DAGGERS, 2, 929, 930},
    {SKILL_WEAPON_DAGGERS, 3, 925, 926},
    {SKILL_WEAPONS_MELEE, 1, 919, 920},
    {SKILL_WEAPONS_MELEE, 2, 919, 920},
    {SKILL_WEAPONS_MELEE, 3, 919, 920},
};

template <class Texts>
static u32 ChooseText(const Texts & texts, u32 flags) {
    const bool isElite = flags & SKILL_ELITE;
    const u32 defaultText = isElite && texts.elite ? texts.elite : texts.plain;
    const u32 halfRangeText = isElite ? texts.eliteHalfRange : texts.halfRange,
              touchText = isElite ? texts.eliteTouch : texts.touch;
    if (flags & SKILL_TOUCH && touchText) return touchText;
    if (flags & SKILL_HALF_RANGE && halfRangeText) return halfRangeText;
    return defaultText;
}

static u32 GetGlobalTypeText(const ConstSkill & skillData, u32 flags) {
    constexpr u32 GLOBAL_SKILLS_TITLE = 40;
    // Each is followed by the text for elite skills.
    constexpr u32 TEXT_GLOBAL_SKILL = 73526, TEXT_THORNWALKER_SKILL = 932, TEXT_KITHSINGER_SKILL = 934;
    const u32 eliteOffset = flags & SKILL_ELITE ? 1 : 0;
    if (skillData.title == GLOBAL_SKILLS_TITLE) return TEXT_GLOBAL_SKILL + eliteOffset;
    switch (skillData.profession) {
    case PROFESSION_THORNWALKER: return TEXT_THORNWALKER_SKILL + eliteOffset;
    case PROFESSION_KITHSINGER: return TEXT_KITHSINGER_SKILL + eliteOffset;
    default: return 0;
    }
}

TextId GmSkillGetTypeText(u32 skill, GmSkillTypeUse use) {
    constexpr u32 FIRST_UNNAMED_TYPE = 17, LAST_UNNAMED_TYPE = 18;
    const ConstSkill & skillData = ConstSkillGet(skill);
    if ((skillData.type >= FIRST_UNNAMED_TYPE && skillData.type <= LAST_UNNAMED_TYPE) ||
        (skillData.type == SKILL_TYPE_BURDEN && MissionCliIsChapter5Map()))
        return SKILL_TEXT_NONE;
    u32 flags = skillData.flags, text = 0;
    if (use == GM_SKILL_TYPE_FOR_GROUP) flags &= ~u32{SKILL_ELITE};
    if (use == GM_SKILL_TYPE_FOR_GROUP || !PrefGetFlag(PREF_FLAG_CONCISE_SKILLS))
        flags &= ~u32{SKILL_TOUCH | SKILL_HALF_RANGE};
    if (skillData.type == SKILL_TYPE_ATTACK) {
        for (const AttackTexts & attackTexts : ATTACK_TEXTS)
            if (attackTexts.weapons == skillData.weapons && attackTexts.combo == skillData.comboStep)
                text = ChooseText(attackTexts, flags);
    } else if (skillData.type == SKILL_TYPE_GLOBAL) {
        text = GetGlobalTypeText(skillData, flags);
    } else if (skillData.type == SKILL_TYPE_VOW && flags & SKILL_VOW_VARIANT) {
        text = ChooseText(VOW_VARIANT_TEXTS, flags);
    } else if (skillData.type < ArrayLength(TYPE_TEXTS)) {
        text = ChooseText(TYPE_TEXTS[skillData.type], flags);
    }
    if (text) return TextId{text};
    LogMsg(LOG_ERROR, "Skill %u has no words for its type %u (weapons 0x%04x, combo %u).", skill,
           skillData.type, skillData.weapons, skillData.comboStep);
    return TEXT_UNKNOWN;
}

// --- descriptions

static const CodedChar * FormatValueRange(const SkillValueRange & range, u32 lowRank, u32 highRank) {
    constexpr TextId TEXT_RANGE{859};  // %num1% to %num2%
    const u32 low = SkillScaleValue(lowRank, range.low, range.high);
    const u32 high = SkillScaleValue(highRank, range.low, range.high);
    const CodedChar * number = low == high ? TextEncode(TEXT_NUMBER, {{TEXT_NUM1, high}})
                                           : TextEncode(TEXT_RANGE, {{TEXT_NUM1, low}, {TEXT_NUM2, high}});
    if (range.low == range.high) return number;
    const CodedChar * colored = TextConcat(TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"<c=#8fff8f>"}}), number);
    return TextAppend(colored, TEXT_PLAIN, {{TEXT_STR1, u"</c>"}});
}

const CodedChar * GmSkillGetAttributeText(u32 skill) {
    const u32 attribute = ConstSkillGet(skill).attribute;
    return TextEncode(attribute < ATTRIBUTES ? ConstAttribGetName(attribute) : SKILL_TEXT_NONE);
}

static const CodedChar * FormatSourceLine(u32 skill) {  // the line that names the attribute or title
    constexpr TextId TEXT_ATTRIBUTE{878}, TEXT_TITLE{97702};
    const ConstSkill & skillData = ConstSkillGet(skill);
    if (skillData.title < CONST_TITLES)
        return TextEncode(TEXT_TITLE, {{TEXT_CODED1, TextEncode(ConstTitleGetName(skillData.title))}});
    if (skillData.attribute >= ATTRIBUTES || skillData.type == SKILL_TYPE_KNACK)
        return TextEncode(SKILL_TEXT_NONE);
    return TextEncode(TEXT_ATTRIBUTE, {{TEXT_CODED1, GmSkillGetAttributeText(skill)}});
}

const CodedChar * GmSkillGetDescription(u32 skill, u32 lowRank, u32 highRank, bool isConcise) {
    constexpr TextId TEXT_TYPED{876}, TEXT_UNTYPED{877};
    const ConstSkill & skillData = ConstSkillGet(skill);
    const auto formatValue = [&](u32 i) {
        return FormatValueRange(skillData.valueRanges[i], lowRank, highRank);
    };
    const CodedChar * body = TextEncode(
        isConcise ? skillData.conciseText : skillData.fullText,
        {{TEXT_CODED1, formatValue(0)}, {TEXT_CODED2, formatValue(1)}, {TEXT_CODED3, formatValue(2)}});
    const TextId typeText = GmSkillGetTypeText(skill, GM_SKILL_TYPE_FOR_DESCRIPTION);
    if (typeText == SKILL_TEXT_NONE)
        return TextEncode(TEXT_UNTYPED, {{TEXT_CODED1, body}, {TEXT_CODED2, FormatSourceLine(skill)}});
    return TextEncode(
        TEXT_TYPED,
        {{TEXT_CODED1, TextEncode(typeText)}, {TEXT_CODED2, body}, {TEXT_CODED3, FormatSourceLine(skill)}});
}

const CodedChar * GmSkillGetDescriptionFullConcise(u32 skill, bool isConcise) {
    constexpr u32 MIN_RANK = 0;
    constexpr u32 MAX_BOUGHT_RANK = 12;  // the highest rank that attribute points can buy
    const bool dependsOnTitle = ConstSkillGet(skill).title < CONST_TITLES;
    return GmSkillGetDescription(skill, MIN_RANK, dependsOnTitle ? SKILL_MAX_RANK : MAX_BOUGHT_RANK,
                                 isConcise);
}
const CodedChar * GmSkillGetDescriptionFull(u32 skill) {
    return GmSkillGetDescriptionFullConcise(skill, PrefGetFlag(PREF_FLAG_CONCISE_SKILLS));
}
const CodedChar * GmSkillGetDescriptionAtRank(u32 skill, u32 rank) {
    return GmSkillGetDescription(skill, rank, rank, PrefGetFlag(PREF_FLAG_CONCISE_SKILLS));
}

const CodedChar * GmSkillFormatSeconds(f32 seconds) {
    static constexpr const char16_t * FRACTIONS[] = {nullptr, u"\u00BC", u"\u00BD", u"\u00BE"};
    if (!VERIFY(seconds >= 0)) return TextEncode(SKILL_TEXT_NONE);
    const u32 quarters = seconds > 0 ? std::max(MathRoundToUnsigned(4 * seconds), 1u) : 0;
    const CodedChar * text =
        quarters < 4 ? TextEncode(SKILL_TEXT_NONE) : TextEncode(TEXT_NUMBER, {{TEXT_NUM1, quarters / 4}});
    const char16_t * fraction = FRACTIONS[quarters % 4];
    return fraction ? TextAppend(text, TEXT_PLAIN, {{TEXT_STR1, fraction}}) : text;
}

// --- a character's use of skills

static u32 GetTitleRank(u32 title) {
    constexpr u32 MAX_SCALED_RANK = 30, NOT_REACHED_FLAG = 1;
    const TitleRecord * record = CharCliTitleGet(title);
    const TitleTier * tier = record ? CharCliTitleTierGet(record->tier) : nullptr;
    if (!tier || tier->flags & NOT_REACHED_FLAG || !record->maxRank) return 0;
    return static_cast<u32>(
        std::min<u64>(u64{MAX_SCALED_RANK} * tier->rank / record->maxRank, SKILL_MAX_RANK));
}

u32 GmSkillGetRank(u32 skill, u32 agent) {
    if (!VERIFY(skill && agent)) return 0;
    const ConstSkill & skillData = ConstSkillGet(skill);
    if (skillData.title < CONST_TITLES)
        return agent == CharCliAgentGetControlled() ? GetTitleRank(skillData.title) : 0;
    const AttribRecord * attribute =
        skillData.attribute < ATTRIBUTES ? CharCliAttribGet(agent, skillData.attribute) : nullptr;
    return attribute ? static_cast<u32>(std::max(attribute->level, 0)) : 0;
}

static bool IsInSealedDeck(u32 skill, u32 seed) {
    const ConstSkill & skillData = ConstSkillGet(skill);
    const bool isElite = skillData.flags & SKILL_ELITE;
    const u32 deckSkill = skillData.flags & SKILL_IS_PVP_VERSION && skillData.otherVersion < SKILLS
                              ? skillData.otherVersion
                              : skill;
    if (isElite && skillData.profession != CharCliAgentGetProfessionPrimary(CharCliAgentGetControlled()))
        return false;
    return ConstSealedDeckHasSkill(deckSkill, seed, skillData.profession, isElite) ||
           ConstSealedDeckHasSkill(deckSkill, seed, PROFESSION_NONE, isElite);
}

bool GmSkillIsAvailable(u32 skill) {
    constexpr u32 ELITES_ALLOWED = 20;
    const u32 mapId = MissionCliGetMapId();
    if (!skill || mapId >= MAP_COUNT) return true;
    const ConstSkill & skillData = ConstSkillGet(skill);
    const ConstMission & map = ConstMissionGet(mapId);
    if (map.flags & MISSION_IS_TEAM_MAP && skillData.flags & (SKILL_MAX_THREE_PER_BAR | SKILL_NOT_FOR_HEROES))
        return false;
    if (skillData.flags & SKILL_ELITE && map.type == MISSION_TYPE_ARENA && map.eliteRule != ELITES_ALLOWED)
        return false;
    if (ConstIsFreeSkillMap(mapId)) return true;
    const u32 seed = ConstSealedDeckIsMap(mapId) ? PrefGetValue(PREF_VALUE_SEALED_SEED) : 0;
    if (seed) return IsInSealedDeck(skill, seed);
    const bool isPvp = MissionCliIsPvpMap() || CharCliPlayerIsPvp();
    const u32 chapterMask = isPvp ? MissionCliGetPvpChapters() : MissionCliGetPvmChapters();
    return !skillData.chapter || chapterMask >> skillData.chapter % 32 & 1;
}

bool GmSkillUseHotKey(u32 agent, u32 hotKey) {
    constexpr u32 NO_TARGET = 0;
    u32 skill = 0, copyIndex = 0;
    if (!VERIFY(hotKey < SKILL_SLOTS) || !agent || agent != CharCliAgentGetControlled()) return false;
    CharCliSkillGetHotKey(agent, hotKey, &skill, &copyIndex);
    if (!skill) return false;
    const bool isCalled = GmChatIsCallKeyDown();
    const u32 targetType = ConstSkillGet(skill).target;
    const auto useOn = [&](u32 target) { return CharCliSkillUseHotKey(agent, hotKey, target, isCalled); };
    if (targetType == SKILL_TARGET_NONE) return useOn(NO_TARGET);
    const u32 manualTarget = AvValidate(AvSelectGetManualTarget()) ? AvSelectGetManualTarget() : 0;
    if (CharCliSkillCanTarget(targetType, manualTarget)) return useOn(manualTarget);
    if (CharCliSkillCanTarget(targetType, agent)) return useOn(agent);
    const u32 autoTarget = AvSelectGetAutoTarget();
    if (!AvValidate(autoTarget) || !CharCliSkillCanTarget(targetType, autoTarget)) return useOn(manualTarget);
    const bool isSent = useOn(autoTarget);
    AvSelectSetTarget(autoTarget);
    return isSent;
}
