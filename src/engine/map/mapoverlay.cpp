// An overlay takes the ground under it as a mesh of its own, a little higher, and lays its textures over that from above.
// While it stands still only the textures move.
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

struct Layer {
    HGrTexture texture;
    u32 flags;
    f32 params[MAP_OVERLAY_PARAMS];
};
constexpr f32 DEFAULT_PARAMS[MAP_OVERLAY_PARAMS] = {0.5f, 0, 0.5f, 0.1f, 0, 2, PI / 4};

class COverlay final : public CHandleObject {
public:
    static constexpr u32 KEY = HandleKey("ovrl");

    COverlay(const Rect2f & rect, bool isCircle, u32 layerCount, const HGrTexture * textures,
             const u32 * flags);
    ~COverlay() override;

    void SetPosition(const MapPos & pos, const Coord2f & direction);
    void SetShape(const Rect2f & rect, bool isCircle);
    void SetScale(f32 scale);
    void SetTexture(u32 layer, HGrTexture texture);
    void SetParam(const MapOverlayParam & param);
    HGrTexture GetTexture(u32 layer) const {
        return layer < m_layers.Count() ? m_layers[layer].texture : nullptr;
    }
    void Update(MapRecord * map, f64 clock, bool isForced, TArray<HGrModel> * models);

    TLink link;
    u32 color = 0xFFFFFFFF;  // ARGB
    bool isHidden = false;

private:
    void MakeMaterial();
    bool QueryGround(MapRecord * map);
    void MakeModel();
    void Animate(f64 clock);
    void MoveTexture(u32 index, f64 clock);

    MapPos m_pos;
    Coord2f m_direction = {0, 1};
    Rect2f m_rect;  // around the position
    bool m_isCircle;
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
    f64 clock = 0;
    bool isForced = false;
};

COverlay::COverlay(const Rect2f & rect, bool isCircle, u32 layerCount, const HGrTexture * textures,
                   const u32 * flags) {
    for (u32 i = 0; i < layerCount; ++i) {
        Layer layer = {textures[i] ? HandleDuplicate(textures[i]) : nullptr, flags ? flags[i] : 0, {}};
        std::copy(std::begin(DEFAULT_PARAMS), std::end(DEFAULT_PARAMS), layer.params);
        m_layers.Add(layer);
    }
    SetShape(rect, isCircle);
    MakeMaterial();
}

COverlay::~COverlay() {
    for (HandleRec * each : {static_cast<HandleRec *>(m_model), static_cast<HandleRec *>(m_material),
                             static_cast<HandleRec *>(m_geometry)})
        HandleCloseSafe(each);
    for (const Layer & layer : m_layers) HandleCloseSafe(layer.texture);
}

