// How a character looks: his body and clothes, what he holds, carries and puts away, his colours, and other bodies.
#include "base/archive/file.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "base/rtl/random.h"
#include "base/rtl/str.h"
#include "qv/agentview/char/avcharview.h"
#include "qv/const/constchar.h"
#include "qv/const/constcolor.h"
#include "qv/const/consteffect.h"
#include "qv/const/constmission.h"
#include "qv/download/dn.h"
#include "qv/guild/gldcli.h"
#include "qv/item/itcli.h"
#include "qv/mission/mscli.h"
#include <algorithm>

constexpr u32 BUNDLE = 6;

static u32 CarriedMain(u32 status) { return status >> 16 & 0xFF; }
static u32 CarriedOff(u32 status) { return status >> 24 & 0x7F; }

// --- The body -----------------------------------------------------------------------------------------

static GrFloat4 ColorOf(u32 argb) {
    const auto channel = [=](u32 shift) { return static_cast<f32>(argb >> shift & 0xFF) / 255; };
    return {{channel(16), channel(8), channel(0), channel(24)}};
}

// Puts a body on: what hung on the one before goes over to it, and so do its lights.
void CAvChar::Wear(HModel model, f32 scale) {
    TArray<Linked> hung;
    for (const Linked & linked : m_linked)
        if (!linked.isFading) hung.Add(linked);
    UnlinkAll(true);
    AvAnimDataRelease(std::exchange(m_animData, AvAnimDataGet(model, Class().flags & CHAR_CLASS_NEUTRAL)));
    SetModel(model);
    HandleCloseSafe(std::exchange(m_shadow, nullptr));  // it is as large as the previous body
    m_isRestarted = true;                               // this one plays nothing of it yet
    SetScale(scale, false);
    Light();
    for (const Linked & linked : hung) Link(linked.kind, linked.key, linked.file, linked.scale);
}

void CAvChar::Light() {
    const auto set = [this](ModelEffect effect, bool isOn) {
        (isOn ? ModelEffectAdd : ModelEffectRemove)(m_model, effect);
    };
    set(MODEL_EFFECT_STATUS, m_shown.status & CHAR_STATUS_TINTED);
    set(MODEL_EFFECT_HIT, m_isFlashing);
    set(MODEL_EFFECT_HOVER, m_flags & AV_FLAG_HOVER && m_agent != AvGetFocusAgent());
    set(MODEL_EFFECT_COLOR, m_hasTeamGlow);
    if (m_hasTeamGlow) ModelSetParam(m_model, MODEL_PARAM_COLOR, ColorOf(m_lightColor));
}

// A disguise can bring a whole thing in the place of a piece of clothing.
static bool WearFile(HModel body, u32 file) {
    if (!FileExists(nullptr, file)) return false;
    const FilePath path(file);
    const HandleOwner<HModel> thing = ModelLoad(path, {}, 0);
    if (!ModelIsLoaded(thing)) return false;
    ModelLink(body, ModelGetAttachKey(thing), thing, 0);
    return true;
}

void CAvChar::Rebuild() {
    constexpr u32 SKIN_SLOTS = 5, FILE_SLOT = 2;
    HandleCloseSafe(std::exchange(m_composite, nullptr));
    m_lateThing = 0;
    m_isWoman = CharCliAppearanceGetSlot(CHAR_APPEARANCE_SEX, Class().appearance) == 1;
    const CharModelOverride * const other = CharCliAgentGetModelOverride(m_agent);
    HModel model;
    f32 scale;
    if (other || m_player) {
        const HCompositePlayer person =
            CpsCreatePlayer(other ? other->look : Class().appearance, m_position, &model, &scale);
        for (u32 slot = 0; other && slot < SKIN_SLOTS; ++slot) {
            const u32 packed = CharCliAgentGetOverrideItem(m_agent, slot), material = packed >> 16;
            if (packed && slot == FILE_SLOT && !FileExists(nullptr, packed)) {
                DnRequestFiles(1, &packed, 0);  // if it is clothing, there is none
                m_lateThing = packed;
            }
            if (packed && !(slot == FILE_SLOT && WearFile(model, packed)))
                CpsSetItem(person, packed & 0xFFFF, CharCliAgentGetOverrideDye(m_agent, slot),
                           material ? material : CPS_MATERIAL_DEFAULT);
        }
        if (m_isControlled) CpsSetDefaultPlayer(person);
        m_composite = person;
    } else {
        m_composite = CpsCreateMonsterById(m_agent, m_class, m_position, &model, &scale);
    }
    if (!m_transformComposite) Wear(model, scale);
    HandleClose(model);
    ShowTeamObject();
}

