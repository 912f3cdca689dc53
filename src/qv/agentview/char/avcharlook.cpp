// Appearance of characters: body, clothes, hand items, carried objects, colours and transformations.
#include "base/archive/file.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "base/rtl/random.h"
#include "base/rtl/str.h"
#include "qv/agentview/char/avcharview.h"
#include "qv/const/constchar.h"
#include "qv/const/constcolor.h"
#include "qv/const/consteffect.h"
#include "qv/const/constitem.h"
#include "qv/const/constmission.h"
#include "qv/download/dn.h"
#include "qv/guild/gldcli.h"
#include "qv/item/itcli.h"
#include "qv/mission/mscli.h"
#include <algorithm>

constexpr u32 NO_ITEM = 0;

// --- Body ---------------------------------------------------------------------------------------------

static GrFloat4 ToFloatColor(u32 argb) {
    const auto channel = [=](u32 shift) { return static_cast<f32>(argb >> shift & 0xFF) / 255; };
    return {{channel(16), channel(8), channel(0), channel(24)}};
}

// Replaces the body's model, and moves the attached models and colour effects to the new one.
void CAvChar::SetBodyModel(HModel model, f32 scale) {
    TArray<LinkedModel> oldLinks;
    for (const LinkedModel & link : m_linked)
        if (!link.isFading) oldLinks.Add(link);
    DetachAllLinked(IMMEDIATELY);
    AvAnimDataRelease(std::exchange(m_animData, AvAnimDataGet(model, GetClass().flags & CHAR_CLASS_NEUTRAL)));
    SetModel(model);
    HandleCloseSafe(std::exchange(m_shadow, nullptr));  // it has the size of the previous body
    m_needsRestart = true;  // the new model does not play the current sequence yet
    SetScale(scale, SCALE_BOUNDS);
    UpdateModelEffects();
    for (const LinkedModel & link : oldLinks) AttachLinked(link.kind, link.key, link.file, link.scale);
}

void CAvChar::UpdateModelEffects() {
    const auto setEffect = [this](ModelEffect effect, bool isOn) {
        (isOn ? ModelEffectAdd : ModelEffectRemove)(m_model, effect);
    };
    setEffect(MODEL_EFFECT_STATUS, m_shownData.status & CHAR_STATUS_TINTED);
    setEffect(MODEL_EFFECT_HIT, m_isFlashing);
    setEffect(MODEL_EFFECT_HOVER, m_flags & AV_FLAG_HOVER && m_agent != AvGetFocusAgent());
    setEffect(MODEL_EFFECT_COLOR, m_hasGlowColor);
    if (m_hasGlowColor) ModelSetParam(m_model, MODEL_PARAM_COLOR, ToFloatColor(m_glowColor));
}

// A disguise can contain a complete model instead of a piece of clothing.
static bool AttachDisguiseModel(HModel body, u32 file) {
    if (!FileExists(nullptr, file)) return false;
    const FilePath path(file);
    const HandleOwner<HModel> model = ModelLoad(path, {});
    if (!ModelIsLoaded(model)) return false;
    ModelLink(body, ModelGetAttachKey(model), model);
    return true;
}

void CAvChar::RebuildComposite() {
    constexpr u32 OVERRIDE_SLOTS = 5, MODEL_SLOT = 2;
    HandleCloseSafe(std::exchange(m_composite, nullptr));
    m_missingDisguiseFile = 0;
    m_isWoman = CharCliAppearanceGetSlot(CHAR_APPEARANCE_SEX, GetClass().appearance) == 1;
    const CharModelOverride * const disguise = CharCliAgentGetModelOverride(m_agent);
    HModel model;
    f32 scale;
    if (disguise || m_player) {
        // Towns can be crowded.
        const bool hasFullDetail =
            m_isControlled || AvGetMapKind() == AV_MAP_GAME || AvGetPlayerResolutionPref();
        const HCompositePlayer composite =
            CpsCreatePlayer(disguise ? disguise->appearance : GetClass().appearance, m_position, &model,
                            &scale, hasFullDetail ? CPS_DETAIL_FULL : CPS_DETAIL_REDUCED);
        for (u32 slot = 0; disguise && slot < OVERRIDE_SLOTS; ++slot) {
            const u32 packed = CharCliAgentGetOverrideItem(m_agent, slot), material = packed >> 16;
            if (packed && slot == MODEL_SLOT && !FileExists(nullptr, packed)) {
                DnRequestFiles(1, &packed, 0);  // does nothing if it is clothing
                m_missingDisguiseFile = packed;
            }
            if (packed && !(slot == MODEL_SLOT && AttachDisguiseModel(model, packed)))
                CpsSetItem(composite, packed & 0xFFFF, CharCliAgentGetOverrideDye(m_agent, slot),
                           material ? material : CPS_MATERIAL_DEFAULT);
        }
        if (m_isControlled) CpsSetDefaultPlayer(composite);
        m_composite = composite;
    } else {
        m_composite = CpsCreateMonsterById(m_agent, m_charClass, m_position, &model, &scale);
    }
    if (!m_transformComposite) SetBodyModel(model, scale);
    HandleClose(model);
    ShowTeamObject();
}

