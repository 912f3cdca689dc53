#include "qv/ui/game/templates/tmplrules.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliattrib.h"
#include "qv/char/chclihero.h"
#include "qv/char/chclilearn.h"
#include "qv/char/chcliskill.h"
#include "qv/const/constchar.h"
#include "qv/const/constdeck.h"
#include "qv/const/constmission.h"
#include "qv/const/constskill.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itclipvp.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/game/skill/gmskillrequirements.h"
#include <algorithm>

static_assert(TEMPLATE_SKILL_SLOTS == SKILL_SLOTS);
constexpr u32 SKILL_CAPTURE = 411, SKILL_CAPTURE_SEALED = 3068;

static bool IsPlayer(u32 agent) { return agent == CharCliAgentGetControlled(); }
static u32 GetProfessionChapter(u32 profession) { return ConstProfessionGet(profession).chapter; }

// --- checks

static u32 GetSecondaryProblems(u32 agent, u32 secondary) {
    const u32 chapter = GetProfessionChapter(secondary);
    const bool hasPveChapter = MissionCliGetPvmChapters() >> chapter & 1,
               hasPvpChapter = MissionCliGetPvpChapters() >> chapter & 1;
    u32 problemFlags = 0;
    if (CharCliPlayerIsPvp() ? !hasPvpChapter : !hasPveChapter)
        problemFlags =
            (hasPvpChapter ? 0 : TMPL_CHAPTER_MISSING_PVP) | (hasPveChapter ? 0 : TMPL_CHAPTER_MISSING);
    if (!(CharCliAgentGetSecondaryBits(agent) >> secondary & 1)) problemFlags |= TMPL_SECONDARY_LOCKED;
    return problemFlags;
}

// Returns CHAR_PROFESSIONS if every profession can wear it.
static u32 GetPieceProfession(const TemplatePiece & piece) {
    if (piece.pvpItem) return ConstItemPvpGetItem(piece.pvpItem).profession;
    u32 profession = CHAR_PROFESSIONS;
    for (u32 i = piece.unlockCount; i--;) {
        const u32 upgradeProfession = ConstItemPvpGetUnlock(piece.unlocks[i]).profession;
        if (upgradeProfession < CHAR_PROFESSIONS) profession = upgradeProfession;
    }
    return profession;
}

static TmplCheckResult CheckEquipment(u32 agent, const TemplateEquipment & equipment) {
    TmplCheckResult result;
    if (IsPlayer(agent) && !CharCliPlayerIsPvp()) return {.problemFlags = TMPL_WRONG_CHARACTER};
    for (u32 i = 0; i < equipment.count; ++i) {
        const TemplatePiece & piece = equipment.pieces[i];
        const u32 profession =
            piece.slot > EQUIP_OFF_HAND ? GetPieceProfession(piece) : u32{CHAR_PROFESSIONS};
        if (profession >= CHAR_PROFESSIONS) continue;
        result.primary = profession;
        if (profession != CharCliAgentGetProfessionPrimary(agent))
            result.problemFlags |= TMPL_OTHER_PROFESSION;
    }
    return result;
}

TmplCheckResult TmplCheckBuild(u32 agent, const TemplateBuild & build) {
    if (MissionCliIsObserver() || !agent) return {.problemFlags = TMPL_NOT_ON_THIS_MAP};
    TmplCheckResult result;
    if (build.type == TEMPLATE_EQUIPMENT) {
        result = CheckEquipment(agent, build.equipment);
    } else {
        result = {.problemFlags = TMPL_NO_PROBLEM,
                  .primary = build.skills.primary,
                  .secondary = build.skills.secondary};
        if (CharCliAgentGetProfessionPrimary(agent) != result.primary)
            result.problemFlags |= TMPL_OTHER_PROFESSION;
        if (IsPlayer(agent) && AcctCliTemplateUsesSecondary(build.skills))
            result.problemFlags |= GetSecondaryProblems(agent, result.secondary);
    }
    if (MissionCliGetMap() != MISSION_MAP_OUTPOST) result.problemFlags |= TMPL_NOT_ON_THIS_MAP;
    return result;
}

const CodedChar * TmplGetProblemText(u32 agent, const TmplCheckResult & result) {
    constexpr TextId TEXT_PROFESSION{47356}, TEXT_NO_CHAPTER{47353}, TEXT_NO_PVE_CHAPTER{47354},
        TEXT_NO_PVP_CHAPTER{47355}, TEXT_SECONDARY_LOCKED{47352};
    constexpr u32 CHAPTER_PROBLEMS = TMPL_CHAPTER_MISSING | TMPL_CHAPTER_MISSING_PVP;
    const auto encodeName = [](u32 profession) {
        return TextEncode(profession < CHAR_PROFESSIONS ? ConstCharGetProfessionName(profession)
                                                        : TEXT_UNKNOWN);
    };
    if (result.problemFlags & TMPL_OTHER_PROFESSION)
        return TextEncode(TEXT_PROFESSION,
                          {{TEXT_CODED1, encodeName(result.primary)},
                           {TEXT_CODED2, encodeName(CharCliAgentGetProfessionPrimary(agent))},
                           {TEXT_CODED3, CharCliAgentGetName(agent)}});
    if (result.problemFlags & CHAPTER_PROBLEMS) {
        const TextId text = (result.problemFlags & CHAPTER_PROBLEMS) == CHAPTER_PROBLEMS ? TEXT_NO_CHAPTER
                            : result.problemFlags & TMPL_CHAPTER_MISSING                 ? TEXT_NO_PVE_CHAPTER
                                                                         : TEXT_NO_PVP_CHAPTER;
        return TextEncode(
            text, {{TEXT_CODED1, encodeName(result.secondary)},
                   {TEXT_CODED2, TextEncode(ConstChapterGetName(GetProfessionChapter(result.secondary)))}});
    }
    if (result.problemFlags & TMPL_SECONDARY_LOCKED)
        return TextEncode(TEXT_SECONDARY_LOCKED, {{TEXT_CODED1, encodeName(result.secondary)}});
    return nullptr;
}