void CAvChar::ShowTeamObject() {
    if (m_player && (AvGetMapType() == MISSION_TYPE_MATCH || AvGetMapType() == MISSION_TYPE_CAPITAL))
        Link(AV_LINK_TEAM_OBJECT, 0, AV_FILE_TEAM_OBJECT, 1);
}

void CAvChar::RebuildAppearance() {
    u32 items[CPS_SLOTS];
    for (u32 slot = 0; slot < CPS_SLOTS; ++slot) items[slot] = CpsGetSlotItem(m_composite, slot);
    Rebuild();
    for (u32 slot = 0; slot < CPS_SLOTS; ++slot)
        if (items[slot]) PutInSlot(slot, items[slot]);  // townsfolk wear clothes that are no items
    ApplyColors();
    const u32 posture = m_isDead ? m_animation : FindIdle();
    Play(posture == ANIM_IDLE ? u32{ANIM_IDLE_FIDGET} : posture);
}

void CAvChar::Transform(u32 charClass) {
    HModel model;
    f32 scale;
    m_transformClass = charClass;
    HandleCloseSafe(std::exchange(m_transformComposite, nullptr));
    m_transformComposite = CpsCreateMonsterById(m_agent, charClass, m_position, &model, &scale);
    Wear(model, scale);
    HandleClose(model);
    for (u32 hand = 0; hand < 2; ++hand)
        if (m_hands[hand]) CpsSetSlotItem(m_transformComposite, hand, m_hands[hand], 0);
    const bool isShown = !m_isDead && Resolve(ANIM_TRANSFORM).index != SEQ_INDEX_UNDEFINED;
    Play(isShown ? u32{ANIM_TRANSFORM} : FindIdle());
    ShowHands();
}

void CAvChar::Untransform() {
    if (!m_transformComposite) return;
    HandleCloseSafe(std::exchange(m_transformComposite, nullptr));
    m_transformClass = 0;
    const HModel model = CpsGetModel(m_composite);
    Wear(model, ModelGetScale(model));
    HandleClose(model);
    Play(FindIdle());
    ShowHands();
}

void CAvChar::GetDoll(HModel * model, HComposite * composite) {
    *composite = m_player && !m_transformClass
                     ? CpsCreatePlayer(Class().appearance, {}, model, nullptr)
                     : CpsCreateMonsterById(m_agent, m_transformClass ? m_transformClass : m_class, {}, model,
                                            nullptr);
    for (u32 slot = 0; slot < CPS_SLOTS && !m_transformClass; ++slot)
        if (const u32 item = CpsGetSlotItem(m_composite, slot)) CpsSetSlotItem(*composite, slot, item, 0);
    ModelSeqPlay(*model, AV_SEQ_KEY_IDLE, 0);
}

// --- In the hands -------------------------------------------------------------------------------------

void CAvChar::PutInSlot(u32 slot, u32 item) {
    if (slot > CPS_SLOT_OFF_HAND && CharCliAgentGetModelOverride(m_agent)) return;  // other clothes are
    CpsSetSlotItem(m_composite, slot, item, 0);
    if (m_transformComposite && slot <= CPS_SLOT_OFF_HAND)
        CpsSetSlotItem(m_transformComposite, slot, item, 0);
}

void CAvChar::SetEquipment(u32 main, u32 off) {
    static constexpr struct {
        u8 type;
        u8 animClass;
        u8 hitClass;
    } WEAPONS[] = {{2, ANIM_CLASS_SWORD, 2},    {5, ANIM_CLASS_BOW, 1},     {BUNDLE, ANIM_CLASS_CARRIED, 0},
                   {15, ANIM_CLASS_HAMMER, 3},  {22, ANIM_CLASS_ROD, 0},    {26, ANIM_CLASS_STAFF, 0},
                   {27, ANIM_CLASS_SWORD, 7},   {28, ANIM_CLASS_THROWN, 0}, {42, ANIM_CLASS_THROWN, 0},
                   {32, ANIM_CLASS_DAGGERS, 4}, {35, ANIM_CLASS_SCYTHE, 5}, {36, ANIM_CLASS_SPEAR, 6}};
    constexpr u32 SHIELD = 24, WAND = 22, STAFF = 26, SPEAR = 36;
    const auto type = [](u32 item) { return item ? u32{ItemCliGetData(item).type} : NO_ITEM_TYPE; };
    const AvAnimClass before = m_animClass;
    m_hands[0] = main, m_hands[1] = off;
    m_handTypes[0] = type(main), m_handTypes[1] = type(off);
    m_animClass = ANIM_CLASS_UNARMED;
    m_hitClass = 0;
    for (const auto & weapon : WEAPONS)
        if (weapon.type == m_handTypes[0]) {
            m_animClass = static_cast<AvAnimClass>(weapon.animClass);
            m_hitClass = weapon.hitClass;
        }
    if (m_handTypes[0] == WAND || m_handTypes[0] == STAFF)
        m_hitClass = AvSoundHitClassFromDamage(ItemCliGetDamageKind(main));
    if (m_handTypes[0] == BUNDLE && ItemCliGetGrip(main)) m_animClass = ANIM_CLASS_HAMMER;
    if (m_handTypes[1] == SHIELD && m_handTypes[0] != WAND && m_handTypes[0] != SPEAR)
        m_animClass = ANIM_CLASS_SHIELD;
    if (m_animClass != before && (m_animation == ANIM_IDLE || m_animation == ANIM_COMBAT_IDLE))
        Play(FindMoveOrIdle());
}

