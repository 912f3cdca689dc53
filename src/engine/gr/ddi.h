// ddi.h - what the graphics core and a device back end say to each other.
//
// The core never calls the device object by object. It records commands in byte buffers and hands each
// buffer to the back end's one entry, which executes the records in order, on the calling thread,
// before it returns. The back end knows objects by type and id alone; what it needs of them (vertices,
// matrices, pixels, shader stages) it asks for at that moment, through the callback table of the
// DdiCmdCreateDevice record.
//
// Every record starts with a GrCommand; its size counts the whole record, is a multiple of 8, and leads
// to the next one. Buffers are aligned to 8, so that records are used where they lie. A record's address
// holds until the entry returns, and so does every pointer in it.
#pragma once
#include "engine/gr/grtypes.h"

using HWindow = struct HostWindowTag *;  // host/window/window.h

constexpr u32 DDI_INVALID_ID = 0xFFFFFFFF;

enum DdiIdType : u32 {  // types of objects that have an id
    DDI_ID_COLLAGE,
    DDI_ID_DEVICE,
    DDI_ID_DYNASET,
    DDI_ID_TRANSFORM_STATE,
    DDI_ID_GEOSET,
    DDI_ID_MODEL,
    DDI_ID_PERF_GRAPH,
    DDI_ID_SHADER,
    DDI_ID_PIXEL_PROGRAM,
    DDI_ID_VERTEX_PROGRAM,
    DDI_ID_TEXTURE,
    DDI_IDS
};

enum DdiResult : u32 {  // results of a command
    DDI_OK,
    DDI_NOT_APPLIED,   // DDI_CMD_APPLY_PARAMETERS alone: the device is lost
    DDI_DEVICE_LOST,   // the entry gives DDI_OK for this one
    DDI_DRIVER_ERROR,  // ... and for this one; a reset is on its way
    DDI_NO_DEVICE,     // no device, or no such adapter
    DDI_NO_DIRECT3D,
    DDI_NO_MODE,  // no such display mode
    DDI_NOT_POSSIBLE,
    DDI_NO_SURFACE,  // a surface or video memory was not to be had
    DDI_UNKNOWN_COMMAND
};

enum : u32 {
    DDI_CMD_CLEAR,
    DDI_CMD_CLIP_PLANES,
    DDI_CMD_DESTROY_WINDOW,
    DDI_CMD_COPY_BACK_BUFFER,
    DDI_CMD_CURSOR,
    DDI_CMD_DESTROY_DEVICE,
    DDI_CMD_DISABLE_CAPS,
    DDI_CMD_DESCRIPTION,
    DDI_CMD_GET_WINDOW,
    DDI_CMD_FOG,
    DDI_CMD_HAZE,
    DDI_CMD_IME,
    DDI_CMD_CREATE_DEVICE,
    DDI_CMD_RESET_DEVICE,
    DDI_CMD_PERF_DISPLAY,
    DDI_CMD_END_FRAME,
    DDI_CMD_CAPTURE_FRAME,
    DDI_CMD_APPLY_PARAMETERS,
    DDI_CMD_RENDER_TARGET,
    DDI_CMD_UNUSED_19,
    DDI_CMD_VIEWPORT,
    DDI_CMD_BATCH,  // the records from here to DDI_CMD_SHADER appear only inside a batch
    DDI_CMD_COLLAGE,
    DDI_CMD_DRAW_DYNASET,
    DDI_CMD_DRAW_GEOSET,
    DDI_CMD_SHADER,
    DDI_CMD_ADAPTER,
    DDI_CMD_DISPLAY_MODE,
    DDI_CMD_FREE,
    DDI_CMD_LIGHT,
    DDI_CMD_PERF_GRAPH_VALUES,
    DDI_CMD_UNUSED_31,
    DDI_CMD_VALIDATE_SHADER,
    DDI_CMD_TEXTURES_USED,
    DDI_CMD_TEXTURE_RECT,
    DDI_CMDS
};

struct GrCommand {
    u32 size;  // bytes of the whole record
    u32 type;
};

// A record's size with this many bytes behind its fixed part.
constexpr u32 DdiRecordSize(usize fixedBytes, usize trailingBytes = 0) {
    return static_cast<u32>((fixedBytes + trailingBytes + 7) & ~usize{7});
}

// --- Device ---------------------------------------------------------------------------------------

