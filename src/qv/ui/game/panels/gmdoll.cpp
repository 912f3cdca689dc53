#include "qv/ui/game/panels/gmdoll.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/ddi.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/model/grlight.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "qv/agentview/avkeys.h"
#include "qv/const/constchar.h"
#include "qv/guild/gldcli.h"
#include "qv/item/itcli.h"
#include "qv/ui/char/uicharmodel.h"
#include "qv/ui/char/uichsamples.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <cmath>
#include <optional>

namespace {

constexpr f32 PI = 3.1415927f, BODY_FOV = 0.9075712f;
constexpr Coord3f UP = {0, 0, -1};
constexpr u32 HIDE_COMPLETELY = ~0u;
struct CameraView {
    u32 attachKey;  // attach point that the camera looks at
    f32 offsetUp;   // from the attach point
    f32 fov;        // radians; 0: computed from the size of the model
    f32 eyeHeight = 0;
    bool showsBack = false;  // turns the attach point away from the camera
};
// By DollView.
constexpr CameraView VIEWS[DOLL_VIEW_BODY] = {
    {AV_ATTACH_CHEST, 8.7f, 0.22f},     {AV_ATTACH_CHEST, -13.5f, 0.51f, 0, true},
    {AV_ATTACH_HEAD, -9.5f, 0.53f},     {AV_ATTACH_HEAD, 0.1f, 0},
    {AV_ATTACH_HEAD, 0, 0.09f},         {AV_ATTACH_HEAD, 0.1f, 0.18f, -27.7f},
    {AV_ATTACH_GROUND, 34, BODY_FOV},   {AV_ATTACH_HAND_RIGHT, 3.7f, 0.42f},
    {AV_ATTACH_HAND_LEFT, 3.7f, 0.42f}, {AV_ATTACH_CHEST, 0, 0.33f},
    {AV_ATTACH_CHEST, -20, 0.5f},       {AV_ATTACH_HEAD, 0, 0.22f},
    {AV_ATTACH_FOOT_LEFT, 12, 0.4f},    {AV_ATTACH_HAND_LEFT, 0, 0.25f},
};
constexpr u32 VIEW_GROUND = 6;

struct CameraGoal {  // a View, computed for the current model
    Coord3f point;
    f32 fov;
    f32 eyeHeight;
    bool showsBack;
    f32 yaw;  // if it showsBack
};

struct Spring3 {
    Coord3f value, target;
    Coord3f velocity = {};

