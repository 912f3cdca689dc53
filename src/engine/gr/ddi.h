// ddi.h - device driver interface, between the graphics core and a device back end.
//
// The core records commands into byte buffers. The back end's only entry point executes the commands of a buffer in
// order, on the calling thread, before it returns. Commands refer to objects by type and id. The back end reads the
// objects' data (vertices, matrices, pixels, shader stages) through the callback table in DdiCmdCreateDevice.
//
// Every record starts with a GrCommand. Its size covers the whole record and is a multiple of 8; the next record
// follows directly. Buffers are aligned to 8 bytes, so records are read in place. Records, and all pointers in them,
// are valid until the entry point returns.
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
    DDI_NOT_APPLIED,   // only from DDI_CMD_APPLY_PARAMETERS: the device is lost
    DDI_DEVICE_LOST,   // internal: the entry point returns DDI_OK instead
    DDI_DRIVER_ERROR,  // internal, too: the device will be reset
    DDI_NO_DEVICE,     // no device, or no such adapter
    DDI_NO_DIRECT3D,
    DDI_NO_MODE,  // no such display mode
    DDI_NOT_POSSIBLE,
    DDI_NO_SURFACE,  // no such surface, or not enough video memory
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
    DDI_CMD_BATCH,  // the next four only occur inside a batch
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
    u32 size;  // of the whole record, in bytes
    u32 type;
};

// Size of a record with trailing data after its fixed part, padded.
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
    u32 inFrame;  // 1: apply immediately; 0: the next DDI_CMD_APPLY_PARAMETERS does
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
    u32 * accelerated;  // 0: the driver is outdated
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

enum GrImeCommand : u32 {  // commands to the input method
    GR_IME_DISABLE,
    GR_IME_ENABLE,
    // For the next three, argument1 is the index of the candidate list.
    GR_IME_CLOSE_CANDIDATES,
    GR_IME_SELECT_CANDIDATE,  // argument2: the candidate's index
    GR_IME_SELECT_PAGE,       // argument2: index of the page's first candidate
    GR_IME_CANCEL,            // the composition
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

// The back end calls it before it returns. sourceBits is null if the frame could not be read.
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
    u32 dirty;  // DDI_DIRTY_...: changes since the last such command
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
// Set by a change of mode. It has all flags but DDI_DIRTY_BORDERLESS, which only its own metric sets.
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

struct DdiCmdAdapter : GrCommand {  // needs no device; a failure leaves the outputs unchanged
    static constexpr u32 TYPE = DDI_CMD_ADAPTER;
    char16_t * name;  // may be null, like the other outputs
    u32 * caps;       // bits of GR_METRIC_CAPS
    u32 * videoMemory;
    u32 nameChars;
    u32 adapter;
};

struct DdiCmdDisplayMode : GrCommand {  // needs no device
    static constexpr u32 TYPE = DDI_CMD_DISPLAY_MODE;
    u32 * width;
    u32 * height;
    u32 * colorBits;
    u32 * refreshRate;
    u32 adapter;
    u32 mode;
};

// --- Resources ------------------------------------------------------------------------------------

struct DdiCmdFree : GrCommand {  // the object was destroyed, or the device's copy of it is outdated
    static constexpr u32 TYPE = DDI_CMD_FREE;
    DdiIdType idType;  // DDI_ID_GEOSET, PERF_GRAPH, SHADER or TEXTURE
    u32 id;
};

struct DdiCmdValidateShader : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_VALIDATE_SHADER;
    u32 shader;
    u32 unused;
};

struct DdiCmdTexturesUsed : GrCommand {  // followed by one bit per texture id
    static constexpr u32 TYPE = DDI_CMD_TEXTURES_USED;
    u32 wordCount;
    u32 unused;
    const u32 * Words() const { return reinterpret_cast<const u32 *>(this + 1); }
    u32 * Words() { return reinterpret_cast<u32 *>(this + 1); }
};

struct DdiCmdTextureRect : GrCommand {  // the pixels in this rectangle have changed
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

struct DdiCmdPerfGraphValues : GrCommand {  // followed by one float per series
    static constexpr u32 TYPE = DDI_CMD_PERF_GRAPH_VALUES;
    u32 graph;
    u32 count;
    const f32 * Values() const { return reinterpret_cast<const f32 *>(this + 1); }
    f32 * Values() { return reinterpret_cast<f32 *>(this + 1); }
};

// --- Drawing --------------------------------------------------------------------------------------

struct GrColorBgr {  // in the byte order of a little-endian ARGB word
    f32 b;
    f32 g;
    f32 r;
};

struct DdiCmdLight : GrCommand {  // sets one of the device's light slots
    static constexpr u32 TYPE = DDI_CMD_LIGHT;
    u32 slot;  // below GR_LIGHT_SLOTS
    GrLightType light;
    GrColorBgr color;
    GrColorBgr ambient;
    Coord3f positionOrDirection;  // position of an omni light, direction of a directional one
    f32 nearDistance;
    f32 farDistance;  // range of the light; infinite without attenuation
    u32 unused;
};

// A batch: this header, then draw records, and records that select the shader and textures of the draws after them.
struct DdiCmdBatch : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_BATCH;
    u32 lightState;  // always 0
    u32 batchBytes;  // header and all records of the batch; the next command follows
};

