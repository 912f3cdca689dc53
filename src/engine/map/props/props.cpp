#include "base/rtl/owner.h"
#include "engine/gr/model/grmodel.h"
#include "engine/map/props/propint.h"
#include "engine/model/collide/mdlcollide.h"

static u32 s_lodFactor = 1;

PropsLayer * PropsCreate(const Rect2f & mapRect) {
    constexpr u32 CELL_TILES = 16;
    constexpr f32 DEFAULT_DISTANCE = 7 * MAP_CHUNK_SIZE,
                  MAX_DISTANCE = MAP_VIS_CHUNKS / 2 * MAP_CHUNK_SIZE;  // half the size of the visibility grid
    auto * props = new PropsLayer;
    props->maxDistance = std::min(static_cast<f32>(s_lodFactor) * DEFAULT_DISTANCE, MAX_DISTANCE);
    PartitionCreate(&props->partition, mapRect, CELL_TILES);
    return props;
}

void PropsDestroy(PropsLayer * props) {
    if (!VERIFY(props)) return;
    for (const Prop & prop : props->props) HandleCloseSafe(prop.model);
    delete props;
}

void PropsSetLodFactor(u32 factor) { s_lodFactor = std::max(1u, factor); }

// --- Single props -----------------------------------------------------------------------------------

u32 PropsFindById(const PropsLayer * props, u32 id) {
    u32 idIndex;
    if (!VERIFY(props)) return PROP_NONE;
    const PropId * entry =
        ArrayFindSorted(const_cast<TArray<PropId> &>(props->ids), &PropId::id, id, &idIndex);
    return entry ? entry->prop : PROP_NONE;
}
u32 PropsGetCount(const PropsLayer * props) {
    return VERIFY(props) ? static_cast<u32>(props->props.size()) : 0;
}
const char16_t * PropsGetModelName(const PropsLayer * props, u32 index) {
    const Prop * prop = GetPropByIndex(props, index);
    return prop && prop->model ? prop->file->name.path : nullptr;
}
HModel PropsGetModel(const PropsLayer * props, u32 index) {
    const Prop * prop = GetPropByIndex(props, index);
    return prop && prop->model ? HandleDuplicate(prop->model) : nullptr;
}
void PropsRestoreBlit(PropsLayer * props, u32 index, u32 blit) {
    const Prop * prop = GetPropByIndex(props, index);
    if (prop && prop->model) ModelBlitTexRestore(prop->model, blit);
}
void PropsPlayAnim(PropsLayer * props, u32 index, u32 sequence, u32 flags) {
    Prop * prop = GetPropByIndex(props, index);
    if (!prop) return;
    prop->sequence = sequence;
    prop->sequenceFlags = flags;
    if (prop->model) ModelSeqPlay(prop->model, sequence, flags);
}

void PropApplyColors(const Prop & prop) {
    if (!prop.model) return;
    for (const u32 blit : {MODEL_BLIT_TABARD, MODEL_BLIT_DYE}) {
        HandleOwner<HGrTexture> modelTexture, fileTexture;
        if (!ModelGetBlitTexture(prop.model, blit, modelTexture.Out(), fileTexture.Out())) continue;
        GrTextureBlt(modelTexture, {0, 0}, fileTexture, 0);
        if (prop.team)
            prop.teamPainter(modelTexture, prop.team, blit == MODEL_BLIT_TABARD);
        else if (prop.isTinted)
            GrTextureAdjustColor(modelTexture, prop.color);
        return;
    }
}

static bool IsSame(const GrColorAdjustment & a, const GrColorAdjustment & b) {
    return a.brightness == b.brightness && a.contrast == b.contrast && a.hue == b.hue &&
           a.saturation == b.saturation && a.value == b.value;
}
void PropsSetColor(PropsLayer * props, u32 index, const GrColorAdjustment & color) {
    Prop * prop = GetPropByIndex(props, index);
    if (!prop || (prop->isTinted && IsSame(prop->color, color))) return;
    prop->isTinted = true;
    prop->color = color;
    PropApplyColors(*prop);
}
void PropsSetTeamColor(PropsLayer * props, u32 index, u32 team, MapTeamColorProc painter) {
    Prop * prop = GetPropByIndex(props, index);
    if (!prop || !VERIFY(!team || painter)) return;
    prop->team = team;
    prop->teamPainter = painter;
    PropApplyColors(*prop);
}

// --- Debug views ------------------------------------------------------------------------------------

void PropApplyVisMode(const Prop & prop, u32 mode) {
    // A row per mode, in the order of the modes.
    constexpr struct {
        u32 displayMode;    // the tint of the model; 0: none
        u32 excludedFlags;  // props with these flags are displayed normally
    } MODES[PROP_VIS_MODES] = {
        {2, PROP_FLAG_NO_COLLISION},
        {1, PROP_FLAG_SEE_THROUGH},
        {3, PROP_FLAG_NO_COLLISION | PROP_FLAG_SEE_THROUGH},
        {9, 0},
        {10, 0},
        {0, 0},
        {0, 0},
    };
    constexpr u32 LIGHT_ONLY = 2;
    if (mode == PROP_VIS_LIGHT) ModelSetTextureMode(prop.model, LIGHT_ONLY);
    ModelSetDisplayMode(prop.model, prop.flags & MODES[mode].excludedFlags ? 0 : MODES[mode].displayMode);
}