    void SnapToTarget() { value = target; }
    void Update(f32 seconds) {
        constexpr f32 SMOOTH_SECONDS = 0.25f;
        for (f32 Coord3f::* axis : {&Coord3f::x, &Coord3f::y, &Coord3f::z}) {
            MathSpring spring = {.smoothTime = SMOOTH_SECONDS,
                                 .value = value.*axis,
                                 .target = target.*axis,
                                 .velocity = velocity.*axis};
            MathSmoothDamp(&spring, seconds);
            value.*axis = spring.value;
            velocity.*axis = spring.velocity;
        }
    }
};

// Two layers of clouds that move in opposite directions, on a cylinder far behind the model.
class Background {
public:
    void CreateModel(bool fades);
    bool IsCreated() const { return m_model; }
    void SetColor(u32 color, DollTransition transition);
    void SetAlpha(f32 alpha) { m_alpha = alpha; }
    void DrawModel(FrameId frame, f32 seconds);

private:
    HandleOwner<HGrModel> m_model;
    f32 m_color[3] = {}, m_targetColor[3] = {};  // red, green, blue
    f32 m_alpha = 1;
    f32 m_scroll = 0;
};

void Background::CreateModel(bool fades) {
    constexpr u32 TEXTURE_FILES[] = {122669, 122670};
    constexpr f32 RADIUS = 184.36874f, HALF_HEIGHT = 131.26253f;
    constexpr u32 SEGMENTS = 32;
    HandleOwner<HGrTexture> textures[2];
    for (u32 i = 0; i < 2; ++i) textures[i] = GrTextureCreateFromFile(FilePath(TEXTURE_FILES[i]));
    const GrMaterialStage stages[] = {
        {.texArg = GR_STAGE_TEXTURE_COLOR | GR_STAGE_CONSTANT_COLOR_2 | GR_STAGE_CONSTANT_ALPHA,
         .texture = textures[0],
         .texColorOp = GR_TEXOP_MODULATE,
         .texAlphaOp = GR_TEXOP_LOAD,
         .texFlags = GR_TEXFLAG_TRANSFORM},
        {.texArg = GR_STAGE_TEXTURE_COLOR,
         .texture = textures[1],
         .texColorOp = GR_TEXOP_MODULATE_2X,
         .texAlphaOp = GR_TEXOP_KEEP,
         .texFlags = GR_TEXFLAG_TRANSFORM,
         .texTransform = 1}};
    const HandleOwner<HGrMaterial> material = GrMaterialCreateStages(
        stages, fades ? GR_TEXOP_BLEND_ALPHA : GR_TEXOP_LOAD,
        GR_MATERIAL_NO_FOG | GR_MATERIAL_NO_DEPTH_WRITE | GR_MATERIAL_DISABLE_CULLING, GR_SORT_DEFAULT);
    m_model = GrBuildCylinder({0, 0}, RADIUS, HALF_HEIGHT, -HALF_HEIGHT, SEGMENTS, material);
}

void Background::SetColor(u32 color, DollTransition transition) {
    for (u32 i = 0; i < 3; ++i) {
        m_targetColor[i] = static_cast<f32>(color >> (16 - 8 * i) & 255);
        if (transition == DOLL_IMMEDIATE) m_color[i] = m_targetColor[i];
    }
}

void Background::DrawModel(FrameId frame, f32 seconds) {
    constexpr f32 FAR_PLANE = 48000, FADE_SECONDS = 0.25f, SCROLL_SPEED = 0.1f, SCROLL_PERIOD = 4096;
    constexpr struct {
        f32 speed, scale;
    } LAYERS[] = {{0.4f, 6.141414f}, {-0.6f, 3.878788f}};
    const f32 step = std::min(seconds / FADE_SECONDS, 1.0f);
    u32 color = static_cast<u32>(m_alpha * 255) << 24;
    for (u32 i = 0; i < 3; ++i) {
        m_color[i] = std::lerp(m_color[i], m_targetColor[i], step);
        color |= static_cast<u32>(m_color[i]) << (16 - 8 * i);
    }
    m_scroll = std::fmod(m_scroll + seconds * SCROLL_SPEED, SCROLL_PERIOD);
    const HGrModel model = m_model;
    GrModelSetColor(model, color);
    GrTransformPush(GR_TRANSFORM_TEXTURE);
    for (u32 i = 0; i < ArrayLength(LAYERS); ++i) {
        GrTransformIdentity(GR_TRANSFORM_TEXTURE);
        GrTransformTranslate(GR_TRANSFORM_TEXTURE, {m_scroll * LAYERS[i].speed, 0, 0});
        GrTransformScaleUniform(GR_TRANSFORM_TEXTURE, LAYERS[i].scale);
        GrModelSetTexTransform(model, i);
    }
    GrTransformPop(GR_TRANSFORM_TEXTURE);
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    GrModelSetTransform(model);
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformLookAt(GR_TRANSFORM_VIEW, {0, 220.22021f, 0}, {0, 0, 0}, UP);
    FrameSetPerspective(frame, BODY_FOV, FAR_PLANE, GR_PERSPECTIVE_DIAGONAL);
    GrModelCaptureTransform(model);
    GrDeviceClear(GR_DEFAULT_DEVICE, DDI_CLEAR_DEPTH);
    GrDeviceDrawModels(GR_DEFAULT_DEVICE, 1, &model);
    GrDeviceEndSubFrame(GR_DEFAULT_DEVICE);
}

class CDoll final : public UiCtlInstance {
public:
    ~CDoll() noexcept override {}
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_VIEWPORT; }