struct DdiCmdShader : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_SHADER;
    u32 shader;
    u32 flags;  // GR_SHADER_...
};

struct DdiCmdCollage : GrCommand {
    static constexpr u32 TYPE = DDI_CMD_COLLAGE;
    u32 collage;
    f32 nearestDepth;  // of all draws with this collage; priority of its textures in video memory
};

struct DdiConstant {  // value of a material constant
    u32 index;        // from GrMaterialConstantRegister
    f32 value[4];
};

// DDI_CMD_DRAW_DYNASET or DDI_CMD_DRAW_GEOSET, followed by the draw's material constants, sorted by index.
struct DdiCmdDraw : GrCommand {
    u32 model;
    u32 submodel;     // index within the model
    u32 geometry;     // id of the dynaset or geoset
    u32 transformId;  // id of the transform state
    u32 flags;        // GR_MATERIAL_...
    u32 color;        // ARGB
    u32 sequence;     // the back end may reorder draws with the same number
    u32 lightMask;    // bit n: lit by light slot n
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

// --- Callbacks ------------------------------------------------------------------------------------

// Texture stage of a shader pass. The last record of a pass is its terminator: its alphaOp is GR_TEXOPS, and its
// colorOp blends the result with the frame buffer.
struct GrStageDef {
    u32 args;  // GR_STAGE_...
    GrTexOp colorOp;
    GrTexOp alphaOp;
    u32 flags;         // GR_TEXFLAG_...
    i32 slot;          // index of the texture in the collage, or GR_STAGE_NO_TEXTURE
    i32 texArray;      // coordinate set, or GR_COORDS_...
    i32 texTransform;  // index of the model's texture transform, or GR_STAGE_NO_TRANSFORM
    u32 pixelProgram;  // both are ids in the terminator of a program material, else DDI_INVALID_ID
    u32 vertexProgram;
};
static_assert(sizeof(GrStageDef) == 36);

constexpr i32 GR_COORDS_POSITION = -1;  // generated: view position
constexpr i32 GR_COORDS_NORMAL = -2;    // generated: view normal
constexpr i32 GR_COORDS_REFLECT = -3;   // generated: view reflection
constexpr i32 GR_STAGE_NO_TEXTURE = -1, GR_STAGE_NO_TRANSFORM = -1;
constexpr i32 GR_STAGE_UNUSED = 0x7FFFFFFF;  // in a terminator's args, texArray and texTransform

// First operand of a stage. Without a colour or alpha flag, it is the result of the previous stage.
constexpr u32 GR_STAGE_TEXTURE_COLOR = 0x1;
constexpr u32 GR_STAGE_TEXTURE_ALPHA = 0x2;
constexpr u32 GR_STAGE_CONSTANT_COLOR = 0x4;
constexpr u32 GR_STAGE_CONSTANT_ALPHA = 0x8;
constexpr u32 GR_STAGE_VERTEX_COLOR = 0x10;
constexpr u32 GR_STAGE_VERTEX_ALPHA = 0x20;
constexpr u32 GR_STAGE_INVERT_COLOR = 0x40;
constexpr u32 GR_STAGE_INVERT_ALPHA = 0x80;
// Second operand, only in the first stage of a pass
constexpr u32 GR_STAGE_CONSTANT_COLOR_2 = 0x100;
constexpr u32 GR_STAGE_CONSTANT_ALPHA_2 = 0x200;
constexpr u32 GR_STAGE_VERTEX_COLOR_2 = 0x400;
constexpr u32 GR_STAGE_VERTEX_ALPHA_2 = 0x800;
constexpr u32 GR_STAGE_INVERT_COLOR_2 = 0x1000;
constexpr u32 GR_STAGE_INVERT_ALPHA_2 = 0x2000;

struct DdiProgram {  // a compiled vertex or pixel program; the core owns the code and the strings
    const void * code;
    u32 codeBytes;
    u32 constantCount;
    const char * const * constants;  // constants[i] is the constant in register i; null: none
};

struct DdiPerfGraph {
    const char16_t * title;
    u32 seriesCount;  // 0: the graph was destroyed, and all fields but toggleCount are undefined
    u32 toggleCount;  // at most 32
    const char16_t * const * seriesNames;
    const u32 * seriesColors;  // ARGB
    f32 minimum;
    f32 maximum;
    const char16_t * const * toggleNames;
    u32 toggles;  // bit i: toggle i is on
};

struct DdiChunk {  // chunk of a material file
    const void * data;
    u32 bytes;  // within the file; lengths inside the data are untrusted
    u32 shaderFlags;
    u32 texTransformCount;
    const i32 * texTransforms;
};

// For render targets: textureNoteVisible reports whether the surfaces that show the texture are visible.
constexpr u32 DDI_TEXTURE_OCCLUSION_QUERY = 0x400;

// Whether a changed setting must be applied to the device.
enum DdiDirtyMark : bool {
    DDI_NOT_DIRTY,
    DDI_MARK_DIRTY,
};

// For the id of a destroyed object, callbacks return false, null or 0 and leave the outputs unchanged. The core owns
// the memory that a callback returns. It is valid until the next call of the same callback.
struct DdiCallbackTable {
    bool (*collageGetTextures)(u32 collage, u32 * count, const u32 ** textures);
    // One matrix per group of the submodel.
    const GrMatrix3x4 * (*getGroupMatrices3x4)(u32 model, u32 submodel, u32 * count);