const CodedChar * TmplGetTypeName(TemplateType type) {
    constexpr TextId TEXT_SKILLS{54246}, TEXT_EQUIPMENT{54245};
    return TextEncode(type == TEMPLATE_EQUIPMENT ? TEXT_EQUIPMENT : TEXT_SKILLS);
}

const CodedChar * TmplFormatPath(std::u16string path) {
    path.erase(0, path.find_first_not_of(u'\\'));
    std::ranges::replace(path, u'\\', u'/');
    return GmEscapeMarkup(path.c_str());
}

// --- applying a template

static bool ApplySkills(u32 agent, const TemplateSkills & skills) {
    if (AcctCliTemplateUsesSecondary(skills)) CharCliAgentSetSecondary(agent, skills.secondary);
    u32 attributes[TEMPLATE_ATTRIBS], points[TEMPLATE_ATTRIBS];
    const u32 attributeCount = std::min(skills.attribCount, TEMPLATE_ATTRIBS);
    for (u32 i = 0; i < attributeCount; ++i) {
        attributes[i] = skills.attribs[i].attribute;
        points[i] = skills.attribs[i].points;
    }
    CharCliAgentSetAttribs(agent, attributeCount, attributes, points);
    CharCliAgentLoadSkillBar(agent, SKILL_SLOTS, skills.skills);
    return true;
}

// Keeps items that the character has found or bought.
static bool ApplyEquipment(u32 agent, const TemplateEquipment & equipment) {
    const u32 inventory = GmItemAgentGetInventory(agent);
    const bool isPlayer = IsPlayer(agent);
    bool wasRequested = false;
    for (u32 i = 0; i < equipment.count; ++i) {
        TemplatePiece piece = equipment.pieces[i];
        bool isActive = false;
        const u32 equippedItem = ItemCliInventoryGetEquipped(inventory, piece.slot, &isActive);
        if (equippedItem && !(ItemCliGetData(equippedItem).flags & ITEM_IS_PVP)) continue;
        if (!piece.pvpItem && equippedItem && isPlayer) piece.pvpItem = ItemCliGetPvpItemIndex(equippedItem);
        if (piece.pvpItem || !isPlayer) wasRequested |= ItemCliPvpCreate(inventory, piece, PVP_ITEM_STORE);
    }
    return wasRequested;
}

bool TmplApplyBuild(u32 agent, const TemplateBuild & build) {
    if (TmplCheckBuild(agent, build).problemFlags) return false;
    return build.type == TEMPLATE_EQUIPMENT ? ApplyEquipment(agent, build.equipment)
                                            : ApplySkills(agent, build.skills);
}

// --- reading the character's build

u32 TmplToStoredSkill(u32 skill) {
    const u32 baseVersion = ConstSkillGetBaseVersion(skill);
    return baseVersion == SKILL_CAPTURE_SEALED ? SKILL_CAPTURE : baseVersion;
}

u32 TmplToMapSkill(u32 skill) {
    const bool isSealed = skill == SKILL_CAPTURE && ConstSealedDeckIsMap(MissionCliGetMapId());
    return isSealed ? SKILL_CAPTURE_SEALED : GmSkillGetVersionForMap(skill);
}

TemplateBuild TmplGetCurrentSkills(u32 agent) {
    TemplateBuild build = {.type = TEMPLATE_SKILLS};
    TemplateSkills & skills = build.skills;
    const auto toKnownProfession = [](u32 profession) {
        return profession < CHAR_PROFESSIONS ? profession : 0;
    };
    skills.primary = toKnownProfession(CharCliAgentGetProfessionPrimary(agent));
    skills.secondary = toKnownProfession(CharCliAgentGetProfessionSecondary(agent));
    u32 cursor = 0;
    while (const AttribRecord * record = CharCliAgentAttribNext(agent, &cursor))
        if (record->baseLevel && skills.attribCount < TEMPLATE_ATTRIBS)
            skills.attribs[skills.attribCount++] = {record->attribute, record->baseLevel};
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
        u32 skill = 0, copyIndex = 0;
        CharCliSkillGetHotKey(agent, slot, &skill, &copyIndex);
        skills.skills[slot] = TmplToStoredSkill(skill);
    }
    if (!AcctCliTemplateUsesSecondary(skills)) skills.secondary = 0;
    return build;
}

bool TmplGetCurrentEquipment(u32 agent, TemplateBuild * build) {
    const TemplateEquipment * equipped = ItemCliPvpGetEquipment(GmItemAgentGetInventory(agent));
    if (!equipped) return false;
    *build = {.type = TEMPLATE_EQUIPMENT};
    for (u32 i = 0; i < equipped->count; ++i)
        if (equipped->pieces[i].slot < EQUIP_COSTUME)
            build->equipment.pieces[build->equipment.count++] = equipped->pieces[i];
    return true;
}
