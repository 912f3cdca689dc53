// model.h - models: characters, objects and effects in the world.
//
// A model file has meshes, a skeleton, animations, sounds and particle effects (mdlfile.h). An instance has a
// position, plays sequences, can have the meshes of other files as skins, and other models linked to its attach
// points. An HModel owns the instance, which is destroyed with its last handle. Linked models are kept alive by their
// parent.
//
//     HModel wolf = ModelLoad(path, position);
//     ModelSeqPlay(wolf, SEQ_RUN, 0);
//     ...                                             // each frame:
//     ModelTick(seconds);
//     ModelViewSet(eye, direction);
//     ModelAnimate(wolf, seconds, &renderables);      // updates it, and appends the models to draw
//     GrModelsCaptureTransform(renderables.Count(), renderables.Data());
//     GrDeviceDrawModels(GR_DEFAULT_DEVICE, renderables.Count(), renderables.Data());
//
// Files in the archive are loaded immediately, except their textures. While a file is missing or damaged, the
// instance is empty and has the size of a person. It is completed as soon as the file is available. No call fails
// because of this.
//
// In world and model space, x is right, y is forward and z is down. Only for the rendering thread.
#pragma once
#include "base/rtl/array.h"
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

HANDLE_TYPE(HModel);

// --- Creation ----------------------------------------------------------------------------------------

constexpr u32 MODEL_LOAD_IN_SHADOW = 0x40;    // draws the model darker, for shadowed ground
constexpr u32 MODEL_LOAD_FULL_DETAIL = 0x80;  // full detail at any distance. Other flags are ignored

HModel ModelLoad(const char16_t * file, const Coord3f & position, u32 flags = 0);
// textures: one per ModelBlit slot, which replaces the texture of the file; or null.
HModel ModelLoadWithTextures(const char16_t * file, const Coord3f & position, u32 flags,
                             const HGrTexture * textures);
// Loads the file in the background; true if it is loaded or cannot be loaded.
bool ModelPreload(const char16_t * file);
bool ModelIsLoaded(HModel model);
bool ModelHasPose(HModel model);  // true after its first ModelAnimate
void ModelGetFileName(HModel model, u32 chars, char16_t * name);

// --- File properties ---------------------------------------------------------------------------------

u32 ModelGetFlags(HModel model);      // MDL_FLAG_...
u32 ModelGetFileFlags(HModel model);  // MDL_FILE_...
// A vertical cylinder around the origin. Heights are positive upwards.
struct ModelCylinder {
    f32 radius;
    f32 top;
    f32 bottom;
};
// cylinder: 0 contains everything visible, 1 the body. Not scaled.
ModelCylinder ModelGetAxisBounds(HModel model, u32 cylinder);
void ModelGetSoundFiles(HModel model, u32 key, TArray<u32> * fileIds);  // appends the sound files of the key
f32 ModelGetLinkScale(HModel model);                                    // scale of linked models

// The orientation is given by two rows of the model's matrix, named after their direction in the default orientation.
// For tilted models, use ModelOrientationFromAxes.

struct ModelOrientation {
    Coord3f forward;
    Coord3f up;
};
constexpr ModelOrientation MODEL_ORIENTATION_DEFAULT = {{0, 1, 0}, {0, 0, -1}};

ModelOrientation ModelOrientationFromAxes(const Coord3f & forward,
                                          const Coord3f & up);  // unit vectors, perpendicular
void ModelBuildTransform(const Coord3f & position, const Coord3f & forward, const Coord3f & up, f32 scale,
                         f32 (&rows)[3][4]);  // model to world space

void ModelSetPosition(HModel model, const Coord3f & position, const Coord3f & forward, const Coord3f & up);
void ModelSetPositionForward(HModel model, const Coord3f & position, const Coord3f & forward);
void ModelSetPositionDefault(HModel model, const Coord3f & position);
void ModelSetScale(HModel model, f32 scale);  // greater than 0, less than 10000
f32 ModelGetScale(HModel model);
void ModelSetAlpha(HModel model, u32 alpha);  // alpha: 0 to 255; also fades linked models

