// An overlay copies the mesh of the ground below it, slightly raised, and projects its textures onto that from above.
// As long as its position does not change, only the texture transforms are updated.
#include "engine/map/mapoverlay.h"
#include "base/rtl/list.h"
#include "base/rtl/owner.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/path/path.h"
#include "engine/map/props/props.h"
#include "engine/map/terrain/terrain.h"
#include "engine/model/collide/mdlcollide.h"
#include <cmath>

namespace {
constexpr f32 PI = 3.14159265f;

enum Shape : bool {
    RECTANGLE,
    CIRCLE,
};
struct Layer {
    HGrTexture texture;
    u32 flags;
    f32 params[MAP_OVERLAY_PARAMS];
};
constexpr f32 DEFAULT_PARAMS[MAP_OVERLAY_PARAMS] = {0.5f, 0, 0.5f, 0.1f, 0, 2, PI / 4};

class COverlay final : public CHandleObject {
public:
    static constexpr u32 KEY = HandleKey("ovrl");

    COverlay(const Rect2f & rect, Shape shape, u32 layerCount, const HGrTexture * textures,
             const u32 * flags);
    ~COverlay() override;

    void SetPosition(const MapPos & pos, const Coord2f & direction);
    void SetShape(const Rect2f & rect, Shape shape);
    void SetScale(f32 scale);
    void SetTexture(u32 layer, HGrTexture texture);
    void SetParam(const MapOverlayParam & param);
    HGrTexture GetTexture(u32 layer) const {
        return layer < m_layers.Count() ? m_layers[layer].texture : nullptr;
    }
    void Update(MapRecord * map, f64 seconds, bool needsGeometryUpdate, TArray<HGrModel> * models);

    TLink link;
    u32 color = 0xFFFFFFFF;  // ARGB
    bool isHidden = false;

private:
    void CreateMaterial();
    bool UpdateGeometry(MapRecord * map);
    void UpdateModel();
    void Animate(f64 seconds);
    void UpdateTexTransform(u32 index, f64 seconds);

    MapPos m_pos;
    Coord2f m_direction = {0, 1};
    Rect2f m_rect;  // relative to the position
    Shape m_shape;
    f32 m_radius;
    f32 m_scale = 1;
    bool m_isDirty = true;
    u32 m_geometryKey = 0;
    HGrGeoset m_geometry = nullptr;
    HGrMaterial m_material = nullptr;
    HGrModel m_model = nullptr;
    TArray<Layer> m_layers;
};
}  // namespace

struct MapOverlayList {
    TList<COverlay, &COverlay::link> overlays;
    f64 seconds = 0;
    bool needsGeometryUpdate = false;
};

COverlay::COverlay(const Rect2f & rect, Shape shape, u32 layerCount, const HGrTexture * textures,
                   const u32 * flags) {
    for (u32 i = 0; i < layerCount; ++i) {
        Layer layer = {.texture = textures[i] ? HandleDuplicate(textures[i]) : nullptr,
                       .flags = flags ? flags[i] : 0,
                       .params = {}};
        std::copy(std::begin(DEFAULT_PARAMS), std::end(DEFAULT_PARAMS), layer.params);
        m_layers.Add(layer);
    }
    SetShape(rect, shape);
    CreateMaterial();
}

COverlay::~COverlay() {
    for (HandleRec * handle : {static_cast<HandleRec *>(m_model), static_cast<HandleRec *>(m_material),
                               static_cast<HandleRec *>(m_geometry)})
        HandleCloseSafe(handle);
    for (const Layer & layer : m_layers) HandleCloseSafe(layer.texture);
}

