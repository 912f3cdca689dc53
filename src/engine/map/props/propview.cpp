// Renders props. A model is loaded when its prop first becomes visible, and stays loaded. Props between the camera
// and its target fade out after a while.
#include "base/rtl/owner.h"
#include "engine/gr/math/grsort.h"
#include "engine/gr/math/grvec.h"
#include "engine/map/props/propint.h"
#include "engine/model/post/postproc.h"
#include <bit>

void PropsEnableFading(PropsLayer * props, bool isEnabled) {
    if (VERIFY(props)) props->isFadingEnabled = isEnabled;
}

// Front to back, so that hidden pixels are skipped.
static void SortByDistance(TArray<Prop *> * props, const Coord3f & eye) {
    struct SortEntry {
        u32 key;  // the squared distance: the bits of positive floats sort like integers
        Prop * prop;
    };
    static TArray<SortEntry> s_entries, s_scratch;
    s_entries.Clear();
    for (Prop * prop : *props) s_entries.Add({std::bit_cast<u32>(MathLengthSq3(prop->position - eye)), prop});
    GrSortByKey(s_entries.Data(), s_entries.Count(), &s_scratch);
    props->Clear();
    for (const SortEntry & entry : s_entries) props->Add(entry.prop);
}

void PropsUpdate(PropsLayer * props, const Coord3f & eye, const Coord3f & target, f32 farDistance) {
    if (!VERIFY(props)) return;
    props->view = ViewGetLine(eye, target);
    for (TArray<Prop *> & list : props->visible) list.Clear();
    const u32 level = props->partition.gridLevel;
    const u32 radius =
        MathCeilToUnsigned(MathMin(props->maxDistance, farDistance) / props->partition.cellSize);
    const PartitionGrids grids = {
        {MapVisGetBits(MAP_VIEW_NORMAL, level), MapVisGetBits(MAP_VIEW_REFLECTION, level)},
        MapVisGetFirstChunk()};
    PartitionQueryVisibleCells(&props->partition, {eye.x, eye.y}, radius, grids,
                               [&](PartitionEntry * entry, u32 viewMask) {
                                   for (u32 view = 0; view < MAP_VIEWS; ++view)
                                       if (viewMask & 1u << view)
                                           props->visible[view].Add(PartitionOwner(entry, &Prop::entry));
                               });
    SortByDistance(&props->visible[MAP_VIEW_NORMAL], eye);
    for (TArray<Prop *> & list : props->visible)
        list.AddArray(props->alwaysListed.Data(), props->alwaysListed.Count());
}

// --- Models -----------------------------------------------------------------------------------------

static void LoadModel(const PropsLayer & props, Prop * prop) {
    HandleOwner<HGrTexture> texture;
    HGrTexture textures[MODEL_BLITS] = {};
    if (prop->texture) {
        texture = GrTextureCreateFromFile(prop->texture->path);
        textures[MODEL_BLIT_PROP] = texture;
    }
    if (prop->flags & PROP_FLAG_CUBE_MAP) textures[MODEL_BLIT_CUBE] = MapCubeMapFind(prop->position);
    if (prop->flags & PROP_FLAG_POST_TARGET) textures[MODEL_BLIT_SCENE] = props.sceneTexture;
    const u32 flags =
        (prop->flags & PROP_FLAG_IN_SHADOW ? MODEL_LOAD_IN_SHADOW : 0) |
        (prop->flags & (PROP_FLAG_ALWAYS_LISTED | PROP_FLAG_FULL_DETAIL) ? MODEL_LOAD_FULL_DETAIL : 0);
    prop->model = ModelLoadWithTextures(prop->file->name.path, prop->position, flags, textures);
    ModelSeqPlay(prop->model, prop->sequence, prop->sequenceFlags);
    if (props.visMode != PROP_VIS_NORMAL) PropApplyVisMode(*prop, props.visMode);
    ModelSetPosition(prop->model, prop->position, prop->forward, prop->up);
    if (prop->scale != 1) ModelSetScale(prop->model, prop->scale);
    ModelSetCategory(prop->model, MODEL_CATEGORY_OBJECT);
}

