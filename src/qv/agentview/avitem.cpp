// Items on the ground, from the drop until a character has picked them up.
#include "base/archive/filepath.h"
#include "base/rtl/log.h"
#include "base/rtl/owner.h"
#include "engine/agent/agent.h"
#include "engine/frame/frame.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/text/text.h"
#include "qv/agentview/avobject.h"
#include "qv/agentview/avview.h"
#include "qv/agentview/fx/avsound.h"
#include "qv/const/constcolor.h"
#include "qv/const/constitem.h"
#include "qv/download/dn.h"
#include "qv/item/itcli.h"
#include <algorithm>

constexpr u32 AV_FLAG_ITEM_SHOWN = AV_FLAG_FIRST_DERIVED;
constexpr u32 AV_FLAG_ITEM_PICKUP = AV_FLAG_FIRST_DERIVED << 1;  // a character is picking it up

class CAvItem final : public CAvView {
public:
    static constexpr AvType TYPE = AV_TYPE_ITEM;

    CAvItem(u32 agent, u32 item);
    ~CAvItem() override;

    AvSelectInfo GetSelectInfo(bool isTarget) override { return AvObjectSelectInfo(isTarget); }
    void GetLabels(AvLabel * first, AvLabel * second) override;
    void Update(f32 seconds) override;
    void OnModelLoaded() override;
    bool Intersect(const AvRay & ray, f32 * distance) override;
    bool Animate(bool isCulled, f32 seconds, TArray<HGrModel> * renderables) override;
    bool Filter(AvMask mask, f32 * penalty) override;
    void OnAction(AvTrigger * trigger) override;

    u32 Item() const { return m_item; }
    u32 Owner() const { return m_owner; }
    void SetOwner(u32 owner) { m_owner = owner; }
    void LoadModel();
    enum AppearEffect : bool {
        WITHOUT_EFFECT,
        WITH_EFFECT
    };
    void Appear(AppearEffect effect);
    void RefreshLabel();
    enum ItemSound : bool {
        DROP_SOUND,
        PICKUP_SOUND
    };
    void PlaySound(ItemSound sound) const;

private:
    bool IsReservedForOther() const;  // the server has assigned it to another character
    void FinishAppearing();

    u32 m_item;
    u32 m_owner = 0;
    HModel m_appearEffect = nullptr;  // null: none, or it has ended
    HModel m_glow = nullptr;
};

static CAvItem * FindItem(u32 agent) { return ManagerFind<CAvItem>(agent); }

// --- Items bound to their source or to the character that takes them ----------------------------------

struct ItemBinding {
    u32 item;  // agent of the item
    u32 agent;
};
static TArray<ItemBinding> s_sourceBindings;
static TArray<ItemBinding> s_pickerBindings;

static u32 PopBoundItem(TArray<ItemBinding> * bindings, u32 agent) {  // 0: none
    for (u32 i = 0; i < bindings->Count(); ++i) {
        const ItemBinding binding = (*bindings)[i];
        if (binding.agent != agent) continue;
        bindings->Delete(i);
        return binding.item;
    }
    return 0;
}
static void RemoveBindings(TArray<ItemBinding> * bindings, u32 item) {
    for (u32 i = bindings->Count(); i--;)
        if ((*bindings)[i].item == item) bindings->Delete(i);
}
static bool IsBoundToSource(u32 item) {
    return std::any_of(s_sourceBindings.begin(), s_sourceBindings.end(),
                       [=](const ItemBinding & binding) { return binding.item == item; });
}

void AvItemBind(u32 agent, u32 source) {
    const AvType type = AvGetType(source);
    if ((type == AV_TYPE_CHAR || type == AV_TYPE_GADGET) && !IsBoundToSource(agent))
        s_sourceBindings.Add({agent, source});
}
void AvItemRevealBound(u32 agent) {
    while (const u32 item = PopBoundItem(&s_sourceBindings, agent))
        if (CAvItem * view = FindItem(item)) view->Appear(CAvItem::WITH_EFFECT);
}

void AvItemBindPicker(u32 agent, u32 picker) {
    CAvItem * const view = FindItem(agent);
    if (!view || view->Flags() & AV_FLAG_ITEM_PICKUP) return;
    if (AvGetType(picker) != AV_TYPE_CHAR) return AvItemRemove(agent);
    s_pickerBindings.Add({agent, picker});
    view->SetFlags(AV_FLAG_ITEM_PICKUP, true);
    ManagerRefreshMasks(view);  // removes the name
}
void AvItemPickup(u32 agent) {
    while (const u32 item = PopBoundItem(&s_pickerBindings, agent)) {
        CAvItem * const view = FindItem(item);
        if (!view) continue;
        if (agent == AvGetFocusAgent()) {
            view->PlaySound(CAvItem::PICKUP_SOUND);
            FrameBroadcast(ItemPickedUp{view->Item()});
        }
        if (FindItem(item) == view) ManagerDestroyView(view);
    }
}

