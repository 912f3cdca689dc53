// mdlfile.h - model files: the records that the engine reads and the content's tools write.
//
// A model file is a chunk file of type RIFF_TYPE_MODEL. A chunk holds a version word and an array of one kind
// of record; MdlForEachArray says which. Where a record says how many items of another array are its own,
// these lie one behind the other, in the order of their owners: nobody stores where they begin.
//
// Space: x is right, y forward, z down, and the feet stand at 0. A person is 72 high. At rest, every bone has
// the axes of the model and a place in it; vertices, attach points and all else are given as they lie then. A
// sequence turns, moves and sizes bones about their places, and takes all that hangs from them along.
//
// Files come from outside. MdlFileRead gives only what the engine can use without looking again; mdlwrite.h
// writes them.
#pragma once
#include "base/rtl/array.h"
#include "engine/gr/fx/grcloth.h"
#include "engine/gr/fx/grcloud.h"
#include "engine/gr/fx/grlightning.h"
#include "engine/gr/fx/grstreak.h"
#include "engine/gr/grtypes.h"
#include "engine/model/model.h"

constexpr u32 MDL_VERSION = 1;  // of every chunk
constexpr u32 MDL_NONE = ~0u;   // for an index: there is none

constexpr u32 MDL_MAX_BONES = 256;
constexpr u32 MDL_MAX_SWITCHES = 32;
constexpr u32 MDL_CYLINDERS = 3;  // 0 all that is drawn, 1 the body, 2 nobody reads

// --- The thing itself --------------------------------------------------------------------------------

constexpr u32 MDL_FLAG_METAL = 0x10;  // what one hears and sees when walking on it
constexpr u32 MDL_FLAG_WOOD = 0x80;
constexpr u32 MDL_FLAG_STONE = 0x100;
constexpr u32 MDL_FLAG_NO_SHADOW = 0x20;
constexpr u32 MDL_FLAG_NEVER_FADES = 0x40;   // also when it stands before the camera
constexpr u32 MDL_FLAG_BEAM = 0x200;         // spans the world points of parameters 1 and 2
constexpr u32 MDL_FLAG_SOUND_MASK = 0x6D99;  // what it sounds like when it is hit

constexpr u32 MDL_FILE_PITCHES_ON_SLOPES = 0x8;  // an agent leans with the ground that it walks on
constexpr u32 MDL_FILE_FOLLOWS_AGENT = 0x10;     // an effect stays with its agent
constexpr u32 MDL_FILE_FACES_TARGET = 0x20;      // ... and looks at the other one

struct MdlHeader {
    u32 flags;      // MDL_FLAG_...
    u32 fileFlags;  // MDL_FILE_...
    ModelCylinder cylinders[MDL_CYLINDERS];
    f32 framingRadius;  // of what a portrait shows
    f32 linkScale;      // of what it carries
    u32 attachKey;      // where on another model it belongs; 0: nowhere
};

struct MdlBone {
    u32 parent;  // an earlier one, or MDL_NONE
    Coord3f position;
};

struct MdlAttachPoint {  // where other models, footprints and numbers go
    u32 key;
    u32 bone;
    Coord3f position;
    Coord3f direction;  // what is linked here turns its y axis there; of length 1
};

struct MdlSound {  // a key may have several, to choose from
    u32 key;
    u32 fileId;
};

// --- What it looks like ------------------------------------------------------------------------------

// A surface is made of layers, the lowest first. Then come its tint, those that keep their own colours, the light,
// and those that shine by themselves. The whole meets what is in the picture already.

constexpr u32 MDL_LAYER_EMISSIVE = 0x1;  // not while the model is faded
constexpr u32 MDL_LAYER_UNTINTED = 0x2;  // eyes and lips, on skin of any colour

struct MdlLayer {
    u32 texture;     // of the list of file ids, or MDL_NONE
    u32 blit;        // the slot whose texture takes its place when an instance has one, or MDL_NONE
    GrTexOp op;      // GR_TEXOP_LOAD for the lowest; else ADD, SCREEN, BLEND_ALPHA, MODULATE or MODULATE_2X
    u32 flags;       // MDL_LAYER_..., one or none
    u32 texFlags;    // GR_TEXFLAG_CLAMP_..., MIP_... and ANISOTROPIC
    i32 coords;      // set of coordinates, or GR_COORDS_...; GR_COORDS_REFLECT takes a cube
    Coord2f scroll;  // textures a second
};

struct MdlMaterial {
    GrTexOp blend;  // GR_TEXOP_LOAD, or LOAD_IF_ALPHA for what has holes; BLEND_ALPHA, ADD, ADD_BY_ALPHA, ...
    u32 flags;      // GR_MATERIAL_...
    u32 sortOrder;  // GR_SORT_DEFAULT suits most
    u32 isLit;      // by the world's lights
    u32 color;      // which of the colours that ModelSetSkin is given tints it, or MDL_NONE
    u32 layerCount;  // of the lowest comes the alpha
};

