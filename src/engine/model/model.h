// model.h - models: the bodies, things and effects that stand in the world.
//
// A model file holds meshes, a skeleton and its movements, sounds, and what streams out of the thing
// (mdlfile.h). An instance of it has a place, plays sequences, wears the meshes of other files, and carries
// other models at its attach points. An HModel holds it; the last one that closes takes it away, and a model that
// carries another holds that one too.
//
//     HModel wolf = ModelLoad(path, position, 0);
//     ModelSeqPlay(wolf, SEQ_RUN, 0);
//     ...                                             // each frame:
//     ModelTick(seconds);
//     ModelViewSet(eye, direction);
//     ModelAnimate(wolf, seconds, &renderables, 0);   // moves it, and gives what is to be drawn
//     GrModelsCaptureTransform(renderables.Count(), renderables.Data());
//     GrDeviceDrawModels(nullptr, renderables.Count(), renderables.Data(), 0);
//
// A file that is in the archive is there at once; only its textures come later. Where it is missing or
// damaged, the instance is empty, as large as a person, and fills when the file has come. No call fails
// because of it.
//
// World and models have x to the right, y forward and z down. One thread, the one that draws.
#pragma once
#include "base/rtl/array.h"
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

HANDLE_TYPE(HModel);

// --- Making ------------------------------------------------------------------------------------------

constexpr u32 MODEL_LOAD_IN_SHADOW = 0x40;  // stands on shadowed ground: darker
constexpr u32 MODEL_LOAD_FULL_DETAIL =
    0x80;  // has all its triangles, however far away. Other flags say nothing here.

HModel ModelLoad(const char16_t * file, const Coord3f & position, u32 flags);
// With textures in the place of the file's own: one a blit slot, or null.
HModel ModelLoadWithTextures(const char16_t * file, const Coord3f & position, u32 flags,
                             const HGrTexture * textures);
bool ModelPreload(const char16_t * file);  // reads it in the background. True: it is there, or never will be
bool ModelIsLoaded(HModel model);
bool ModelHasPose(HModel model);  // it was animated once
void ModelGetFileName(HModel model, u32 chars, char16_t * name);

// --- What the file says ------------------------------------------------------------------------------

u32 ModelGetFlags(HModel model);      // MDL_FLAG_...
u32 ModelGetFileFlags(HModel model);  // MDL_FILE_...
struct ModelCylinder {                // upright, around the origin; heights count upward
    f32 radius;
    f32 top;
    f32 bottom;
};
// One of three, unscaled: 0 holds all that is drawn, 1 the body.
ModelCylinder ModelGetAxisBounds(HModel model, u32 cylinder);
void ModelGetSoundFiles(HModel model, u32 key, TArray<u32> * fileIds);  // appends
f32 ModelGetLinkScale(HModel model);                                    // of what it carries

// --- Place and look ----------------------------------------------------------------------------------
//
// A model stands by two rows of its matrix, named after the axes that they are while it stands upright. What
// leans needs ModelRowsFromAxes.

struct ModelRows {
    Coord3f forward;
    Coord3f up;
};
constexpr ModelRows MODEL_ROWS_DEFAULT = {{0, 1, 0}, {0, 0, -1}};

ModelRows ModelRowsFromAxes(const Coord3f & forward, const Coord3f & up);  // of length 1, at a right angle
void ModelBuildTransform(const Coord3f & position, const Coord3f & forward, const Coord3f & up, f32 scale,
                         f32 (&rows)[3][4]);  // from the model to the world

void ModelSetPosition(HModel model, const Coord3f & position, const Coord3f & forward, const Coord3f & up);
void ModelSetPositionForward(HModel model, const Coord3f & position, const Coord3f & forward);
void ModelSetPositionDefault(HModel model, const Coord3f & position);
void ModelSetScale(HModel model, f32 scale);  // above 0, below 10000
f32 ModelGetScale(HModel model);
void ModelSetAlpha(HModel model, u32 alpha);  // 0 to 255; what it carries fades with it

