// The cards stand in a space of their own: the eye looks along z at the track, x runs to the right and y up. A card lies
// flat while it has not come yet, and stands up as it does.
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
constexpr Coord3f EYE = {0, 0, -1.3032253f};  // from here a view of 75 degrees is 2 wide at the track

struct Card {
    Card(u32 index, bool isEnabled) : isEnabled(isEnabled), caption(index) {}
    ~Card() { CloseLabel(); }
    void CloseLabel() {
        for (const HGrModel model : label) HandleClose(model);
        label.Clear();
    }

    bool isEnabled;
    bool isHovered = false;
    bool isChosen = false;   // by the player: it is the largest
    bool isUpright = false;  // its label
    bool isSeen = false;
    bool hasCome = false;
    MathSpring scale = {0.1f, 1, 1, 0};
    MathSpring rise = {0.2f, 0, 1, 0};
    HandleOwner<HGrModel> picture, rim, glow;
    CtlCaption caption;
    TArray<HGrModel> label;
    f32 labelLength = 1;
};
using CardList = std::vector<std::unique_ptr<Card>>;

class Cards final : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_VIEWPORT; }
    void OnMessage(const FrameMsg & msg);

    void Add(bool isEnabled, HGrMaterial material, const FrameUvRect & texels);
    void Clear();
    void Enable(u32 index, bool isEnabled);
    void Begin();  // all cards come anew
    void Select(u32 index) {
        m_selected = index;
        ScrollTo(index);
    }
    u32 Selected() const { return m_selected; }
    bool IsVisible(u32 index) const {
        return index < m_cards.size() && TrackOf(index) >= 0 && TrackOf(index) <= 1;
    }
    void SetMaterial(u32 index, HGrMaterial material) const {
        if (Card * card = Find(index); card && card->picture) GrModelSetMaterial(card->picture, material);
    }
    void SetLabel(u32 index, const CodedChar * text, bool isUpright);

private:
    void OnCreate(FrameParam param);
    void OnKey(u32 key);
    void OnPress(const FrameMouse & mouse);
    Card * Find(u32 index) const { return VERIFY(index < m_cards.size()) ? m_cards[index].get() : nullptr; }

    void BuildLabel(Card * card) const;
    void BuildLabels() const {
        for (const auto & card : m_cards) BuildLabel(card.get());
    }

    void Choose(u32 index, bool isDouble);
    u32 NextEnabled(u32 from, i32 step) const;
    void ScrollTo(u32 index);
    f32 TrackOf(u32 index) const;  // what is from 0 to 1 is seen
    Coord3f TrackPoint(f32 track, Coord3f * tangent) const;

    void Lay(const Coord2f & size);
    void Update(f32 seconds);
    void Scroll(f32 seconds);
    void Rise(f32 seconds);
    void Place(Card * card, f32 track) const;
    void Hover();
    u32 CardAt(const Coord2f & point) const;
    void LookAtTrack() const;  // within a GrSceneScope
    void Render() const;
    void Draw(const Card & card, bool isSelected) const;

    UiCardSelectParams m_params = {};
    HandleOwner<HGrGeoset> m_rimGeoset, m_glowGeoset;
    HandleOwner<HGrMaterial> m_rimMaterial, m_glowMaterial;
    CardList m_cards;
    std::vector<Coord3f> m_track;
    Coord2f m_size = {1, 1};
    f32 m_viewWidth = 2;  // at the track
    f32 m_fov = 1;
    u32 m_selected = UI_CARD_NONE;
    MathSpring m_scroll = {0.5f, 0, 0, 0};
    Coord2f m_mouse = {};
    u32 m_pictures = 0;  // since the cards began to come
    f32 m_seconds = 0;   // likewise
    f32 m_shine = 0;
};

bool IsWrittenDown() { return UiLanguageGetEffective(UI_LANGUAGE_TEXT) == TEXT_CHINESE_SIMPLIFIED; }

}  // namespace

// --- the track ------------------------------------------------------------------------------------------

