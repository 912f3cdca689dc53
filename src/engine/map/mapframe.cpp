// Updates the layers for the camera, and collects the models to render.
#include "engine/gr/core/grdev.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/environment/env.h"
#include "engine/map/mapfile.h"
#include "engine/map/mapoverlay.h"
#include "engine/map/mapvisdebug.h"
#include "engine/map/occluders/occluders.h"
#include "engine/map/path/path.h"
#include "engine/map/props/props.h"
#include "engine/map/shore/shore.h"
#include "engine/map/sound/mapsound.h"
#include "engine/map/terrain/terrain.h"
#include "engine/map/zones/zones.h"
#include "engine/model/model.h"
#include "engine/model/post/postproc.h"
#include "engine/sound/sound.h"
#include <cmath>

// Moves the map's layers to a new camera each frame, then collects the models visible from it into
// lists for drawing. MapUpdate stores the camera in lastEye, lastTarget and lastUp, and the render
// functions read it from there, so an update must come before them. A model's transform is
// captured while the matching view matrix is set, which is why world and sky models are captured
// in separate steps. MapRenderView runs this sequence for another camera, then updates again with
// the old one. Height grows towards negative z.
constexpr Coord3f UP = {0, 0, -1};

// --- Update -----------------------------------------------------------------------------------------

// The listener is at the camera, but at most 360 units from its target, usually the player's character.
static Coord3f GetListenerPosition(const MapRecord & map, const Coord3f & eye, const Coord3f & target,
                                   const Coord3f & direction) {
    constexpr f32 MAX_DISTANCE = 360;
    const Coord3f offset = MathSub3(eye, target);
    // Compares squared lengths, which needs no root. At exactly 360 units, the eye itself is still
    // used.
    if (map.isCinematic || MathDot3(offset, offset) <= MAX_DISTANCE * MAX_DISTANCE) return eye;
    // direction must have length 1 and point from the eye to the target. With the target at x =
    // 1000, the eye at x = 0 and direction (1, 0, 0), the listener is at x = 640.
    return {target.x - direction.x * MAX_DISTANCE, target.y - direction.y * MAX_DISTANCE,
            target.z - direction.z * MAX_DISTANCE};
}

void MapUpdate(f32 seconds, const Coord3f & eye, const Coord3f & target, const Coord3f & up,
               Coord3f * direction) {
    MapRecord * map = MapGetRecord();
    if (!VERIFY(map)) return;
    ++map->frameCount;
    MapSoundUpdate(map->sound, target);
    *direction = MathNormalizeCopy(MathSub3(target, eye));
    // Runs before the water height, light, sun and fog are read from the environment below, so
    // that they belong to this frame.
    EnvUpdate(map->environment, map->water, seconds, target, *direction);
    ShoreUpdate(map->shore, seconds, MapWaterGetSurface(map->water), eye);

    // The height is negated because z points down: a water height of 50 becomes z = -50.
    const MapVisChange change = MapVisUpdate(eye, -EnvGetWaterHeight(map->environment));
    map->isWaterVisible = change.isWaterVisible;
    // Must follow MapVisUpdate, because it replaces the result just computed. It applies to the
    // first update and to both updates in MapRenderView.
    if (!map->isUpdated) MapVisSetAllVisible();
    // The flag is set even if there is no device, so this happens at most once per map record.
    if (!std::exchange(map->isPresented, true) && GrDeviceIsCreated()) GrDeviceEndFrame(GR_DEFAULT_DEVICE);

    const MapEnvLight light = EnvGetLight(map->environment, MAP_LIGHT_LOCAL);
    const Coord3f sun = EnvGetSunDirection(map->environment);
    TrnTexSetLightConstants(light, sun);
    ShoreSetLight(map->shore, sun, light);
    const bool isMeshChanged = TrnUpdate(map->terrain, eye, !(map->isUpdated && change.isComputed));
    PropsUpdate(map->props, eye, target, EnvGetFarDistance(map->environment));
    ZonesUpdate(map->zones, eye, target);

    SndSetListener(GetListenerPosition(*map, eye, target, *direction), *direction);
    SndUpdate();
    // Compared before the last camera is overwritten below. The comparison is exact, so the
    // smallest movement invalidates the overlays, as does a change of the terrain mesh.
    const bool isMoved = !(eye == map->lastEye && target == map->lastTarget && up == map->lastUp);
    if (isMoved || isMeshChanged) MapOverlaysInvalidate(map);
    if (isMoved) {
        map->lastEye = eye;
        map->lastTarget = target;
        map->lastUp = up;
    }
    // Set last, since the steps above must still see whether this is the first update.
    map->isUpdated = true;
}

// --- Rendering --------------------------------------------------------------------------------------

static void SetOccluders(const MapRecord & map) {
    static TArray<Coord3f> points;
    points.Clear();
    const u32 count = OccludersCollect(map.occluders, map.lastEye, map.lastTarget, &points);
    // count is the number of quads, not of points: 3 occluders take 12 points.
    GrTransformSetOccluders(count, reinterpret_cast<const Coord3f(*)[4]>(points.Data()));
}