constexpr u32 MODEL_CATEGORY_AGENT = 2;
constexpr u32 MODEL_CATEGORY_OBJECT = 3;  // props, gadgets and items
constexpr u32 MODEL_CATEGORY_ZONE = 8;
void ModelSetCategory(HModel model, u32 category);  // the render group

enum ModelParam : u32 {
    MODEL_PARAM_COLOR,       // red, green, blue, alpha from 0 to 1
    MODEL_PARAM_BEAM_START,  // the world points that a beam spans
    MODEL_PARAM_BEAM_END,
    MODEL_PARAMS,
};
void ModelSetParam(HModel model, u32 param, const GrFloat4 & value);

enum ModelEffect : u32 {  // a light laid over it; several add up
    MODEL_EFFECT_STATUS = 3,
    MODEL_EFFECT_PREVIEW = 4,
    MODEL_EFFECT_HOVER = 5,
    MODEL_EFFECT_HIT = 8,
    MODEL_EFFECT_COLOR = 10,  // that of MODEL_PARAM_COLOR
    MODEL_EFFECTS = 32,
};
void ModelEffectAdd(HModel model, u32 effect);
void ModelEffectRemove(HModel model, u32 effect);

void ModelSetDisplayMode(HModel model, u32 mode);  // for who looks for faults: 0, or one of some colours
void ModelSetTextureMode(HModel model, u32 mode);  // 0, or 2 for light alone

// --- Clothes -----------------------------------------------------------------------------------------
//
// A skin is another file whose meshes take the place of a slot and bend with this model's skeleton, as
// clothes and faces do. Both files have the same bones.

constexpr u32 MODEL_SKINS = 16;

// colors: ARGB, for the materials that name one. Null file: takes it off.
void ModelSetSkin(HModel model, u32 slot, const char16_t * file, u32 colorCount, const u32 * colors);

// --- Textures of its own -----------------------------------------------------------------------------

enum ModelBlit : u32 {
    MODEL_BLIT_TEAM,    // colours of an effect
    MODEL_BLIT_DYE,     // what is dyed
    MODEL_BLIT_TABARD,  // what shows an emblem
    MODEL_BLIT_PROP,
    MODEL_BLIT_CUBE,
    MODEL_BLIT_SCENE,  // target 3 of post-processing
    MODEL_BLITS,
};
constexpr u32 MODEL_NO_SKIN = ~0u;  // the model's own file

// The model's own texture, which the caller may change, and the one in its file. Both are new handles, for
// the caller to close; false and null when the file does not use the slot.
bool ModelGetBlitTexture(HModel model, u32 blit, HGrTexture * own, HGrTexture * file,
                         u32 skin = MODEL_NO_SKIN);
void ModelSetBlitTexture(HModel model, u32 blit, HGrTexture texture, u32 skin = MODEL_NO_SKIN);
void ModelBlitTexRestore(HModel model, u32 blit, u32 skin = MODEL_NO_SKIN);  // copies the file's into its own

// --- What it carries ---------------------------------------------------------------------------------

constexpr u32 MODEL_ATTACH_CHEST = 0x8EBF;  // where no other is named

u32 ModelGetAttachKey(HModel model);  // where it belongs on what carries it; 0: nowhere
void ModelGetAttachKeys(HModel model, TArray<u32> * keys);
// All points of the key, in the world; appends. Directions may be null.
void ModelGetAttachPoints(HModel model, u32 key, TArray<Coord3f> * places, TArray<Coord3f> * directions);
bool ModelGetFramingPoint(HModel model, u32 kind, Coord3f * point, f32 * radius);  // what a portrait shows

constexpr u32 MODEL_LINK_AUTO_UNLINK =
    0x1;  // leaves by itself when its sequence and its particles have ended
void ModelLink(HModel parent, u32 key, HModel child, u32 flags);
void ModelUnlink(HModel parent, u32 key, HModel child);

// --- Sequences ---------------------------------------------------------------------------------------
//
// Several may have one id; they stand side by side, sorted by id. A new instance repeats the one with id 0,
// or its first.