void CAvChar::Equip(u32 slot, u32 item) {
    if (!ItemCliValidate(item)) {
        char text[80];
        StrPrintfRawA(text, ArrayLength(text), "(AgentId=%u) equipped unreported item #%u", m_agent, item);
        return AvLogCoded(GetName(), text);
    }
    if (slot == CPS_SLOT_MAIN_HAND) SetEquipment(item, m_hands[1]);
    if (slot == CPS_SLOT_OFF_HAND) SetEquipment(m_hands[0], item);
    const bool isHand = slot <= CPS_SLOT_OFF_HAND;
    if (isHand && m_shown.status & CHAR_STATUS_CARRIED_MASK)
        ShowCarried();
    else if (slot == CPS_SLOT_MAIN_HAND && m_shown.status & CHAR_STATUS_EDGE)
        ShowEdge();
    else if (slot < CPS_SLOTS)
        PutInSlot(slot, item);
}

void CAvChar::Unequip(u32 slot) {
    if (slot >= CPS_SLOTS) return;
    if (slot == CPS_SLOT_MAIN_HAND) SetEquipment(0, m_hands[1]);
    if (slot == CPS_SLOT_OFF_HAND) SetEquipment(m_hands[0], 0);
    PutInSlot(slot, 0);
    if (slot <= CPS_SLOT_OFF_HAND) ShowHands();
}

void CAvChar::DropHands() {
    SetEquipment(0, 0);
    for (const u32 hand : {CPS_SLOT_MAIN_HAND, CPS_SLOT_OFF_HAND}) PutInSlot(hand, 0);
}
void CAvChar::TakeHands() {
    for (const u32 hand : {CPS_SLOT_MAIN_HAND, CPS_SLOT_OFF_HAND})
        if (const u32 item = CharCliAgentGetHandItem(m_agent, hand)) Equip(hand, item);
}

// --- Carried and enchanted ----------------------------------------------------------------------------

void CAvChar::ShowHands() {
    ShowCarried();
    ShowEdge();
}

// Things that scenes and quests put into hands, in the place of weapons.
void CAvChar::ShowCarried() {
    static constexpr struct {
        u32 main;
        u32 off;  // 0: what is in the hand
        AvLinkKind offKind;
        AvAnimClass animClass;
    } ROWS[] = {{0, 0, AV_LINK_LEFT, ANIM_CLASSES},
                {369360, 0, AV_LINK_LEFT, ANIM_CLASS_SPEAR},
                {369359, 369356, AV_LINK_SHIELD, ANIM_CLASS_SHIELD},
                {14392, 0, AV_LINK_LEFT, ANIM_CLASS_SHIELD},
                {14392, 158394, AV_LINK_LEFT, ANIM_CLASS_DAGGERS},
                {14392, 0, AV_LINK_LEFT, ANIM_CLASS_SWORD}};
    constexpr u32 AXE = 2, SWORD = 27, ANY_HAND = 5, ONE_HAND = 3;
    const u32 status = m_shown.status;
    u32 carried = CarriedMain(status);
    for (const AvLinkKind kind : {AV_LINK_PAIR, AV_LINK_LEFT, AV_LINK_RIGHT, AV_LINK_SHIELD}) Unlink(kind, 0);
    if (!m_hands[0] && !m_hands[1] && carried != ANY_HAND) return SetEquipment(0, 0);
    if (m_handTypes[0] == BUNDLE || !(status & CHAR_STATUS_CARRIED_MASK)) {
        for (const u32 hand : {CPS_SLOT_MAIN_HAND, CPS_SLOT_OFF_HAND}) PutInSlot(hand, m_hands[hand]);
        return SetEquipment(m_hands[0], m_hands[1]);
    }
    if (carried >= ArrayLength(ROWS) ||
        (carried == ONE_HAND && m_handTypes[0] != AXE && m_handTypes[0] != SWORD))
        carried = 0;
    auto row = ROWS[carried];
    if (CarriedOff(status) == 1) row.off = 175885, row.offKind = AV_LINK_LEFT;
    if (CarriedOff(status) == 2 && m_handTypes[0] == AXE)
        row.off = 230701, row.offKind = AV_LINK_LEFT, row.animClass = ANIM_CLASS_DAGGERS;
    PutInSlot(CPS_SLOT_MAIN_HAND, row.main ? 0 : m_hands[0]);
    PutInSlot(CPS_SLOT_OFF_HAND, row.off ? 0 : m_hands[1]);
    if (row.main) Link(AV_LINK_RIGHT, 0, row.main, 1);
    if (row.off) Link(row.offKind, 0, row.off, 1);
    if (row.animClass == ANIM_CLASSES) return;
    m_animClass = row.animClass;
    if (m_animation == ANIM_IDLE || m_animation == ANIM_COMBAT_IDLE) Play(FindMoveOrIdle());
}

