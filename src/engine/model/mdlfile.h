// mdlfile.h - the format of model files: records that the engine reads and the content tools write.
//
// A model file is a chunk file of type RIFF_TYPE_MODEL. Each chunk has a version and an array of one kind of record
// (MdlForEachArray). If a record has a count of items in another array, these are stored in the order of their
// owners, so no start index is stored.
//
// Coordinates: x is right, y is forward, z is down, and the feet are at 0. A person is 72 units high. In the rest
// pose, every bone has the axes of the model and a position in it. Vertices, attach points and all other positions
// refer to the rest pose. A sequence rotates, translates and scales bones around their positions, including
// everything attached to them.
//
// The files are untrusted. MdlFileRead validates them completely, so the engine needs no further checks. mdlwrite.h
// writes them.
#pragma once
#include "base/rtl/array.h"
#include "engine/gr/fx/grcloth.h"
#include "engine/gr/fx/grcloud.h"
#include "engine/gr/fx/grlightning.h"
#include "engine/gr/fx/grstreak.h"
#include "engine/gr/grtypes.h"
#include "engine/model/model.h"

constexpr u32 MDL_VERSION = 1;  // version of every chunk in the file
constexpr u32 MDL_NONE = ~0u;   // index that refers to nothing

constexpr u32 MDL_MAX_BONES = 256;
constexpr u32 MDL_MAX_SWITCHES = 32;
constexpr u32 MDL_CYLINDERS = 3;  // bounding cylinders: 0 for everything visible, 1 for the body, 2 unused

// --- General -----------------------------------------------------------------------------------------

constexpr u32 MDL_FLAG_METAL = 0x10;  // metal surface, for the sound of footsteps
constexpr u32 MDL_FLAG_WOOD = 0x80;
constexpr u32 MDL_FLAG_STONE = 0x100;
constexpr u32 MDL_FLAG_NO_SHADOW = 0x20;
constexpr u32 MDL_FLAG_NEVER_FADES = 0x40;   // stays opaque even if it hides the player from the camera
constexpr u32 MDL_FLAG_BEAM = 0x200;         // spans the points MODEL_PARAM_BEAM_START and _END
constexpr u32 MDL_FLAG_SOUND_MASK = 0x6D99;  // bits that select the impact sound

constexpr u32 MDL_FILE_PITCHES_ON_SLOPES = 0x8;  // agents tilt with the slope of the ground
constexpr u32 MDL_FILE_FOLLOWS_AGENT = 0x10;     // an effect moves with its agent
constexpr u32 MDL_FILE_FACES_TARGET = 0x20;      // an effect is turned towards its target

struct MdlHeader {
    u32 flags;      // MDL_FLAG_...
    u32 fileFlags;  // MDL_FILE_...
    ModelCylinder cylinders[MDL_CYLINDERS];
    f32 framingRadius;  // radius of the area that portraits show
    f32 linkScale;      // scale of linked models
    u32 attachKey;      // attach point of the parent model where it is linked; 0: none
};

struct MdlBone {
    u32 parent;  // index of an earlier bone, or MDL_NONE
    Coord3f position;
};

// Where to attach other models, footprints and damage numbers.
struct MdlAttachPoint {
    u32 key;
    u32 bone;
    Coord3f position;
    Coord3f direction;  // unit vector: the y axis of linked models
};

// A key can have several sounds: one is chosen at random.
struct MdlSound {
    u32 key;
    u32 fileId;
};

// --- Appearance --------------------------------------------------------------------------------------

// A material consists of texture layers, lowest first. The order of blending is: normal layers, the tint, untinted
// layers, lighting, emissive layers. The result is blended with the background.

constexpr u32 MDL_LAYER_EMISSIVE = 0x1;
constexpr u32 MDL_LAYER_UNTINTED = 0x2;  // keeps its colours, like eyes and lips on tinted skin

struct MdlLayer {
    u32 texture;     // index in MdlFile::textures, or MDL_NONE
    u32 blit;        // ModelBlit slot whose texture replaces it, or MDL_NONE
    GrTexOp op;      // lowest layer: GR_TEXOP_LOAD; others: ADD, SCREEN, BLEND_ALPHA, MODULATE or MODULATE_2X
    u32 flags;       // MDL_LAYER_...; at most one
    u32 texFlags;    // GR_TEXFLAG_CLAMP_..., MIP_... and ANISOTROPIC
    i32 coords;      // texture set, or GR_COORDS_...; GR_COORDS_REFLECT needs a cube texture
    Coord2f scroll;  // texture lengths scrolled per second
};

