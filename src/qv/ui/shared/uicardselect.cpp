// The cards are drawn in a 3D scene of their own: the camera looks along z at the track, x is right and y is up. Each
// card appears by rising from a lying to an upright position.
#include "qv/ui/shared/uicardselect.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/controls/ctlcaption.h"
#include "engine/controls/ctlinstance.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/ddi.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "qv/const/constuisound.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/shared/uicardmesh.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <cmath>
#include <memory>
#include <string>
#include <vector>

namespace {

constexpr f32 PI = 3.1415927f;
constexpr Coord3f EYE = {0, 0, -1.3032253f};  // from here, a view of 75 degrees is 2 units wide at the track

// What the carousel keeps for one card. Its index is its place in m_cards, which never changes,
// because cards are only appended or all removed together.
struct Card {
    Card(u32 index, bool isEnabled) : isEnabled(isEnabled), labelText(index) {}
    ~Card() { CloseLabelModels(); }
    // The label's handles have no owner object, so they are closed by hand: here before a new
    // label is built, and in the destructor. Clearing the list keeps a second call from closing
    // them again.
    void CloseLabelModels() {
        for (const HGrModel model : labelModels) HandleClose(model);
        labelModels.Clear();
    }

    bool isEnabled;
    // Also true for the selected card, wherever the mouse is; see UpdateHover.
    bool isHovered = false;
    bool isChosen = false;  // by the player: drawn larger than the others
    bool isLabelVertical = false;
    // Set by UpdateCards in each frame. Render and FindCardAt rely on it, since the transforms of
    // hidden cards are not kept up to date.
    bool isVisible = false;
    // Lets the sound of its appearance play only once per entrance.
    bool hasAppeared = false;
    MathSpring scale = {0.1f, 1, 1, 0};
    MathSpring uprightness = {0.2f, 0, 1, 0};  // 0: lying, 1: upright
    // Each may be null if its mesh or material is missing, so users check before they touch one.
    HandleOwner<HGrModel> image, rim, glow;
    CtlCaption labelText;
    TArray<HGrModel> labelModels;
    // In the font's units, along the line of text. Never below 1, because UpdateTransforms divides
    // by it.
    f32 labelLength = 1;
};
using CardList = std::vector<std::unique_ptr<Card>>;

// The control behind the UiCardSelect functions. Before each rendered frame, UpdateCards moves the
// springs, derives each card's place on the track from its index and m_scroll, and stores the
// resulting matrices in the models. Render then only sorts and draws what was prepared, and hit
// tests use the same matrices. Selecting (m_selected) and choosing (Card::isChosen) are separate:
// a selected card has the glow, a chosen one is also enlarged.
class CardCarousel final : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_VIEWPORT; }
    void OnMessage(const FrameMsg & msg);

    void AddCard(bool isEnabled, HGrMaterial material, const FrameUvRect & uvRect);
    void Clear();
    void SetCardEnabled(u32 index, bool isEnabled);
    void RestartEntranceAnimation();
    // Selects from the program: scrolls, but makes no sound, notifies nobody and leaves isChosen
    // as it was. ChooseCard is the player's way. An index beyond the cards, such as UI_CARD_NONE,
    // selects nothing and does not scroll.
    void Select(u32 index) {
        m_selected = index;
        ScrollIntoView(index);
    }
    u32 Selected() const { return m_selected; }
    // Goes by the place on the track alone. Unlike Card::isVisible, it is also true for a card
    // that has not yet begun to rise.
    bool IsVisible(u32 index) const {
        return index < m_cards.size() && CalcTrackPosition(index) >= 0 && CalcTrackPosition(index) <= 1;
    }
    void SetMaterial(u32 index, HGrMaterial material) const {
        if (Card * card = FindCard(index); card && card->image) GrModelSetMaterial(card->image, material);
    }
    void SetLabel(u32 index, const CodedChar * text, bool isVertical);