void Cards::Lay(const Coord2f & size) {
    constexpr f32 AIR = 1.2f, WIDEST_FOV = 1.308997f, HALF_TAN = 0.3836635f;  // of an angle over a width
    if (!(size.x > 0) || !(size.y > 0)) return;
    m_size = size;
    const f32 aspect = size.x / size.y, height = AIR * m_params.card.y;
    const bool isWide = 2 / aspect > height;
    m_viewWidth = isWide ? 2 : aspect * height;
    m_fov = isWide ? WIDEST_FOV : 2 * std::atan(m_viewWidth * HALF_TAN);

    const u32 points = m_params.visibleCards - 1;
    const f32 end = (m_params.card.x + m_viewWidth) / 2;
    m_track.resize(points);
    for (u32 i = 0; i < points; ++i) {
        const f32 angle = points > 1 ? static_cast<f32>(i) / static_cast<f32>(points - 1) * PI : PI / 2;
        m_track[i] = {-end * std::cos(angle), 0,
                      m_params.trackNear + end * (m_params.trackFar - m_params.trackNear) * std::sin(angle)};
    }
    BuildLabels();
}

f32 Cards::TrackOf(u32 index) const {
    const f32 step = 1 / static_cast<f32>(m_params.visibleCards - 1);
    return 0.5f + (static_cast<f32>(index) - static_cast<f32>(m_cards.size() - 1) / 2) * step +
           m_scroll.value;
}

// A curve through all points.
Coord3f Cards::TrackPoint(f32 track, Coord3f * tangent) const {
    const i32 last = static_cast<i32>(m_track.size()) - 1;
    const f32 place = std::clamp(track, 0.0f, 1.0f) * static_cast<f32>(last);
    const i32 from = static_cast<i32>(place);
    const f32 u = place - static_cast<f32>(from);
    const auto at = [&](i32 i) { return m_track[static_cast<usize>(std::clamp(i, 0, last))]; };
    const Coord3f p0 = at(from - 1), p1 = at(from), p2 = at(from + 1), p3 = at(from + 2);
    const auto blend = [&](f32 Coord3f::* axis, f32 * slope) {
        const f32 a = p0.*axis, b = p1.*axis, c = p2.*axis, d = p3.*axis;
        const f32 cubic = (3 * (b - c) + d - a) / 2, square = a - 2.5f * b + 2 * c - d / 2,
                  line = (c - a) / 2;
        *slope = (3 * cubic * u + 2 * square) * u + line;
        return ((cubic * u + square) * u + line) * u + b;
    };
    const f32 x = blend(&Coord3f::x, &tangent->x), z = blend(&Coord3f::z, &tangent->z);
    tangent->y = 0;
    const f32 length = std::hypot(tangent->x, tangent->z);
    *tangent = length > 1e-4f ? Coord3f{tangent->x / length, 0, tangent->z / length} : Coord3f{1, 0, 0};
    return {x, 0, z};
}

void Cards::ScrollTo(u32 index) {
    constexpr f32 EDGE = 0.1f;
    if (index >= m_cards.size()) return;
    const f32 track = TrackOf(index), step = 1 / static_cast<f32>(m_params.visibleCards - 1);
    u32 first = 0;
    while (first + 1 < m_cards.size() && TrackOf(first) < 0) ++first;
    if (track > 1 - EDGE)
        m_scroll.target =
            m_scroll.value - (track - TrackOf(first) - (static_cast<f32>(m_params.visibleCards) - 3) * step);
    else if (track < EDGE)
        m_scroll.target = m_scroll.value - (track - TrackOf(first) - step);
}

// --- cards ----------------------------------------------------------------------------------------------

void Cards::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<UiCardSelectParams>())) return;
    m_params = *param.As<UiCardSelectParams>();
    if (!VERIFY(m_params.visibleCards >= 2)) m_params.visibleCards = 2;
    m_rimGeoset = UiCardBuildRim(m_params.card);
    m_glowGeoset = UiCardBuildGlow(m_params.card);
    m_rimMaterial = UiCardCreateRimMaterial();
    m_glowMaterial = UiCardCreateGlowMaterial();
    Lay({1, 1});
    FrameSubscribe<FrameMsgLanguage>(Id());
    FrameSubscribe<FrameMsgBeforeRender>(Id());
    for (const u32 key : {OS_KEY_DOWN, OS_KEY_LEFT, OS_KEY_RIGHT, OS_KEY_UP})
        FrameRegisterKey(Id(), key, FRAME_KEY_ANY_MODIFIERS);
}