struct DdiCmdClear : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_CLEAR;
    u32 flags;  // DDI_CLEAR_...
    u32 color;  // ARGB
};
constexpr u32 DDI_CLEAR_COLOR = 1;
constexpr u32 DDI_CLEAR_DEPTH = 2;
constexpr u32 DDI_CLEAR_STENCIL = 4;

struct DdiCmdClipPlanes : GrCommand {  // followed by its planes
    static constexpr u32 TYPE = DDI_CMD_CLIP_PLANES;
    u32 inFrame;  // apply now; otherwise the next DDI_CMD_APPLY_PARAMETERS does
    u32 count;
    const GrFloat4 * Planes() const { return reinterpret_cast<const GrFloat4 *>(this + 1); }
    GrFloat4 * Planes() { return reinterpret_cast<GrFloat4 *>(this + 1); }
};

struct DdiCmdDestroyWindow : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_DESTROY_WINDOW;
};

struct DdiCmdCopyBackBuffer : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_COPY_BACK_BUFFER;
    u32 texture;
    u32 unused;
};

struct DdiCmdCursor : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_CURSOR;
    u32 texture;  // or DDI_INVALID_ID: no hardware cursor
    u32 hotspotX;
    u32 hotspotY;
    u32 unused;
};

struct DdiCmdDestroyDevice : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_DESTROY_DEVICE;
};

struct DdiCmdDisableCaps : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_DISABLE_CAPS;
    u32 caps;  // bits of GR_METRIC_CAPS
    u32 unused;
};

struct DdiCmdDescription : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_DESCRIPTION;
    u32 * accelerated;
    char16_t * name;
    u32 nameChars;
    u32 unused;
};

struct DdiCmdGetWindow : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_GET_WINDOW;
    HWindow * window;
};

struct DdiCmdFog : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_FOG;
    u32 color;  // ARGB
    f32 start;
    f32 end;
    u32 inFrame;
};

struct DdiCmdHaze : GrCommand {  // fog by height
    static constexpr u32 TYPE = DDI_CMD_HAZE;
    f32 start;
    f32 end;
    u32 inFrame;
    u32 unused;
};

enum GrImeCommand : u32 {  // to the input method of the device's window. argument1: the list of candidates
    GR_IME_DISABLE,
    GR_IME_ENABLE,
    GR_IME_CLOSE_CANDIDATES,
    GR_IME_SELECT_CANDIDATE,  // argument2: which one; these two
    GR_IME_SELECT_PAGE,
    GR_IME_CANCEL,  // the composition
    GR_IME_COMPLETE,
};
struct DdiCmdIme : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_IME;
    GrImeCommand command;
    u32 argument1;
    u32 argument2;
    u32 unused;
};

struct DdiCallbackTable;
struct DdiCmdCreateDevice : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_CREATE_DEVICE;
    const DdiCallbackTable * callbacks;  // copied by the back end
    u32 adapter;
    u32 unused;
};

struct DdiCmdResetDevice : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_RESET_DEVICE;
};

struct DdiCmdEndFrame : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_END_FRAME;
    u32 wasReset;  // the device was reset during the frame: present nothing
    u32 unused;
};

// The back end calls it during the flush, with null pixels when there is nothing to read.
using DdiCaptureProc = void (*)(void * destBits, GrFormat destFormat, const Coord2u & destDims,
                                const void * sourceBits, GrFormat sourceFormat, const Coord2u & sourceDims,
                                u32 sourcePitch);

struct DdiCmdCaptureFrame : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_CAPTURE_FRAME;
    DdiCaptureProc proc;
    void * destBits;
    GrFormat destFormat;
    Coord2u destDims;
    u32 unused;
};