// --- Creation and removal -----------------------------------------------------------------------------

CAvItem::CAvItem(u32 agent, u32 item) : CAvView(agent, TYPE), m_item(item) { LoadModel(); }
CAvItem::~CAvItem() {
    RemoveBindings(&s_pickerBindings, m_agent);
    if (!(m_flags & AV_FLAG_ITEM_SHOWN)) RemoveBindings(&s_sourceBindings, m_agent);
    for (const HModel model : {m_appearEffect, m_glow})
        if (model) ManagerDeferRelease(model);
}

void AvCreateItem(u32 agent, u32 item) {
    if (!VERIFY(agent) || AvGetMapKind() == AV_MAP_NONE) return;
    if (const CAvView * previous = ManagerFindAgent(agent))
        LogMsg(LOG_ERROR, "Agentview type %u replaced by item", u32{previous->Type()});
    const bool isHidden = IsBoundToSource(agent);
    auto * view = new CAvItem(agent, item);
    ManagerAddView(view);
    if (!isHidden) view->Appear(CAvItem::WITHOUT_EFFECT);
}
void AvItemRemove(u32 agent) {
    CAvItem * const view = FindItem(agent);
    if (view && !(view->Flags() & AV_FLAG_ITEM_PICKUP)) ManagerDestroyView(view);
}
void AvItemReload(u32 agent) {
    if (CAvItem * view = FindItem(agent)) view->LoadModel();
}
u32 AvItemGetId(u32 agent) {
    const CAvItem * const view = FindItem(agent);
    return view ? view->Item() : 0;
}

// --- Appearance ---------------------------------------------------------------------------------------

static bool HasOnlyIcon(u32 fileId) {
    return !FileExists(nullptr, fileId) && FileExists(nullptr, fileId, CPS_ICON_STREAM);
}

static u32 GetModelFile(const ItemData & data) {
    if (!(data.flags & ITEM_COMPOSITE))
        return data.file && !HasOnlyIcon(data.file) ? data.file : u32{AV_FILE_POUCH};
    CpsCompositeInfo info;
    const bool isHandItem = CpsCompositeId(data.file, &info) && info.slot <= CPS_SLOT_OFF_HAND;
    return isHandItem ? CpsGetCompositeFile(data.file) : u32{AV_FILE_POUCH};
}

void CAvItem::LoadModel() {
    const FilePath path(GetModelFile(ItemCliGetData(m_item)));
    const HandleOwner<HModel> model = ModelLoad(path, m_position);
    SetModel(model);
    ModelSetCategory(m_model, MODEL_CATEGORY_OBJECT);
    ModelSeqPlay(m_model, AV_SEQ_ITEM, MODEL_PLAY_AT_END | MODEL_PLAY_NO_BLEND);
}

void CAvItem::OnModelLoaded() {
    const ItemData data = ItemCliGetData(m_item);
    HandleOwner<HGrTexture> texture, fileTexture;
    if (!ConstItemColorIsIdentity(data.color, data.flags) &&
        ModelGetBlitTexture(m_model, MODEL_BLIT_DYE, texture.Out(), fileTexture.Out()))
        GrTextureAdjustColor(texture, ConstItemColorGetShift(data.color, data.flags));
}

static HModel LoadModelAt(AvFile fileId, const Coord3f & position) {
    const FilePath path(fileId);
    return ModelLoad(path, position);
}

void CAvItem::Appear(AppearEffect effect) {
    m_flags |= AV_FLAG_ITEM_SHOWN;
    ManagerRefreshMasks(this);
    if (effect == WITHOUT_EFFECT) return FinishAppearing();
    if (m_appearEffect) ManagerDeferRelease(std::exchange(m_appearEffect, nullptr));
    m_appearEffect = LoadModelAt(AV_FILE_APPEAR, m_position);
    const i32 index = AvSeqPickIndex(m_appearEffect, AV_SEQ_FIRST);
    if (index != SEQ_INDEX_UNDEFINED)
        AvTriggerCreate(AV_TRIGGER_ITEM, AvSeqGetDuration(m_appearEffect, index), m_agent);
    else
        FinishAppearing();
}
void CAvItem::OnAction(AvTrigger * trigger) {
    if (trigger->type == AV_TRIGGER_ITEM && m_appearEffect) FinishAppearing();
}
void CAvItem::FinishAppearing() {
    constexpr u32 ITEM_NO_GLOW = 0x2000;
    if (m_appearEffect) ManagerDeferRelease(std::exchange(m_appearEffect, nullptr));
    if (!m_glow && !(ItemCliGetData(m_item).flags & ITEM_NO_GLOW))
        m_glow = LoadModelAt(AV_FILE_DROP_GLOW, m_position);
    if (AvGetFocusAgent())
        PlaySound(DROP_SOUND);  // silent for items that were there before the player arrived
    RefreshLabel();
}