    void SetAppearance(u32 appearance);
    void SetComposite(HComposite composite, bool scalesByBody);
    void SetHiddenParts(u32 mask);
    void SetItem(u32 item, u32 slot, u32 dye);
    void SetCostume(u32 composite, u32 material, u32 dye);
    void SetFlags(u32 mask, u32 flags);
    void SetTabard(const GuildTabard * tabard) {
        m_tabard = tabard ? std::optional(*tabard) : std::nullopt;
        ApplyColors();
    }
    void SetTeamColor(u32 color) {
        m_teamColor = color;
        ApplyColors();
    }
    void SetCamera(DollTurning turning, u32 view);
    void SetView(u32 view, DollTransition transition);
    void SetAlpha(f32 alpha) {
        m_opacity = std::clamp(alpha, 0.0f, 1.0f);
        m_background.SetAlpha(m_opacity);
    }
    void SetBackgroundColor(u32 color, DollTransition transition) {
        if (VERIFY(m_background.IsCreated())) m_background.SetColor(color, transition);
    }
    void PauseAnimation(f32 seconds) { m_pauseSeconds = seconds; }

private:
    void OnCreate(FrameParam) override;
    void OnMouseDown(const FrameMsgMouseDown & mouse) override;
    void OnMouseFocus(const FrameMsgMouseFocus & msg) override { Notify(HoverChanged{msg.hasFocus}); }
    void OnDrag(const FrameMsgMouseDrag & mouse);
    void OnWheel(const FrameMsgMouseWheel & mouse) { ZoomCamera(static_cast<f32>(mouse.wheel) * 0.001f); }
    void OnRender(const FrameMsgRender & msg) override;

    bool HasStyle(u32 style) const { return FrameTestStyles(Id(), style) != 0; }
    Coord3f GetBodyCenter() const { return {0, 0, HasStyle(DOLL_STYLE_SAME_HEIGHT) ? -34.0f : -40.12f}; }

    // --- model
    void BuildPlayerModel();
    void ApplyItems();
    void ScaleToCommonHeight();
    enum ItemChange : bool {
        BLENDED,
        IMMEDIATE
    };
    void ApplyItem(u32 slot, ItemChange change);
    void ApplyColors();
    void ApplyHiddenParts() {
        if (m_player && m_hiddenParts != HIDE_COMPLETELY) CpsSetPartMask(m_player, ~m_hiddenParts);
    }
    void CloseModel() {
        m_composite.Close();
        m_player.Close();
        m_model.Close();
        m_isLoaded = false;
    }

    // --- camera
    bool ComputeCameraGoal(u32 view, CameraGoal * goal);  // false: the model is not loaded yet
    void FollowZoomView();  // moves the camera between the complete body and m_zoomView, by m_zoom
    void ZoomCamera(f32 delta);
    void UpdateLights(f32 yaw) const;
    void DrawModel(const FrameMsgRender & msg, const Coord3f & eye);
    bool BeginSamples(const Rect2f & viewport);

    u32 m_appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, 1);
    HandleOwner<HComposite> m_composite;  // the displayed model
    // the same composite, if it was built from m_appearance; else null
    HandleOwner<HCompositePlayer> m_player;
    HandleOwner<HModel> m_model;
    u32 m_items[DOLL_SLOTS] = {};
    u32 m_dyes[DOLL_SLOTS] = {};
    u32 m_hiddenParts = 0;
    u32 m_flags = 0;
    u32 m_teamColor = 0;
    std::optional<GuildTabard> m_tabard;
    bool m_scalesByBody = false;
    bool m_isLoaded = false;

    Background m_background;  // only created with DOLL_STYLE_BACKGROUND
    HandleOwner<HGrLightZone> m_lightZone;
    HandleOwner<HGrLight> m_lights[2];
    TArray<HGrModel> m_visibleModels;
    UiCharSamples m_samples{UiCharSamples::TRANSPARENT};
    f32 m_opacity = 1;
    Spring3 m_cameraTarget = {};
    MathSpring m_fov = {0.25f, BODY_FOV, BODY_FOV, 0};
    MathSpring m_yaw = {0.25f, PI / 2, PI / 2, 0};
    MathSpring m_zoom = {0.5f, 0, 0, 0};  // 0: complete body, 1: m_zoomView
    u32 m_zoomView = DOLL_VIEW_BODY;      // DollView that the player can zoom to
    u32 m_currentView = DOLL_VIEW_BODY;
    u32 m_pendingView = DOLL_VIEW_BODY;  // set when the model is loaded
    DollTransition m_pendingTransition = DOLL_GRADUAL;
    f32 m_eyeHeight = 0;
    f32 m_pauseSeconds = 0;
    bool m_canTurn = true;
};