struct DdiCmdApplyParameters : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_APPLY_PARAMETERS;
    u32 dirty;  // DDI_DIRTY_...: what changed since the last time
    u32 unused;
};
constexpr u32 DDI_DIRTY_COLOR_DEPTH = 0x1;
constexpr u32 DDI_DIRTY_CLIP_PLANES = 0x2;
constexpr u32 DDI_DIRTY_RESET = 0x4;
constexpr u32 DDI_DIRTY_DIALOG_BOX_MODE = 0x8;
constexpr u32 DDI_DIRTY_FRAME_RATE_CAP = 0x10;
constexpr u32 DDI_DIRTY_GAMMA = 0x20;
constexpr u32 DDI_DIRTY_FOG = 0x40;
constexpr u32 DDI_DIRTY_MODE = 0x80;
constexpr u32 DDI_DIRTY_MULTISAMPLE = 0x100;
constexpr u32 DDI_DIRTY_WINDOW_POSITION = 0x400;
constexpr u32 DDI_DIRTY_PRESENTATION = 0x800;  // refresh rate, vertical sync
constexpr u32 DDI_DIRTY_SHADER_LEVEL = 0x1000;
constexpr u32 DDI_DIRTY_DIMS = 0x2000;
constexpr u32 DDI_DIRTY_ANISOTROPIC = 0x4000;
constexpr u32 DDI_DIRTY_TEXTURE_DETAIL = 0x8000;
constexpr u32 DDI_DIRTY_TITLE = 0x10000;
constexpr u32 DDI_DIRTY_MIP_LINEAR = 0x20000;
constexpr u32 DDI_DIRTY_VIEWPORT = 0x40000;
constexpr u32 DDI_DIRTY_BORDERLESS = 0x80000;
// After a change of the mode; BORDERLESS is raised by its metric alone.
constexpr u32 DDI_DIRTY_ALL = 0xFFF7FFFF;

struct DdiCmdRenderTarget : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_RENDER_TARGET;
    u32 texture;  // or DDI_INVALID_ID: the back buffer
    u32 useDepthBuffer;
};

struct DdiCmdViewport : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_VIEWPORT;
    Rect2f rect;  // 0 to 1, y upwards
    u32 inFrame;
    u32 unused;
};

struct DdiCmdAdapter : GrCommand {  // sent with no device; clears nothing that it does not know
    static constexpr u32 TYPE = DDI_CMD_ADAPTER;
    char16_t * name;  // may be null, like the other outputs
    u32 * caps;       // bits of GR_METRIC_CAPS
    u32 * videoMemory;
    u32 nameChars;
    u32 adapter;
};

struct DdiCmdDisplayMode : GrCommand {  // sent with no device
    static constexpr u32 TYPE = DDI_CMD_DISPLAY_MODE;
    u32 * width;
    u32 * height;
    u32 * colorBits;
    u32 * refreshRate;
    u32 adapter;
    u32 mode;
};

// --- Resources ------------------------------------------------------------------------------------

struct DdiCmdFree : GrCommand {  // the object is gone or its device copy is stale
    static constexpr u32 TYPE = DDI_CMD_FREE;
    DdiIdType idType;  // DDI_ID_GEOSET, PERF_GRAPH, SHADER or TEXTURE
    u32 id;
};

struct DdiCmdValidateShader : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_VALIDATE_SHADER;
    u32 shader;
    u32 unused;
};

struct DdiCmdTexturesUsed : GrCommand {  // followed by one bit a texture id
    static constexpr u32 TYPE = DDI_CMD_TEXTURES_USED;
    u32 wordCount;
    u32 unused;
    const u32 * Words() const { return reinterpret_cast<const u32 *>(this + 1); }
    u32 * Words() { return reinterpret_cast<u32 *>(this + 1); }
};

struct DdiCmdTextureRect : GrCommand {  // this area of the texture changed
    static constexpr u32 TYPE = DDI_CMD_TEXTURE_RECT;
    u32 texture;
    GrRectu rect;
    u32 unused;
};

struct DdiCmdPerfDisplay : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_PERF_DISPLAY;
    u32 enable;
    u32 unused;
};

struct DdiCmdPerfGraphValues : GrCommand {  // followed by one float a series
    static constexpr u32 TYPE = DDI_CMD_PERF_GRAPH_VALUES;
    u32 graph;
    u32 count;
    const f32 * Values() const { return reinterpret_cast<const f32 *>(this + 1); }
    f32 * Values() { return reinterpret_cast<f32 *>(this + 1); }
};

// --- Drawing --------------------------------------------------------------------------------------

struct GrColorBgr {  // the order of an ARGB word's bytes
    f32 b;
    f32 g;
    f32 r;
};

