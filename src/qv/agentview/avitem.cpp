// Things on the ground: seen when they are dropped, gone when somebody has bent down for them.
#include "base/archive/filepath.h"
#include "base/rtl/log.h"
#include "base/rtl/owner.h"
#include "engine/agent/agent.h"
#include "engine/frame/frame.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/text/text.h"
#include "qv/agentview/avthing.h"
#include "qv/agentview/avview.h"
#include "qv/agentview/fx/avsound.h"
#include "qv/const/constcolor.h"
#include "qv/download/dn.h"
#include "qv/item/itcli.h"
#include <algorithm>

constexpr u32 AV_FLAG_ITEM_SHOWN = AV_FLAG_OWN;
constexpr u32 AV_FLAG_ITEM_PICKUP = AV_FLAG_OWN << 1;  // somebody bends down for it

class CAvItem final : public CAvView {
public:
    static constexpr AvType TYPE = AV_TYPE_ITEM;

    CAvItem(u32 agent, u32 item);
    ~CAvItem() override;

    AvSelectInfo GetSelectInfo(bool isTarget) override { return AvThingSelectInfo(isTarget); }
    void GetLabels(AvLabel * first, AvLabel * second) override;
    void Update(f32 seconds) override;
    void OnModelCame() override;
    bool Intersect(const AvRay & ray, f32 * distance) override;
    bool Animate(bool isCulled, f32 seconds, TArray<HGrModel> * shapes) override;
    bool Filter(AvMask mask, f32 * penalty) override;
    void OnAction(AvTrigger * trigger) override;

    u32 Item() const { return m_item; }
    u32 Owner() const { return m_owner; }
    void SetOwner(u32 owner) { m_owner = owner; }
    void LoadModel();
    void Appear(bool isLit);
    void RefreshLabel();
    void PlaySound(bool isPickup) const;

private:
    bool IsForeign() const;  // somebody else may take it, for now
    void Drop();

    u32 m_item;
    u32 m_owner = 0;
    HModel m_light = nullptr;  // in which it appears
    HModel m_glow = nullptr;
};

static CAvItem * Find(u32 agent) { return ManagerFind<CAvItem>(agent); }

// --- Who holds it back, and who takes it --------------------------------------------------------------

struct Bond {
    u32 item;  // both agents
    u32 agent;
};
static TArray<Bond> s_makers;
static TArray<Bond> s_pickers;

static u32 TakeItemOf(TArray<Bond> * bonds, u32 agent) {  // 0: he has none
    for (u32 i = 0; i < bonds->Count(); ++i) {
        const Bond bond = (*bonds)[i];
        if (bond.agent != agent) continue;
        bonds->Delete(i);
        return bond.item;
    }
    return 0;
}
static void Release(TArray<Bond> * bonds, u32 item) {
    for (u32 i = bonds->Count(); i--;)
        if ((*bonds)[i].item == item) bonds->Delete(i);
}
static bool IsHeldBack(u32 item) {
    return std::any_of(s_makers.begin(), s_makers.end(),
                       [=](const Bond & bond) { return bond.item == item; });
}

void AvItemBind(u32 agent, u32 maker) {
    const AvType type = AvGetType(maker);
    if ((type == AV_TYPE_CHAR || type == AV_TYPE_GADGET) && !IsHeldBack(agent)) s_makers.Add({agent, maker});
}
void AvItemRevealBound(u32 agent) {
    while (const u32 item = TakeItemOf(&s_makers, agent))
        if (CAvItem * view = Find(item)) view->Appear(true);
}

void AvItemBindPicker(u32 agent, u32 picker) {
    CAvItem * const view = Find(agent);
    if (!view || view->Flags() & AV_FLAG_ITEM_PICKUP) return;
    if (AvGetType(picker) != AV_TYPE_CHAR) return AvItemRemove(agent);
    s_pickers.Add({agent, picker});
    view->SetFlags(AV_FLAG_ITEM_PICKUP, true);
    ManagerRefreshMasks(view);  // its name goes
}
void AvItemPickup(u32 agent) {
    while (const u32 item = TakeItemOf(&s_pickers, agent)) {
        CAvItem * const view = Find(item);
        if (!view) continue;
        if (agent == AvGetFocusAgent()) {
            view->PlaySound(true);
            FrameBroadcast(ItemPickedUp{view->Item()});
        }
        if (Find(item) == view) ManagerDestroyView(view);
    }
}

