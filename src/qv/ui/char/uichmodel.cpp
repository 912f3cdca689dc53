/*
 * Keeps a composite and its model for a character shown outside of the world, and animates them.
 * SetAppearance must come first, since the equipment needs the composite; it changes the composite
 * in place if it can, and otherwise builds a new pair and carries the animation time and placement
 * over. Update advances the animation and collects the models to draw, which GetHeight and
 * GetHeights then measure. One instance at a time can be the default player, tracked by a static
 * pointer.
 */
#include "qv/ui/char/uichmodel.h"
#include "base/rtl/random.h"
#include "engine/gr/model/grmodel.h"
#include "qv/agentview/avkeys.h"
#include "qv/composite/cpsbody.h"
#include "qv/const/constchar.h"
#include "qv/const/constcolor.h"
#include "qv/const/constitem.h"
#include "qv/ui/char/uicharmodel.h"

// Remembers the instance and not its composite, because SetAppearance may replace the composite
// and must then register the new one.
static const UiCharPreviewModel * s_defaultPlayer;

// The body runs before the members are destroyed, so the composite is deregistered while its owner
// still holds it. The renderables need an explicit release because their array holds plain
// handles.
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
    // If the composite accepts the change, the model, its animation and the renderables all stay
    // as they are.
    if (m_composite && CpsUpdateAppearance(m_composite, appearance)) return;
    const bool isFirstModel = !m_model;
    const f32 previousElapsedSeconds = m_animationElapsedSeconds;
    HModel model = nullptr;
    m_composite = CpsCreatePlayer(appearance, m_position, &model);
    m_model = model;
    if (s_defaultPlayer == this) CpsSetDefaultPlayer(m_composite);
    // These renderables came from the model that has just been replaced.
    ReleaseRenderables();
    if (!VERIFY(m_composite && m_model)) return;
    // A replacement model starts without a blend, so that the change of appearance does not show
    // as a movement.
    PlayIdleAnimation(isFirstModel ? 0 : MODEL_PLAY_NO_BLEND);
    if (!isFirstModel) {
        // PlayIdleAnimation has reset the time to 0. If the old model was 1.5 seconds into its
        // animation, the new one is moved forward by 1.5 seconds as well.
        m_animationElapsedSeconds = previousElapsedSeconds;
        ModelAnimate(m_model, previousElapsedSeconds);
    }
    ModelSetPositionForward(m_model, m_position, m_forward);
}

// May be called before the first SetAppearance, which registers the composite once it exists.
void UiCharPreviewModel::MakeDefaultPlayer() {
    s_defaultPlayer = this;
    CpsSetDefaultPlayer(m_composite);
}

void UiCharPreviewModel::SetPlacement(const Coord3f & position, const Coord3f & forward) {
    // Stored even without a model, because SetAppearance creates the model at this position and
    // applies both values.
    m_position = position;
    m_forward = forward;
    if (m_model) ModelSetPositionForward(m_model, position, forward);
}

// --- equipment ----------------------------------------------------------------------------------------

void UiCharPreviewModel::EquipStarterItems(u32 chapter, u32 color) {
    if (!VERIFY(m_composite)) return;
    // The list of choices ends at the first 0. If it is empty, the requested colour is kept.
    u32 colorCount = 0;
    while (ConstItemColorGetChoice(colorCount)) ++colorCount;
    u32 colorIndex = 0;
    while (colorIndex < colorCount && ConstItemColorGetChoice(colorIndex) != color) ++colorIndex;
    // A random one replaces a colour that is not available.
    if (colorIndex == colorCount && colorCount) color = ConstItemColorGetChoice(RandomRange(0, colorCount));
    const u32 profession = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, m_appearance);
    // Takes off the previous clothes first, since a starter type without an item for this
    // profession is skipped below and would leave the old piece on.
    ClearItems();
    for (const ConstStarterType type : STARTER_CLOTHES) {
        u32 unusedColor;
        const u32 compositeId = ConstItemGetStarter(chapter, profession, type, &unusedColor);
        if (compositeId) EquipItem({compositeId, color, CPS_MATERIAL_DEFAULT});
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
    // Kept for every slot, because UiCharModelSetSlot needs the items of both hands even when only
    // one of them changes.
    m_items[slot] = item;
    UiCharModelSetSlot(m_composite, m_model, m_items, nullptr, slot);
}