struct DdiCmdLight : GrCommand {  // fills one of the device's light slots
    static constexpr u32 TYPE = DDI_CMD_LIGHT;
    u32 slot;  // below GR_LIGHT_SLOTS
    GrLightType light;
    GrColorBgr color;
    GrColorBgr ambient;
    Coord3f positionOrDirection;  // position of an omni light, direction of a directional one
    f32 nearDistance;
    f32 farDistance;  // no light beyond it; infinite for a light without attenuation
    u32 unused;
};

// A batch is this header, then select and draw records. A select record holds for the draws behind it.
struct DdiCmdBatch : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_BATCH;
    u32 lightState;  // always 0
    u32 batchBytes;  // this header and all records of the batch: leads to the next command
};

struct DdiCmdShader : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_SHADER;
    u32 shader;
    u32 flags;  // GR_SHADER_...
};

struct DdiCmdCollage : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_COLLAGE;
    u32 collage;
    f32 nearestDepth;  // of all draws with this collage: ranks its textures
};

struct DdiConstant {  // a value for one material constant
    u32 index;        // of the registry: GrMaterialConstantRegister
    f32 value[4];
};

// DDI_CMD_DRAW_DYNASET and DDI_CMD_DRAW_GEOSET, followed by the draw's constants, sorted by index.
struct DdiCmdDraw : GrCommand {
    u32 model;
    u32 submodel;   // index within the model
    u32 geometry;   // dynaset or geoset
    u32 state;      // transform state
    u32 flags;      // GR_MATERIAL_...
    u32 color;      // ARGB
    u32 sequence;   // draws of one number may change places
    u32 lightMask;  // bit n: light slot n
    u32 constantCount;
    u32 unused;
    const DdiConstant * Constants() const { return reinterpret_cast<const DdiConstant *>(this + 1); }
    DdiConstant * Constants() { return reinterpret_cast<DdiConstant *>(this + 1); }
};

static_assert(sizeof(GrCommand) == 8 && sizeof(DdiConstant) == 20);
static_assert(sizeof(DdiCmdClear) == 16 && sizeof(DdiCmdClipPlanes) == 16 &&
              sizeof(DdiCmdDestroyWindow) == 8);
static_assert(sizeof(DdiCmdCopyBackBuffer) == 16 && sizeof(DdiCmdCursor) == 24 &&
              sizeof(DdiCmdDisableCaps) == 16);
static_assert(sizeof(DdiCmdDescription) == 32 && sizeof(DdiCmdGetWindow) == 16 && sizeof(DdiCmdFog) == 24);
static_assert(sizeof(DdiCmdHaze) == 24 && sizeof(DdiCmdIme) == 24 && sizeof(DdiCmdCreateDevice) == 24);
static_assert(sizeof(DdiCmdEndFrame) == 16 && sizeof(DdiCmdCaptureFrame) == 40 &&
              sizeof(DdiCmdApplyParameters) == 16);
static_assert(sizeof(DdiCmdRenderTarget) == 16 && sizeof(DdiCmdViewport) == 32 &&
              sizeof(DdiCmdAdapter) == 40);
static_assert(sizeof(DdiCmdDisplayMode) == 48 && sizeof(DdiCmdFree) == 16 &&
              sizeof(DdiCmdValidateShader) == 16);
static_assert(sizeof(DdiCmdTexturesUsed) == 16 && sizeof(DdiCmdTextureRect) == 32 &&
              sizeof(DdiCmdPerfDisplay) == 16);
static_assert(sizeof(DdiCmdPerfGraphValues) == 16 && sizeof(DdiCmdLight) == 64 && sizeof(DdiCmdBatch) == 16);
static_assert(sizeof(DdiCmdShader) == 16 && sizeof(DdiCmdCollage) == 16 && sizeof(DdiCmdDraw) == 48);

// --- What the back end asks for -------------------------------------------------------------------

// One stage of a shader pass. The last record of a pass is its terminator: alphaOp GR_TEXOPS, and colorOp
// says how the result meets the frame buffer.
struct GrStageDef {
    u32 args;  // GR_STAGE_...
    GrTexOp colorOp;
    GrTexOp alphaOp;
    u32 flags;         // GR_TEXFLAG_...
    i32 slot;          // texture of the collage, -1 none
    i32 texArray;      // coordinate set; GR_COORDS_...
    i32 texTransform;  // of the model, -1 none
    u32 pixelProgram;  // ids in the terminator of a program material, else DDI_INVALID_ID
    u32 vertexProgram;
};
static_assert(sizeof(GrStageDef) == 36);