static HGrModel MakeModel(HGrGeoset geoset, HGrMaterial material) {
    return geoset && material ? GrModelCreate(geoset, material) : nullptr;
}

void Cards::Add(bool isEnabled, HGrMaterial material, const FrameUvRect & texels) {
    auto card = std::make_unique<Card>(static_cast<u32>(m_cards.size()), isEnabled);
    const HandleOwner<HGrGeoset> quad = UiGeosetBuildQuad(m_params.card, 1, &texels);
    card->picture = MakeModel(quad, material);
    card->rim = MakeModel(m_rimGeoset, m_rimMaterial);
    card->glow = MakeModel(m_glowGeoset, m_glowMaterial);
    m_cards.push_back(std::move(card));
}

void Cards::Clear() {
    for (const auto & card : m_cards) card->caption.SetText(Id(), nullptr);  // nothing is on its way any more
    m_cards.clear();
    m_selected = UI_CARD_NONE;
}

void Cards::Begin() {
    m_pictures = 0;
    m_seconds = 0;
    for (const auto & card : m_cards) {
        card->rise.value = card->rise.velocity = 0;
        card->hasCome = false;
    }
}

void Cards::Enable(u32 index, bool isEnabled) {
    Card * card = Find(index);
    if (!card || !CtlSetIfChanged(&card->isEnabled, isEnabled)) return;
    BuildLabel(card);
    if (isEnabled || index != m_selected) return;
    const u32 other = NextEnabled(index, 1);
    if (other != UI_CARD_NONE) Choose(other, false);
}

// `from` none: the first one or the last.
u32 Cards::NextEnabled(u32 from, i32 step) const {
    const i32 count = static_cast<i32>(m_cards.size());
    i32 at = from != UI_CARD_NONE ? static_cast<i32>(from) : step > 0 ? -1 : count;
    for (i32 i = 0; i < count; ++i) {
        at = (at + step + count) % count;
        if (m_cards[static_cast<usize>(at)]->isEnabled) return static_cast<u32>(at);
    }
    return UI_CARD_NONE;
}

void Cards::Choose(u32 index, bool isDouble) {
    UiPlaySound(UI_SOUND_SELECT);
    m_selected = index;
    if (!Notify(CardChosen{index, isDouble}) || isDouble) return;
    for (u32 i = 0; i < m_cards.size(); ++i) m_cards[i]->isChosen = i == index;
    Select(index);
}

// --- labels ---------------------------------------------------------------------------------------------

void Cards::SetLabel(u32 index, const CodedChar * text, bool isUpright) {
    Card * card = Find(index);
    if (!card) return;
    card->isUpright = isUpright;
    card->caption.SetCoded(Id(), text);
    BuildLabel(card);
}

// Letters have their size on the screen, or less where the card is too narrow. Chinese is written downwards, other
// scripts are turned. The text stands on the edge that Place puts it to.
void Cards::BuildLabel(Card * card) const {
    constexpr u32 ENABLED = 0xFFFFFFFF;
    constexpr f32 ROOM = 1000;
    std::u16string text = card->caption.Text();
    const bool isDown = card->isUpright && IsWrittenDown();
    card->CloseLabel();
    if (text.empty()) return;
    for (usize i = text.size(); isDown && --i;) text.insert(i, 1, u'\n');
    Rect2f bounds = {};
    FrameTextLayoutParams params = {.bounds = &bounds};
    FrameTextLayout(Id(),
                    {.text = text.c_str(),
                     .rect = {-ROOM, isDown ? -ROOM : 0, ROOM, ROOM},
                     .layout = isDown ? FRAME_TEXT_CENTRE | FRAME_TEXT_MIDDLE
                                      : FRAME_TEXT_CENTRE | FRAME_TEXT_BOTTOM | FRAME_TEXT_SINGLE_LINE,
                     .fontFlags = GR_FONT_OUTLINE,
                     .color = card->isEnabled ? ENABLED : UI_GREY},
                    &params, &card->label);
    card->labelLength = std::max(1.0f, isDown ? bounds.y1 - bounds.y0 : bounds.x1 - bounds.x0);
}