// --- animation ----------------------------------------------------------------------------------------

void UiCharPreviewModel::StartAtRandomTime() { m_startsAtRandomTime = true; }

void UiCharPreviewModel::PlayIdleAnimation(u32 flags) {
    u32 sequenceCount = 0, firstSequence = 0;
    ModelSeqGetRange(m_model, AV_SEQ_KEY_IDLE, &sequenceCount, &firstSequence);
    // Picks one of the model's idle sequences: with firstSequence = 4 and sequenceCount = 3, one
    // of 4 to 6. A model without any plays sequence 0.
    const u32 sequence = sequenceCount ? firstSequence + RandomRange(0, sequenceCount) : 0;
    // Update needs the duration to choose a random start time.
    m_animationDurationSeconds = ModelSeqGetInfo(m_model, sequence).seconds;
    m_animationElapsedSeconds = 0;
    ModelSeqPlayIndex(m_model, sequence, flags);
}

void UiCharPreviewModel::Update(f32 seconds) {
    constexpr f32 MAX_START_FRACTION = 0.5f;  // of the animation
    // Comes before the test for a model, so that the previous frame's handles are released in
    // either case.
    ReleaseRenderables();
    if (!m_model) return;
    m_animationElapsedSeconds += seconds;
    if (m_startsAtRandomTime) {
        m_startsAtRandomTime = false;
        // Replaces both the step and the elapsed time, so that the model and the counter agree. An
        // animation of 4 seconds starts somewhere in its first 2 seconds.
        seconds = m_animationElapsedSeconds =
            RandomFloatRange(0, MAX_START_FRACTION) * m_animationDurationSeconds;
    }
    ModelAnimate(m_model, seconds, &m_renderables);
    // Replaces each handle with a duplicate that this object owns and that ReleaseRenderables
    // closes later.
    for (HGrModel & model : m_renderables) model = HandleDuplicate(model);
}

// --- attach points and height -------------------------------------------------------------------------

bool UiCharPreviewModel::GetAttachPoint(u32 key, Coord3f * position, Coord3f * direction) const {
    // The two arrays run in parallel, and only the first point is used. If there is none, the
    // caller's variables are left untouched.
    TArray<Coord3f> positions, directions;
    if (m_model && ModelIsLoaded(m_model)) ModelGetAttachPoints(m_model, key, &positions, &directions);
    if (positions.IsEmpty()) return false;
    *position = positions[0];
    if (direction) *direction = directions[0];
    return true;
}

f32 UiCharPreviewModel::GetHeight() const {
    // Also 0 before the first Update, because the height is measured on the renderables.
    if (m_renderables.IsEmpty() || !ModelIsLoaded(m_model)) return 0;
    const auto extent =
        GrModelsGetExtent(m_renderables.Count(), m_renderables.Data(), {m_position.x, m_position.y});
    return extent.zMax - extent.zMin;
}

UiHeightRange UiCharPreviewModel::GetHeights() const {
    // The lowest step, -8, becomes 0xFFFFFFF8 as a u32.
    constexpr u32 MIN_HEIGHT_STEP = static_cast<u32>(-8), MAX_HEIGHT_STEP = 7;  // two's complement
    // Passing ~0u fills the whole height slot, so the complement clears the height and keeps all
    // other slots.
    const u32 appearanceWithoutHeight =
        m_appearance & ~CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HEIGHT, ~0u);
    const auto getBodyScale = [&](u32 heightStep) {
        return CpsGetBodyScale(appearanceWithoutHeight |
                               CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HEIGHT, heightStep));
    };
    // Divides the present body scale out and then applies the scales of the extreme steps. For
    // example, a height of 66 at scale 1.1 is 60 unscaled, and a scale of 0.9 would make that 54.
    // While the model is loading the height is 0, and so are all three results.
    const f32 currentHeight = GetHeight(), unscaledHeight = currentHeight / CpsGetBodyScale(m_appearance);
    return {.current = currentHeight,
            .min = getBodyScale(MIN_HEIGHT_STEP) * unscaledHeight,
            .max = getBodyScale(MAX_HEIGHT_STEP) * unscaledHeight};
}