void CDoll::OnCreate(FrameParam) {
    m_lightZone = GrLightZoneCreate(GR_LIGHT_ZONE_EXCLUSIVE);
    for (auto & light : m_lights) light = GrLightCreateInZone(m_lightZone, GR_LIGHT_DIRECTIONAL, 0, 0);
    SetCamera(DOLL_TURNS, DOLL_VIEW_BODY);
    if (HasStyle(DOLL_STYLE_BACKGROUND)) m_background.CreateModel(HasStyle(DOLL_STYLE_FADING_BACKGROUND));
    m_cameraTarget.value = m_cameraTarget.target = GetBodyCenter();
    Handle<FrameMsgMouseDrag>(&CDoll::OnDrag);
    Handle<FrameMsgMouseWheel>(&CDoll::OnWheel);
}

// --- Model --------------------------------------------------------------------------------------------------

void CDoll::BuildPlayerModel() {
    if (m_composite) return;
    HModel model = nullptr;
    m_player = CpsCreatePlayer(m_appearance, {}, &model);
    m_model = model;
    if (!VERIFY(m_player && m_model)) return CloseModel();
    m_composite = HandleDuplicate<HComposite>(m_player);
    ApplyColors();
    ApplyHiddenParts();
    ApplyItems();
}

void CDoll::ApplyColors() {
    if (!m_player) return;
    if (m_flags & DOLL_FLAG_OWN_COLORS || (!m_tabard && !m_teamColor))
        CpsClearTabard(m_player);
    else
        CpsSetTabard(m_player, m_tabard ? &*m_tabard : nullptr, m_teamColor);
}

void CDoll::ApplyItems() {
    for (u32 slot = 0; slot < DOLL_SLOTS; ++slot) ApplyItem(slot, BLENDED);
    ScaleToCommonHeight();
    ApplyItem(0, IMMEDIATE);
}

void CDoll::ScaleToCommonHeight() {
    constexpr f32 HEIGHT = 72;
    if (!HasStyle(DOLL_STYLE_SAME_HEIGHT) || !m_model) return;
    const ModelCylinder bounds = ModelGetAxisBounds(m_model, m_scalesByBody);
    if (bounds.top != bounds.bottom) ModelSetScale(m_model, HEIGHT / std::abs(bounds.top - bounds.bottom));
}

void CDoll::ApplyItem(u32 slot, ItemChange change) {
    if (!m_composite || HasStyle(DOLL_STYLE_NO_ITEMS) || (!m_player && slot > CPS_SLOT_OFF_HAND)) return;
    UiCharModelSetSlot(m_composite, m_model, m_items, m_dyes, slot,
                       (m_flags >> 1 & UI_CHAR_MODEL_NO_HEAD) |  // set by DOLL_FLAG_HIDE_HEAD
                           (change == IMMEDIATE ? UI_CHAR_MODEL_NO_BLEND : 0) |
                           (m_flags & DOLL_FLAG_HIDE_COSTUME ? UI_CHAR_MODEL_NO_COSTUME : 0) |
                           (m_flags & DOLL_FLAG_HIDE_COSTUME_HEAD ? UI_CHAR_MODEL_NO_COSTUME_HEAD : 0));
}

void CDoll::SetAppearance(u32 appearance) {
    const u32 changedBits = std::exchange(m_appearance, appearance) ^ appearance;
    if (m_composite && !m_player) return;
    if (m_player && !CpsUpdateAppearance(m_player, m_appearance)) CloseModel();
    BuildPlayerModel();
    if (changedBits & CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HEIGHT, ~0u) &&
        m_zoomView != DOLL_VIEW_BODY) {
        FollowZoomView();
        m_cameraTarget.SnapToTarget();
    }
}