void CAvChar::ShowTeamObject() {
    if (m_player && (AvGetMapType() == MISSION_TYPE_MATCH || AvGetMapType() == MISSION_TYPE_CAPITAL))
        AttachLinked(AV_LINK_TEAM_OBJECT, NO_KEY, AV_FILE_TEAM_OBJECT);
}

void CAvChar::RebuildAppearance() {
    u32 items[CPS_SLOTS];
    for (u32 slot = 0; slot < CPS_SLOTS; ++slot) items[slot] = CpsGetSlotItem(m_composite, slot);
    RebuildComposite();
    for (u32 slot = 0; slot < CPS_SLOTS; ++slot)
        if (items[slot]) SetSlotItem(slot, items[slot]);  // NPCs wear clothes that are not items
    ApplyColors();
    const u32 animation = m_isDead ? m_animation : GetIdleAnimation();
    PlayAnimation(animation == ANIM_IDLE ? u32{ANIM_IDLE_FIDGET} : animation);
}

void CAvChar::Transform(u32 charClass) {
    HModel model;
    f32 scale;
    m_transformClass = charClass;
    HandleCloseSafe(std::exchange(m_transformComposite, nullptr));
    m_transformComposite = CpsCreateMonsterById(m_agent, charClass, m_position, &model, &scale);
    SetBodyModel(model, scale);
    HandleClose(model);
    for (u32 hand = 0; hand < 2; ++hand)
        if (m_handItems[hand]) CpsSetSlotItem(m_transformComposite, hand, m_handItems[hand]);
    const bool hasAnimation = !m_isDead && FindSequence(ANIM_TRANSFORM).index != SEQ_INDEX_UNDEFINED;
    PlayAnimation(hasAnimation ? u32{ANIM_TRANSFORM} : GetIdleAnimation());
    RefreshHandItems();
}

void CAvChar::Untransform() {
    if (!m_transformComposite) return;
    HandleCloseSafe(std::exchange(m_transformComposite, nullptr));
    m_transformClass = 0;
    const HModel model = CpsGetModel(m_composite);
    SetBodyModel(model, ModelGetScale(model));
    HandleClose(model);
    PlayAnimation(GetIdleAnimation());
    RefreshHandItems();
}

void CAvChar::CreateDoll(HModel * model, HComposite * composite) {
    *composite = m_player && !m_transformClass
                     ? CpsCreatePlayer(GetClass().appearance, {}, model)
                     : CpsCreateMonsterById(m_agent, m_transformClass ? m_transformClass : m_charClass, {},
                                            model, nullptr);
    for (u32 slot = 0; slot < CPS_SLOTS && !m_transformClass; ++slot)
        if (const u32 item = CpsGetSlotItem(m_composite, slot)) CpsSetSlotItem(*composite, slot, item);
    ModelSeqPlay(*model, AV_SEQ_KEY_IDLE, 0);
}

// --- Hand items ---------------------------------------------------------------------------------------

void CAvChar::SetSlotItem(u32 slot, u32 item) {
    if (slot > CPS_SLOT_OFF_HAND && CharCliAgentGetModelOverride(m_agent))
        return;  // the disguise replaces the clothes
    CpsSetSlotItem(m_composite, slot, item);
    if (m_transformComposite && slot <= CPS_SLOT_OFF_HAND) CpsSetSlotItem(m_transformComposite, slot, item);
}