void PropsCycleVisMode(PropsLayer * props) {
    if (!VERIFY(props)) return;
    const bool wasLight = props->visMode == PROP_VIS_LIGHT;
    props->visMode = (props->visMode + 1) % PROP_VIS_MODES;
    for (const Prop & prop : props->props) {
        if (!prop.model) continue;
        if (wasLight) ModelSetTextureMode(prop.model, 0);
        PropApplyVisMode(prop, props->visMode);
    }
}

// --- Queries ----------------------------------------------------------------------------------------

bool PropsQueryAltitude(const PropsLayer * props, u32 index, u32 layer, const Coord3f & point, f32 radius,
                        f32 * altitude) {
    const Prop * prop = GetPropByIndex(props, index);
    *altitude = 0;
    // Layers count from 0, the floors of a model from 1.
    return prop && prop->model && ModelQueryAltitude(prop->model, point, layer + 1, radius, altitude);
}

bool PropsIntersectBounds(const PropsLayer * props, u32 index, const Coord3f & origin,
                          const Coord3f & direction, f32 distance) {
    constexpr f32 MIN_DISTANCE = 0.1f;
    const Prop * prop = GetPropByIndex(props, index);
    f32 entryFraction, exitFraction;
    if (!prop || !(distance >= MIN_DISTANCE)) return false;
    const ModelCylinder & bounds = prop->file->occluder.bounds;
    const Coord3f & position = prop->position;
    if (!MathSegmentCircle({{position.x, position.y}, prop->scale * bounds.radius}, {origin.x, origin.y},
                           {direction.x * distance, direction.y * distance}, &entryFraction, &exitFraction))
        return false;
    const f32 deltaZ = direction.z * distance, entryZ = origin.z + deltaZ * entryFraction,
              exitZ = origin.z + deltaZ * exitFraction;
    const f32 top = position.z - prop->scale * bounds.top, bottom = position.z - prop->scale * bounds.bottom;
    return !(entryZ <= top && exitZ <= top) && !(entryZ >= bottom && exitZ >= bottom);
}

bool PropsIntersectModels(const PropsLayer * props, u32 index, const Coord3f & origin,
                          const Coord3f & direction, f32 * distance) {
    const Prop * prop = GetPropByIndex(props, index);
    bool isHit = false;
    // A prop that was not drawn in the last pass has outdated parts.
    if (!prop || prop->renderPass != props->renderPass) return false;
    for (u32 i = 0; i < prop->partCount; ++i)
        isHit |= GrModelIntersectRay(props->parts[prop->firstPart + i], origin, direction, distance);
    return isHit;
}

bool PropsPickLayer(const PropsLayer * props, const Coord3f & origin, const Coord3f & direction,
                    f32 * distance, u32 * index, u32 * layer) {
    constexpr f32 RAY_RADIUS = 0;
    *index = *layer = 0;
    if (!VERIFY(props)) return false;
    bool isHit = false;
    for (const Prop * prop : props->visible[MAP_VIEW_NORMAL]) {
        if (!prop->model ||
            !ModelIntersectLayers(prop->model, origin, direction, RAY_RADIUS, distance, layer))
            continue;
        *index = static_cast<u32>(prop - props->props.data());
        isHit = true;
    }
    return isHit;
}

// --- Map conversion ---------------------------------------------------------------------------------

void PropsGetPlacements(const PropsLayer * props, TArray<PropPlacement> * placements) {
    if (!VERIFY(props)) return;
    for (u32 i = 0; i < props->props.size(); ++i) {
        const Prop & prop = props->props[i];
        placements->Add({.file = prop.file->name.path,
                         .position = prop.position,
                         .forward = prop.forward,
                         .up = prop.up,
                         .scale = prop.scale,
                         .id = prop.id,
                         .flags = prop.flags,
                         .prop = i});
    }
}
void PropsGetModelFiles(const PropsLayer * props, TArray<u32> * files) {
    if (!VERIFY(props)) return;
    for (const Prop & prop : props->props) files->Add(ExtractArchiveFileId(prop.file->name.path));
}
void PropsGetPathData(const PropsLayer * props, TArray<PathPoint> * outlines, TArray<Coord2f> * portalLines) {
    if (!VERIFY(props)) return;
    outlines->AddArray(props->outlines.Data(), props->outlines.Count());
    portalLines->AddArray(props->portalLines.Data(), props->portalLines.Count());
}
const u16 * PropsGetPolygonOwners(const PropsLayer * props, u32 * count) {
    static constexpr u16 GROUND = 0;
    const bool hasNoPlanes = !VERIFY(props) || props->planeOwners.IsEmpty();
    *count = hasNoPlanes ? 1 : props->planeOwners.Count();
    return hasNoPlanes ? &GROUND : props->planeOwners.Data();
}