// --- time -----------------------------------------------------------------------------------------------

// One after the other.
void Cards::Rise(f32 seconds) {
    constexpr f32 ALL = 0.5f;  // seconds until the last one begins
    if (++m_pictures > 2) m_seconds += seconds;
    const f32 step = m_cards.size() > 1 ? ALL / static_cast<f32>(m_cards.size() - 1) : 0;
    for (usize i = 0; i < m_cards.size(); ++i) {
        Card & card = *m_cards[i];
        if (m_seconds <= step * static_cast<f32>(i)) continue;
        MathSmoothDamp(&card.rise, seconds);
        if (!std::exchange(card.hasCome, true)) UiPlaySound(UI_SOUND_CARD_APPEARS);
    }
}

// The pointer near an end of the control pulls what lies beyond.
void Cards::Scroll(f32 seconds) {
    constexpr f32 RESTS = 0.001f, EDGE = 0.75f, SPEED = 8;
    const f32 places = static_cast<f32>(m_params.visibleCards), count = static_cast<f32>(m_cards.size());
    MathSmoothDamp(&m_scroll, seconds);
    if (FrameHasMouseFocus(Id()) && std::abs(m_scroll.value - m_scroll.target) < RESTS) {
        const f32 over = std::max(0.0f, std::abs(m_mouse.x) - EDGE) * 4,
                  way = over * over * SPEED / places * seconds;
        m_scroll.value += m_mouse.x < 0 ? way : -way;
        m_scroll.target = m_scroll.value;
    }
    const f32 most =
        count <= places - 2 ? 0 : std::max(0.0f, ((count - 1) / 2 - places / 2 + 2) / (places - 1));
    if (std::abs(m_scroll.value) > most)
        m_scroll.value = m_scroll.target = std::clamp(m_scroll.value, -most, most);
}

// Puts all that a card is made of into its place.
void Cards::Place(Card * card, f32 track) const {
    constexpr f32 PICTURE_Z = -0.005f, LABEL_Z = -0.02f, INSIDE = 0.9f;
    Coord3f along;
    const Coord3f at = TrackPoint(track, &along);
    const f32 turned[3][4] = {{along.x, 0, -along.z, at.x}, {0, 1, 0, at.y}, {along.z, 0, along.x, at.z}};
    const f32 nearness = (at.z - EYE.z) / (-EYE.z * card->scale.value);
    const f32 alike = m_viewWidth / m_size.x * nearness;  // as large on the screen as all others
    const f32 room = (card->isUpright ? m_params.card.y : m_params.card.x) * INSIDE;
    const f32 letters = std::min(alike, room / card->labelLength);
    const auto put = [](HGrModel model) {
        if (model) GrModelSetTransform(model, 0);
    };
    GrTransformPush(GR_TRANSFORM_MODEL);
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    GrTransformMultiply(GR_TRANSFORM_MODEL, turned);
    GrTransformRotate(GR_TRANSFORM_MODEL, (card->rise.value - 1) * PI / 2, {1, 0, 0});
    GrTransformScaleUniform(GR_TRANSFORM_MODEL, card->scale.value);
    put(card->rim);
    put(card->glow);
    GrTransformPush(GR_TRANSFORM_MODEL);
    GrTransformTranslate(GR_TRANSFORM_MODEL, {-m_params.card.x / 2, -m_params.card.y / 2, PICTURE_Z});
    put(card->picture);
    GrTransformPop(GR_TRANSFORM_MODEL);
    const bool isDown = card->isUpright && IsWrittenDown(), isTurned = card->isUpright && !isDown;
    GrTransformTranslate(GR_TRANSFORM_MODEL, {isTurned ? -m_params.card.x / 2 * INSIDE : 0,
                                              card->isUpright ? 0 : -m_params.card.y / 2 * INSIDE, LABEL_Z});
    GrTransformScale(GR_TRANSFORM_MODEL, {letters, letters, 1});
    if (isTurned) GrTransformRotate(GR_TRANSFORM_MODEL, PI / 2, {0, 0, 1});
    for (const HGrModel model : card->label) put(model);
    GrTransformPop(GR_TRANSFORM_MODEL);

    // The rim's light moves as the card turns.
    const GrTransformScope<GR_TRANSFORM_TEXTURE> scope;
    GrTransformTranslate(GR_TRANSFORM_TEXTURE, {along.z * 0.5f, (1 - card->rise.value) * 0.5f, 0});
    if (card->rim) GrModelSetTexTransform(card->rim, 0);
    GrTransformIdentity(GR_TRANSFORM_TEXTURE);
    GrTransformTranslate(GR_TRANSFORM_TEXTURE, {-m_shine, 0, 0});
    if (card->glow) GrModelSetTexTransform(card->glow, 0);
}

