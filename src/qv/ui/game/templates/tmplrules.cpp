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
#include "qv/ui/game/skill/gmskillneeds.h"
#include <algorithm>

static_assert(TEMPLATE_SKILL_SLOTS == SKILL_SLOTS);
constexpr u32 SKILL_CAPTURE = 411, SKILL_CAPTURE_SEALED = 3068;

static bool IsOwn(u32 agent) { return agent == CharCliAgentGetControlled(); }
static u32 ChapterOf(u32 profession) { return ConstProfessionGet(profession).chapter; }

// --- does it fit? -----------------------------------------------------------------------------------------

static u32 CheckSecondary(u32 agent, u32 secondary) {
    const u32 chapter = ChapterOf(secondary);
    const bool isOpen = MissionCliGetPvmChapters() >> chapter & 1,
               isPvpOpen = MissionCliGetPvpChapters() >> chapter & 1;
    u32 faults = 0;
    if (CharCliPlayerIsPvp() ? !isPvpOpen : !isOpen)
        faults = (isPvpOpen ? 0 : TMPL_CHAPTER_MISSING_PVP) | (isOpen ? 0 : TMPL_CHAPTER_MISSING);
    if (!(CharCliAgentGetSecondaryBits(agent) >> secondary & 1)) faults |= TMPL_SECONDARY_LOCKED;
    return faults;
}

static u32 ProfessionOfPiece(const TemplatePiece & piece) {
    if (piece.item) return ConstItemPvpGetItem(piece.item).profession;
    u32 profession = CHAR_PROFESSIONS;
    for (u32 i = piece.unlockCount; i--;) {
        const u32 one = ConstItemPvpGetUnlock(piece.unlocks[i]).profession;
        if (one < CHAR_PROFESSIONS) profession = one;
    }
    return profession;
}

static TmplFit CheckEquipment(u32 agent, const TemplateEquipment & equipment) {
    TmplFit fit;
    if (IsOwn(agent) && !CharCliPlayerIsPvp()) return {TMPL_NOT_FOR_HIM};
    for (u32 i = 0; i < equipment.count; ++i) {
        const TemplatePiece & piece = equipment.pieces[i];
        const u32 profession = piece.slot > EQUIP_OFF_HAND ? ProfessionOfPiece(piece) : u32{CHAR_PROFESSIONS};
        if (profession >= CHAR_PROFESSIONS) continue;
        fit.primary = profession;
        if (profession != CharCliAgentGetProfessionPrimary(agent)) fit.faults |= TMPL_OTHER_PROFESSION;
    }
    return fit;
}

TmplFit TmplCheck(u32 agent, const TemplateBuild & build) {
    if (MissionCliIsObserver() || !agent) return {TMPL_NOT_HERE};
    TmplFit fit;
    if (build.type == TEMPLATE_EQUIPMENT) {
        fit = CheckEquipment(agent, build.equipment);
    } else {
        fit = {TMPL_FITS, build.skills.primary, build.skills.secondary};
        if (CharCliAgentGetProfessionPrimary(agent) != fit.primary) fit.faults |= TMPL_OTHER_PROFESSION;
        if (IsOwn(agent) && AcctCliTemplateUsesSecondary(build.skills))
            fit.faults |= CheckSecondary(agent, fit.secondary);
    }
    if (MissionCliGetMap() != MISSION_MAP_OUTPOST) fit.faults |= TMPL_NOT_HERE;
    return fit;
}

const CodedChar * TmplGetFaultText(u32 agent, const TmplFit & fit) {
    constexpr TextId TEXT_PROFESSION{47356}, TEXT_BOTH{47353}, TEXT_PVM{47354}, TEXT_PVP{47355},
        TEXT_LOCKED{47352};
    constexpr u32 MISSING = TMPL_CHAPTER_MISSING | TMPL_CHAPTER_MISSING_PVP;
    const auto name = [](u32 profession) {
        return TextEncode(profession < CHAR_PROFESSIONS ? ConstCharGetProfessionName(profession)
                                                        : TEXT_UNKNOWN);
    };
    if (fit.faults & TMPL_OTHER_PROFESSION)
        return TextEncode(TEXT_PROFESSION, {{TEXT_CODED1, name(fit.primary)},
                                            {TEXT_CODED2, name(CharCliAgentGetProfessionPrimary(agent))},
                                            {TEXT_CODED3, CharCliAgentGetName(agent)}});
    if (fit.faults & MISSING) {
        const TextId text = (fit.faults & MISSING) == MISSING   ? TEXT_BOTH
                            : fit.faults & TMPL_CHAPTER_MISSING ? TEXT_PVM
                                                                : TEXT_PVP;
        return TextEncode(text, {{TEXT_CODED1, name(fit.secondary)},
                                 {TEXT_CODED2, TextEncode(ConstChapterGetName(ChapterOf(fit.secondary)))}});
    }
    if (fit.faults & TMPL_SECONDARY_LOCKED)
        return TextEncode(TEXT_LOCKED, {{TEXT_CODED1, name(fit.secondary)}});
    return nullptr;
}

const CodedChar * TmplGetTypeName(TemplateType type) {
    constexpr TextId TEXT_SKILLS{54246}, TEXT_EQUIPMENT{54245};
    return TextEncode(type == TEMPLATE_EQUIPMENT ? TEXT_EQUIPMENT : TEXT_SKILLS);
}