struct MdlMaterial {
    // opaque: GR_TEXOP_LOAD, or LOAD_IF_ALPHA with holes; translucent: BLEND_ALPHA, ADD, ADD_BY_ALPHA, ...
    GrTexOp blend;
    u32 flags;       // GR_MATERIAL_...
    u32 sortOrder;   // usually GR_SORT_DEFAULT
    u32 isLit;       // nonzero if the lights of the map apply
    u32 color;       // index of the ModelSetSkin colour that tints it, or MDL_NONE
    u32 layerCount;  // the lowest layer determines the alpha
};

constexpr u32 MDL_MESH_BILLBOARD = 0x1;  // faces the camera; rotates around the bone of its first group
constexpr u32 MDL_MESH_UPRIGHT = 0x2;    // billboard that remains upright
constexpr u32 MDL_MESH_NEAR_ONLY = 0x4;  // only drawn at the finest detail level

// Levels of detail. Level 0 is the full model. Level 1 begins at a multiple of the model's size; each further one at
// twice the distance.
constexpr u32 MDL_LOD_LEVELS = 4;
// Flags = level * MDL_MESH_LOD_UNIT: replaces the previous mesh from this level on.
constexpr u32 MDL_MESH_LOD_UNIT = 0x10;

struct MdlMesh {
    u32 material;
    u32 flags;  // MDL_MESH_...
    GrFvf fvf;
    u32 vertexCount;  // sorted by group; several groups need GR_FVF_GROUP
    u32 indexCount;   // front faces: for corners a, b, c, (b - a) x (c - a) points to the viewer
    u32 groupCount;   // number of groups; more than 67 are skinned by the CPU
};

// Vertices that follow the same bones, with equal weights. A bone that is listed twice has twice the weight.
struct MdlGroup {
    u32 boneCount;  // number of bones that the group follows, 1 to 4
    u32 bones[4];
};

// --- Animation ---------------------------------------------------------------------------------------

// Sorted by id.
struct MdlSequence {
    u32 id;
    f32 seconds;
    u32 value;  // value for the application
    u32 eventCount;
    u32 trackCount;
};

enum MdlTrackType : u32 {
    MDL_TRACK_ROTATION,     // rotation of a bone: unit quaternion x, y, z, w
    MDL_TRACK_TRANSLATION,  // translation of a bone from its rest position: x, y, z
    MDL_TRACK_SCALE,        // scale of a bone and its children: x
    MDL_TRACK_ALPHA,        // opacity of a mesh: x, from 0 to 1
    MDL_TRACK_SWITCH,       // switch of emitters: on if x > 0; not blended
    MDL_TRACK_TYPES,
};

struct MdlTrack {
    u32 type;
    u32 target;     // index of a bone, mesh or switch
    u32 firstTime;  // index in MdlFile::times; tracks with equal times share them
    // Each key has a value; the first and the last one also apply before and after the track's times.
    u32 keyCount;
};

struct MdlValue {
    f32 v[4];
};

// Emitters with a switch are only active while the current sequence has it on; those with MDL_NONE always are.
// Effects without a bone are in world space: their particles stay behind when the model moves.

struct MdlCloud {
    u32 material;
    u32 bone;  // particles are in its space; MDL_NONE: in world space
    f32 size;
    Coord3f force;
    Coord3f acceleration;
    f32 drag;
    f32 lifetime[2];
    u32 flags;  // GR_CLOUD_...
    u32 emitterCount;
    u32 colorCount;     // number of colour keys over a particle's age
    u32 scaleCount;     // number of scale keys over a particle's age
    u32 obstacleCount;  // number of obstacles, in the space of the particles
    u32 columns;        // images per row of the flipbook texture
    u32 rows;
    u32 firstFlipbookFrame;
    u32 flipbookFrameCount;  // number of flipbook images, or 0 to use the complete texture
    f32 flipbookFramesPerSecond;
};

struct MdlEmitter {
    u32 bone;  // only for clouds in world space: the bone that moves the emitter
    Coord3f position;
    u32 switchIndex;
    // GR_CLOUD_SHAPE_MODEL needs a cloud in world space. It uses the meshes of the parent model, or else its own.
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
    u32 bone;  // MDL_NONE: relative to the beam's start (source) or end (target)
    GrLightningEndpoint endpoint;
};
struct MdlLightning {
    u32 material;
    u32 switchIndex;
    GrLightningDef def;  // its transform is ignored: bolts are in world space
    f32 period;          // seconds between bolts
    MdlLightningEndpoint source;
    MdlLightningEndpoint target;
    u32 colorCount;  // number of keys over a bolt's age; stored after those of all clouds
};