void CAvChar::SetEquipment(u32 mainItem, u32 offItem) {
    static constexpr struct {
        u8 type;
        u8 animClass;
        u8 hitClass;
    } WEAPONS[] = {{ITEM_TYPE_AXE, ANIM_CLASS_SWORD, 2},
                   {ITEM_TYPE_BOW, ANIM_CLASS_BOW, 1},
                   {ITEM_TYPE_BUNDLE, ANIM_CLASS_CARRIED, 0},
                   {ITEM_TYPE_HAMMER, ANIM_CLASS_HAMMER, 3},
                   {ITEM_TYPE_WAND, ANIM_CLASS_ROD, 0},
                   {ITEM_TYPE_STAFF, ANIM_CLASS_STAFF, 0},
                   {ITEM_TYPE_SWORD, ANIM_CLASS_SWORD, 7},
                   {28, ANIM_CLASS_THROWN, 0},
                   {42, ANIM_CLASS_THROWN, 0},
                   {ITEM_TYPE_DAGGERS, ANIM_CLASS_DAGGERS, 4},
                   {ITEM_TYPE_SCYTHE, ANIM_CLASS_SCYTHE, 5},
                   {ITEM_TYPE_SPEAR, ANIM_CLASS_SPEAR, 6}};
    const auto getType = [](u32 item) { return item ? u32{ItemCliGetData(item).type} : NO_ITEM_TYPE; };
    const AvAnimClass oldClass = m_animClass;
    m_handItems[MAIN_HAND] = mainItem, m_handItems[OFF_HAND] = offItem;
    m_handItemTypes[MAIN_HAND] = getType(mainItem), m_handItemTypes[OFF_HAND] = getType(offItem);
    m_animClass = ANIM_CLASS_UNARMED;
    m_hitSoundClass = 0;
    for (const auto & weapon : WEAPONS)
        if (weapon.type == m_handItemTypes[MAIN_HAND]) {
            m_animClass = static_cast<AvAnimClass>(weapon.animClass);
            m_hitSoundClass = weapon.hitClass;
        }
    if (m_handItemTypes[MAIN_HAND] == ITEM_TYPE_WAND || m_handItemTypes[MAIN_HAND] == ITEM_TYPE_STAFF)
        m_hitSoundClass = AvSoundHitClassFromDamage(ItemCliGetDamageKind(mainItem));
    if (m_handItemTypes[MAIN_HAND] == ITEM_TYPE_BUNDLE && ItemCliGetGrip(mainItem))
        m_animClass = ANIM_CLASS_HAMMER;
    if (m_handItemTypes[OFF_HAND] == ITEM_TYPE_SHIELD && m_handItemTypes[MAIN_HAND] != ITEM_TYPE_WAND &&
        m_handItemTypes[MAIN_HAND] != ITEM_TYPE_SPEAR)
        m_animClass = ANIM_CLASS_SHIELD;
    if (m_animClass != oldClass && (m_animation == ANIM_IDLE || m_animation == ANIM_COMBAT_IDLE))
        PlayAnimation(GetMoveOrIdleAnimation());
}

void CAvChar::Equip(u32 slot, u32 item) {
    if (!ItemCliValidate(item)) {
        char text[80];
        StrPrintfRawA(text, ArrayLength(text), "(AgentId=%u) equipped unreported item #%u", m_agent, item);
        return AvLogCoded(LOG_ERROR, GetName(), text);
    }
    if (slot == CPS_SLOT_MAIN_HAND) SetEquipment(item, m_handItems[OFF_HAND]);
    if (slot == CPS_SLOT_OFF_HAND) SetEquipment(m_handItems[MAIN_HAND], item);
    const bool isHand = slot <= CPS_SLOT_OFF_HAND;
    if (isHand && m_shownData.status & CHAR_STATUS_CARRIED_MASK)
        ShowCarriedObjects();
    else if (slot == CPS_SLOT_MAIN_HAND && m_shownData.status & CHAR_STATUS_EDGE)
        ShowEnchantedWeapon();
    else if (slot < CPS_SLOTS)
        SetSlotItem(slot, item);
}

void CAvChar::Unequip(u32 slot) {
    if (slot >= CPS_SLOTS) return;
    if (slot == CPS_SLOT_MAIN_HAND) SetEquipment(NO_ITEM, m_handItems[OFF_HAND]);
    if (slot == CPS_SLOT_OFF_HAND) SetEquipment(m_handItems[MAIN_HAND], NO_ITEM);
    SetSlotItem(slot, NO_ITEM);
    if (slot <= CPS_SLOT_OFF_HAND) RefreshHandItems();
}