// --- Life ---------------------------------------------------------------------------------------------

CAvItem::CAvItem(u32 agent, u32 item) : CAvView(agent, TYPE), m_item(item) { LoadModel(); }
CAvItem::~CAvItem() {
    Release(&s_pickers, m_agent);
    if (!(m_flags & AV_FLAG_ITEM_SHOWN)) Release(&s_makers, m_agent);
    for (const HModel model : {m_light, m_glow})
        if (model) ManagerDeferRelease(model);
}

void AvCreateItem(u32 agent, u32 item) {
    if (!VERIFY(agent) || AvGetMapKind() == AV_MAP_NONE) return;
    if (const CAvView * previous = ManagerFindAgent(agent))
        LogMsg(LOG_ERROR, "Agentview type %u replaced by item", u32{previous->Type()});
    const bool isHidden = IsHeldBack(agent);
    auto * view = new CAvItem(agent, item);
    ManagerAddView(view);
    if (!isHidden) view->Appear(false);
}
void AvItemRemove(u32 agent) {
    CAvItem * const view = Find(agent);
    if (view && !(view->Flags() & AV_FLAG_ITEM_PICKUP)) ManagerDestroyView(view);
}
void AvItemReload(u32 agent) {
    if (CAvItem * view = Find(agent)) view->LoadModel();
}
u32 AvItemGetId(u32 agent) {
    const CAvItem * const view = Find(agent);
    return view ? view->Item() : 0;
}

// --- How it looks -------------------------------------------------------------------------------------

static bool HasOnlyPicture(u32 file) {
    return !FileExists(nullptr, file) && FileExists(nullptr, file, CPS_ICON_STREAM);
}

static u32 FileOf(const ItemData & data) {
    if (!(data.flags & ITEM_COMPOSITE))
        return data.file && !HasOnlyPicture(data.file) ? data.file : u32{AV_FILE_POUCH};
    CpsCompositeInfo info;
    const bool isHeld = CpsCompositeId(data.file, &info) && info.slot <= CPS_SLOT_OFF_HAND;
    return isHeld ? CpsGetCompositeFile(data.file) : u32{AV_FILE_POUCH};
}

void CAvItem::LoadModel() {
    const FilePath path(FileOf(ItemCliGetData(m_item)));
    const HandleOwner<HModel> model = ModelLoad(path, m_position, 0);
    SetModel(model);
    ModelSetCategory(m_model, MODEL_CATEGORY_OBJECT);
    ModelSeqPlay(m_model, AV_SEQ_ITEM, MODEL_PLAY_AT_END | MODEL_PLAY_NO_BLEND);
}

void CAvItem::OnModelCame() {
    const ItemData data = ItemCliGetData(m_item);
    HandleOwner<HGrTexture> own, file;
    if (!ConstItemColorIsIdentity(data.color, data.flags) &&
        ModelGetBlitTexture(m_model, MODEL_BLIT_DYE, own.Out(), file.Out()))
        GrTextureAdjustColor(own, ConstItemColorGetShift(data.color, data.flags));
}

static HModel LoadAt(AvFile file, const Coord3f & position) {
    const FilePath path(file);
    return ModelLoad(path, position, 0);
}