// An enchanted weapon is another one, in the same hand.
void CAvChar::ShowEdge() {
    static constexpr struct {
        u32 type;
        AvLinkKind kind;
        u32 file;
    } ROWS[] = {{2, AV_LINK_RIGHT, 153621},  {5, AV_LINK_LEFT, 153624},   {15, AV_LINK_LEFT, 153627},
                {22, AV_LINK_RIGHT, 153630}, {26, AV_LINK_RIGHT, 153633}, {27, AV_LINK_RIGHT, 153636},
                {32, AV_LINK_PAIR, 164529},  {35, AV_LINK_LEFT, 265607},  {36, AV_LINK_RIGHT, 265608}};
    if (m_shown.status & CHAR_STATUS_CARRIED_MASK) return;
    for (const AvLinkKind kind : {AV_LINK_PAIR, AV_LINK_LEFT, AV_LINK_RIGHT, AV_LINK_SHIELD}) Unlink(kind, 0);
    if (m_shown.status & CHAR_STATUS_EDGE && m_hands[0])
        for (const auto & row : ROWS)
            if (row.type == m_handTypes[0]) {
                PutInSlot(CPS_SLOT_MAIN_HAND, 0);
                return Link(row.kind, 0, row.file, 1);
            }
    PutInSlot(CPS_SLOT_MAIN_HAND, m_hands[0]);
}

// --- Colours ------------------------------------------------------------------------------------------

void CAvChar::SetLight(u32 argb) {
    m_hasTeamGlow = true;
    m_lightColor = argb;
    Light();
}

void CAvChar::ApplyColors() {
    const AvCharData & data = *AvCharDataGet(m_agent);
    m_shown.guild = data.guild;
    m_shown.teamColor = data.teamColor;
    if (!IsPosed()) return;
    const bool hasTeams = AvGetMapFlags() & MISSION_IS_TEAM_MAP;
    const bool isShown = !m_hidesColors || (hasTeams && data.teamColor);
    const u32 team = isShown && hasTeams ? data.teamColor : 0;
    if (m_player) {
        const auto person = static_cast<HCompositePlayer>(m_composite);
        const GuildTabard * const tabard = isShown && data.guild ? GuildCliGetTabard(data.guild) : nullptr;
        if (tabard || team)
            CpsSetTabard(person, tabard, team);
        else
            CpsClearTabard(person);
    } else if (team) {
        SetLight(ConstColorGetTeamColor(team));
    } else if (!m_isGlowing && std::exchange(m_hasTeamGlow, false)) {
        Light();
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
    SetLight(0xFF000000u | u32{row.red} << 16 | u32{row.green} << 8 | row.blue);
}

// --- What he sounds like ------------------------------------------------------------------------------

u32 CAvChar::Materials(u32 slot) const {
    return AvSoundGetMaterials(m_player ? CpsGetSlotFlags(m_composite, slot) : ModelGetFlags(m_model));
}
u32 CAvChar::AnyMaterials() const {  // where a blow lands, mostly on the trunk
    static constexpr CpsSlot SLOTS[] = {CPS_SLOT_TORSO, CPS_SLOT_TORSO, CPS_SLOT_TORSO, CPS_SLOT_LEGS,
                                        CPS_SLOT_LEGS,  CPS_SLOT_HEAD,  CPS_SLOT_FEET,  CPS_SLOT_HANDS};
    return Materials(SLOTS[RandomUnsigned() % ArrayLength(SLOTS)]);
}