void CAvChar::ClearHandItems() {
    SetEquipment(NO_ITEM, NO_ITEM);
    for (const u32 hand : {CPS_SLOT_MAIN_HAND, CPS_SLOT_OFF_HAND}) SetSlotItem(hand, NO_ITEM);
}
void CAvChar::RestoreHandItems() {
    for (const u32 hand : {CPS_SLOT_MAIN_HAND, CPS_SLOT_OFF_HAND})
        if (const u32 item = CharCliAgentGetHandItem(m_agent, hand)) Equip(hand, item);
}

// --- Carried objects and enchanted weapons ------------------------------------------------------------

void CAvChar::RefreshHandItems() {
    ShowCarriedObjects();
    ShowEnchantedWeapon();
}

// Shows objects that cinematics and quests put into the hands, instead of the weapons.
void CAvChar::ShowCarriedObjects() {
    static constexpr struct {
        u32 main;
        u32 off;  // 0: keeps the hand item
        AvLinkKind offKind;
        AvAnimClass animClass;
    } OBJECTS[] = {{0, 0, AV_LINK_LEFT, ANIM_CLASSES},
                   {369360, 0, AV_LINK_LEFT, ANIM_CLASS_SPEAR},
                   {369359, 369356, AV_LINK_SHIELD, ANIM_CLASS_SHIELD},
                   {14392, 0, AV_LINK_LEFT, ANIM_CLASS_SHIELD},
                   {14392, 158394, AV_LINK_LEFT, ANIM_CLASS_DAGGERS},
                   {14392, 0, AV_LINK_LEFT, ANIM_CLASS_SWORD}};
    constexpr u32 WITHOUT_WEAPON = 5, ONE_HANDED = 3;
    const u32 status = m_shownData.status;
    u32 carried = AvCharCarriedMainHandObject(status);
    for (const AvLinkKind kind : {AV_LINK_PAIR, AV_LINK_LEFT, AV_LINK_RIGHT, AV_LINK_SHIELD})
        DetachLinked(kind);
    if (!m_handItems[MAIN_HAND] && !m_handItems[OFF_HAND] && carried != WITHOUT_WEAPON)
        return SetEquipment(NO_ITEM, NO_ITEM);
    if (m_handItemTypes[MAIN_HAND] == ITEM_TYPE_BUNDLE || !(status & CHAR_STATUS_CARRIED_MASK)) {
        for (const u32 hand : {CPS_SLOT_MAIN_HAND, CPS_SLOT_OFF_HAND}) SetSlotItem(hand, m_handItems[hand]);
        return SetEquipment(m_handItems[MAIN_HAND], m_handItems[OFF_HAND]);
    }
    if (carried >= ArrayLength(OBJECTS) ||
        (carried == ONE_HANDED && m_handItemTypes[MAIN_HAND] != ITEM_TYPE_AXE &&
         m_handItemTypes[MAIN_HAND] != ITEM_TYPE_SWORD))
        carried = 0;
    auto object = OBJECTS[carried];
    if (AvCharCarriedOffHandObject(status) == 1) object.off = 175885, object.offKind = AV_LINK_LEFT;
    if (AvCharCarriedOffHandObject(status) == 2 && m_handItemTypes[MAIN_HAND] == ITEM_TYPE_AXE)
        object.off = 230701, object.offKind = AV_LINK_LEFT, object.animClass = ANIM_CLASS_DAGGERS;
    SetSlotItem(CPS_SLOT_MAIN_HAND, object.main ? NO_ITEM : m_handItems[MAIN_HAND]);
    SetSlotItem(CPS_SLOT_OFF_HAND, object.off ? NO_ITEM : m_handItems[OFF_HAND]);
    if (object.main) AttachLinked(AV_LINK_RIGHT, NO_KEY, object.main);
    if (object.off) AttachLinked(object.offKind, NO_KEY, object.off);
    if (object.animClass == ANIM_CLASSES) return;
    m_animClass = object.animClass;
    if (m_animation == ANIM_IDLE || m_animation == ANIM_COMBAT_IDLE) PlayAnimation(GetMoveOrIdleAnimation());
}