bool CAvItem::Animate(bool isCulled, f32 seconds, TArray<HGrModel> * renderables) {
    const u32 type = ItemCliGetData(m_item).type;
    // Cinematics only show bundles and items that are used on objects.
    if (isCulled || (ManagerIsForceOpaque() && type != ITEM_TYPE_BUNDLE && type != ITEM_TYPE_TARGET))
        return false;
    UpdateFade();
    if (!m_fadeAlpha || !(m_flags & AV_FLAG_ITEM_SHOWN)) return false;
    ModelAnimate(m_appearEffect ? m_appearEffect : m_model, seconds, renderables);
    if (m_glow) ModelAnimate(m_glow, seconds, renderables);
    m_flags |= AV_FLAG_POSED;
    return true;
}

void CAvItem::Update(f32 seconds) {
    if (!(m_flags & AV_FLAG_ITEM_PICKUP)) CAvView::Update(seconds);
}

void CAvItem::PlaySound(ItemSound sound) const {
    constexpr auto TYPE_BIT = [](u32 itemType) { return u64{1} << itemType; };
    static constexpr struct {
        u64 typeBits;
        u32 files[2];  // by ItemSound
    } SOUNDS[] = {
        {TYPE_BIT(0) | TYPE_BIT(ITEM_TYPE_LEGS), {91602, 91603}},
        {TYPE_BIT(ITEM_TYPE_AXE) | TYPE_BIT(ITEM_TYPE_HAMMER) | TYPE_BIT(ITEM_TYPE_HELM) |
             TYPE_BIT(ITEM_TYPE_SHIELD),
         {91612, 91613}},
        {TYPE_BIT(ITEM_TYPE_BOOTS) | TYPE_BIT(ITEM_TYPE_GLOVES) | TYPE_BIT(ITEM_TYPE_SWORD) |
             TYPE_BIT(ITEM_TYPE_DAGGERS),
         {91617, 91618}},
        {TYPE_BIT(ITEM_TYPE_BOW) | TYPE_BIT(ITEM_TYPE_STAFF), {91626, 91627}},
        {TYPE_BIT(ITEM_TYPE_CHEST), {91604, 91605}},
        {TYPE_BIT(ITEM_TYPE_DYE), {91619, 91620}},
        {TYPE_BIT(ITEM_TYPE_COIN), {91606, 91611}},
    };
    constexpr u32 TYPE_BITS = 64, DEFAULT_FILES[] = {91607, 91614};
    const u32 type = ItemCliGetData(m_item).type;
    u32 fileId = DEFAULT_FILES[sound];
    for (const auto & row : SOUNDS)
        if (type < TYPE_BITS && row.typeBits >> type & 1) fileId = row.files[sound];
    AvSoundPlayFile(fileId, m_position, sound == PICKUP_SOUND);
}

// --- Owner and name -----------------------------------------------------------------------------------

bool CAvItem::IsReservedForOther() const { return AgentValidate(m_owner) && m_owner != AvGetFocusAgent(); }

void CAvItem::RefreshLabel() {
    const bool hasNoLabel = ItemCliGetData(m_item).flags & ITEM_NO_LABEL;
    SetFlags(AV_FLAG_NO_TAG, hasNoLabel || IsReservedForOther());
    RefreshNamePlate();
}
void AvItemRefreshLabels() {
    for (u32 agent = 0; agent < ManagerGetAgentEnd(); ++agent)
        if (CAvItem * view = FindItem(agent)) view->RefreshLabel();
}
void AvItemSetOwner(u32 agent, u32 owner) {
    CAvItem * const view = FindItem(agent);
    if (!view || view->Owner() == owner) return;
    view->SetOwner(owner);
    AvSelectRefresh(agent);
    view->RefreshLabel();
}

