// Props as they are seen. A prop gets its model when it is first in view, and keeps it. Tall ones that stand between
// the camera and what it looks at fade after a while.
#include "base/rtl/owner.h"
#include "engine/gr/math/grsort.h"
#include "engine/gr/math/grvec.h"
#include "engine/map/props/propint.h"
#include "engine/model/post/postproc.h"
#include <bit>

void PropsEnableFading(PropsLayer * props, bool isEnabled) {
    if (VERIFY(props)) props->fades = isEnabled;
}

// What is near comes first: of what it hides nothing is painted.
static void SortByDistance(TArray<Prop *> * props, const Coord3f & eye) {
    struct Place {
        u32 key;  // the bits of a distance are in its order
        Prop * prop;
    };
    static TArray<Place> s_places, s_scratch;
    s_places.Clear();
    for (Prop * prop : *props) s_places.Add({std::bit_cast<u32>(MathLengthSq3(prop->position - eye)), prop});
    GrSortByKey(s_places.Data(), s_places.Count(), &s_scratch);
    props->Clear();
    for (const Place & place : s_places) props->Add(place.prop);
}

void PropsUpdate(PropsLayer * props, const Coord3f & eye, const Coord3f & target, f32 farDistance) {
    if (!VERIFY(props)) return;
    props->view = ViewLineBetween(eye, target);
    for (TArray<Prop *> & list : props->listed) list.Clear();
    const u32 level = props->partition.level;
    const u32 radius = MathCeilToUnsigned(MathMin(props->farthest, farDistance) / props->partition.cellSize);
    const PartitionGrids grids = {
        {MapVisGetBits(MAP_VIEW_NORMAL, level), MapVisGetBits(MAP_VIEW_REFLECTION, level)},
        MapVisGetFirstChunk()};
    PartitionQueryVisibleCells(&props->partition, {eye.x, eye.y}, radius, grids,
                               [&](PartitionEntry * entry, u32 views) {
                                   for (u32 view = 0; view < MAP_VIEWS; ++view)
                                       if (views & 1u << view)
                                           props->listed[view].Add(PartitionOwner(entry, &Prop::entry));
                               });
    SortByDistance(&props->listed[MAP_VIEW_NORMAL], eye);
    for (TArray<Prop *> & list : props->listed) list.AddArray(props->always.Data(), props->always.Count());
}

// --- Their models -----------------------------------------------------------------------------------

static void Load(const PropsLayer & props, Prop * prop) {
    HandleOwner<HGrTexture> texture;
    HGrTexture textures[MODEL_BLITS] = {};
    if (prop->texture) {
        texture = GrTextureCreateFromFile(prop->texture->path, 0);
        textures[MODEL_BLIT_PROP] = texture;
    }
    if (prop->flags & PROP_FLAG_CUBE_MAP) textures[MODEL_BLIT_CUBE] = MapCubeMapFind(prop->position);
    if (prop->flags & PROP_FLAG_POST_TARGET) textures[MODEL_BLIT_SCENE] = props.scene;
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

// What waits for the model's file, which may come later than the model.
static void Settle(PropsLayer * props, Prop * prop) {
    PropFile * file = prop->file;
    prop->isSettled = true;
    ViewOccluderRead(prop->model, &file->body);
    if (prop->team || prop->isTinted) PropPaint(*prop);
    if (prop->entry.partition)
        PartitionUpdateCircle(&props->partition, &prop->entry, {prop->position.x, prop->position.y},
                              file->body.bounds.radius * prop->scale);
}

static void Animate(PropsLayer * props, Prop * prop, f32 seconds, u32 frame, TArray<HGrModel> * parts,
                    u32 flags) {
    if (!prop->model) Load(*props, prop);
    if (!prop->isSettled && ModelIsLoaded(prop->model)) Settle(props, prop);
    // It may be seen twice in a frame, and moves on once.
    ModelAnimate(prop->model, prop->frame == frame ? 0 : seconds, parts, flags);
    prop->frame = frame;
}

static void Fade(const PropsLayer & props, Prop * prop, f32 seconds) {
    const f32 previous = prop->fade.Opacity();
    prop->fade.Update(props.fades && ViewIsBlocked(props.view, prop->file->body, prop->position, prop->scale,
                                                   prop->partCount, props.parts.Data() + prop->firstPart),
                      seconds);
    const f32 opacity = prop->fade.Opacity();
    if (opacity != previous) ModelSetAlpha(prop->model, MathRoundToUnsigned(opacity * 255));
}

// --- A pass -----------------------------------------------------------------------------------------

static void BindScene(PropsLayer * props) {
    const HGrTexture scene = PostProcGetTarget(POST_TARGET_SCENE);
    if (std::exchange(props->scene, scene) == scene) return;
    for (const Prop & prop : props->props)
        if (prop.model && prop.flags & PROP_FLAG_POST_TARGET)
            ModelSetBlitTexture(prop.model, MODEL_BLIT_SCENE, scene);
}

void PropsAnimate(PropsLayer * props, MapView view, f32 seconds, u32 frame, TArray<HGrModel> * models,
                  TArray<HGrModel> * extraModels) {
    // Things of one kind that stand side by side do not move as one.
    static constexpr f32 SPEEDS[] = {1.0f, 1.04f, 1.01f, 1.05f, 1.02f, 1.06f, 1.03f};
    if (!VERIFY(props && models)) return;
    BindScene(props);
    if (view == MAP_VIEW_REFLECTION) {
        for (Prop * prop : props->listed[view])
            Animate(props, prop, seconds, frame, models, MODEL_ANIMATE_SECOND_VIEW);
        return;
    }
    ++props->pass;
    props->parts.Clear();
    for (Prop * prop : props->listed[view]) {
        const usize index = static_cast<usize>(prop - props->props.data());
        prop->firstPart = props->parts.Count();
        Animate(props, prop, seconds * SPEEDS[index % ArrayLength(SPEEDS)], frame, &props->parts, 0);
        prop->partCount = props->parts.Count() - prop->firstPart;
        prop->pass = props->pass;
        Fade(*props, prop, seconds);
        const HGrModel * parts = props->parts.Data() + prop->firstPart;
        models->AddArray(parts, prop->partCount);
        if (extraModels && prop->flags & PROP_FLAG_POST_TARGET) extraModels->AddArray(parts, prop->partCount);
    }
}