struct MdlTrail {
    u32 material;
    u32 switchIndex;
    u32 bone;
    Coord3f edgeStart;  // the edge that leaves the trail, for example of a blade
    Coord3f edgeEnd;
    f32 lifeTime;
    f32 period;
    f32 textureScale;
    u32 flags;  // GR_STREAK_...
    u32 color;  // ARGB
};

struct MdlCloth {
    u32 material;
    u32 flags;  // GR_CLOTH_..., except GR_CLOTH_SOFT_LOCK
    u32 vertexCount;
    u32 lockedCount;  // the first vertices are fixed to their bones, the others hang from them
    u32 indexCount;
    u32 constraintCount;
    u32 colliderCount;
    u32 iterations;  // 1 to 31; more make it stiffer
    f32 mass;
};
struct MdlClothVertex {
    Coord3f position;
    Coord2f texCoords;
    u32 bone;
};

// Files can have this data, and the header, in an additional small stream for readers that need nothing else.

constexpr u32 MDL_COLLISION_STREAM = 11;

// A walkable layer.
struct MdlFloor {
    u32 triangleCount;
};
struct MdlTriangle {
    Coord3f corners[3];
};

constexpr u8 MDL_OUTLINE_START = 0x1;     // starts a polygon
constexpr u8 MDL_OUTLINE_LOOP_END = 0x2;  // last point of a loop
// Polygon and portal numbers start at 1; 0: none.
struct MdlOutlinePoint {
    u8 polygon;
    u8 flags;  // MDL_OUTLINE_...
    u8 portal;
    u8 farPolygon;  // polygon on the other side of the portal
    Coord3f position;
};
static_assert(sizeof(MdlOutlinePoint) == 16);

struct MdlRadius {
    u32 key;
    f32 radius;
};

enum MdlShapeType : u32 {
    MDL_SHAPE_SILHOUETTE,  // outline for culling; a: half width, b: height
    MDL_SHAPE_TRUNK,       // obstacle; a: radius, b: height
};
struct MdlShape {
    u32 type;
    f32 a;
    f32 b;
};

// What the solid blocks.
enum MdlSolidType : u32 {
    MDL_SOLID_WALL,         // always blocks sight and projectiles
    MDL_SOLID_WHEN_CLOSED,  // sight and projectiles, while the object is in its first state
    MDL_SOLID_WHEN_OPEN,    // sight and projectiles, while the object is in its second state
    MDL_SOLID_SIGHT_ONLY,   // only blocks sight
    MDL_SOLID_SHOTS_ONLY,   // only blocks projectiles
    MDL_SOLID_TYPES,
};
struct MdlSolid {
    u32 type;
    u32 planeCount;  // number of planes, whose normals point outwards
};

// --- The file ----------------------------------------------------------------------------------------

constexpr u32 MDL_CHUNK_HEADER = 4000;
constexpr u32 MDL_CHUNK_BONES = 4001;
constexpr u32 MDL_CHUNK_ATTACH_POINTS = 4002;
constexpr u32 MDL_CHUNK_SOUNDS = 4003;
constexpr u32 MDL_CHUNK_TEXTURES = 4004;
constexpr u32 MDL_CHUNK_MATERIALS = 4005;
constexpr u32 MDL_CHUNK_LAYERS = 4006;
constexpr u32 MDL_CHUNK_MESHES = 4007;
constexpr u32 MDL_CHUNK_GROUPS = 4008;
constexpr u32 MDL_CHUNK_VERTICES = 4009;
constexpr u32 MDL_CHUNK_INDICES = 4010;
constexpr u32 MDL_CHUNK_SOLIDS = 4011;
constexpr u32 MDL_CHUNK_PLANES = 4012;
constexpr u32 MDL_CHUNK_OUTLINE = 4013;
constexpr u32 MDL_CHUNK_RADII = 4014;
constexpr u32 MDL_CHUNK_SHAPES = 4015;
constexpr u32 MDL_CHUNK_FLOORS = 4016;
constexpr u32 MDL_CHUNK_TRIANGLES = 4017;
constexpr u32 MDL_CHUNK_SEQUENCES = 4020;
constexpr u32 MDL_CHUNK_EVENTS = 4021;
constexpr u32 MDL_CHUNK_TRACKS = 4022;
constexpr u32 MDL_CHUNK_TIMES = 4023;
constexpr u32 MDL_CHUNK_VALUES = 4024;
constexpr u32 MDL_CHUNK_CLOUDS = 4030;
constexpr u32 MDL_CHUNK_EMITTERS = 4031;
constexpr u32 MDL_CHUNK_COLORS = 4032;
constexpr u32 MDL_CHUNK_SCALES = 4033;
constexpr u32 MDL_CHUNK_OBSTACLES = 4034;
constexpr u32 MDL_CHUNK_LIGHTNINGS = 4035;
constexpr u32 MDL_CHUNK_TRAILS = 4036;
constexpr u32 MDL_CHUNK_CLOTHS = 4040;
constexpr u32 MDL_CHUNK_CLOTH_VERTICES = 4041;
constexpr u32 MDL_CHUNK_CLOTH_INDICES = 4042;
constexpr u32 MDL_CHUNK_CONSTRAINTS = 4043;
constexpr u32 MDL_CHUNK_COLLIDERS = 4044;