private:
    void OnCreate(FrameParam param);
    void OnKeyDown(u32 key);
    void OnMouseDown(const FrameMouse & mouse);
    Card * FindCard(u32 index) const {
        return VERIFY(index < m_cards.size()) ? m_cards[index].get() : nullptr;
    }

    void BuildLabel(Card * card) const;
    void BuildLabels() const {
        for (const auto & card : m_cards) BuildLabel(card.get());
    }

    void ChooseCard(u32 index, bool isDoubleClick = false);
    static constexpr i32 FORWARD = 1, BACKWARD = -1;  // steps
    u32 FindNextEnabled(u32 startIndex, i32 step) const;
    void ScrollIntoView(u32 index);
    f32 CalcTrackPosition(u32 index) const;  // visible from 0 to 1
    Coord3f CalcTrackPoint(f32 trackPosition, Coord3f * tangent) const;

    void Resize(const Coord2f & size);
    void UpdateCards(f32 seconds);
    void UpdateScrolling(f32 seconds);
    void UpdateEntranceAnimation(f32 seconds);
    void UpdateTransforms(Card * card, f32 trackPosition) const;
    void UpdateHover();
    u32 FindCardAt(const Coord2f & point) const;
    void SetCamera() const;  // requires a GrSceneScope
    void Render() const;
    void DrawCard(const Card & card, bool isSelected) const;

    static constexpr u32 LOADING_FRAMES = 2;  // the first ones with these cards

    UiCardSelectParams m_params = {};
    // Shared by the models of all cards, as these have the same size.
    HandleOwner<HGrGeoset> m_rimGeoset, m_glowGeoset;
    HandleOwner<HGrMaterial> m_rimMaterial, m_glowMaterial;
    CardList m_cards;
    // visibleCards - 1 points from left to right, at least one.
    std::vector<Coord3f> m_trackPoints;
    Coord2f m_size = {1, 1};
    f32 m_viewWidth = 2;  // units at the track
    f32 m_fov = 1;        // horizontal, radians
    u32 m_selected = UI_CARD_NONE;
    // Added to the track position of each card, so 1 is the length of the whole track. At 0 the
    // row is centred.
    MathSpring m_scroll = {0.5f, 0, 0, 0};
    Coord2f m_mousePoint = {};
    u32 m_framesShown = 0;   // since the cards began to appear
    f32 m_secondsShown = 0;  // likewise
    // In repetitions of the texture, kept below 1 so that it does not lose precision over time.
    f32 m_glowOffset = 0;
};

bool IsWrittenTopToBottom() { return UiLanguageGetEffective(UI_LANGUAGE_TEXT) == TEXT_CHINESE_SIMPLIFIED; }

}  // namespace

// --- track --------------------------------------------------------------------------------------------

void CardCarousel::Resize(const Coord2f & size) {
    constexpr f32 MIN_VIEW_HEIGHT = 1.2f;                       // card heights
    constexpr f32 DEFAULT_VIEW_WIDTH = 2, MAX_FOV = 1.308997f;  // 75 degrees, for the default width
    // Tangent of half the field of view, per unit of the view's width.
    constexpr f32 TAN_PER_WIDTH = 0.3836635f;
    // Written with a negation so that NaN is rejected as well. The last valid size stays, and
    // m_size.y can always be divided by.
    if (!(size.x > 0) || !(size.y > 0)) return;
    m_size = size;
    // The default view is 2 units wide. If that would make it lower than 1.2 cards, the width
    // grows instead. With cards 1 unit high and an aspect of 16:9, the height would be 1.125, so
    // the width becomes 1.778 * 1.2 = 2.133 and the field of view 2 * atan(0.818), about 78.6
    // degrees. The eye stays where it is in both cases.
    const f32 aspect = size.x / size.y, minHeight = MIN_VIEW_HEIGHT * m_params.cardSize.y;
    const bool fitsMinHeight = DEFAULT_VIEW_WIDTH / aspect > minHeight;
    m_viewWidth = fitsMinHeight ? DEFAULT_VIEW_WIDTH : aspect * minHeight;
    m_fov = fitsMinHeight ? MAX_FOV : 2 * std::atan(m_viewWidth * TAN_PER_WIDTH);

    const u32 pointCount = m_params.visibleCards - 1;
    // At z = 0, a card that faces the camera from here lies just outside the view.
    const f32 endX = (m_params.cardSize.x + m_viewWidth) / 2;
    m_trackPoints.resize(pointCount);
    for (u32 i = 0; i < pointCount; ++i) {
        // A single point goes to the middle, which also avoids dividing by zero.
        const f32 angle =
            pointCount > 1 ? static_cast<f32>(i) / static_cast<f32>(pointCount - 1) * PI : PI / 2;
        // Half an ellipse: x runs from -endX to endX, while z leaves trackEndZ, is furthest from
        // it in the middle and returns. With endX = 1.35 and five points, x is -1.35, -0.95, 0,
        // 0.95 and 1.35. The depth of the bend grows with endX, so a wider view bends the track
        // more.
        m_trackPoints[i] = {-endX * std::cos(angle), 0,
                            m_params.trackEndZ +
                                endX * (m_params.trackCentreZ - m_params.trackEndZ) * std::sin(angle)};
    }
    BuildLabels();
}

f32 CardCarousel::CalcTrackPosition(u32 index) const {
    // Cards are one spacing apart, and the middle of the row is at 0.5. With 5 visible cards the
    // spacing is 0.25: three cards stand at 0.25, 0.5 and 0.75, nine reach from -0.5 to 1.5. Needs
    // at least one card, as the count minus 1 is unsigned. Adding a card moves the earlier ones
    // half a place to the left.
    const f32 cardSpacing = 1 / static_cast<f32>(m_params.visibleCards - 1);
    return 0.5f + (static_cast<f32>(index) - static_cast<f32>(m_cards.size() - 1) / 2) * cardSpacing +
           m_scroll.value;
}