const CodedChar * TmplGetShownPath(std::u16string path) {
    path.erase(0, path.find_first_not_of(u'\\'));
    std::ranges::replace(path, u'\\', u'/');
    return GmEscapeMarkup(path.c_str());
}

// --- loading it -------------------------------------------------------------------------------------------

static bool ApplySkills(u32 agent, const TemplateSkills & skills) {
    if (AcctCliTemplateUsesSecondary(skills)) CharCliAgentSetSecondary(agent, skills.secondary);
    u32 attributes[TEMPLATE_ATTRIBS], points[TEMPLATE_ATTRIBS];
    const u32 count = std::min(skills.attribCount, TEMPLATE_ATTRIBS);
    for (u32 i = 0; i < count; ++i) {
        attributes[i] = skills.attribs[i].attribute;
        points[i] = skills.attribs[i].points;
    }
    CharCliAgentSetAttribs(agent, count, attributes, points);
    CharCliAgentLoadSkillBar(agent, SKILL_SLOTS, skills.skills);
    return true;
}

// An equipped item's row in the table of PvP items. 0: the server's last record does not contain the item.
static u32 WornRow(u32 inventory, u32 slot, u32 item) {
    if (const TemplateEquipment * worn = ItemCliPvpGetEquipment(inventory))
        for (u32 i = 0; i < worn->count; ++i)
            if (worn->pieces[i].slot == slot &&
                ConstItemPvpGetItem(worn->pieces[i].item).file == ItemCliGetData(item).file)
                return worn->pieces[i].item;
    return 0;
}

void TmplNeedWorn(u32 agent) {
    const u32 inventory = GmItemAgentGetInventory(agent);
    if (!IsOwn(agent)) return;
    bool isComplete = ItemCliPvpGetEquipment(inventory) != nullptr;
    for (u32 slot = 0; slot < EQUIP_COSTUME; ++slot) {
        bool isActive = false;
        const u32 item = ItemCliInventoryGetEquipped(inventory, slot, &isActive);
        if (item && ItemCliGetData(item).flags & ITEM_IS_PVP)
            isComplete &= WornRow(inventory, slot, item) != 0;
    }
    if (!isComplete) ItemCliPvpRequest(inventory);
}

// What he owns himself stays where it is.
static bool ApplyEquipment(u32 agent, const TemplateEquipment & equipment) {
    const u32 inventory = GmItemAgentGetInventory(agent);
    const bool isOwn = IsOwn(agent);
    bool hasAsked = false;
    for (u32 i = 0; i < equipment.count; ++i) {
        TemplatePiece piece = equipment.pieces[i];
        bool isWorn = false;
        const u32 present = ItemCliInventoryGetEquipped(inventory, piece.slot, &isWorn);
        if (present && !(ItemCliGetData(present).flags & ITEM_IS_PVP)) continue;
        if (!piece.item && present && isOwn) piece.item = WornRow(inventory, piece.slot, present);
        if (piece.item || !isOwn) hasAsked |= ItemCliPvpCreate(inventory, piece, PVP_ITEM_STORE);
    }
    return hasAsked;
}

bool TmplApply(u32 agent, const TemplateBuild & build) {
    if (TmplCheck(agent, build).faults) return false;
    return build.type == TEMPLATE_EQUIPMENT ? ApplyEquipment(agent, build.equipment)
                                            : ApplySkills(agent, build.skills);
}

// --- as he is now -----------------------------------------------------------------------------------------

u32 TmplSkillStored(u32 skill) {
    const u32 stored = ConstSkillGetBaseVersion(skill);
    return stored == SKILL_CAPTURE_SEALED ? SKILL_CAPTURE : stored;
}

u32 TmplSkillToMapVersion(u32 skill) {
    const bool isSealed = skill == SKILL_CAPTURE && ConstSealedDeckIsMap(MissionCliGetMapId());
    return isSealed ? SKILL_CAPTURE_SEALED : GmSkillToMapVersion(skill);
}

TemplateBuild TmplCaptureSkills(u32 agent) {
    TemplateBuild build = {.type = TEMPLATE_SKILLS};
    TemplateSkills & skills = build.skills;
    const auto known = [](u32 profession) { return profession < CHAR_PROFESSIONS ? profession : 0; };
    skills.primary = known(CharCliAgentGetProfessionPrimary(agent));
    skills.secondary = known(CharCliAgentGetProfessionSecondary(agent));
    u32 cursor = 0;
    while (const AttribRecord * record = CharCliAgentAttribNext(agent, &cursor))
        if (record->base && skills.attribCount < TEMPLATE_ATTRIBS)
            skills.attribs[skills.attribCount++] = {record->attribute, record->base};
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
        u32 skill = 0, copy = 0;
        CharCliSkillGetHotKey(agent, slot, &skill, &copy);
        skills.skills[slot] = TmplSkillStored(skill);
    }
    if (!AcctCliTemplateUsesSecondary(skills)) skills.secondary = 0;
    return build;
}

bool TmplCaptureEquipment(u32 agent, TemplateBuild * build) {
    const TemplateEquipment * worn = ItemCliPvpGetEquipment(GmItemAgentGetInventory(agent));
    if (!worn) return false;
    *build = {.type = TEMPLATE_EQUIPMENT};
    for (u32 i = 0; i < worn->count; ++i)
        if (worn->pieces[i].slot < EQUIP_COSTUME)
            build->equipment.pieces[build->equipment.count++] = worn->pieces[i];
    return true;
}