void CAvItem::Appear(bool isLit) {
    m_flags |= AV_FLAG_ITEM_SHOWN;
    ManagerRefreshMasks(this);
    if (!isLit) return Drop();
    if (m_light) ManagerDeferRelease(std::exchange(m_light, nullptr));
    m_light = LoadAt(AV_FILE_APPEAR, m_position);
    const i32 index = AvSeqPickIndex(m_light, AV_SEQ_FIRST, 0);
    if (index != SEQ_INDEX_UNDEFINED)
        AvTriggerCreate(AV_TRIGGER_ITEM, AvSeqGetDuration(m_light, index), m_agent);
    else
        Drop();
}
void CAvItem::OnAction(AvTrigger * trigger) {
    if (trigger->type == AV_TRIGGER_ITEM && m_light) Drop();
}
void CAvItem::Drop() {
    constexpr u32 NO_GLOW = 0x2000;
    if (m_light) ManagerDeferRelease(std::exchange(m_light, nullptr));
    if (!m_glow && !(ItemCliGetData(m_item).flags & NO_GLOW)) m_glow = LoadAt(AV_FILE_DROP_GLOW, m_position);
    if (AvGetFocusAgent()) PlaySound(false);  // what lay there before he came is not heard to fall
    RefreshLabel();
}

bool CAvItem::Animate(bool isCulled, f32 seconds, TArray<HGrModel> * shapes) {
    constexpr u32 BUNDLE = 6, TROPHY = 21;  // these two also play their part in scenes
    const u32 type = ItemCliGetData(m_item).type;
    if (isCulled || (ManagerIsForceOpaque() && type != BUNDLE && type != TROPHY)) return false;
    UpdateFade();
    if (!m_fadeAlpha || !(m_flags & AV_FLAG_ITEM_SHOWN)) return false;
    ModelAnimate(m_light ? m_light : m_model, seconds, shapes, 0);
    if (m_glow) ModelAnimate(m_glow, seconds, shapes, 0);
    m_flags |= AV_FLAG_POSED;
    return true;
}

void CAvItem::Update(f32 seconds) {
    if (!(m_flags & AV_FLAG_ITEM_PICKUP)) CAvView::Update(seconds);
}

void CAvItem::PlaySound(bool isPickup) const {
    static constexpr struct {
        u64 types;  // a bit each
        u32 files[2];
    } SOUNDS[] = {
        {u64{1} << 0 | u64{1} << 19, {91602, 91603}},
        {u64{1} << 2 | u64{1} << 15 | u64{1} << 16 | u64{1} << 24, {91612, 91613}},
        {u64{1} << 4 | u64{1} << 13 | u64{1} << 27 | u64{1} << 32, {91617, 91618}},
        {u64{1} << 5 | u64{1} << 26, {91626, 91627}},
        {u64{1} << 7, {91604, 91605}},
        {u64{1} << 10, {91619, 91620}},
        {u64{1} << 20, {91606, 91611}},
    };
    constexpr u32 OTHERS[] = {91607, 91614};
    const u32 type = ItemCliGetData(m_item).type;
    u32 file = OTHERS[isPickup];
    for (const auto & sound : SOUNDS)
        if (type < 64 && sound.types >> type & 1) file = sound.files[isPickup];
    AvSoundPlayFile(file, m_position, isPickup);
}

// --- Whose it is --------------------------------------------------------------------------------------

bool CAvItem::IsForeign() const { return AgentValidate(m_owner) && m_owner != AvGetFocusAgent(); }

void CAvItem::RefreshLabel() {
    const bool isMuted = ItemCliGetData(m_item).flags & ITEM_NO_LABEL;
    SetFlags(AV_FLAG_NO_TAG, isMuted || IsForeign());
    RefreshNamePlate();
}
void AvItemRefreshLabels() {
    for (u32 agent = 0; agent < ManagerGetAgentEnd(); ++agent)
        if (CAvItem * view = Find(agent)) view->RefreshLabel();
}
void AvItemSetOwner(u32 agent, u32 owner) {
    CAvItem * const view = Find(agent);
    if (!view || view->Owner() == owner) return;
    view->SetOwner(owner);
    AvSelectRefresh(agent);
    view->RefreshLabel();
}