// A Catmull-Rom spline through all points of the track.
Coord3f CardCarousel::CalcTrackPoint(f32 trackPosition, Coord3f * tangent) const {
    const i32 lastIndex = static_cast<i32>(m_trackPoints.size()) - 1;
    const f32 scaled = std::clamp(trackPosition, 0.0f, 1.0f) * static_cast<f32>(lastIndex);
    // With five points, position 0.6 gives 2.4: segment 2, and 0.4 of the way from point 2 to
    // point 3. At position 1 the segment is the last point itself and u is 0; getPoint then
    // repeats that point instead of reading past the end.
    const i32 segment = static_cast<i32>(scaled);
    const f32 u = scaled - static_cast<f32>(segment);
    const auto getPoint = [&](i32 i) {
        return m_trackPoints[static_cast<usize>(std::clamp(i, 0, lastIndex))];
    };
    const Coord3f p0 = getPoint(segment - 1), p1 = getPoint(segment), p2 = getPoint(segment + 1),
                  p3 = getPoint(segment + 2);
    // Returns the curve's value on one axis and stores its derivative in *slope. At u = 0 the
    // value is p1, at u = 1 it is p2, so the segments join without a gap.
    const auto interpolate = [&](f32 Coord3f::* axis, f32 * slope) {
        const f32 a = p0.*axis, b = p1.*axis, c = p2.*axis, d = p3.*axis;
        const f32 cubic = (3 * (b - c) + d - a) / 2, quadratic = a - 2.5f * b + 2 * c - d / 2,
                  linear = (c - a) / 2;
        *slope = (3 * cubic * u + 2 * quadratic) * u + linear;
        return ((cubic * u + quadratic) * u + linear) * u + b;
    };
    const f32 x = interpolate(&Coord3f::x, &tangent->x), z = interpolate(&Coord3f::z, &tangent->z);
    tangent->y = 0;
    // Made a unit vector, since UpdateTransforms uses it as an axis of a rotation. With only one
    // point the slope is zero, and the card faces the camera.
    const f32 length = std::hypot(tangent->x, tangent->z);
    *tangent = length > 1e-4f ? Coord3f{tangent->x / length, 0, tangent->z / length} : Coord3f{1, 0, 0};
    return {x, 0, z};
}

void CardCarousel::ScrollIntoView(u32 index) {
    constexpr f32 EDGE_FRACTION = 0.1f;
    if (index >= m_cards.size()) return;
    // With 5 visible cards of nine and no scrolling, card 6 is at 1 and the first visible one,
    // card 2, at 0. The target becomes 0 - (1 - 0 - 2 * 0.25) = -0.5, which brings card 6 to 0.5.
    // Between 0.1 and 0.9 the target is left alone. The shift is a whole number of places, and
    // UpdateScrolling keeps it within its limits.
    const f32 position = CalcTrackPosition(index),
              cardSpacing = 1 / static_cast<f32>(m_params.visibleCards - 1);
    u32 firstVisible = 0;
    while (firstVisible + 1 < m_cards.size() && CalcTrackPosition(firstVisible) < 0) ++firstVisible;
    const f32 firstPosition = CalcTrackPosition(firstVisible);
    // Moves the card to the second place from its end, so that its neighbour is visible too.
    if (position > 1 - EDGE_FRACTION)
        m_scroll.target = m_scroll.value - (position - firstPosition -
                                            (static_cast<f32>(m_params.visibleCards) - 3) * cardSpacing);
    else if (position < EDGE_FRACTION)
        m_scroll.target = m_scroll.value - (position - firstPosition - cardSpacing);
}

// --- cards --------------------------------------------------------------------------------------------

void CardCarousel::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<UiCardSelectParams>())) return;
    m_params = *param.As<UiCardSelectParams>();
    // With fewer than 2, the spacing between cards would divide by zero and the track would have
    // no points.
    if (!VERIFY(m_params.visibleCards >= 2)) m_params.visibleCards = 2;
    // The meshes depend only on the card's size, which is fixed from here on, so they are built
    // once.
    m_rimGeoset = UiCardBuildRim(m_params.cardSize);
    m_glowGeoset = UiCardBuildGlow(m_params.cardSize);
    m_rimMaterial = UiCardCreateRimMaterial();
    m_glowMaterial = UiCardCreateGlowMaterial();
    Resize({1, 1});  // until the first layout
    FrameSubscribe<FrameMsgLanguage>(Id());
    FrameSubscribe<FrameMsgBeforeRender>(Id());
    for (const u32 key : {OS_KEY_DOWN, OS_KEY_LEFT, OS_KEY_RIGHT, OS_KEY_UP})
        FrameRegisterKey(Id(), key, FRAME_KEY_ANY_MODIFIERS);
}