struct MdlFile {
    MdlHeader header = {};

    TArray<MdlBone> bones;
    TArray<MdlAttachPoint> attachPoints;
    TArray<MdlSound> sounds;

    TArray<u32> textures;
    TArray<MdlMaterial> materials;
    TArray<MdlLayer> layers;
    TArray<MdlMesh> meshes;
    TArray<MdlGroup> groups;
    TArray<u8> vertices;
    TArray<u16> indices;

    TArray<MdlSequence> sequences;
    TArray<ModelSeqEvent> events;  // sorted by time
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
    TArray<GrClothCollider> colliders;  // GrClothCollider::transform is a bone

    TArray<MdlFloor> floors;
    TArray<MdlTriangle> triangles;
    TArray<MdlOutlinePoint> outline;
    TArray<MdlRadius> radii;
    TArray<MdlShape> shapes;
    TArray<MdlSolid> solids;
    TArray<GrPlane> planes;
};

// Calls each(chunk, array) for every array of the file. A missing chunk is an empty array.
template <class File, class F>
void MdlForEachCollisionArray(File & file, const F & each) {
    each(MDL_CHUNK_SOLIDS, file.solids);
    each(MDL_CHUNK_PLANES, file.planes);
    each(MDL_CHUNK_OUTLINE, file.outline);
    each(MDL_CHUNK_RADII, file.radii);
    each(MDL_CHUNK_SHAPES, file.shapes);
    each(MDL_CHUNK_FLOORS, file.floors);
    each(MDL_CHUNK_TRIANGLES, file.triangles);
}
template <class File, class F>
void MdlForEachArray(File & file, const F & each) {
    MdlForEachCollisionArray(file, each);
    each(MDL_CHUNK_BONES, file.bones);
    each(MDL_CHUNK_ATTACH_POINTS, file.attachPoints);
    each(MDL_CHUNK_SOUNDS, file.sounds);
    each(MDL_CHUNK_TEXTURES, file.textures);
    each(MDL_CHUNK_MATERIALS, file.materials);
    each(MDL_CHUNK_LAYERS, file.layers);
    each(MDL_CHUNK_MESHES, file.meshes);
    each(MDL_CHUNK_GROUPS, file.groups);
    each(MDL_CHUNK_VERTICES, file.vertices);
    each(MDL_CHUNK_INDICES, file.indices);
    each(MDL_CHUNK_SEQUENCES, file.sequences);
    each(MDL_CHUNK_EVENTS, file.events);
    each(MDL_CHUNK_TRACKS, file.tracks);
    each(MDL_CHUNK_TIMES, file.times);
    each(MDL_CHUNK_VALUES, file.values);
    each(MDL_CHUNK_CLOUDS, file.clouds);
    each(MDL_CHUNK_EMITTERS, file.emitters);
    each(MDL_CHUNK_COLORS, file.colors);
    each(MDL_CHUNK_SCALES, file.scales);
    each(MDL_CHUNK_OBSTACLES, file.obstacles);
    each(MDL_CHUNK_LIGHTNINGS, file.lightnings);
    each(MDL_CHUNK_TRAILS, file.trails);
    each(MDL_CHUNK_CLOTHS, file.cloths);
    each(MDL_CHUNK_CLOTH_VERTICES, file.clothVertices);
    each(MDL_CHUNK_CLOTH_INDICES, file.clothIndices);
    each(MDL_CHUNK_CONSTRAINTS, file.constraints);
    each(MDL_CHUNK_COLLIDERS, file.colliders);
}

// These functions return an error description, or null if the file is valid.
const char * MdlFileRead(u32 bytes, const void * data, MdlFile * file);
// Only reads the header and the collision data.
const char * MdlFileReadCollision(u32 bytes, const void * data, MdlFile * file);
const char * MdlFileCheck(const MdlFile & file);  // lets tools check a file before they write it