void Cards::Update(f32 seconds) {
    constexpr f32 CHOSEN = 1.2f, HOT = 1.1f, SHINE = 0.5f;
    Rise(seconds);
    Scroll(seconds);
    m_shine = std::fmod(m_shine + SHINE * seconds, 1.0f);
    for (u32 i = 0; i < m_cards.size(); ++i) {
        Card & card = *m_cards[i];
        const f32 track = TrackOf(i);
        card.isSeen = track >= 0 && track <= 1 && card.rise.value > 0;
        card.scale.target = card.isChosen ? CHOSEN : card.isHovered ? HOT : 1;
        MathSmoothDamp(&card.scale, seconds);
        if (card.isSeen) Place(&card, track);
    }
    Hover();
}

// --- the player -----------------------------------------------------------------------------------------

u32 Cards::CardAt(const Coord2f & point) const {
    constexpr f32 AROUND = 0.01f;
    f32 distance = 1e6f;
    u32 found = UI_CARD_NONE;
    const GrSceneScope scope;
    LookAtTrack();
    const Coord3f direction = GrTransformViewToWorld(point.x, point.y);
    for (u32 i = 0; i < m_cards.size(); ++i) {
        const Card & card = *m_cards[i];
        if (card.isSeen && card.picture &&
            GrModelIntersectRay(card.picture, EYE, direction, AROUND, &distance, 0))
            found = i;
    }
    return found;
}

void Cards::Hover() {
    const u32 under = FrameHasMouseFocus(Id()) ? CardAt(m_mouse) : UI_CARD_NONE;
    for (u32 i = 0; i < m_cards.size(); ++i) {
        const bool isHovered = i == under || i == m_selected;
        if (!CtlSetIfChanged(&m_cards[i]->isHovered, isHovered)) continue;
        if (m_pictures > 2) UiPlaySound(UI_SOUND_CARD_HOVER);
        if (!Notify(CardHovered{i, i == under})) return;
    }
}

void Cards::OnPress(const FrameMouse & mouse) {
    const u32 card = CardAt(mouse.point);
    if (card == UI_CARD_NONE) return;
    if (m_cards[card]->isEnabled)
        Choose(card, mouse.isDouble && card == m_selected);  // the row may have moved since the first press
    else
        Notify(CardRefused{card});
}

void Cards::OnKey(u32 key) {
    if (key != OS_KEY_DOWN && key != OS_KEY_LEFT && key != OS_KEY_RIGHT && key != OS_KEY_UP) return;
    const u32 next = NextEnabled(m_selected, key == OS_KEY_RIGHT || key == OS_KEY_UP ? 1 : -1);
    if (next != UI_CARD_NONE) Choose(next, false);
}

// --- drawing --------------------------------------------------------------------------------------------

void Cards::LookAtTrack() const {
    constexpr f32 FAR = 100;
    GrTransformLookAt(GR_TRANSFORM_VIEW, EYE, {0, 0, 0}, {0, 1, 0});
    GrTransformPerspective(GR_TRANSFORM_CAMERA, m_fov, FAR, m_size.x / m_size.y, GR_PERSPECTIVE_HORIZONTAL);
}

// What lies higher comes later: none of it asks for the depth.
void Cards::Draw(const Card & card, bool isSelected) const {
    const auto draw = [](u32 count, const HGrModel * models) {
        GrModelsCaptureTransform(count, models);
        GrDeviceDrawModels(nullptr, count, models, 0);
    };
    const HGrModel picture = card.picture, rim = card.rim, glow = card.glow;
    if (picture) draw(1, &picture);
    if (rim) draw(1, &rim);
    if (glow && isSelected) draw(1, &glow);
    if (!card.label.IsEmpty()) draw(card.label.Count(), card.label.Data());
}