    const GrFloat4 * (*deviceGetConstants)(u32 device, u32 * count);
    // Value in the current mode; false: none.
    bool (*deviceGetMetric)(u32 device, GrMetric metric, u32 * value);
    bool (*deviceGetMode)(u32 device, GrMode * mode);
    HWindow (*deviceGetParentWindow)(u32 device);
    const char * (*deviceGetTitle)(u32 device);
    void (*deviceSetMetric)(u32 device, GrMode mode, GrMetric metric, u32 value, DdiDirtyMark mark);
    void (*deviceSetMode)(u32 device, GrMode mode, DdiDirtyMark mark);  // marks all settings
    void (*deviceNoteReset)(u32 device);

    GrFvf (*dynasetGetFvf)(u32 dynaset);
    u32 (*dynasetGetIndexCount)(u32 dynaset);
    u32 (*dynasetGetVertexCount)(u32 dynaset);
    // Writes exactly vertexCount vertices and indexCount indices. False: nothing was written, skip the draw.
    // isWorldSpace: returns whether the group matrices have been applied.
    bool (*dynasetOutputVertices)(u32 vertexCount, void * vertices, GrFvf fvf, u32 indexCount, u16 * indices,
                                  u32 dynaset, u32 transformId, const GrMatrix * groupMatrices,
                                  bool * isWorldSpace, u32 drawFlags);

    // Writes the distance of each vertex to the plane of its group.
    void (*vertexPlaneDistances)(f32 * out, const void * vertices, GrFvf fvf, u32 count,
                                 const GrFloat4 * planes);
    void (*convertVertices)(void * dest, GrFvf destFvf, const void * source, GrFvf sourceFvf, u32 count,
                            const GrMatrix * groupMatrices);

    // All indices are below the count of stored vertices: the core checks them when it creates the set.
    // vertexCount: how many of the vertices the indices use.
    bool (*geosetGetIndices)(u32 geoset, u32 * indexCount, const u16 ** indices, u32 * vertexCount);
    bool (*geosetGetVertices)(u32 geoset, u32 * vertexCount, const void ** vertices, GrFvf * fvf);

    // Registers that the back end has a copy of the object. The core sends DDI_CMD_FREE when the object changes
    // or is destroyed.
    void (*idMarkResident)(u32 device, DdiIdType idType, u32 id);
    u32 (*modelGetTag)(u32 model);

    void (*perfAddCounter)(GrCounter counter, u32 amount);
    void (*perfGraphGetDescription)(u32 graph, DdiPerfGraph * description);
    void (*perfGraphSetToggles)(u32 graph, u32 toggles);

    // stageCount[pass]: in, the capacity of `stages`; out, the number of records, with the terminator.
    // False: a plain pass was written instead.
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
    // Candidate 0 is the texture's own format, the others are substitutes. False: no more candidates.
    bool (*textureGetFormat)(u32 texture, u32 candidate, GrFormat * format, u32 * bitsPerPixel);
    DdiTextureType (*textureGetType)(u32 texture);
    bool (*textureIsValid)(u32 texture);

    void (*getViewProjection)(u32 transformId, GrMatrix4x4 * view, GrMatrix4x4 * projection, Coord3f * eye);
    // One plane per group of the submodel. The distance to it is the depth in the camera's view.
    const GrFloat4 * (*getGroupDepthRows)(u32 transformId, u32 model, u32 submodel);
    const GrMatrix * (*getGroupMatrixArray)(u32 model, u32 submodel);
    const GrMatrix4x4 * (*getGroupMatrices4x4)(u32 model, u32 submodel, u32 * count);
    // The low byte of each index selects a texture transform of the model. Results for index -1 are undefined.
    const GrFloat4 * (*getTexTransforms2x2)(u32 model, u32 count, const u32 * indices);  // in column order
    const GrMatrix4x4 * (*getTexTransformMatrices)(u32 model, u32 count, const u32 * indices,
                                                   const u32 * is3d);
    void (*textureNoteVisible)(u32 texture, bool isVisible);  // for DDI_TEXTURE_OCCLUSION_QUERY
};
static_assert(sizeof(DdiCallbackTable) == 45 * sizeof(void *));

// Entry point of the back end: executes the commands of a buffer, and returns the result of the last one. While a
// device exists, all calls must come from the same thread. deviceId: its id, or 0 for commands that need none.
using DdiExecuteProc = DdiResult (*)(u32 deviceId, u32 bytes, const void * records);
DdiResult Dx9DdiExecute(u32 deviceId, u32 bytes, const void * records);