static HGrModel CreateModel(HGrGeoset geoset, HGrMaterial material) {
    return geoset && material ? GrModelCreate(geoset, material) : nullptr;
}

void CardCarousel::AddCard(bool isEnabled, HGrMaterial material, const FrameUvRect & uvRect) {
    constexpr u32 UV_SET_COUNT = 1;
    auto card = std::make_unique<Card>(static_cast<u32>(m_cards.size()), isEnabled);
    // The mesh is this card's own because of uvRect, whereas rim and glow use the common ones.
    // Transforms follow in the next UpdateCards; until then the card is not visible.
    const HandleOwner<HGrGeoset> quad = UiGeosetBuildQuad(m_params.cardSize, UV_SET_COUNT, &uvRect);
    card->image = CreateModel(quad, material);
    card->rim = CreateModel(m_rimGeoset, m_rimMaterial);
    card->glow = CreateModel(m_glowGeoset, m_glowMaterial);
    m_cards.push_back(std::move(card));
}

// Leaves the scrolling and the entrance clock as they are. The clock runs even without cards, so
// new ones rise at once unless RestartEntranceAnimation is called.
void CardCarousel::Clear() {
    for (const auto & card : m_cards) card->labelText.SetText(Id(), nullptr);  // cancels pending translations
    m_cards.clear();
    m_selected = UI_CARD_NONE;
}

void CardCarousel::RestartEntranceAnimation() {
    m_framesShown = 0;
    m_secondsShown = 0;
    for (const auto & card : m_cards) {
        // The target remains 1, so they rise again by themselves once their turn comes.
        card->uprightness.value = card->uprightness.velocity = 0;
        card->hasAppeared = false;
    }
}

void CardCarousel::SetCardEnabled(u32 index, bool isEnabled) {
    Card * card = FindCard(index);
    if (!card || !CtlSetIfChanged(&card->isEnabled, isEnabled)) return;
    // The colour is part of the label's models, so they must be built anew.
    BuildLabel(card);
    if (isEnabled || index != m_selected) return;
    // The selection moves on as if the player had chosen the next card, with sound and
    // notification. If no card is enabled, it stays on this one.
    const u32 replacement = FindNextEnabled(index, FORWARD);
    if (replacement != UI_CARD_NONE) ChooseCard(replacement);
}

// startIndex = UI_CARD_NONE: starts at the first card, or at the last one if `step` is BACKWARD.
u32 CardCarousel::FindNextEnabled(u32 startIndex, i32 step) const {
    const i32 count = static_cast<i32>(m_cards.size());
    // Starts one step outside the row, so that the first step lands on its end. With 5 cards,
    // going forward from 4 gives (4 + 1 + 5) % 5 = 0, and going backward from 0 gives 4. The start
    // card is tried last and is returned if it alone is enabled.
    i32 index = startIndex != UI_CARD_NONE ? static_cast<i32>(startIndex) : step > 0 ? -1 : count;
    for (i32 i = 0; i < count; ++i) {
        index = (index + step + count) % count;
        if (m_cards[static_cast<usize>(index)]->isEnabled) return static_cast<u32>(index);
    }
    return UI_CARD_NONE;
}

void CardCarousel::ChooseCard(u32 index, bool isDoubleClick) {
    UiPlaySound(UI_SOUND_SELECT);
    m_selected = index;
    // m_selected is set before this, so a listener that asks already gets the new card. After a
    // false result no member may be touched. A double click only notifies; enlarging and scrolling
    // stay as they are.
    if (!Notify(CardChosen{index, isDoubleClick}) || isDoubleClick) return;
    for (u32 i = 0; i < m_cards.size(); ++i) m_cards[i]->isChosen = i == index;
    Select(index);
}

// --- labels -------------------------------------------------------------------------------------------

void CardCarousel::SetLabel(u32 index, const CodedChar * text, bool isVertical) {
    Card * card = FindCard(index);
    if (!card) return;
    card->isLabelVertical = isVertical;
    // The text may arrive later. BuildLabel then runs again on FrameMsgDecodedText.
    card->labelText.SetCoded(Id(), text);
    BuildLabel(card);
}