void CAvItem::GetLabels(AvLabel * first, AvLabel * second) {
    constexpr u32 GREY = 0xFF808080;
    constexpr TextId TEXT_OWNER{2502};
    const bool isReserved = IsReservedForOther();
    const u32 color = isReserved ? GREY : 0;
    *first = {};
    if (second) *second = {};
    if (!ItemCliValidate(m_item)) return;
    *first = {.text = ItemCliFormatQuantity(ItemCliGetName(m_item), ItemCliGetQuantity(m_item)),
              .isAlwaysShown = true,
              .color = color,
              .nearColor = color};
    if (!second) return;
    const CodedChar *title = nullptr, *text = nullptr;
    ItemCliGetDescription(m_item, &title, &text);
    const CodedChar * const owner = AgentValidate(m_owner) ? CharCliAgentGetName(m_owner) : nullptr;
    if (owner)
        text = text ? TextAppend(TextAppend(text, TEXT_LINE_BREAK), TEXT_OWNER, {{TEXT_CODED1, owner}})
                    : TextEncode(TEXT_OWNER, {{TEXT_CODED1, owner}});
    second->text = text;
}

bool CAvItem::Filter(AvMask mask, f32 * penalty) {
    *penalty = 0;
    if (!(mask & TYPE) || !(m_flags & AV_FLAG_ITEM_SHOWN) || m_flags & AV_FLAG_ITEM_PICKUP) return false;
    return !(mask & AV_MASK_NO_FOREIGN_ITEMS) || !IsReservedForOther();
}

bool CAvItem::Intersect(const AvRay & ray, f32 * distance) {
    constexpr f32 RADIUS_FACTOR = 1.5f, MIN_HEIGHT = 25;  // makes small items easier to click
    return m_fadeAlpha &&
           AvRayCylinder({m_position.x, m_position.y}, Radius() * RADIUS_FACTOR,
                         m_position.z - std::max(Height(), MIN_HEIGHT), m_position.z, ray, distance);
}

// --- Mannequins ---------------------------------------------------------------------------------------

static struct Mannequin {
    Coord2f facing = {1, 0};
    Coord3f position = {};
    HCompositePlayer composite = nullptr;
    HModel model = nullptr;
} s_mannequins[AV_MANNEQUINS];

void AvMannequinClear(u32 index) {
    if (!VERIFY(index < AV_MANNEQUINS)) return;
    Mannequin & mannequin = s_mannequins[index];
    HandleCloseSafe(std::exchange(mannequin.composite, nullptr));
    if (HModel model = std::exchange(mannequin.model, nullptr)) ManagerDeferRelease(model);
}

void AvMannequinPlace(u32 index, const Coord3f & position, const Coord2f & facing) {
    if (!VERIFY(index < AV_MANNEQUINS)) return;
    Mannequin & mannequin = s_mannequins[index];
    mannequin.position = position;
    mannequin.facing = facing;
    if (mannequin.model) ModelSetPositionForward(mannequin.model, position, {facing.x, facing.y, 0});
}

void AvMannequinSet(u32 index, u32 appearance, u32 count, const CpsSummaryItem * items) {
    constexpr f32 SCALE = 2.5f;
    if (!VERIFY(index < AV_MANNEQUINS)) return;
    AvMannequinClear(index);
    Mannequin & mannequin = s_mannequins[index];
    mannequin.composite = CpsCreatePlayer(appearance, mannequin.position, &mannequin.model);
    TArray<u32> compositeIds, files;
    for (u32 i = 0; i < count; ++i) {
        CpsSetItem(mannequin.composite, items[i].compositeId, items[i].color, items[i].material);
        compositeIds.Add(items[i].compositeId);
    }
    CpsGetManifestFiles(compositeIds.Count(), compositeIds.Data(), &files);
    DnRequestFiles(files.Count(), files.Data(), DN_REQUEST_HIGH_PRIORITY);
    AvMannequinPlace(index, mannequin.position, mannequin.facing);
    ModelSeqPlay(mannequin.model, AV_SEQ_KEY_IDLE, 0);
    ModelSetScale(mannequin.model, SCALE);
}

void AvMannequinAnimateAll(TArray<HGrModel> * renderables) {
    constexpr f32 MAX_DISTANCE = 5000;
    for (const Mannequin & mannequin : s_mannequins)
        if (mannequin.model && AvCameraDistance(mannequin.position) < MAX_DISTANCE)
            ModelAnimate(mannequin.model, 0, renderables);
}

void AvItemShutdown() {
    s_sourceBindings.SetCapacity(0);
    s_pickerBindings.SetCapacity(0);
    for (u32 i = 0; i < AV_MANNEQUINS; ++i) {
        AvMannequinClear(i);
        s_mannequins[i] = {};
    }
}
