#include "qv/ui/char/uichmodel.h"
#include "base/rtl/random.h"
#include "engine/gr/model/grmodel.h"
#include "qv/agentview/avkeys.h"
#include "qv/composite/cpsbody.h"
#include "qv/const/constchar.h"
#include "qv/const/constcolor.h"
#include "qv/const/constitem.h"
#include "qv/ui/char/uicharmodel.h"

static const UiCharPreviewModel * s_defaultPlayer;

UiCharPreviewModel::~UiCharPreviewModel() {
    if (s_defaultPlayer == this) {
        s_defaultPlayer = nullptr;
        CpsSetDefaultPlayer(nullptr);
    }
    ReleaseRenderables();
}

void UiCharPreviewModel::ReleaseRenderables() {
    for (const HGrModel model : m_renderables) HandleClose(model);
    m_renderables.Clear();
}

// --- appearance ---------------------------------------------------------------------------------------

void UiCharPreviewModel::SetAppearance(u32 appearance) {
    m_appearance = appearance;
    if (m_composite && CpsUpdateAppearance(m_composite, appearance, nullptr)) return;
    const bool isNew = !m_model;
    const f32 previousSeconds = m_animationSeconds;
    HModel model = nullptr;
    m_composite = CpsCreatePlayer(appearance, m_position, &model, nullptr);
    m_model = model;
    if (s_defaultPlayer == this) CpsSetDefaultPlayer(m_composite);
    ReleaseRenderables();
    if (!VERIFY(m_composite && m_model)) return;
    PlayIdleAnimation(isNew ? 0 : MODEL_PLAY_NO_BLEND);
    if (!isNew) {
        m_animationSeconds = previousSeconds;
        ModelAnimate(m_model, previousSeconds, nullptr, 0);
    }
    ModelSetPositionForward(m_model, m_position, m_forward);
}

void UiCharPreviewModel::MakeDefaultPlayer() {
    s_defaultPlayer = this;
    CpsSetDefaultPlayer(m_composite);
}

void UiCharPreviewModel::SetPlacement(const Coord3f & position, const Coord3f & forward) {
    m_position = position;
    m_forward = forward;
    if (m_model) ModelSetPositionForward(m_model, position, forward);
}

// --- equipment ----------------------------------------------------------------------------------------

void UiCharPreviewModel::EquipStarterItems(u32 chapter, u32 color) {
    if (!VERIFY(m_composite)) return;
    u32 colorCount = 0;
    while (ConstItemColorGetChoice(colorCount)) ++colorCount;
    u32 index = 0;
    while (index < colorCount && ConstItemColorGetChoice(index) != color) ++index;
    if (index == colorCount && colorCount) color = ConstItemColorGetChoice(RandomRange(0, colorCount));
    const u32 profession = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, m_appearance);
    ClearItems();
    for (const ConstStarterType type : STARTER_CLOTHES) {
        u32 unused;
        const u32 composite = ConstItemGetStarter(chapter, profession, type, &unused);
        if (composite) EquipItem({composite, color, CPS_MATERIAL_DEFAULT});
    }
}

void UiCharPreviewModel::EquipItem(const CpsSummaryItem & item) {
    if (VERIFY(m_composite)) CpsSetItem(m_composite, item.compositeId, item.color, item.material);
}

void UiCharPreviewModel::ClearItems() {
    if (VERIFY(m_composite)) CpsClearItems(m_composite);
}

void UiCharPreviewModel::SetSlotItem(u32 item, u32 slot) {
    if (!m_composite || !VERIFY(slot < CPS_SLOTS)) return;
    m_items[slot] = item;
    UiCharModelSetSlot(m_composite, m_model, m_items, nullptr, slot, 0);
}

// --- animation ----------------------------------------------------------------------------------------

void UiCharPreviewModel::StartAtRandomTime() { m_startsAtRandomTime = true; }

void UiCharPreviewModel::PlayIdleAnimation(u32 flags) {
    u32 count = 0, first = 0;
    ModelSeqGetRange(m_model, AV_SEQ_KEY_IDLE, &count, &first);
    const u32 index = count ? first + RandomRange(0, count) : 0;
    m_animationLength = ModelSeqGetInfo(m_model, index).seconds;
    m_animationSeconds = 0;
    ModelSeqPlayIndex(m_model, index, flags);
}

void UiCharPreviewModel::Update(f32 seconds) {
    ReleaseRenderables();
    if (!m_model) return;
    m_animationSeconds += seconds;
    if (m_startsAtRandomTime) {
        m_startsAtRandomTime = false;
        seconds = m_animationSeconds = RandomFloatRange(0, 0.5f) * m_animationLength;
    }
    ModelAnimate(m_model, seconds, &m_renderables, 0);
    for (HGrModel & model : m_renderables) model = HandleDuplicate(model);
}

// --- attach points and height -------------------------------------------------------------------------

bool UiCharPreviewModel::GetAttachPoint(u32 key, Coord3f * position, Coord3f * direction) const {
    TArray<Coord3f> positions, directions;
    if (m_model && ModelIsLoaded(m_model)) ModelGetAttachPoints(m_model, key, &positions, &directions);
    if (positions.IsEmpty()) return false;
    *position = positions[0];
    if (direction) *direction = directions[0];
    return true;
}

f32 UiCharPreviewModel::GetHeight() const {
    if (m_renderables.IsEmpty() || !ModelIsLoaded(m_model)) return 0;
    const auto extent =
        GrModelsGetExtent(m_renderables.Count(), m_renderables.Data(), {m_position.x, m_position.y});
    return extent.zMax - extent.zMin;
}

UiHeightRange UiCharPreviewModel::GetHeights() const {
    constexpr u32 MIN_HEIGHT = static_cast<u32>(-8), MAX_HEIGHT = 7;
    const u32 withoutHeight = m_appearance & ~CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HEIGHT, ~0u);
    const auto scaleAt = [&](u32 height) {
        return CpsGetBodyScale(withoutHeight | CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HEIGHT, height));
    };
    const f32 current = GetHeight(), unscaled = current / CpsGetBodyScale(m_appearance);
    return {current, scaleAt(MIN_HEIGHT) * unscaled, scaleAt(MAX_HEIGHT) * unscaled};
}