// Builds the models of the label at the font's size; UpdateTransforms scales and positions them. Vertical labels are
// written from top to bottom in Chinese, and rotated in other languages.
void CardCarousel::BuildLabel(Card * card) const {
    constexpr u32 COLOR_ENABLED = 0xFFFFFFFF;
    constexpr f32 MAX_EXTENT = 1000;
    std::u16string text = card->labelText.Text();
    const bool isTopToBottom = card->isLabelVertical && IsWrittenTopToBottom();
    // Before the test for empty text, so that removing a text also removes the old label.
    card->CloseLabelModels();
    // The loop below relies on this, as it counts down from the size and would wrap at 0. It
    // inserts from the back so that the earlier indices stay valid: for ABC a line break goes in
    // at 2, then at 1.
    if (text.empty()) return;
    // From top to bottom, each character has its own line.
    for (usize i = text.size(); isTopToBottom && --i;) text.insert(i, 1, u'\n');
    Rect2f bounds = {};
    FrameTextLayoutParams params = {.bounds = &bounds};
    // The rectangle is far larger than a label, and only anchors it: a single line is centred on x
    // = 0 and stands on y = 0, a column is centred on the origin. UpdateTransforms places that
    // origin on the card.
    FrameTextLayout(Id(),
                    {.text = text.c_str(),
                     .rect = {-MAX_EXTENT, isTopToBottom ? -MAX_EXTENT : 0, MAX_EXTENT, MAX_EXTENT},
                     .layout = isTopToBottom ? FRAME_TEXT_CENTRE | FRAME_TEXT_MIDDLE
                                             : FRAME_TEXT_CENTRE | FRAME_TEXT_BOTTOM | FRAME_TEXT_SINGLE_LINE,
                     .fontFlags = GR_FONT_OUTLINE,
                     .color = card->isEnabled ? COLOR_ENABLED : UI_GREY},
                    &params, &card->labelModels);
    card->labelLength = std::max(1.0f, isTopToBottom ? bounds.y1 - bounds.y0 : bounds.x1 - bounds.x0);
}

// --- animation ----------------------------------------------------------------------------------------

// The cards appear one after the other.
void CardCarousel::UpdateEntranceAnimation(f32 seconds) {
    constexpr f32 LAST_CARD_SECONDS = 0.5f;
    if (++m_framesShown > LOADING_FRAMES)
        m_secondsShown += seconds;  // skips them, because loading makes them too long
    // With 6 cards the delay is 0.1 seconds: card 3 starts after 0.3 and the last one after 0.5.
    // Since the comparison includes equality, even the first card waits while the clock is still
    // at 0.
    const f32 delay = m_cards.size() > 1 ? LAST_CARD_SECONDS / static_cast<f32>(m_cards.size() - 1) : 0;
    for (usize i = 0; i < m_cards.size(); ++i) {
        Card & card = *m_cards[i];
        if (m_secondsShown <= delay * static_cast<f32>(i)) continue;
        MathSmoothDamp(&card.uprightness, seconds);
        if (!std::exchange(card.hasAppeared, true)) UiPlaySound(UI_SOUND_CARD_APPEARS);
    }
}

// Scrolls while the mouse is near the left or right end of the control.
void CardCarousel::UpdateScrolling(f32 seconds) {
    constexpr f32 MAX_REST_DISTANCE = 0.001f, EDGE_X = 0.75f, SCROLL_SPEED = 8;
    const f32 visibleCards = static_cast<f32>(m_params.visibleCards),
              cardCount = static_cast<f32>(m_cards.size());
    MathSmoothDamp(&m_scroll, seconds);
    // The edges act only when the spring is at rest, otherwise they would fight with a scroll that
    // ScrollIntoView has started.
    if (FrameHasMouseFocus(Id()) && std::abs(m_scroll.value - m_scroll.target) < MAX_REST_DISTANCE) {
        // The speed grows with the square of the depth. With 8 visible cards and the mouse at
        // 0.875, the depth is 0.5, which moves the cards by 0.25 of the track per second; at the
        // very edge it is 1.
        const f32 edgeDepth = std::max(0.0f, std::abs(m_mousePoint.x) - EDGE_X) * 4,  // 0 to 1
            scrollDelta = edgeDepth * edgeDepth * SCROLL_SPEED / visibleCards * seconds;
        m_scroll.value += m_mousePoint.x < 0 ? scrollDelta : -scrollDelta;
        m_scroll.target = m_scroll.value;
    }
    // The outermost card can move one and a half places inwards from its end of the track.
    const f32 maxScroll =
        cardCount <= visibleCards - 2
            ? 0
            : std::max(0.0f, ((cardCount - 1) / 2 - visibleCards / 2 + 2) / (visibleCards - 1));
    // With 5 visible cards of nine the limit is (4 - 2.5 + 2) / 4 = 0.875, which puts the first
    // card at 0.375. Up to 3 cards do not scroll at all. The target is set too, or the spring
    // would pull past the limit again.
    if (std::abs(m_scroll.value) > maxScroll)
        m_scroll.value = m_scroll.target = std::clamp(m_scroll.value, -maxScroll, maxScroll);
}