void COverlay::CreateMaterial() {
    TArray<HGrTexture> textures;
    TArray<GrTexOp> ops;
    TArray<u32> flags;
    TArray<i32> coordinates, transforms;
    for (const Layer & layer : m_layers) {
        constexpr u32 TEXTURE_FLAGS = GR_TEXFLAG_TRANSFORM | GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V;
        constexpr u32 TINT_FLAGS =
            GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_CONSTANT_COLOR | GR_TEXFLAG_CONSTANT_ALPHA;
        constexpr i32 COORDS_FROM_POSITION = -1;
        transforms.Add(static_cast<i32>(textures.Add(layer.texture)));
        ops.Add(layer.flags & MAP_OVERLAY_DARKENS ? GR_TEXOP_MODULATE_INV : GR_TEXOP_BLEND_ALPHA);
        flags.Add(layer.flags & MAP_OVERLAY_TINTED ? TEXTURE_FLAGS | TINT_FLAGS : TEXTURE_FLAGS);
        coordinates.Add(COORDS_FROM_POSITION);
    }
    constexpr u32 SORT_GROUP = 4;
    const HGrMaterial previous =
        std::exchange(m_material, GrMaterialCreate(m_layers.Count(), textures.Data(), ops.Data(),
                                                   flags.Data(), coordinates.Data(), transforms.Data(),
                                                   GR_MATERIAL_NO_DEPTH_WRITE, SORT_GROUP));
    if (m_model) GrModelSetMaterial(m_model, m_material);
    HandleCloseSafe(previous);
}

// --- Changes ----------------------------------------------------------------------------------------

void COverlay::SetPosition(const MapPos & pos, const Coord2f & direction) {
    if (pos.x != m_pos.x || pos.y != m_pos.y || pos.plane != m_pos.plane || direction != m_direction)
        m_isDirty = true;
    m_pos = pos;
    m_direction = direction;
}

void COverlay::SetShape(const Rect2f & rect, Shape shape) {
    constexpr f32 MIN_SIZE = 1;
    m_rect = {rect.x0, rect.y0, MathMax(rect.x1, rect.x0 + MIN_SIZE), MathMax(rect.y1, rect.y0 + MIN_SIZE)};
    m_shape = shape;
    const f32 width = m_rect.x1 - m_rect.x0, height = m_rect.y1 - m_rect.y0;
    m_radius = (shape == CIRCLE ? width : std::hypot(width, height)) / 2;
    m_isDirty = true;
}

void COverlay::SetScale(f32 scale) {
    m_scale = 1 / scale;
    m_isDirty = true;
}

void COverlay::SetTexture(u32 layer, HGrTexture texture) {
    if (!VERIFY(layer < m_layers.Count())) return;
    const HGrTexture previous =
        std::exchange(m_layers[layer].texture, texture ? HandleDuplicate(texture) : nullptr);
    CreateMaterial();
    HandleCloseSafe(previous);
    m_isDirty = true;
}

void COverlay::SetParam(const MapOverlayParam & param) {
    if (!VERIFY(param.layer < m_layers.Count() && param.kind < MAP_OVERLAY_PARAMS)) return;
    if (VERIFY(std::isfinite(param.value))) m_layers[param.layer].params[param.kind] = param.value;
}

// --- Geometry ---------------------------------------------------------------------------------------

// Returns true if the geometry changed.
bool COverlay::UpdateGeometry(MapRecord * map) {
    const Coord2f centre = {m_pos.x, m_pos.y};
    u32 prop, layer;
    if (m_pos.plane) {
        if (!PathGetProp(map->path, m_pos.plane, &prop, &layer)) return false;
        const HandleOwner<HModel> model = PropsGetModel(map->props, prop);
        if (!model) return false;
        return ModelQueryGeometryCircle(model, {m_pos.x, m_pos.y, MapGetAltitude(m_pos, m_radius)}, layer + 1,
                                        m_radius, &m_geometry, &m_geometryKey);
    }
    if (m_shape == CIRCLE)
        return TrnQueryGeometryCircle(map->terrain, {centre, m_radius}, &m_geometry, &m_geometryKey);
    const auto toWorldCorner = [&](f32 x, f32 y) {
        return Coord2f{centre.x + m_direction.y * x + m_direction.x * y,
                       centre.y - m_direction.x * x + m_direction.y * y};
    };
    return TrnQueryGeometryQuad(map->terrain,
                                {toWorldCorner(m_rect.x0, m_rect.y0), toWorldCorner(m_rect.x0, m_rect.y1),
                                 toWorldCorner(m_rect.x1, m_rect.y1), toWorldCorner(m_rect.x1, m_rect.y0)},
                                &m_geometry, &m_geometryKey);
}