void Cards::Render() const {
    std::vector<const Card *> seen;
    for (const auto & card : m_cards)
        if (card->isSeen) seen.push_back(card.get());
    std::ranges::stable_sort(seen, {}, [](const Card * card) { return card->scale.value; });
    const GrSceneScope scope;
    LookAtTrack();
    GrDeviceClear(nullptr, DDI_CLEAR_DEPTH, 0);
    const Card * selected = m_selected < m_cards.size() ? m_cards[m_selected].get() : nullptr;
    for (const Card * card : seen) Draw(*card, card == selected);
}

// --- messages -------------------------------------------------------------------------------------------

void Cards::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgCreate::ID: OnCreate(msg.Data<FrameMsgCreate>().param); break;
    case FrameMsgDestroy::ID: m_cards.clear(); break;
    case FrameMsgSize::ID: Lay(msg.Data<FrameMsgSize>().size); break;
    case FrameMsgDecodedText::ID:
        for (const auto & card : m_cards)
            if (card->caption.OnText(msg.Data<FrameMsgDecodedText>())) BuildLabel(card.get());
        break;
    case FrameMsgLanguage::ID:
        for (const auto & card : m_cards) card->caption.OnLanguage(Id(), msg.Data<FrameMsgLanguage>());
        break;
    case FrameMsgTextStyle::ID: BuildLabels(); break;
    case FrameMsgBeforeRender::ID: Update(msg.Data<FrameMsgBeforeRender>().seconds); break;
    case FrameMsgRender::ID: return Render();
    case FrameMsgKeyDown::ID: OnKey(msg.Data<FrameMsgKeyDown>().key.key); break;
    case FrameMsgMouseDown::ID:
        if (msg.Data<FrameMsgMouseDown>().button == FRAME_BUTTON_LEFT) OnPress(msg.Data<FrameMsgMouseDown>());
        break;
    case FrameMsgMouseMove::ID: m_mouse = msg.Data<FrameMsgMouseMove>().point; break;
    }
    if (!IsDestroyed()) FrameCallBaseProc(msg);
}

void UiCardSelectProc(const FrameMsg & msg) { CtlInstanceProc<Cards>(msg); }

void UiCardSelectAdd(FrameId cards, bool isEnabled, HGrMaterial material, const FrameUvRect & texels) {
    CtlCall(cards, &Cards::Add, isEnabled, material, texels);
}
void UiCardSelectAddImage(FrameId cards, bool isEnabled, u32 file) {
    constexpr GrColorAdjustment PALE = {.saturation = 0.3f, .value = 0.8f};
    const HandleOwner<HGrTexture> texture = GrTextureCreateFromFile(
        FilePath(file), GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_ENABLE_MODIFICATION);
    if (!isEnabled) GrTextureAdjustColor(texture, PALE);
    const HandleOwner<HGrMaterial> material =
        FrameMaterialCreate(texture, GR_TEXOP_LOAD, GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V);
    UiCardSelectAdd(cards, isEnabled, material);
}
void UiCardSelectClear(FrameId cards) { CtlCall(cards, &Cards::Clear); }
void UiCardSelectEnable(FrameId cards, u32 card, bool isEnabled) {
    CtlCall(cards, &Cards::Enable, card, isEnabled);
}
void UiCardSelectSetMaterial(FrameId cards, u32 card, HGrMaterial material) {
    if (VERIFY(material)) CtlCall(cards, &Cards::SetMaterial, card, material);
}
void UiCardSelectSetLabel(FrameId cards, u32 card, const CodedChar * text, bool isUpright) {
    CtlCall(cards, &Cards::SetLabel, card, text, isUpright);
}
void UiCardSelectSelect(FrameId cards, u32 card) { CtlCall(cards, &Cards::Select, card); }
u32 UiCardSelectGetSelected(FrameId cards) { return CtlCall(cards, &Cards::Selected); }
bool UiCardSelectIsVisible(FrameId cards, u32 card) { return CtlCall(cards, &Cards::IsVisible, card); }
void UiCardSelectFadeIn(FrameId cards) { CtlCall(cards, &Cards::Begin); }