// An enchanted weapon is a different model in the same hand.
void CAvChar::ShowEnchantedWeapon() {
    static constexpr struct {
        u32 type;
        AvLinkKind kind;
        u32 file;
    } WEAPONS[] = {{ITEM_TYPE_AXE, AV_LINK_RIGHT, 153621},    {ITEM_TYPE_BOW, AV_LINK_LEFT, 153624},
                   {ITEM_TYPE_HAMMER, AV_LINK_LEFT, 153627},  {ITEM_TYPE_WAND, AV_LINK_RIGHT, 153630},
                   {ITEM_TYPE_STAFF, AV_LINK_RIGHT, 153633},  {ITEM_TYPE_SWORD, AV_LINK_RIGHT, 153636},
                   {ITEM_TYPE_DAGGERS, AV_LINK_PAIR, 164529}, {ITEM_TYPE_SCYTHE, AV_LINK_LEFT, 265607},
                   {ITEM_TYPE_SPEAR, AV_LINK_RIGHT, 265608}};
    if (m_shownData.status & CHAR_STATUS_CARRIED_MASK) return;
    for (const AvLinkKind kind : {AV_LINK_PAIR, AV_LINK_LEFT, AV_LINK_RIGHT, AV_LINK_SHIELD})
        DetachLinked(kind);
    if (m_shownData.status & CHAR_STATUS_EDGE && m_handItems[MAIN_HAND])
        for (const auto & weapon : WEAPONS)
            if (weapon.type == m_handItemTypes[MAIN_HAND]) {
                SetSlotItem(CPS_SLOT_MAIN_HAND, NO_ITEM);
                return AttachLinked(weapon.kind, NO_KEY, weapon.file);
            }
    SetSlotItem(CPS_SLOT_MAIN_HAND, m_handItems[MAIN_HAND]);
}

// --- Colours ------------------------------------------------------------------------------------------

void CAvChar::SetGlowColor(u32 argb) {
    m_hasGlowColor = true;
    m_glowColor = argb;
    UpdateModelEffects();
}

void CAvChar::ApplyColors() {
    const AvCharData & data = *AvCharDataGet(m_agent);
    m_shownData.guild = data.guild;
    m_shownData.teamColor = data.teamColor;
    if (!IsPosed()) return;
    const bool hasTeams = AvGetMapFlags() & MISSION_IS_TEAM_MAP;
    const bool isShown = !m_hidesColors || (hasTeams && data.teamColor);
    const u32 shownTeam = isShown && hasTeams ? data.teamColor : 0;
    if (m_player) {
        const auto player = static_cast<HCompositePlayer>(m_composite);
        const GuildTabard * const tabard = isShown && data.guild ? GuildCliGetTabard(data.guild) : nullptr;
        if (tabard || shownTeam)
            CpsSetTabard(player, tabard, shownTeam);
        else
            CpsClearTabard(player);
    } else if (shownTeam) {
        SetGlowColor(ConstColorGetTeamColor(shownTeam));
    } else if (!m_isGlowing && std::exchange(m_hasGlowColor, false)) {
        UpdateModelEffects();
    }
    RecolorBar();
    if (HasNamePlate()) RefreshNamePlate();
}

void CAvChar::SetColorsShown(bool isOn) {
    if (std::exchange(m_hidesColors, !isOn) == isOn) ApplyColors();
}

void CAvChar::Glow(u32 glow) {
    if (glow >= CONST_GLOWS) return;
    const ConstGlow & row = ConstGlowGet(glow);
    m_isGlowing = true;
    SetGlowColor(0xFF000000u | u32{row.red} << 16 | u32{row.green} << 8 | row.blue);
}

// --- Sound materials ----------------------------------------------------------------------------------

u32 CAvChar::GetMaterialFlags(u32 slot) const {
    return AvSoundGetMaterials(m_player ? CpsGetSlotFlags(m_composite, slot) : ModelGetFlags(m_model));
}
u32 CAvChar::PickMaterialFlags() const {  // of a random slot that is hit, mostly the torso
    static constexpr CpsSlot SLOTS[] = {CPS_SLOT_TORSO, CPS_SLOT_TORSO, CPS_SLOT_TORSO, CPS_SLOT_LEGS,
                                        CPS_SLOT_LEGS,  CPS_SLOT_HEAD,  CPS_SLOT_FEET,  CPS_SLOT_HANDS};
    return GetMaterialFlags(SLOTS[RandomUnsigned() % ArrayLength(SLOTS)]);
}