void CDoll::SetHiddenParts(u32 mask) {
    m_hiddenParts = mask;
    if (m_composite && !m_player) return;
    BuildPlayerModel();
    ApplyHiddenParts();
}

void CDoll::SetComposite(HComposite composite, bool scalesByBody) {
    const bool hadComposite = m_composite && !m_player;
    if (!composite && !hadComposite) return;
    CloseModel();
    m_scalesByBody = scalesByBody;
    if (!composite) return BuildPlayerModel();
    m_composite = HandleDuplicate(composite);
    m_model = CpsGetModel(composite);
    ApplyItems();
}

void CDoll::SetItem(u32 item, u32 slot, u32 dye) {
    if (!VERIFY(slot < DOLL_SLOTS) || HasStyle(DOLL_STYLE_NO_ITEMS)) return;
    m_items[slot] = item;
    m_dyes[slot] = dye;
    if (!m_composite) return BuildPlayerModel();
    ApplyItem(slot, BLENDED);
}

void CDoll::SetCostume(u32 composite, u32 material, u32 dye) {
    if (composite >= CPS_COMPOSITES) return;
    BuildPlayerModel();
    if (m_player) CpsSetItem(m_player, composite, dye, material ? material : CPS_MATERIAL_DEFAULT);
}

void CDoll::SetFlags(u32 mask, u32 flags) {
    const u32 changedFlags = m_flags ^ ((m_flags & ~mask) | flags);
    m_flags ^= changedFlags;
    if (changedFlags & DOLL_FLAG_OWN_COLORS) ApplyColors();
    if (changedFlags & DOLL_FLAG_HIDE_HEAD) ApplyItem(CPS_SLOT_HEAD, BLENDED);
    if (changedFlags & DOLL_FLAG_HIDE_COSTUME) ApplyItem(CPS_SLOT_COSTUME, BLENDED);
    if (changedFlags & DOLL_FLAG_HIDE_COSTUME_HEAD) ApplyItem(CPS_SLOT_COSTUME_HEAD, BLENDED);
}

// --- Camera -------------------------------------------------------------------------------------------------

bool CDoll::ComputeCameraGoal(u32 view, CameraGoal * goal) {
    constexpr f32 EYE_DISTANCE = 110, MIN_FOV = 0.17453294f, VISIBLE_FRACTION = 0.7f;
    constexpr u32 DEFAULT_FRAMING = 0, BODY_CYLINDER = 1;
    if (!m_model || view >= DOLL_VIEW_BODY || !ModelIsLoaded(m_model)) return false;
    if (!ModelHasPose(m_model)) ModelAnimate(m_model, 0);
    const CameraView & viewData = VIEWS[view];
    f32 radius = 0;
    static TArray<Coord3f> points, directions;  // static, to avoid allocations in each frame
    points.Clear();
    directions.Clear();
    ModelGetAttachPoints(m_model, viewData.attachKey, &points, &directions);
    if (points.IsEmpty()) points.Add({0, 0, 0});
    if (directions.IsEmpty()) directions.Add({0, 1, 0});
    *goal = {points[0], viewData.fov, viewData.eyeHeight, viewData.showsBack, m_yaw.value};
    goal->point.z -= viewData.offsetUp;
    const bool isCreature = ModelGetFramingPoint(m_model, DEFAULT_FRAMING, &goal->point, &radius);
    if (viewData.showsBack) {
        const f32 yaw = std::atan2(-directions[0].y, -directions[0].x);
        goal->yaw = m_yaw.value + std::remainder(yaw - m_yaw.value, 2 * PI);
    }
    if (!viewData.fov) {
        const f32 scale = ModelGetScale(m_model);
        const f32 halfHeight =
            isCreature ? scale * radius
                       : std::abs(-ModelGetAxisBounds(m_model, BODY_CYLINDER).top * scale - points[0].z) *
                             VISIBLE_FRACTION;
        goal->fov = std::max(MIN_FOV, 2 * std::atan2(halfHeight, EYE_DISTANCE));
    }
    return true;
}