constexpr i32 GR_COORDS_POSITION = -1;       // generated: view position
constexpr i32 GR_COORDS_NORMAL = -2;         // generated: view normal
constexpr i32 GR_COORDS_REFLECT = -3;        // generated: view reflection
constexpr i32 GR_STAGE_UNUSED = 0x7FFFFFFF;  // in a terminator's args, texArray and texTransform

// First operands of a stage; none of a kind is the value so far
constexpr u32 GR_STAGE_TEXTURE_COLOR = 0x1;
constexpr u32 GR_STAGE_TEXTURE_ALPHA = 0x2;
constexpr u32 GR_STAGE_CONSTANT_COLOR = 0x4;
constexpr u32 GR_STAGE_CONSTANT_ALPHA = 0x8;
constexpr u32 GR_STAGE_VERTEX_COLOR = 0x10;
constexpr u32 GR_STAGE_VERTEX_ALPHA = 0x20;
constexpr u32 GR_STAGE_INVERT_COLOR = 0x40;
constexpr u32 GR_STAGE_INVERT_ALPHA = 0x80;
// Second operands, on the first stage of a pass
constexpr u32 GR_STAGE_CONSTANT_COLOR_2 = 0x100;
constexpr u32 GR_STAGE_CONSTANT_ALPHA_2 = 0x200;
constexpr u32 GR_STAGE_VERTEX_COLOR_2 = 0x400;
constexpr u32 GR_STAGE_VERTEX_ALPHA_2 = 0x800;
constexpr u32 GR_STAGE_INVERT_COLOR_2 = 0x1000;
constexpr u32 GR_STAGE_INVERT_ALPHA_2 = 0x2000;

struct DdiProgram {  // a compiled shader program; strings and code belong to the core
    const void * code;
    u32 codeBytes;
    u32 constantCount;
    const char * const * constants;  // name i stands for register i; null when there are none
};

struct DdiPerfGraph {
    const char16_t * title;
    u32 seriesCount;  // 0: the graph is gone, and nothing else but toggleCount is written
    u32 toggleCount;  // at most 32
    const char16_t * const * seriesNames;
    const u32 * seriesColors;  // ARGB
    f32 minimum;
    f32 maximum;
    const char16_t * const * toggleNames;
    u32 toggles;  // one bit each
};

struct DdiChunk {  // a piece of a material file
    const void * data;
    u32 bytes;  // its true length: the data comes from outside
    u32 shaderFlags;
    u32 texTransformCount;
    const i32 * texTransforms;
};

// Of render targets: the core wants to know whether they are seen where they are drawn with.
constexpr u32 DDI_TEXTURE_OCCLUSION_QUERY = 0x400;

// An id that no longer names an object gives false, null or 0 and leaves outputs alone. Memory that a
// callback returns belongs to the core and holds until the same callback is called again.
struct DdiCallbackTable {
    bool (*collageGetTextures)(u32 collage, u32 * count, const u32 ** textures);
    // The matrix of each group of a submodel.
    const GrMatrix3x4 * (*getGroupMatrices3x4)(u32 model, u32 submodel, u32 * count);

    const GrFloat4 * (*deviceGetConstants)(u32 device, u32 * count);
    // Of the current mode; false: no value.
    bool (*deviceGetMetric)(u32 device, GrMetric metric, u32 * value);
    bool (*deviceGetMode)(u32 device, GrMode * mode);
    HWindow (*deviceGetParentWindow)(u32 device);
    const char * (*deviceGetTitle)(u32 device);
    void (*deviceSetMetric)(u32 device, GrMode mode, GrMetric metric, u32 value, bool raiseDirty);
    void (*deviceSetMode)(u32 device, GrMode mode, bool allDirty);
    void (*deviceNoteReset)(u32 device);

    GrFvf (*dynasetGetFvf)(u32 dynaset);
    u32 (*dynasetGetIndexCount)(u32 dynaset);
    u32 (*dynasetGetVertexCount)(u32 dynaset);
    // Writes exactly the counted vertices and indices; false: nothing is written, draw nothing.
    // transformed: the group matrices are already applied.
    bool (*dynasetOutputVertices)(u32 vertexCount, void * vertices, GrFvf fvf, u32 indexCount, u16 * indices,
                                  u32 dynaset, u32 state, const GrMatrix * groupMatrices, bool * transformed,
                                  u32 drawFlags);