void COverlay::UpdateModel() {
    constexpr Coord3f ABOVE_SURFACE = {0, 0, -0.5f};
    if (m_model && m_geometry) return GrModelSetSubmodelGeoset(m_model, 0, m_geometry);
    HandleCloseSafe(std::exchange(m_model, nullptr));
    if (!m_geometry) return;
    m_model = GrModelCreate(m_geometry, m_material);
    const GrTransformScope<GR_TRANSFORM_MODEL> scope;
    GrTransformTranslate(GR_TRANSFORM_MODEL, ABOVE_SURFACE);
    GrModelSetTransform(m_model);
}

// --- Animation --------------------------------------------------------------------------------------

// Oscillates between 1 - depth and 1.
static f32 GetPulseFactor(f64 seconds, f32 depth, f32 phase, f32 frequency) {
    return 1 - static_cast<f32>(std::cos(2 * PI * frequency * (seconds + phase)) + 1) * depth / 2;
}

// Maps world positions to the texture.
void COverlay::UpdateTexTransform(u32 index, f64 seconds) {
    const Layer & layer = m_layers[index];
    const auto & params = layer.params;
    Coord2f rotation = m_direction;
    if (layer.flags & MAP_OVERLAY_SPINS) {
        const f64 angle = seconds * params[MAP_OVERLAY_SPIN_RATE];
        rotation = {static_cast<f32>(std::cos(angle)), static_cast<f32>(std::sin(angle))};
    }
    f32 scale = m_scale;
    if (layer.flags & MAP_OVERLAY_PULSES_SIZE)
        scale /= MathMax(0.01f,
                         GetPulseFactor(seconds, params[MAP_OVERLAY_SIZE_DEPTH],
                                        params[MAP_OVERLAY_SIZE_PHASE], params[MAP_OVERLAY_SIZE_FREQUENCY]));
    const f32 scaleX = scale / (m_rect.x1 - m_rect.x0), scaleY = scale / (m_rect.y1 - m_rect.y0);
    const f32 rows[3][4] = {{rotation.y, -rotation.x, 0, 0}, {rotation.x, rotation.y, 0, 0}, {0, 0, 1, 0}};
    const auto midpoint = [](f32 a, f32 b) { return a + (b - a) / 2; };
    const GrTransformScope<GR_TRANSFORM_TEXTURE> scope;
    GrTransformScaleTranslate(GR_TRANSFORM_TEXTURE, {scaleX, m_shape == CIRCLE ? scaleY : -scaleY, 1},
                              {0.5f, 0.5f, 0});
    GrTransformTranslate(GR_TRANSFORM_TEXTURE,
                         {-midpoint(m_rect.x0, m_rect.x1), -midpoint(m_rect.y0, m_rect.y1), 0});
    GrTransformMultiply(GR_TRANSFORM_TEXTURE, rows);
    GrTransformTranslate(GR_TRANSFORM_TEXTURE, {-m_pos.x, -m_pos.y, 0});
    GrTransformMultiplyInverseView(GR_TRANSFORM_TEXTURE);
    GrModelSetTexTransform(m_model, index);
}

void COverlay::Animate(f64 seconds) {
    f32 alpha = static_cast<f32>(color >> 24);
    for (u32 i = 0; i < m_layers.Count(); ++i) {
        const auto & params = m_layers[i].params;
        if (m_layers[i].flags & MAP_OVERLAY_PULSES_ALPHA)
            alpha = static_cast<f32>(color >> 24) * GetPulseFactor(seconds, params[MAP_OVERLAY_ALPHA_DEPTH],
                                                                   params[MAP_OVERLAY_ALPHA_PHASE],
                                                                   params[MAP_OVERLAY_ALPHA_FREQUENCY]);
        UpdateTexTransform(i, seconds);
    }
    const u32 alphaByte = static_cast<u32>(std::clamp(MathRoundToInt(alpha), 0, 255));
    GrModelSetColor(m_model, alphaByte << 24 | (color & 0xFFFFFF));
}

void COverlay::Update(MapRecord * map, f64 seconds, bool needsGeometryUpdate, TArray<HGrModel> * models) {
    if (isHidden || !(color >> 24)) return;
    if (std::exchange(m_isDirty, false) || needsGeometryUpdate)
        if (UpdateGeometry(map)) UpdateModel();
    if (!m_model) return;
    Animate(seconds);
    models->Add(m_model);
}