constexpr u32 MODEL_PLAY_AT_END = 0x1;       // a chest that is open already
constexpr u32 MODEL_PLAY_NO_BLEND = 0x2;     // else the present pose fades over
constexpr u32 MODEL_PLAY_ONCE = 0x4;         // and holds the last pose; a layer leaves
constexpr u32 MODEL_PLAY_HOLD = 0x8;         // a layer holds too
constexpr u32 MODEL_PLAY_NO_RESTART = 0x10;  // does not restart what plays already

void ModelSeqPlay(HModel model, u32 id, u32 flags);  // or what stands in for it; else nothing changes
void ModelSeqPlayIndex(HModel model, u32 index, u32 flags);
// Over what plays, on the bones that it moves: fades in, holds, and fades out again. Seconds.
void ModelSeqPlayLayered(HModel model, u32 index, f32 fadeIn, f32 hold, f32 fadeOut);

// The same until it is taken away, with a weight that the caller sets.
void ModelSeqLayerAdd(HModel model, u32 id, f32 weight, u32 flags);
void ModelSeqLayerSet(HModel model, u32 id, f32 weight);
void ModelSeqLayerRemove(HModel model, u32 id);

struct ModelSeqInfo {
    u32 id = 0;
    f32 seconds = 1;
    u32 value = 0;
};
bool ModelSeqGetRange(HModel model, u32 id, u32 * count, u32 * first);  // of those with the id
ModelSeqInfo ModelSeqGetInfo(HModel model, u32 index);
void ModelSeqGetIds(HModel model, TArray<u32> * ids);  // in the order of their indexes

struct ModelSeqEvent {
    u32 key;
    f32 time;
};
const ModelSeqEvent * ModelSeqGetEvents(HModel model, u32 index, u32 * count);  // while the model lives

struct ModelSeqFallback {
    u32 id;
    u32 standIn;  // plays where a model lacks it
};
void ModelSeqSetFallbackTable(u32 count, const ModelSeqFallback * table);  // once; copied

// Seconds until the last particle of it and of all that it carries is gone.
f32 ModelStopEmitters(HModel model, bool stop);

// --- A frame -----------------------------------------------------------------------------------------

constexpr u32 MODEL_ANIMATE_SECOND_VIEW = 0x2;    // a reflection or a shadow: no change of detail
constexpr u32 MODEL_ANIMATE_SOLID_ONLY = 0x4;     // only what throws a shadow
constexpr u32 MODEL_ANIMATE_NO_PARTICLES = 0x10;  // no new ones

// Moves it and all that it carries on, and appends what is to be drawn: handles that stay the model's own, not
// bound to a camera yet. Null: nothing is drawn.
void ModelAnimate(HModel model, f32 seconds, TArray<HGrModel> * renderables, u32 flags);
// How far from its place any of it is drawn while it stands at rest; infinity while it gives off something.
f32 ModelGetDrawRadius(HModel model);
void ModelTick(f32 seconds);  // once a frame, before everything else
void ModelShutdown();

// The eye that billboards turn to, and that detail is measured from.
constexpr u32 MODEL_VIEWS = 9;
void ModelViewPush();  // a copy of the present one
void ModelViewSet(const Coord3f & eye, const Coord3f & direction);
void ModelViewPop();

Coord3f ModelSetWind(const Coord3f & wind);  // metres a second: 6 is a breeze. Gives the one before
void ModelSetMaterialMode(bool isRich);      // how much the map asks of materials
bool ModelGetMaterialMode();
void ModelSetCacheRetain(bool isRetained);  // files stay a while when nobody uses them any more
void ModelToggleDebug();                    // everything stands still, to be looked at

// Requests that are counted: each true wants its false.
void ModelSuppressAnimLod(bool isSuppressed);    // what is far moves as often as what is near
void ModelSuppressAsyncLoad(bool isSuppressed);  // textures are waited for
void ModelSuppressImpostors(bool isSuppressed);