    // One distance a vertex, to the plane of its group.
    void (*vertexPlaneDistances)(f32 * out, const void * vertices, GrFvf fvf, u32 count,
                                 const GrFloat4 * planes);
    void (*convertVertices)(void * dest, GrFvf destFvf, const void * source, GrFvf sourceFvf, u32 count,
                            const GrMatrix * groupMatrices);

    // Every index lies below the stored vertex count: checked when the set is made. vertexCount: how many
    // of the vertices the indices use.
    bool (*geosetGetIndices)(u32 geoset, u32 * indexCount, const u16 ** indices, u32 * vertexCount);
    bool (*geosetGetVertices)(u32 geoset, u32 * vertexCount, const void ** vertices, GrFvf * fvf);

    // The back end holds something for the object; its death or change will send DDI_CMD_FREE.
    void (*idMarkResident)(u32 device, DdiIdType idType, u32 id);
    u32 (*modelGetTag)(u32 model);

    void (*perfAddCounter)(GrCounter counter, u32 amount);
    void (*perfGraphGetDescription)(u32 graph, DdiPerfGraph * description);
    void (*perfGraphSetToggles)(u32 graph, u32 toggles);

    // stageCount[pass]: in, the room in stages; out, the records of the pass with its terminator.
    // False: a plain pass was written in its place.
    bool (*shaderGetPass)(u32 shader, u32 pass, u32 * stageCount, GrStageDef * stages, u32 * shaderFlags,
                          bool * lastPass);
    u32 (*materialConstantRegister)(const char * name, u32 registers);
    const char * (*materialConstantGetName)(u32 index);
    bool (*shaderGetChunk)(u32 shader, u32 chunkId, DdiChunk * chunk);  // binary shaders only
    bool (*pixelProgramGet)(u32 program, DdiProgram * description);
    bool (*vertexProgramGet)(u32 program, DdiProgram * description);
    bool (*shaderIsBinary)(u32 shader);

    void (*textureDiscardBits)(u32 texture);
    void (*textureBlt)(u32 texture, void * dest, GrFormat format, u32 pitch, u32 level);
    void (*textureBltRect)(u32 texture, void * const * destLevels, GrFormat format, const Coord2u & destPos,
                           const Coord2u & destDims, const u32 * destPitches, const GrRectu & sourceRect,
                           u32 levels);
    void (*textureCubeBlt)(u32 texture, u32 face, void * dest, GrFormat format, u32 pitch, u32 level);
    void (*textureGetDescription)(u32 texture, Coord2u * dims, u32 * levels, u32 * flags);
    // Candidate 0 is the texture's own format, the next ones stand in for it; false: no more.
    bool (*textureGetFormat)(u32 texture, u32 candidate, GrFormat * format, u32 * bitsPerPixel);
    DdiTextureType (*textureGetType)(u32 texture);
    bool (*textureIsValid)(u32 texture);

    void (*getViewProjection)(u32 state, GrMatrix4x4 * view, GrMatrix4x4 * projection, Coord3f * eye);
    // A plane a group: its distance is the depth from the camera.
    const GrFloat4 * (*getGroupDepthRows)(u32 state, u32 model, u32 submodel);
    const GrMatrix * (*getGroupMatrixArray)(u32 model, u32 submodel);
    const GrMatrix4x4 * (*getGroupMatrices4x4)(u32 model, u32 submodel, u32 * count);
    // The low byte of each index names a texture transform of the model; entries of -1 are left unwritten.
    const GrFloat4 * (*getTexTransforms2x2)(u32 model, u32 count, const u32 * indices);  // column by column
    const GrMatrix4x4 * (*getTexTransformMatrices)(u32 model, u32 count, const u32 * indices,
                                                   const u32 * full);
    void (*textureNoteVisible)(u32 texture, bool isSeen);  // those of DDI_TEXTURE_OCCLUSION_QUERY
};
static_assert(sizeof(DdiCallbackTable) == 45 * sizeof(void *));

// The back end's entry: executes the records of a buffer and gives the last one's result. The first
// caller binds its thread. device: the core's id, or 0 for commands that need none.
using DdiExecuteProc = DdiResult (*)(u32 device, u32 bytes, const void * records);
DdiResult Dx9DdiExecute(u32 device, u32 bytes, const void * records);