// The sky view ignores the horizontal position, since the sky is infinitely far away.
static void SetSkyView(const Coord3f & eye, const Coord3f & target, const Coord3f & up) {
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    // Moves eye and target by the same horizontal offset, so the view direction stays the same.
    // Eye (500, 300, -100) and target (600, 300, -80) become (0, 0, -100) and (100, 0, -80); the
    // difference is (100, 0, 20) in both cases. The current view matrix is overwritten, so callers
    // push it first.
    GrTransformLookAt(GR_TRANSFORM_VIEW, {0, 0, eye.z}, {target.x - eye.x, target.y - eye.y, target.z}, up);
}

// Captures the models from firstModel to the end of the list. Earlier ones keep the transform that
// they got under another view.
static void CaptureTransforms(const TArray<HGrModel> & models, u32 firstModel = 0) {
    if (models.Count() > firstModel)
        GrModelsCaptureTransform(models.Count() - firstModel, models.Data() + firstModel);
}

void MapRender(f32 seconds, TArray<HGrModel> * models, TArray<HGrModel> * extraModels, bool * isCleared,
               u32 * clearColor) {
    constexpr u32 NO_LIGHT_ZONE = 0, LIGHT_ZONE_SKY = 2;
    MapRecord * map = MapGetRecord();
    // extraModels and isCleared may be null, but isCleared requires clearColor.
    if (!VERIFY(map && models && (!isCleared || clearColor))) return;
    PropsAnimate(map->props, MAP_VIEW_NORMAL, seconds, map->frameCount, models, extraModels);
    ZonesRender(map->zones, MAP_VIEW_NORMAL, seconds, EnvGetWindStrength(map->environment), map->frameCount,
                models);
    if (map->drawsOverlays) MapOverlaysUpdate(map, seconds, models);
    TrnRender(map->terrain, MAP_VIEW_NORMAL, models);
    if (map->isWaterVisible) ShoreRender(map->shore, models);
    const bool showsVisibility = MapGetPref(MAP_PREF_VIS_DEBUG) == 1;
    if (showsVisibility) MapVisAddDebugBoxes(models);
    PathAddDebugModel(map->path, models);
    SetOccluders(*map);
    CaptureTransforms(*models);
    if (extraModels) CaptureTransforms(*extraModels);

    // Models added from here on belong to the sky view. The world models before this index have
    // already been captured with the normal view.
    const u32 firstSkyModel = models->Count();
    GrTransformPush(GR_TRANSFORM_VIEW);
    SetSkyView(map->lastEye, map->lastTarget, map->lastUp);
    EnvRender(map->environment, map->lastEye, models);
    if (map->isWaterVisible) MapWaterAddModel(map->water, map->lastEye, models);
    CaptureTransforms(*models, firstSkyModel);
    // The zone is selected only while the sky models take it over, then reset so that later models
    // do not get it.
    EnvSelectLightZone(map->environment, LIGHT_ZONE_SKY);
    if (models->Count() > firstSkyModel)
        GrModelsSetCurrentLightZone(models->Count() - firstSkyModel, models->Data() + firstSkyModel);
    EnvSelectLightZone(map->environment, NO_LIGHT_ZONE);
    GrTransformPop(GR_TRANSFORM_VIEW);
    if (showsVisibility) MapVisAddDebugImage(models);

    if (!isCleared) return;
    *isCleared = map->isWaterVisible;
    // Makes the fog color opaque: 0x00203040 becomes 0xFF203040. Without visible water, clearColor
    // keeps the caller's value.
    if (*isCleared) *clearColor = EnvGetFogColor(map->environment) | 0xFF000000;
}