void CDoll::SetView(u32 view, DollTransition transition) {
    constexpr f32 MIN_ZOOMED_IN = 0.9f;
    CameraGoal goal;
    if (!ComputeCameraGoal(view, &goal)) {
        m_pendingView = view;
        m_pendingTransition = transition;
        return;
    }
    m_pendingView = DOLL_VIEW_BODY;
    m_currentView = view;
    m_eyeHeight = goal.eyeHeight;
    if (view == VIEW_GROUND && m_zoomView != DOLL_VIEW_BODY) {
        if (m_zoom.target > MIN_ZOOMED_IN) m_zoom.target = 0;
    } else {
        m_zoom.target = view == m_zoomView;
        m_cameraTarget.target = goal.point;
        m_fov.target = goal.fov;
    }
    if (goal.showsBack) m_yaw.target = goal.yaw;
    if (transition == DOLL_GRADUAL) return;
    m_cameraTarget.SnapToTarget();
    for (MathSpring * spring : {&m_fov, &m_yaw, &m_zoom}) spring->value = spring->target;
}

void CDoll::FollowZoomView() {
    CameraGoal goal;
    const Coord3f bodyCenter = GetBodyCenter();
    if (!ComputeCameraGoal(m_zoomView, &goal))
        goal = {.point = m_cameraTarget.value,
                .fov = m_fov.value,
                .eyeHeight = m_eyeHeight,
                .showsBack = false,
                .yaw = 0};
    const f32 zoom = m_zoom.value;
    m_fov.value = m_fov.target = std::lerp(BODY_FOV, goal.fov, zoom);
    m_cameraTarget.target = {std::lerp(bodyCenter.x, goal.point.x, zoom),
                             std::lerp(bodyCenter.y, goal.point.y, zoom),
                             std::lerp(bodyCenter.z, goal.point.z, zoom)};
    m_cameraTarget.SnapToTarget();
}

void CDoll::ZoomCamera(f32 delta) {
    if (m_zoomView == DOLL_VIEW_BODY) return;
    m_zoom.value = m_zoom.target = std::clamp(m_zoom.value + 2 * delta, 0.0f, 1.0f);
    FollowZoomView();
}

void CDoll::SetCamera(DollTurning turning, u32 view) {
    constexpr u32 TURN_CURSOR_FILE = 122693;
    constexpr Coord2i HOTSPOT = {16, 16};
    m_canTurn = turning != DOLL_FIXED;
    m_zoomView = std::min<u32>(view, DOLL_VIEW_BODY);
    FrameMouseBits mouse = FRAME_MOUSE_LEFT | FRAME_MOUSE_HOVER;
    if (m_canTurn) mouse = mouse | FRAME_MOUSE_RIGHT;
    if (m_zoomView != DOLL_VIEW_BODY) mouse = mouse | FRAME_MOUSE_MIDDLE | FRAME_MOUSE_WHEEL;
    FrameSetMouseFlags(Id(), mouse, FRAME_MOUSE_ALL);
    if (turning == DOLL_TURNS_WITH_CURSOR)
        FrameSetCursorFile(Id(), FilePath(TURN_CURSOR_FILE), HOTSPOT);
    else
        FrameSetCursor(Id(), FRAME_CURSOR_ARROW);
}

void CDoll::OnMouseDown(const FrameMsgMouseDown & mouse) {
    if (m_canTurn && mouse.button < FRAME_BUTTONS) EventCaptureMouse(mouse.button);
    Notify(MousePressed{mouse});
}

void CDoll::OnDrag(const FrameMsgMouseDrag & mouse) {
    constexpr f32 RADIANS_PER_PIXEL = 0.002f, ZOOM_PER_PIXEL = 0.001f;
    if (!(mouse.buttons & FRAME_MOUSE_MIDDLE)) {
        m_yaw.value -= mouse.point.x * RADIANS_PER_PIXEL;
        m_yaw.target = m_yaw.value;
    }
    ZoomCamera(mouse.point.y * ZOOM_PER_PIXEL);
}