// Sets the transforms of all models of a card.
void CardCarousel::UpdateTransforms(Card * card, f32 trackPosition) const {
    constexpr f32 IMAGE_Z = -0.005f, LABEL_Z = -0.02f, LABEL_AREA = 0.9f;
    Coord3f tangent;
    const Coord3f cardPosition = CalcTrackPoint(trackPosition, &tangent);
    // Turns the card about the vertical axis: its x axis follows the tangent, its z axis is
    // perpendicular to it, and the last column moves it to its place. For a tangent of {1, 0, 0}
    // there is no rotation.
    const f32 alongTrack[3][4] = {{tangent.x, 0, -tangent.z, cardPosition.x},
                                  {0, 1, 0, cardPosition.y},
                                  {tangent.z, 0, tangent.x, cardPosition.z}};
    // The scale at which letters have the font's size on the screen, whatever the card's distance and scale.
    const f32 screenScale = m_viewWidth / m_size.x * (cardPosition.z - EYE.z) / (-EYE.z * card->scale.value);
    // Long labels shrink to 90% of the card's side. In a view 2 units wide with 1000 pixels, a
    // chosen card at 1.5 times the track's distance gets a screen scale of 0.002 * 1.5 / 1.2 =
    // 0.0025. On a card 0.7 wide, a label of 300 may use only 0.63 / 300 = 0.0021, so that is
    // taken.
    const f32 maxLength = (card->isLabelVertical ? m_params.cardSize.y : m_params.cardSize.x) * LABEL_AREA;
    const f32 labelScale = std::min(screenScale, maxLength / card->labelLength);
    const auto applyTransform = [](HGrModel model) {
        if (model) GrModelSetTransform(model);
    };
    GrTransformPush(GR_TRANSFORM_MODEL);
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    GrTransformMultiply(GR_TRANSFORM_MODEL, alongTrack);
    // From -90 degrees while lying to 0 when upright. The steps apply to the mesh in reverse
    // order: scaled, tilted, then put on the track.
    GrTransformRotate(GR_TRANSFORM_MODEL, (card->uprightness.value - 1) * PI / 2, {1, 0, 0});
    GrTransformScaleUniform(GR_TRANSFORM_MODEL, card->scale.value);
    applyTransform(card->rim);
    applyTransform(card->glow);
    // The image needs a shift of half a card, unlike rim and glow, which are centred. The inner
    // push and pop keep that shift away from the label. Negative z is towards the camera.
    GrTransformPush(GR_TRANSFORM_MODEL);
    GrTransformTranslate(GR_TRANSFORM_MODEL, {-m_params.cardSize.x / 2, -m_params.cardSize.y / 2, IMAGE_Z});
    applyTransform(card->image);
    GrTransformPop(GR_TRANSFORM_MODEL);
    const bool isRotated = card->isLabelVertical && !IsWrittenTopToBottom();
    GrTransformTranslate(GR_TRANSFORM_MODEL,
                         {isRotated ? -m_params.cardSize.x / 2 * LABEL_AREA : 0,
                          card->isLabelVertical ? 0 : -m_params.cardSize.y / 2 * LABEL_AREA, LABEL_Z});
    GrTransformScale(GR_TRANSFORM_MODEL, {labelScale, labelScale, 1});
    if (isRotated) GrTransformRotate(GR_TRANSFORM_MODEL, PI / 2, {0, 0, 1});
    for (const HGrModel model : card->labelModels) applyTransform(model);
    GrTransformPop(GR_TRANSFORM_MODEL);

    // The highlight on the rim moves as the card rotates.
    const GrTransformScope<GR_TRANSFORM_TEXTURE> scope;
    GrTransformTranslate(GR_TRANSFORM_TEXTURE, {tangent.z * 0.5f, (1 - card->uprightness.value) * 0.5f, 0});
    if (card->rim) GrModelSetTexTransform(card->rim);
    // Without this, the glow would inherit the shift of the rim's highlight.
    GrTransformIdentity(GR_TRANSFORM_TEXTURE);
    GrTransformTranslate(GR_TRANSFORM_TEXTURE, {-m_glowOffset, 0, 0});
    if (card->glow) GrModelSetTexTransform(card->glow);
}