constexpr u32 MDL_MESH_BILLBOARD = 0x1;  // turns to the eye, around the place of its first group's bone
constexpr u32 MDL_MESH_UPRIGHT = 0x2;    // ... but stays upright
constexpr u32 MDL_MESH_NEAR_ONLY = 0x4;  // is seen on level 0 alone

// Of detail. 0 is all that there is; 1 to 3 begin some times the model's size away, each twice as far as the one before.
constexpr u32 MDL_LOD_LEVELS = 4;
constexpr u32 MDL_MESH_LOD_UNIT =
    0x10;  // times its level: takes the place of the mesh before it from there on

struct MdlMesh {
    u32 material;
    u32 flags;  // MDL_MESH_...
    GrFvf fvf;
    u32 vertexCount;  // sorted by group; the format has GR_FVF_GROUP when there are several
    u32 indexCount;   // seen from outside, corners a, b, c: (b - a) x (c - a) points to the eye
    u32 groupCount;   // up to 67: more are skinned by the processor
};

struct MdlGroup {   // follows its bones in equal parts; one that is named twice weighs twice as much
    u32 boneCount;  // 1 to 4
    u32 bones[4];
};

// --- How it moves ------------------------------------------------------------------------------------

struct MdlSequence {  // in the order of their ids
    u32 id;
    f32 seconds;
    u32 value;  // for the game
    u32 eventCount;
    u32 trackCount;
};

enum MdlTrackType : u32 {
    MDL_TRACK_ROTATION,     // of a bone: a unit quaternion x, y, z, w
    MDL_TRACK_TRANSLATION,  // of a bone: x, y, z, from its place at rest
    MDL_TRACK_SCALE,        // of a bone and all below it: x
    MDL_TRACK_ALPHA,        // of a mesh: x from 0 to 1
    MDL_TRACK_SWITCH,       // of emitters: on while x is above 0; does not blend
    MDL_TRACK_TYPES,
};

struct MdlTrack {
    u32 type;
    u32 target;     // a bone, a mesh, or the number of a switch
    u32 firstTime;  // tracks with the same times share them
    u32 keyCount;   // each has its own values. Before the first time and behind the last one these hold.
};

struct MdlValue {
    f32 v[4];
};

// --- What comes out of it ----------------------------------------------------------------------------
//
// An emitter with a switch runs only while the sequence that plays has it on; with MDL_NONE it always runs.
// What hangs from no bone lives in the world: what was released there stays behind.

struct MdlCloud {
    u32 material;
    u32 bone;  // whose space the particles live in, or MDL_NONE
    f32 size;
    Coord3f force;
    Coord3f acceleration;
    f32 drag;
    f32 lifetime[2];
    u32 flags;  // GR_CLOUD_...
    u32 emitterCount;
    u32 colorCount;     // keys over the age
    u32 scaleCount;     // the same
    u32 obstacleCount;  // in the space of the particles
    u32 columns;        // of the pictures in the texture
    u32 rows;
    u32 firstFlipbookFrame;
    u32 flipbookFrameCount;  // 0: the whole texture
    f32 flipbookFramesPerSecond;
};

struct MdlEmitter {
    u32 bone;  // that carries it, where the cloud lives in the world
    Coord3f position;
    u32 switchIndex;
    // GR_CLOUD_SHAPE_MODEL, in the world alone: on the meshes of what carries it, or its own.
    GrCloudEmitterDef def;
};

struct MdlColorKey {
    f32 time;
    u32 color;  // ARGB
};
struct MdlScaleKey {
    f32 time;
    f32 scale;
};

struct MdlLightningEndpoint {
    u32 bone;  // MDL_NONE: the world point of parameter 1 at the source, 2 at the target
    GrLightningEndpoint endpoint;
};
struct MdlLightning {
    u32 material;
    u32 switchIndex;
    GrLightningDef def;  // its transform is not read: bolts live in the world
    f32 period;          // from bolt to bolt
    MdlLightningEndpoint source;
    MdlLightningEndpoint target;
    u32 colorCount;  // keys over the age of a bolt, behind those of all clouds
};

struct MdlTrail {
    u32 material;
    u32 switchIndex;
    u32 bone;
    Coord3f a;  // the ends of what leaves it
    Coord3f b;
    f32 lifeTime;
    f32 period;
    f32 textureScale;
    u32 flags;  // GR_STREAK_...
    u32 color;  // ARGB
};

struct MdlCloth {
    u32 material;
    u32 flags;  // GR_CLOTH_..., without SOFT_LOCK
    u32 vertexCount;
    u32 lockedCount;  // the first ones follow their bones, the others hang from them
    u32 indexCount;
    u32 constraintCount;
    u32 colliderCount;
    u32 iterations;  // 1 to 31: how stiff it is
    f32 mass;
};
struct MdlClothVertex {
    Coord3f position;
    Coord2f texCoords;
    u32 bone;
};

// --- What one walks on and runs into -----------------------------------------------------------------
//
// Also what a file's stream MDL_COLLISION_STREAM holds, when it has one: a small file for who needs no more.

constexpr u32 MDL_COLLISION_STREAM = 11;