// Applies everything that needs the model's file, which can be loaded later than the model.
static void OnModelLoaded(PropsLayer * props, Prop * prop) {
    PropFile * file = prop->file;
    prop->isReady = true;
    ViewOccluderReadModel(prop->model, &file->occluder);
    if (prop->team || prop->isTinted) PropApplyColors(*prop);
    if (prop->entry.partition)
        PartitionUpdateCircle(&props->partition, &prop->entry, {prop->position.x, prop->position.y},
                              file->occluder.bounds.radius * prop->scale);
}

static void LoadAndAnimateProp(PropsLayer * props, Prop * prop, f32 seconds, u32 frame,
                               TArray<HGrModel> * parts, u32 animateFlags = 0) {
    if (!prop->model) LoadModel(*props, prop);
    if (!prop->isReady && ModelIsLoaded(prop->model)) OnModelLoaded(props, prop);
    // A prop can be visible in both views, but must only advance once per frame.
    ModelAnimate(prop->model, prop->lastAnimatedFrame == frame ? 0 : seconds, parts, animateFlags);
    prop->lastAnimatedFrame = frame;
}

static void UpdateFade(const PropsLayer & props, Prop * prop, f32 seconds) {
    const u32 previousAlpha = prop->fade.Alpha();
    prop->fade.Update(props.isFadingEnabled
                          ? ViewGetObstruction(props.view, prop->file->occluder, prop->position, prop->scale,
                                               prop->partCount, props.parts.Data() + prop->firstPart)
                          : VIEW_FREE,
                      seconds);
    const u32 alpha = prop->fade.Alpha();
    if (alpha != previousAlpha) ModelSetAlpha(prop->model, alpha);
}

// --- Rendering --------------------------------------------------------------------------------------

static void BindSceneTexture(PropsLayer * props) {
    const HGrTexture sceneTexture = PostProcGetTarget(POST_TARGET_SCENE);
    if (std::exchange(props->sceneTexture, sceneTexture) == sceneTexture) return;
    for (const Prop & prop : props->props)
        if (prop.model && prop.flags & PROP_FLAG_POST_TARGET)
            ModelSetBlitTexture(prop.model, MODEL_BLIT_SCENE, sceneTexture);
}

void PropsAnimate(PropsLayer * props, MapView view, f32 seconds, u32 frame, TArray<HGrModel> * models,
                  TArray<HGrModel> * extraModels) {
    // Varies the speed, so that identical props side by side do not move in sync.
    static constexpr f32 SPEEDS[] = {1.0f, 1.04f, 1.01f, 1.05f, 1.02f, 1.06f, 1.03f};
    if (!VERIFY(props && models)) return;
    BindSceneTexture(props);
    if (view == MAP_VIEW_REFLECTION) {
        for (Prop * prop : props->visible[view])
            if (prop->fade.Alpha() != VIEW_HIDDEN_ALPHA)
                LoadAndAnimateProp(props, prop, seconds, frame, models, MODEL_ANIMATE_SECOND_VIEW);
        return;
    }
    ++props->renderPass;
    props->parts.Clear();
    for (Prop * prop : props->visible[view]) {
        const usize index = static_cast<usize>(prop - props->props.data());
        prop->firstPart = props->parts.Count();
        LoadAndAnimateProp(props, prop, seconds * SPEEDS[index % ArrayLength(SPEEDS)], frame, &props->parts);
        prop->partCount = props->parts.Count() - prop->firstPart;
        prop->renderPass = props->renderPass;
        UpdateFade(*props, prop, seconds);
        if (prop->fade.Alpha() == VIEW_HIDDEN_ALPHA) continue;
        const HGrModel * parts = props->parts.Data() + prop->firstPart;
        models->AddArray(parts, prop->partCount);
        if (extraModels && prop->flags & PROP_FLAG_POST_TARGET) extraModels->AddArray(parts, prop->partCount);
    }
}