void COverlay::MakeMaterial() {
    TArray<HGrTexture> textures;
    TArray<GrTexOp> ops;
    TArray<u32> flags;
    TArray<i32> coordinates, transforms;
    for (const Layer & layer : m_layers) {
        constexpr u32 FLAGS = GR_TEXFLAG_TRANSFORM | GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V;
        constexpr u32 TINT = GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_CONSTANT_COLOR | GR_TEXFLAG_CONSTANT_ALPHA;
        constexpr i32 FROM_PLACE = -1;
        transforms.Add(static_cast<i32>(textures.Add(layer.texture)));
        ops.Add(layer.flags & MAP_OVERLAY_DARKENS ? GR_TEXOP_MODULATE_INV : GR_TEXOP_BLEND_ALPHA);
        flags.Add(layer.flags & MAP_OVERLAY_TINTED ? FLAGS | TINT : FLAGS);
        coordinates.Add(FROM_PLACE);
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

void COverlay::SetShape(const Rect2f & rect, bool isCircle) {
    constexpr f32 LEAST = 1;
    m_rect = {rect.x0, rect.y0, MathMax(rect.x1, rect.x0 + LEAST), MathMax(rect.y1, rect.y0 + LEAST)};
    m_isCircle = isCircle;
    const f32 width = m_rect.x1 - m_rect.x0, height = m_rect.y1 - m_rect.y0;
    m_radius = (isCircle ? width : std::hypot(width, height)) / 2;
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
    MakeMaterial();
    HandleCloseSafe(previous);
    m_isDirty = true;
}

void COverlay::SetParam(const MapOverlayParam & param) {
    if (!VERIFY(param.layer < m_layers.Count() && param.kind < MAP_OVERLAY_PARAMS)) return;
    if (VERIFY(std::isfinite(param.value))) m_layers[param.layer].params[param.kind] = param.value;
}

// --- The ground under it ----------------------------------------------------------------------------

// True when it is another one than before.
bool COverlay::QueryGround(MapRecord * map) {
    const Coord2f centre = {m_pos.x, m_pos.y};
    u32 prop, layer;
    if (m_pos.plane) {
        if (!PathGetProp(map->path, m_pos.plane, &prop, &layer)) return false;
        const HandleOwner<HModel> model = PropsGetModel(map->props, prop);
        if (!model) return false;
        return ModelQueryGeometryCircle(model, {m_pos.x, m_pos.y, MapGetAltitude(m_pos, m_radius)}, layer + 1,
                                        m_radius, &m_geometry, &m_geometryKey);
    }
    if (m_isCircle)
        return TrnQueryGeometryCircle(map->terrain, {centre, m_radius}, &m_geometry, &m_geometryKey);
    const auto corner = [&](f32 x, f32 y) {
        return Coord2f{centre.x + m_direction.y * x + m_direction.x * y,
                       centre.y - m_direction.x * x + m_direction.y * y};
    };
    return TrnQueryGeometryQuad(map->terrain,
                                {corner(m_rect.x0, m_rect.y0), corner(m_rect.x0, m_rect.y1),
                                 corner(m_rect.x1, m_rect.y1), corner(m_rect.x1, m_rect.y0)},
                                &m_geometry, &m_geometryKey);
}

void COverlay::MakeModel() {
    constexpr Coord3f ABOVE = {0, 0, -0.5f};
    if (m_model && m_geometry) return GrModelSetSubmodelGeoset(m_model, 0, m_geometry);
    HandleCloseSafe(std::exchange(m_model, nullptr));
    if (!m_geometry) return;
    m_model = GrModelCreate(m_geometry, m_material);
    const GrTransformScope<GR_TRANSFORM_MODEL> scope;
    GrTransformTranslate(GR_TRANSFORM_MODEL, ABOVE);
    GrModelSetTransform(m_model, 0);
}

// --- Movement ---------------------------------------------------------------------------------------

// From 1 down by the depth and back, so many times a second.
static f32 Pulse(f64 seconds, f32 depth, f32 phase, f32 frequency) {
    return 1 - static_cast<f32>(std::cos(2 * PI * frequency * (seconds + phase)) + 1) * depth / 2;
}

// From the place of a corner in the world to the texture.
void COverlay::MoveTexture(u32 index, f64 clock) {
    const Layer & layer = m_layers[index];
    const auto & params = layer.params;
    Coord2f turn = m_direction;
    if (layer.flags & MAP_OVERLAY_SPINS) {
        const f64 angle = clock * params[MAP_OVERLAY_SPIN_RATE];
        turn = {static_cast<f32>(std::cos(angle)), static_cast<f32>(std::sin(angle))};
    }
    f32 scale = m_scale;
    if (layer.flags & MAP_OVERLAY_PULSES_SIZE)
        scale /= MathMax(0.01f, Pulse(clock, params[MAP_OVERLAY_SIZE_DEPTH], params[MAP_OVERLAY_SIZE_PHASE],
                                      params[MAP_OVERLAY_SIZE_FREQUENCY]));
    const f32 scaleX = scale / (m_rect.x1 - m_rect.x0), scaleY = scale / (m_rect.y1 - m_rect.y0);
    const f32 rows[3][4] = {{turn.y, -turn.x, 0, 0}, {turn.x, turn.y, 0, 0}, {0, 0, 1, 0}};
    const auto middle = [](f32 a, f32 b) { return a + (b - a) / 2; };
    const GrTransformScope<GR_TRANSFORM_TEXTURE> scope;
    GrTransformScaleTranslate(GR_TRANSFORM_TEXTURE, {scaleX, m_isCircle ? scaleY : -scaleY, 1},
                              {0.5f, 0.5f, 0});
    GrTransformTranslate(GR_TRANSFORM_TEXTURE,
                         {-middle(m_rect.x0, m_rect.x1), -middle(m_rect.y0, m_rect.y1), 0});
    GrTransformMultiply(GR_TRANSFORM_TEXTURE, rows);
    GrTransformTranslate(GR_TRANSFORM_TEXTURE, {-m_pos.x, -m_pos.y, 0});
    GrTransformMultiplyInverseView(GR_TRANSFORM_TEXTURE);
    GrModelSetTexTransform(m_model, index);
}

void COverlay::Animate(f64 clock) {
    f32 alpha = static_cast<f32>(color >> 24);
    for (u32 i = 0; i < m_layers.Count(); ++i) {
        const auto & params = m_layers[i].params;
        if (m_layers[i].flags & MAP_OVERLAY_PULSES_ALPHA)
            alpha = static_cast<f32>(color >> 24) * Pulse(clock, params[MAP_OVERLAY_ALPHA_DEPTH],
                                                          params[MAP_OVERLAY_ALPHA_PHASE],
                                                          params[MAP_OVERLAY_ALPHA_FREQUENCY]);
        MoveTexture(i, clock);
    }
    const u32 byte = static_cast<u32>(std::clamp(MathRoundToInt(alpha), 0, 255));
    GrModelSetColor(m_model, byte << 24 | (color & 0xFFFFFF));
}

void COverlay::Update(MapRecord * map, f64 clock, bool isForced, TArray<HGrModel> * models) {
    if (isHidden || !(color >> 24)) return;
    if (std::exchange(m_isDirty, false) || isForced)
        if (QueryGround(map)) MakeModel();
    if (!m_model) return;
    Animate(clock);
    models->Add(m_model);
}

void MapOverlaysUpdate(MapRecord * map, f32 seconds, TArray<HGrModel> * models) {
    MapOverlayList * list = map->overlays;
    if (!list) return;
    list->clock = list->overlays.IsEmpty() ? 0 : list->clock + seconds;
    for (COverlay * each : list->overlays) each->Update(map, list->clock, list->isForced, models);
    list->isForced = false;
}

void MapOverlaysInvalidate(MapRecord * map) {
    if (map->overlays) map->overlays->isForced = true;
}

void MapOverlaysDestroy(MapRecord * map) {
    if (!map->overlays) return;
    // The list lets those go that somebody still holds.
    delete std::exchange(map->overlays, nullptr);
}

// --- The calls --------------------------------------------------------------------------------------

static COverlay * Find(HMapOverlay overlay) { return HandleGetObject<COverlay>(overlay, COverlay::KEY); }

static HMapOverlay Create(const Rect2f & rect, bool isCircle, u32 layerCount, const HGrTexture * textures,
                          const u32 * flags) {
    MapRecord * map = MapGetRecord();
    if (!VERIFY(map && layerCount && textures)) return nullptr;
    if (!map->overlays) map->overlays = new MapOverlayList;
    auto * overlay = new COverlay(rect, isCircle, layerCount, textures, flags);
    map->overlays->overlays.LinkTail(overlay);
    return HandleCreate<HMapOverlay>(overlay, COverlay::KEY);
}

static Rect2f CircleRect(f32 radius) { return {-radius, -radius, radius, radius}; }

HMapOverlay MapOverlayCreate(f32 radius, u32 layerCount, const HGrTexture * textures, const u32 * flags) {
    constexpr f32 LEAST_RADIUS = 1;
    return Create(CircleRect(MathMax(radius, LEAST_RADIUS)), true, layerCount, textures, flags);
}
HMapOverlay MapOverlayCreateRect(const Rect2f & rect, u32 layerCount, const HGrTexture * textures,
                                 const u32 * flags) {
    return VERIFY(!MathRectIsEmpty(rect)) ? Create(rect, false, layerCount, textures, flags) : nullptr;
}

void MapOverlaySetPosition(HMapOverlay overlay, const MapPos & pos, const Coord2f & direction) {
    if (COverlay * found = Find(overlay)) found->SetPosition(pos, direction);
}
void MapOverlaySetRadius(HMapOverlay overlay, f32 radius) {
    if (COverlay * found = Find(overlay)) found->SetShape(CircleRect(radius), true);
}
void MapOverlaySetRect(HMapOverlay overlay, const Rect2f & rect) {
    if (COverlay * found = Find(overlay)) found->SetShape(rect, false);
}
void MapOverlaySetScale(HMapOverlay overlay, f32 scale) {
    COverlay * found = Find(overlay);
    if (found && VERIFY(scale > 0 && scale <= 1)) found->SetScale(scale);
}
void MapOverlaySetColor(HMapOverlay overlay, u32 color) {
    if (COverlay * found = Find(overlay)) found->color = color;
}
void MapOverlaySetAlpha(HMapOverlay overlay, u32 alpha) {
    if (COverlay * found = Find(overlay))
        found->color = std::min(alpha, 255u) << 24 | (found->color & 0xFFFFFF);
}
void MapOverlaySetParams(HMapOverlay overlay, u32 count, const MapOverlayParam * params) {
    if (COverlay * found = Find(overlay))
        for (u32 i = 0; i < count; ++i) found->SetParam(params[i]);
}
void MapOverlaySetLayerTexture(HMapOverlay overlay, u32 layer, HGrTexture texture) {
    if (COverlay * found = Find(overlay)) found->SetTexture(layer, texture);
}
HGrTexture MapOverlayGetLayerTexture(HMapOverlay overlay, u32 layer) {
    const COverlay * found = Find(overlay);
    const HGrTexture texture = found ? found->GetTexture(layer) : nullptr;
    return texture ? HandleDuplicate(texture) : nullptr;
}
void MapOverlayShow(HMapOverlay overlay) {
    if (COverlay * found = Find(overlay)) found->isHidden = false;
}
void MapOverlayHide(HMapOverlay overlay) {
    if (COverlay * found = Find(overlay)) found->isHidden = true;
}