void CardCarousel::UpdateCards(f32 seconds) {
    constexpr f32 CHOSEN_SCALE = 1.2f, HOVERED_SCALE = 1.1f, GLOW_SPEED = 0.5f;
    // The order matters: places on the track need the new scrolling, visibility needs the new
    // uprightness, transforms need the new scale, and the hit test in UpdateHover needs the
    // transforms. UpdateHover is also last because it notifies.
    UpdateEntranceAnimation(seconds);
    UpdateScrolling(seconds);
    m_glowOffset = std::fmod(m_glowOffset + GLOW_SPEED * seconds, 1.0f);
    for (u32 i = 0; i < m_cards.size(); ++i) {
        Card & card = *m_cards[i];
        const f32 trackPosition = CalcTrackPosition(i);
        card.isVisible = trackPosition >= 0 && trackPosition <= 1 && card.uprightness.value > 0;
        card.scale.target = card.isChosen ? CHOSEN_SCALE : card.isHovered ? HOVERED_SCALE : 1;
        MathSmoothDamp(&card.scale, seconds);
        if (card.isVisible) UpdateTransforms(&card, trackPosition);
    }
    UpdateHover();
}

// --- input --------------------------------------------------------------------------------------------

u32 CardCarousel::FindCardAt(const Coord2f & point) const {
    constexpr f32 TOLERANCE = 0.01f;
    f32 nearestDistance = 1e6f;
    u32 nearestCard = UI_CARD_NONE;
    // The ray is computed from the current camera, so it must be set up here just as for drawing.
    // Only images are tested: rim, glow and label cannot be hit.
    const GrSceneScope scope;
    SetCamera();
    const Coord3f direction = GrTransformViewToWorld(point.x, point.y);
    for (u32 i = 0; i < m_cards.size(); ++i) {
        const Card & card = *m_cards[i];
        if (card.isVisible && card.image &&
            GrModelIntersectRay(card.image, EYE, direction, TOLERANCE, &nearestDistance))
            nearestCard = i;
    }
    return nearestCard;
}

void CardCarousel::UpdateHover() {
    // Done in each frame rather than on mouse moves, because cards also move under a resting
    // mouse.
    const u32 cardUnderMouse = FrameHasMouseFocus(Id()) ? FindCardAt(m_mousePoint) : UI_CARD_NONE;
    for (u32 i = 0; i < m_cards.size(); ++i) {
        const bool isHovered = i == cardUnderMouse || i == m_selected;
        if (!CtlSetIfChanged(&m_cards[i]->isHovered, isHovered)) continue;
        if (m_framesShown > LOADING_FRAMES) UiPlaySound(UI_SOUND_CARD_HOVER);
        // With card 2 selected and the mouse on card 4, both count as hovered, but the
        // notification for card 2 says false. If the mouse then leaves or enters card 2, nothing
        // changes and nothing is sent.
        if (!Notify(CardHovered{.card = i, .isHovered = i == cardUnderMouse})) return;
    }
}

void CardCarousel::OnMouseDown(const FrameMouse & mouse) {
    const u32 card = FindCardAt(mouse.point);
    if (card == UI_CARD_NONE) return;
    if (m_cards[card]->isEnabled)
        ChooseCard(card,
                   mouse.isDoubleClick && card == m_selected);  // the first click may have hit another card
    else
        Notify(CardRefused{card});
}

void CardCarousel::OnKeyDown(u32 key) {
    if (key != OS_KEY_DOWN && key != OS_KEY_LEFT && key != OS_KEY_RIGHT && key != OS_KEY_UP) return;
    const u32 next =
        FindNextEnabled(m_selected, key == OS_KEY_RIGHT || key == OS_KEY_UP ? FORWARD : BACKWARD);
    // If only the selected card is enabled, it is chosen again, with sound and notification.
    if (next != UI_CARD_NONE) ChooseCard(next);
}

// --- drawing ------------------------------------------------------------------------------------------

void CardCarousel::SetCamera() const {
    constexpr f32 FAR_PLANE = 100;
    GrTransformLookAt(GR_TRANSFORM_VIEW, EYE, {0, 0, 0}, {0, 1, 0});  // eye, target, up
    GrTransformPerspective(GR_TRANSFORM_CAMERA, m_fov, FAR_PLANE, m_size.x / m_size.y,
                           GR_PERSPECTIVE_HORIZONTAL);
}

// Draws from back to front, because the models are drawn without a depth test.
void CardCarousel::DrawCard(const Card & card, bool isSelected) const {
    const auto drawModels = [](u32 count, const HGrModel * models) {
        GrModelsCaptureTransform(count, models);
        GrDeviceDrawModels(GR_DEFAULT_DEVICE, count, models);
    };
    // Plain copies of the handles, since drawModels needs an address of handles and the members
    // are owners. The order puts the label on top of the glow, the rim and the image.
    const HGrModel image = card.image, rim = card.rim, glow = card.glow;
    if (image) drawModels(1, &image);
    if (rim) drawModels(1, &rim);
    if (glow && isSelected) drawModels(1, &glow);
    if (!card.labelModels.IsEmpty()) drawModels(card.labelModels.Count(), card.labelModels.Data());
}