static void RenderReflection(f32 seconds, u32 extraCount, const HGrModel * extraModels) {
    enum : u32 {  // water flags of the environment
        REFLECTS_MODELS = 1,
        REFLECTS_PROPS = 2,
        REFLECTS_TERRAIN = 4,
    };
    constexpr u32 FULL_REFLECTIONS = 3;  // value of MAP_PREF_REFLECTIONS
    MapRecord * map = MapGetRecord();
    if (!VERIFY(map) || !map->isWaterVisible || !EnvGetWaterState(map->environment)) return;
    const u32 flags = EnvGetWaterFlags(map->environment), setting = MapGetPref(MAP_PREF_REFLECTIONS);
    const f32 surface = MapWaterGetSurface(map->water);
    const auto mirror = [&](const Coord3f & point) {
        // With the surface at z = -10, a point at z = -110 moves to 2 * -10 + 110 = 90, which is
        // 100 units on the other side.
        return Coord3f{point.x, point.y, 2 * surface - point.z};
    };
    const Coord3f eye = mirror(map->lastEye), target = mirror(map->lastTarget);
    // At the full setting, the environment's flags do not matter. At 2 they decide for each kind
    // of model, and at 1 only terrain can be reflected.
    const auto isReflected = [&](u32 minSetting, u32 flag) {
        return (setting >= minSetting && flags & flag) || setting == FULL_REFLECTIONS;
    };

    GrTransformPush(GR_TRANSFORM_VIEW);
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformLookAt(GR_TRANSFORM_VIEW, eye, target, UP);
    ModelViewPush();
    ModelViewSet(eye, MathNormalizeCopy(MathSub3(target, eye)));
    // The list is shared through the map record, so it must be empty on entry and is cleared again
    // at the end.
    TArray<HGrModel> & models = map->renderModels;
    if (!VERIFY(models.IsEmpty())) models.Clear();
    if (extraCount && isReflected(2, REFLECTS_MODELS)) models.AddArray(extraModels, extraCount);
    if (isReflected(2, REFLECTS_PROPS)) {
        PropsAnimate(map->props, MAP_VIEW_REFLECTION, seconds, map->frameCount, &models, nullptr);
        ZonesRender(map->zones, MAP_VIEW_REFLECTION, seconds, EnvGetWindStrength(map->environment),
                    map->frameCount, &models);
    }
    if (isReflected(1, REFLECTS_TERRAIN)) TrnRender(map->terrain, MAP_VIEW_REFLECTION, &models);
    SetOccluders(*map);
    CaptureTransforms(models);
    const u32 firstSkyModel = models.Count();
    // Overwrites the mirrored view without a push: the models above are already captured, and the
    // pop at the end restores the caller's view.
    SetSkyView(eye, target, UP);
    EnvRender(map->environment, eye, &models);
    CaptureTransforms(models, firstSkyModel);
    MapWaterRenderReflection(map->water, models);
    models.Clear();
    ModelViewPop();
    GrTransformPop(GR_TRANSFORM_VIEW);
}

void MapRenderReflection(f32 seconds, u32 extraCount, const HGrModel * extraModels) {
    const MapRecord * map = MapGetRecord();
    if (VERIFY(map) && MapWaterIsVisible(map->water)) RenderReflection(seconds, extraCount, extraModels);
}

// --- Other cameras ----------------------------------------------------------------------------------

static void DrawModels(const TArray<HGrModel> & models, HGrTexture targetTexture, bool clearsColor,
                       u32 clearColor) {
    // On the screen, clearsColor decides whether the old picture is kept. A texture is always
    // cleared, in color and depth.
    if (!targetTexture)  // to the screen, with post-processing, and without a second list of models
        return PostProcRender(models.Count(), models.Data(), 0, nullptr, clearsColor ? POST_CLEAR : POST_KEEP,
                              clearColor);
    GrDeviceSetRenderTarget(GR_DEFAULT_DEVICE, targetTexture);
    GrDeviceClear(GR_DEFAULT_DEVICE, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, clearColor);
    GrDeviceDrawModels(GR_DEFAULT_DEVICE, models.Count(), models.Data());
    GrDeviceEndSubFrame(GR_DEFAULT_DEVICE);
    GrDeviceSetRenderTarget(GR_DEFAULT_DEVICE, nullptr);
}

void MapRenderView(const Coord3f & eye, const Coord3f & target, const Coord3f & up, HGrTexture texture) {
    MapRecord * map = MapGetRecord();
    if (!VERIFY(map)) return;
    // Copied first, because MapUpdate overwrites the stored camera.
    const Coord3f previousEye = map->lastEye, previousTarget = map->lastTarget, previousUp = map->lastUp;
    Coord3f direction;
    GrTransformPush(GR_TRANSFORM_VIEW);
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformLookAt(GR_TRANSFORM_VIEW, eye, target, up);
    ModelViewPush();
    map->isUpdated = false;
    // Zero seconds: an extra view must not advance time-dependent layers. frameCount still
    // increases.
    MapUpdate(0, eye, target, up, &direction);
    ModelSuppressImpostors(true);
    ModelSuppressAsyncLoad(true);
    RenderReflection(0, 0, nullptr);
    ModelViewSet(eye, direction);

    TArray<HGrModel> models;
    bool isCleared = false;
    u32 clearColor = 0xFF000000;
    // Overlays are left out of this view. The old value is kept, since they may have been off
    // already.
    const bool drewOverlays = std::exchange(map->drawsOverlays, false);
    MapRender(0, &models, nullptr, &isCleared, &clearColor);
    map->drawsOverlays = drewOverlays;
    ModelSuppressAsyncLoad(false);
    ModelSuppressImpostors(false);
    DrawModels(models, texture, isCleared, clearColor);
    GrDeviceEndSubFrame(GR_DEFAULT_DEVICE);  // finish drawing before the models are updated again
    ModelViewPop();
    GrTransformPop(GR_TRANSFORM_VIEW);

    // The camera jumps back, so the update must again assume that everything is visible. The flag
    // is reset once more afterwards, so that the next regular update does the same.
    map->isUpdated = false;
    MapUpdate(0, previousEye, previousTarget, previousUp, &direction);
    map->isUpdated = false;
}