struct MdlFloor {  // a layer to walk on
    u32 triangleCount;
};
struct MdlTriangle {
    Coord3f corners[3];
};

constexpr u8 MDL_OUTLINE_START = 0x1;     // its polygon's only start
constexpr u8 MDL_OUTLINE_LOOP_END = 0x2;  // the last point of a loop
struct MdlOutlinePoint {                  // numbers count from 1; 0 is none
    u8 polygon;
    u8 flags;  // MDL_OUTLINE_...
    u8 portal;
    u8 farPolygon;  // on the other side of the portal
    Coord3f position;
};
static_assert(sizeof(MdlOutlinePoint) == 16);

struct MdlRadius {
    u32 key;
    f32 radius;
};

enum MdlShapeType : u32 {
    MDL_SHAPE_SILHOUETTE,  // how it is seen from afar: a its width from the middle, b its height
    MDL_SHAPE_TRUNK,       // what stands in the way: a the radius, b the height
};
struct MdlShape {
    u32 type;
    f32 a;
    f32 b;
};

enum MdlSolidType : u32 {   // whom it hides things from, or stops
    MDL_SOLID_WALL,         // everybody, always
    MDL_SOLID_WHEN_CLOSED,  // ... while it is in its first state
    MDL_SOLID_WHEN_OPEN,    // ... while it is in its second state
    MDL_SOLID_SIGHT_ONLY,   // only who looks
    MDL_SOLID_SHOTS_ONLY,   // only what flies
    MDL_SOLID_TYPES,
};
struct MdlSolid {
    u32 type;
    u32 planeCount;  // whose normals point out
};

// --- The file ----------------------------------------------------------------------------------------

constexpr u32 MDL_CHUNK_HEADER = 4000;
constexpr u32 MDL_CHUNK_SOLIDS = 4011;

struct MdlFile {
    MdlHeader header = {};

    TArray<MdlBone> bones;
    TArray<MdlAttachPoint> attachPoints;
    TArray<MdlSound> sounds;

    TArray<u32> textures;  // file ids
    TArray<MdlMaterial> materials;
    TArray<MdlLayer> layers;
    TArray<MdlMesh> meshes;
    TArray<MdlGroup> groups;
    TArray<u8> vertices;
    TArray<u16> indices;

    TArray<MdlSequence> sequences;
    TArray<ModelSeqEvent> events;  // in the order of their times
    TArray<MdlTrack> tracks;
    TArray<f32> times;
    TArray<MdlValue> values;

    TArray<MdlCloud> clouds;
    TArray<MdlEmitter> emitters;
    TArray<MdlColorKey> colors;
    TArray<MdlScaleKey> scales;
    TArray<GrCloudObstacle> obstacles;
    TArray<MdlLightning> lightnings;
    TArray<MdlTrail> trails;
    TArray<MdlCloth> cloths;
    TArray<MdlClothVertex> clothVertices;
    TArray<u16> clothIndices;
    TArray<GrClothConstraint> constraints;
    TArray<GrClothCollider> colliders;  // their transform is a bone

    TArray<MdlFloor> floors;
    TArray<MdlTriangle> triangles;
    TArray<MdlOutlinePoint> outline;
    TArray<MdlRadius> radii;
    TArray<MdlShape> shapes;
    TArray<MdlSolid> solids;
    TArray<GrPlane> planes;
};

// Calls each(chunk, array) for every array of the file. A chunk that is missing is an empty array.
template <class File, class F>
void MdlForEachCollisionArray(File & file, const F & each) {
    each(MDL_CHUNK_SOLIDS, file.solids);
    each(4012, file.planes);
    each(4013, file.outline);
    each(4014, file.radii);
    each(4015, file.shapes);
    each(4016, file.floors);
    each(4017, file.triangles);
}
template <class File, class F>
void MdlForEachArray(File & file, const F & each) {
    MdlForEachCollisionArray(file, each);
    each(4001, file.bones);
    each(4002, file.attachPoints);
    each(4003, file.sounds);
    each(4004, file.textures);
    each(4005, file.materials);
    each(4006, file.layers);
    each(4007, file.meshes);
    each(4008, file.groups);
    each(4009, file.vertices);
    each(4010, file.indices);
    each(4020, file.sequences);
    each(4021, file.events);
    each(4022, file.tracks);
    each(4023, file.times);
    each(4024, file.values);
    each(4030, file.clouds);
    each(4031, file.emitters);
    each(4032, file.colors);
    each(4033, file.scales);
    each(4034, file.obstacles);
    each(4035, file.lightnings);
    each(4036, file.trails);
    each(4040, file.cloths);
    each(4041, file.clothVertices);
    each(4042, file.clothIndices);
    each(4043, file.constraints);
    each(4044, file.colliders);
}

// All give what is wrong, in words, or null when the engine can use it.
const char * MdlFileRead(u32 bytes, const void * data, MdlFile * file);
const char * MdlFileReadCollision(u32 bytes, const void * data, MdlFile * file);  // the header and no more
const char * MdlFileCheck(const MdlFile & file);                                  // of what a tool has made