void CardCarousel::Render() const {
    std::vector<const Card *> visibleCards;
    for (const auto & card : m_cards)
        if (card->isVisible) visibleCards.push_back(card.get());
    // Larger cards come last and so cover their neighbours. The sort is stable, so cards of equal
    // scale keep their order and do not flicker.
    std::ranges::stable_sort(visibleCards, {}, [](const Card * card) { return card->scale.value; });
    const GrSceneScope scope;
    SetCamera();
    GrDeviceClear(GR_DEFAULT_DEVICE, DDI_CLEAR_DEPTH);
    // Compared by address, because sorting has lost the indices. Without a selection it is null
    // and no card glows.
    const Card * selected = m_selected < m_cards.size() ? m_cards[m_selected].get() : nullptr;
    for (const Card * card : visibleCards) DrawCard(*card, card == selected);
}

// --- messages -----------------------------------------------------------------------------------------

void CardCarousel::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgCreate::ID: OnCreate(msg.Data<FrameMsgCreate>().param); break;
    // Closes the models while the frame still exists.
    case FrameMsgDestroy::ID: m_cards.clear(); break;
    case FrameMsgSize::ID: Resize(msg.Data<FrameMsgSize>().size); break;
    case FrameMsgDecodedText::ID:
        for (const auto & card : m_cards)
            if (card->labelText.OnDecodedText(msg.Data<FrameMsgDecodedText>())) BuildLabel(card.get());
        break;
    case FrameMsgLanguage::ID:
        for (const auto & card : m_cards) card->labelText.OnLanguage(Id(), msg.Data<FrameMsgLanguage>());
        break;
    case FrameMsgTextStyle::ID: BuildLabels(); break;
    case FrameMsgBeforeRender::ID: UpdateCards(msg.Data<FrameMsgBeforeRender>().seconds); break;
    case FrameMsgRender::ID: return Render();
    case FrameMsgKeyDown::ID: OnKeyDown(msg.Data<FrameMsgKeyDown>().key.key); break;
    case FrameMsgMouseDown::ID:
        if (msg.Data<FrameMsgMouseDown>().button == FRAME_BUTTON_LEFT)
            OnMouseDown(msg.Data<FrameMsgMouseDown>());
        break;
    case FrameMsgMouseMove::ID: m_mousePoint = msg.Data<FrameMsgMouseMove>().point; break;
    }
    // A listener may have destroyed the control during one of the handlers above, and then the
    // base must not get the message.
    if (!IsDestroyed()) FrameCallBaseProc(msg);
}

void UiCardSelectProc(const FrameMsg & msg) { CtlInstanceProc<CardCarousel>(msg); }

void UiCardSelectAdd(FrameId cards, HGrMaterial material, bool isEnabled, const FrameUvRect & uvRect) {
    CtlCall(cards, &CardCarousel::AddCard, isEnabled, material, uvRect);
}
void UiCardSelectAddImage(FrameId cards, bool isEnabled, u32 file) {
    constexpr GrColorAdjustment DIMMED = {.saturation = 0.3f, .value = 0.8f};
    const HandleOwner<HGrTexture> texture = GrTextureCreateFromFile(
        FilePath(file), GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_ENABLE_MODIFICATION);
    // Dims the texture itself, once. UiCardSelectEnable later changes only the label's colour and
    // whether the card can be chosen; the image changes through UiCardSelectSetMaterial.
    if (!isEnabled) GrTextureAdjustColor(texture, DIMMED);
    const HandleOwner<HGrMaterial> material =
        FrameMaterialCreate(texture, GR_TEXOP_LOAD, GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V);
    UiCardSelectAdd(cards, material, isEnabled);
}
void UiCardSelectClear(FrameId cards) { CtlCall(cards, &CardCarousel::Clear); }
void UiCardSelectEnable(FrameId cards, u32 card, bool isEnabled) {
    CtlCall(cards, &CardCarousel::SetCardEnabled, card, isEnabled);
}
void UiCardSelectSetMaterial(FrameId cards, u32 card, HGrMaterial material) {
    if (VERIFY(material)) CtlCall(cards, &CardCarousel::SetMaterial, card, material);
}
void UiCardSelectSetLabel(FrameId cards, u32 card, const CodedChar * text, bool isLabelVertical) {
    CtlCall(cards, &CardCarousel::SetLabel, card, text, isLabelVertical);
}
void UiCardSelectSelect(FrameId cards, u32 card) { CtlCall(cards, &CardCarousel::Select, card); }
u32 UiCardSelectGetSelected(FrameId cards) { return CtlCall(cards, &CardCarousel::Selected); }
bool UiCardSelectIsVisible(FrameId cards, u32 card) { return CtlCall(cards, &CardCarousel::IsVisible, card); }
void UiCardSelectFadeIn(FrameId cards) { CtlCall(cards, &CardCarousel::RestartEntranceAnimation); }