// Directional lights from beside the camera.
void CDoll::UpdateLights(f32 yaw) const {
    struct {
        u32 color;
        f32 intensity;
        u32 secondaryColor;
        f32 heading, pitch;
    } constexpr LIGHTS[] = {{0xFFD1A486, 0.347f, 0xFF626270, 0.25386599f, 0.50773197f},
                            {0xFF7DCDFF, 0.323232f, 0xFF000000, 0, 0}};
    for (u32 i = 0; i < ArrayLength(LIGHTS); ++i) {
        const f32 heading = yaw + LIGHTS[i].heading, horizontal = std::cos(LIGHTS[i].pitch);
        GrLightSetColor(m_lights[i], LIGHTS[i].color, LIGHTS[i].intensity * 1.5f);
        GrLightSetColorSecondary(m_lights[i], LIGHTS[i].secondaryColor, 1);
        GrLightSetDirection(
            m_lights[i],
            {-std::cos(heading) * horizontal, -std::sin(heading) * horizontal, std::sin(LIGHTS[i].pitch)},
            GR_WORLD_SPACE);
    }
}

// Returns false if the device cannot render into textures, or already does.
bool CDoll::BeginSamples(const Rect2f & viewport) {
    if (GrDeviceGetRenderTarget(GR_DEFAULT_DEVICE)) return false;
    const u32 width = GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CX),
              height = GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CY);
    const auto toPixels = [](f32 begin, f32 end, u32 screenSize) {
        const f32 pixels = static_cast<f32>(screenSize);
        return std::max(1u, static_cast<u32>(std::lrint(end * pixels) - std::lrint(begin * pixels)));
    };
    if (!m_samples.SetSize(
            {toPixels(viewport.x0, viewport.x1, width), toPixels(viewport.y0, viewport.y1, height)}))
        return false;
    m_samples.Begin();
    return true;
}

void CDoll::DrawModel(const FrameMsgRender & msg, const Coord3f & eye) {
    constexpr f32 FAR_PLANE = 250;
    const GrSceneScope scope;
    GrDevicePushFog(GR_DEFAULT_DEVICE);
    // no fog and no haze
    GrDeviceSetFog(GR_DEFAULT_DEVICE, 0, 0, 0);
    GrDeviceSetHaze(GR_DEFAULT_DEVICE, 0, 0);
    if (m_background.IsCreated() && !GrDeviceGetRenderTarget(GR_DEFAULT_DEVICE))
        m_background.DrawModel(Id(), msg.seconds);
    const bool hasSamples = BeginSamples(msg.viewport);
    ModelSetAlpha(m_model, hasSamples ? 255 : static_cast<u32>(m_opacity * 255));
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformLookAt(GR_TRANSFORM_VIEW, eye, m_cameraTarget.value, UP);
    FrameSetPerspective(Id(), m_fov.value, FAR_PLANE, GR_PERSPECTIVE_DIAGONAL);
    ModelViewPush();
    ModelViewSet(eye, MathNormalizeCopy(MathSub3(m_cameraTarget.value, eye)));
    const Coord3f wind = ModelSetWind({});  // no wind in the interface
    m_visibleModels.Clear();
    if (m_hiddenParts != HIDE_COMPLETELY)
        ModelAnimate(m_model, m_pauseSeconds > 0 ? 0 : msg.seconds, &m_visibleModels);
    m_pauseSeconds = std::max(0.0f, m_pauseSeconds - msg.seconds);
    ModelViewPop();
    ModelSetWind(wind);
    if (!m_visibleModels.IsEmpty()) {
        GrModelsCaptureTransform(m_visibleModels.Count(), m_visibleModels.Data());
        GrModelSetLightZone(m_visibleModels.Count(), m_visibleModels.Data(), m_lightZone);
    }
    if (!hasSamples) GrDeviceClear(GR_DEFAULT_DEVICE, DDI_CLEAR_DEPTH);
    GrDeviceDrawModels(GR_DEFAULT_DEVICE, m_visibleModels.Count(), m_visibleModels.Data());
    GrDeviceEndSubFrame(GR_DEFAULT_DEVICE);
    if (hasSamples) m_samples.DrawTo(nullptr, msg.viewport, m_opacity);
    GrDevicePopFog(GR_DEFAULT_DEVICE);
}