void MapOverlaysUpdate(MapRecord * map, f32 seconds, TArray<HGrModel> * models) {
    MapOverlayList * list = map->overlays;
    if (!list) return;
    list->seconds = list->overlays.IsEmpty() ? 0 : list->seconds + seconds;
    for (COverlay * overlay : list->overlays)
        overlay->Update(map, list->seconds, list->needsGeometryUpdate, models);
    list->needsGeometryUpdate = false;
}

void MapOverlaysInvalidate(MapRecord * map) {
    if (map->overlays) map->overlays->needsGeometryUpdate = true;
}

void MapOverlaysDestroy(MapRecord * map) {
    if (!map->overlays) return;
    // Overlays with open handles are only unlinked.
    delete std::exchange(map->overlays, nullptr);
}

// --- Interface --------------------------------------------------------------------------------------

static COverlay * GetObject(HMapOverlay overlay) { return HandleGetObject<COverlay>(overlay, COverlay::KEY); }

static HMapOverlay CreateOverlay(const Rect2f & rect, Shape shape, u32 layerCount,
                                 const HGrTexture * textures, const u32 * flags) {
    MapRecord * map = MapGetRecord();
    if (!VERIFY(map && layerCount && textures)) return nullptr;
    if (!map->overlays) map->overlays = new MapOverlayList;
    auto * overlay = new COverlay(rect, shape, layerCount, textures, flags);
    map->overlays->overlays.LinkTail(overlay);
    return HandleCreate<HMapOverlay>(overlay, COverlay::KEY);
}

static Rect2f CircleRect(f32 radius) { return {-radius, -radius, radius, radius}; }

HMapOverlay MapOverlayCreate(f32 radius, u32 layerCount, const HGrTexture * textures, const u32 * flags) {
    constexpr f32 MIN_RADIUS = 1;
    return CreateOverlay(CircleRect(MathMax(radius, MIN_RADIUS)), CIRCLE, layerCount, textures, flags);
}
HMapOverlay MapOverlayCreateRect(const Rect2f & rect, u32 layerCount, const HGrTexture * textures,
                                 const u32 * flags) {
    return VERIFY(!MathRectIsEmpty(rect)) ? CreateOverlay(rect, RECTANGLE, layerCount, textures, flags)
                                          : nullptr;
}

void MapOverlaySetPosition(HMapOverlay overlay, const MapPos & pos, const Coord2f & direction) {
    if (COverlay * object = GetObject(overlay)) object->SetPosition(pos, direction);
}
void MapOverlaySetRadius(HMapOverlay overlay, f32 radius) {
    if (COverlay * object = GetObject(overlay)) object->SetShape(CircleRect(radius), CIRCLE);
}
void MapOverlaySetRect(HMapOverlay overlay, const Rect2f & rect) {
    if (COverlay * object = GetObject(overlay)) object->SetShape(rect, RECTANGLE);
}
void MapOverlaySetScale(HMapOverlay overlay, f32 scale) {
    COverlay * object = GetObject(overlay);
    if (object && VERIFY(scale > 0 && scale <= 1)) object->SetScale(scale);
}
void MapOverlaySetColor(HMapOverlay overlay, u32 color) {
    if (COverlay * object = GetObject(overlay)) object->color = color;
}
void MapOverlaySetAlpha(HMapOverlay overlay, u32 alpha) {
    if (COverlay * object = GetObject(overlay))
        object->color = std::min(alpha, 255u) << 24 | (object->color & 0xFFFFFF);
}
void MapOverlaySetParams(HMapOverlay overlay, u32 count, const MapOverlayParam * params) {
    if (COverlay * object = GetObject(overlay))
        for (u32 i = 0; i < count; ++i) object->SetParam(params[i]);
}
void MapOverlaySetLayerTexture(HMapOverlay overlay, u32 layer, HGrTexture texture) {
    if (COverlay * object = GetObject(overlay)) object->SetTexture(layer, texture);
}
HGrTexture MapOverlayGetLayerTexture(HMapOverlay overlay, u32 layer) {
    const COverlay * object = GetObject(overlay);
    const HGrTexture texture = object ? object->GetTexture(layer) : nullptr;
    return texture ? HandleDuplicate(texture) : nullptr;
}
void MapOverlayShow(HMapOverlay overlay) {
    if (COverlay * object = GetObject(overlay)) object->isHidden = false;
}
void MapOverlayHide(HMapOverlay overlay) {
    if (COverlay * object = GetObject(overlay)) object->isHidden = true;
}