constexpr u32 MODEL_CATEGORY_AGENT = 2;
constexpr u32 MODEL_CATEGORY_OBJECT = 3;  // props, gadgets and items
constexpr u32 MODEL_CATEGORY_ZONE = 8;
void ModelSetCategory(HModel model, u32 category);  // used as the render group

enum ModelParam : u32 {
    MODEL_PARAM_COLOR,       // red, green, blue, alpha; each from 0 to 1
    MODEL_PARAM_BEAM_START,  // ends of a beam in world space
    MODEL_PARAM_BEAM_END,
    MODEL_PARAMS,
};
void ModelSetParam(HModel model, u32 param, const GrFloat4 & value);

// A colour that is added to the model. Several effects add up.
enum ModelEffect : u32 {
    MODEL_EFFECT_STATUS = 3,
    MODEL_EFFECT_PREVIEW = 4,
    MODEL_EFFECT_HOVER = 5,
    MODEL_EFFECT_HIT = 8,
    MODEL_EFFECT_COLOR = 10,  // the colour of MODEL_PARAM_COLOR
    MODEL_EFFECTS = 32,
};
void ModelEffectAdd(HModel model, u32 effect);
void ModelEffectRemove(HModel model, u32 effect);

void ModelSetDisplayMode(HModel model, u32 mode);  // for debugging: 0, or a number that selects a tint
// Mode 0 is normal, mode 2 shows only lighting without textures.
void ModelSetTextureMode(HModel model, u32 mode);

// A skin is another model file whose meshes are drawn on this model's skeleton, such as clothes and faces. Both files
// must have the same bones.

constexpr u32 MODEL_SKINS = 16;

// colors: ARGB; materials refer to them by index. Null file: removes the skin.
void ModelSetSkin(HModel model, u32 slot, const char16_t * file, u32 colorCount, const u32 * colors);

// --- Instance textures -------------------------------------------------------------------------------

enum ModelBlit : u32 {
    MODEL_BLIT_TEAM,    // team colours of an effect
    MODEL_BLIT_DYE,     // dyed parts
    MODEL_BLIT_TABARD,  // parts with an emblem
    MODEL_BLIT_PROP,
    MODEL_BLIT_CUBE,
    MODEL_BLIT_SCENE,  // the rendered scene: POST_TARGET_SCENE
    MODEL_BLITS,
};
constexpr u32 MODEL_NO_SKIN = ~0u;  // selects the model's own file instead of a skin

// Returns the instance's own texture, which the caller may change, and the original texture of the file. The caller
// closes both handles. If the file does not use the slot, returns false and null handles.
bool ModelGetBlitTexture(HModel model, u32 blit, HGrTexture * instanceTexture, HGrTexture * fileTexture,
                         u32 skin = MODEL_NO_SKIN);
void ModelSetBlitTexture(HModel model, u32 blit, HGrTexture texture, u32 skin = MODEL_NO_SKIN);
// Copies the original texture into the instance's own.
void ModelBlitTexRestore(HModel model, u32 blit, u32 skin = MODEL_NO_SKIN);

// --- Linked models -----------------------------------------------------------------------------------

constexpr u32 MODEL_ATTACH_CHEST = 0x8EBF;  // used if the model lacks the requested attach point

u32 ModelGetAttachKey(HModel model);  // attach point of the parent where it should be linked; 0: none
void ModelGetAttachKeys(HModel model, TArray<u32> * keys);
// Appends all attach points with this key, in world space. directions may be null.
void ModelGetAttachPoints(HModel model, u32 key, TArray<Coord3f> * positions, TArray<Coord3f> * directions);
// Centre and radius of the area that portraits show.
bool ModelGetFramingPoint(HModel model, u32 kind, Coord3f * point, f32 * radius);

// Unlinks automatically when its sequence and particles have ended.
constexpr u32 MODEL_LINK_AUTO_UNLINK = 0x1;
void ModelLink(HModel parent, u32 key, HModel child, u32 flags = 0);
void ModelUnlink(HModel parent, u32 key, HModel child);

// Sequences are sorted by id, and several can have the same id. A new instance repeats the one with id 0, or the
// first one.