void CDoll::OnRender(const FrameMsgRender & msg) {
    constexpr f32 BODY_DISTANCE = 109.18008f, BODY_EYE_HEIGHT = -13.405627f, VIEW_DISTANCE = 110;
    if (!m_model) return;
    for (MathSpring * spring : {&m_fov, &m_yaw, &m_zoom}) MathSmoothDamp(spring, msg.seconds);
    m_cameraTarget.Update(msg.seconds);
    if (!m_isLoaded && ModelIsLoaded(m_model)) {
        m_isLoaded = true;
        ScaleToCommonHeight();  // the height is only known now
        if (m_pendingView != DOLL_VIEW_BODY) SetView(m_pendingView, m_pendingTransition);
    }
    CameraGoal goal;
    const bool isPortrait = m_currentView == DOLL_VIEW_HEAD || m_currentView == DOLL_VIEW_FITTED;
    if (m_zoomView != DOLL_VIEW_BODY)
        FollowZoomView();
    else if (isPortrait && ComputeCameraGoal(m_currentView, &goal)) {  // follows the animated head
        m_cameraTarget.target = goal.point;
        m_cameraTarget.SnapToTarget();
    }
    const f32 zoom = m_zoom.value, distance = std::lerp(BODY_DISTANCE, VIEW_DISTANCE, zoom);
    UpdateLights(m_yaw.value);
    DrawModel(msg, {m_cameraTarget.value.x + std::cos(m_yaw.value) * distance,
                    m_cameraTarget.value.y + std::sin(m_yaw.value) * distance,
                    m_cameraTarget.value.z + std::lerp(BODY_EYE_HEIGHT, m_eyeHeight, zoom)});
}

}  // namespace

void GmDollProc(const FrameMsg & msg) { UiCtlInstanceProc<CDoll>(msg); }

void GmDollSetAppearance(FrameId doll, u32 appearance) { CtlCall(doll, &CDoll::SetAppearance, appearance); }
void GmDollSetComposite(FrameId doll, HComposite composite, bool scalesByBody) {
    CtlCall(doll, &CDoll::SetComposite, composite, scalesByBody);
}
void GmDollSetHiddenParts(FrameId doll, u32 mask) { CtlCall(doll, &CDoll::SetHiddenParts, mask); }
void GmDollSetItem(FrameId doll, u32 item, u32 slot, u32 dye) {
    CtlCall(doll, &CDoll::SetItem, item, slot, dye);
}
void GmDollSetCostume(FrameId doll, u32 composite, u32 material, u32 dye) {
    CtlCall(doll, &CDoll::SetCostume, composite, material, dye);
}
void GmDollSetTabard(FrameId doll, const GuildTabard * tabard) { CtlCall(doll, &CDoll::SetTabard, tabard); }
void GmDollSetTeamColor(FrameId doll, u32 color) { CtlCall(doll, &CDoll::SetTeamColor, color); }
void GmDollSetFlags(FrameId doll, u32 mask, u32 flags) { CtlCall(doll, &CDoll::SetFlags, mask, flags); }
void GmDollSetCamera(FrameId doll, DollTurning turning, u32 view) {
    CtlCall(doll, &CDoll::SetCamera, turning, view);
}
void GmDollSetView(FrameId doll, u32 view, DollTransition transition) {
    CtlCall(doll, &CDoll::SetView, view, transition);
}
void GmDollSetAlpha(FrameId doll, f32 alpha) { CtlCall(doll, &CDoll::SetAlpha, alpha); }
void GmDollSetBackgroundColor(FrameId doll, u32 color, DollTransition transition) {
    CtlCall(doll, &CDoll::SetBackgroundColor, color, transition);
}
void GmDollPause(FrameId doll, f32 seconds) { CtlCall(doll, &CDoll::PauseAnimation, seconds); }