void CAvItem::GetLabels(AvLabel * first, AvLabel * second) {
    constexpr u32 GREY = 0xFF808080;
    constexpr TextId OF_SOMEBODY{2502};
    const bool isForeign = IsForeign();
    const u32 color = isForeign ? GREY : 0;
    *first = {};
    if (second) *second = {};
    if (!ItemCliValidate(m_item)) return;
    *first = {ItemCliFormatQuantity(ItemCliGetName(m_item), ItemCliGetQuantity(m_item)), true, color, color,
              0};
    if (!second) return;
    const CodedChar *title = nullptr, *text = nullptr;
    ItemCliGetDescription(m_item, &title, &text);
    const CodedChar * const owner = AgentValidate(m_owner) ? CharCliAgentGetName(m_owner) : nullptr;
    if (owner)
        text = text ? TextAppend(TextAppend(text, TEXT_LINE_BREAK), OF_SOMEBODY, {{TEXT_CODED1, owner}})
                    : TextEncode(OF_SOMEBODY, {{TEXT_CODED1, owner}});
    second->text = text;
}

bool CAvItem::Filter(AvMask mask, f32 * penalty) {
    *penalty = 0;
    if (!(mask & TYPE) || !(m_flags & AV_FLAG_ITEM_SHOWN) || m_flags & AV_FLAG_ITEM_PICKUP) return false;
    return !(mask & AV_MASK_NO_FOREIGN_ITEMS) || !IsForeign();
}

bool CAvItem::Intersect(const AvRay & ray, f32 * distance) {
    constexpr f32 WIDER = 1.5f, LEAST = 25;  // small things are hard to hit
    return m_fadeAlpha &&
           AvRayCylinder({m_position.x, m_position.y}, Radius() * WIDER,
                         m_position.z - std::max(Height(), LEAST), m_position.z, ray, distance);
}

// --- Figures ------------------------------------------------------------------------------------------

static struct Mannequin {
    Coord2f facing = {1, 0};
    Coord3f position = {};
    HCompositePlayer composite = nullptr;
    HModel model = nullptr;
} s_mannequins[AV_MANNEQUINS];

void AvMannequinClear(u32 index) {
    if (!VERIFY(index < AV_MANNEQUINS)) return;
    Mannequin & figure = s_mannequins[index];
    HandleCloseSafe(std::exchange(figure.composite, nullptr));
    if (HModel model = std::exchange(figure.model, nullptr)) ManagerDeferRelease(model);
}

void AvMannequinPlace(u32 index, const Coord3f & position, const Coord2f & facing) {
    if (!VERIFY(index < AV_MANNEQUINS)) return;
    Mannequin & figure = s_mannequins[index];
    figure.position = position;
    figure.facing = facing;
    if (figure.model) ModelSetPositionForward(figure.model, position, {facing.x, facing.y, 0});
}

void AvMannequinSet(u32 index, u32 appearance, u32 count, const CpsSummaryItem * items) {
    constexpr f32 SCALE = 2.5f;
    if (!VERIFY(index < AV_MANNEQUINS)) return;
    AvMannequinClear(index);
    Mannequin & figure = s_mannequins[index];
    figure.composite = CpsCreatePlayer(appearance, figure.position, &figure.model, nullptr);
    TArray<u32> worn, files;
    for (u32 i = 0; i < count; ++i) {
        CpsSetItem(figure.composite, items[i].compositeId, items[i].color, items[i].material);
        worn.Add(items[i].compositeId);
    }
    CpsGetManifestFiles(worn.Count(), worn.Data(), &files);
    DnRequestFiles(files.Count(), files.Data(), DN_REQUEST_HIGH_PRIORITY);
    AvMannequinPlace(index, figure.position, figure.facing);
    ModelSeqPlay(figure.model, AV_SEQ_KEY_IDLE, 0);
    ModelSetScale(figure.model, SCALE);
}

void AvMannequinAnimateAll(TArray<HGrModel> * shapes) {
    constexpr f32 FARTHEST = 5000;
    for (const Mannequin & figure : s_mannequins)
        if (figure.model && AvCameraDistance(figure.position) < FARTHEST)
            ModelAnimate(figure.model, 0, shapes, 0);
}

void AvThingShutdown() {
    s_makers.SetAlloc(0);
    s_pickers.SetAlloc(0);
    for (u32 i = 0; i < AV_MANNEQUINS; ++i) {
        AvMannequinClear(i);
        s_mannequins[i] = {};
    }
}