// Starts with the last pose: for example, a chest that is already open.
constexpr u32 MODEL_PLAY_AT_END = 0x1;
constexpr u32 MODEL_PLAY_NO_BLEND = 0x2;  // starts immediately instead of blending from the current pose
constexpr u32 MODEL_PLAY_ONCE = 0x4;  // plays without repetition: the last pose remains, a layer is removed
constexpr u32 MODEL_PLAY_HOLD = 0x8;  // with MODEL_PLAY_ONCE: a layer remains with its last pose
constexpr u32 MODEL_PLAY_NO_RESTART = 0x10;  // no effect if the sequence is already playing

// Uses the fallback table if the model lacks the sequence.
void ModelSeqPlay(HModel model, u32 id, u32 flags);
void ModelSeqPlayIndex(HModel model, u32 index, u32 flags);
// Plays a sequence over the current one, on the bones that it has tracks for. Fades in, holds, and fades out again;
// times in seconds.
void ModelSeqPlayLayered(HModel model, u32 index, f32 fadeIn, f32 hold, f32 fadeOut);

// Layers that remain until they are removed, with a weight that the caller sets.
void ModelSeqLayerAdd(HModel model, u32 id, f32 weight, u32 flags);
void ModelSeqLayerSet(HModel model, u32 id, f32 weight);
void ModelSeqLayerRemove(HModel model, u32 id);

struct ModelSeqInfo {
    u32 id = 0;
    f32 seconds = 1;
    u32 value = 0;
};
bool ModelSeqGetRange(HModel model, u32 id, u32 * count, u32 * first);  // sequences with this id
ModelSeqInfo ModelSeqGetInfo(HModel model, u32 index);
void ModelSeqGetIds(HModel model, TArray<u32> * ids);  // ordered by index

struct ModelSeqEvent {
    u32 key;
    f32 time;
};
const ModelSeqEvent * ModelSeqGetEvents(HModel model, u32 index, u32 * count);  // valid as long as the model

struct ModelSeqFallback {
    u32 id;
    u32 fallbackId;  // the sequence to play if a model lacks `id`
};
void ModelSeqSetFallbackTable(u32 count, const ModelSeqFallback * table);  // call once; the table is copied

// Stops or restarts the emitters of a model and its linked models. Returns the seconds until the last particle has
// vanished.
f32 ModelStopEmitters(HModel model, bool endsEmission = true);

// --- Each frame --------------------------------------------------------------------------------------

constexpr u32 MODEL_ANIMATE_SECOND_VIEW = 0x2;    // reflections and shadows: keeps the level of detail
constexpr u32 MODEL_ANIMATE_SOLID_ONLY = 0x4;     // only draws parts that cast shadows
constexpr u32 MODEL_ANIMATE_NO_PARTICLES = 0x10;  // starts no new particles

// Updates a model and its linked models, and appends the render models to draw. Their handles are owned by the model,
// and are not bound to a camera yet. renderables null: does not draw.
void ModelAnimate(HModel model, f32 seconds, TArray<HGrModel> * renderables = nullptr, u32 flags = 0);
// Maximum distance from the model's position at which anything of it is drawn in its rest pose; infinite while it has
// particles.
f32 ModelGetDrawRadius(HModel model);
void ModelTick(f32 seconds);  // call once per frame, before all other functions
void ModelShutdown();

// The camera position and direction, for billboards and levels of detail.
constexpr u32 MODEL_VIEWS = 9;
void ModelViewPush();  // saves the current view
void ModelViewSet(const Coord3f & eye, const Coord3f & direction);
void ModelViewPop();

// The unit is metres per second; 6 is a breeze. Returns the previous wind.
Coord3f ModelSetWind(const Coord3f & wind);
void ModelSetMaterialMode(bool usesRichMaterials);  // set by maps with MAP_FLAG_RICH_MATERIALS
bool ModelGetMaterialMode();
void ModelSetCacheRetain(bool isRetained);  // keeps unused files longer
void ModelToggleDebug();                    // freezes all models, for debugging

// Requests are counted: each call with true needs one with false.
void ModelSuppressAnimLod(bool isSuppressed);    // distant models are animated at the full rate, too
void ModelSuppressAsyncLoad(bool isSuppressed);  // waits until textures are loaded
void ModelSuppressImpostors(bool isSuppressed);
