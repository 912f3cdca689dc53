// grtypes.h - types and constants shared by the whole renderer: matrices, vertex formats, flags, texture operations.
//
// Both the graphics core and the device back end use them. Never change a value: many are stored in files. Pixel
// formats are in imgfmt.h.
#pragma once
#include "base/rtl/rtlmath.h"
#include "engine/gr/img/imgfmt.h"

struct GrRectu {  // x1 and y1 are exclusive
    u32 x0;
    u32 y0;
    u32 x1;
    u32 y1;
    bool operator==(const GrRectu &) const = default;
};

struct GrFloat4 {
    f32 v[4];
};

// Affine transform of column vectors, p' = m * p, with the translation in the fourth column. a * b applies b first.
struct GrMatrix {
    f32 m[3][4];
    u32 flags;  // GR_MATRIX_...: properties that allow faster code; 0: translation only
};
static_assert(sizeof(GrMatrix) == 52);

constexpr u32 GR_MATRIX_ROTATION = 0x1;  // the 3 x 3 part may have off-diagonal elements
constexpr u32 GR_MATRIX_SCALE = 0x2;     // rows are scaled; uniformly, unless the next flag is set, too
constexpr u32 GR_MATRIX_NON_UNIFORM_SCALE = 0x4;  // row lengths differ
constexpr u32 GR_MATRIX_SHEAR = 0x8;              // x and y depend on z: an off-centre projection
constexpr u32 GR_MATRIX_ORTHOGRAPHIC = 0x10;

struct GrMatrix4x4 {  // the device's format: transforms row vectors, the fourth row is the translation
    f32 m[4][4];
};
struct GrMatrix3x4 {  // a GrMatrix without its flags
    f32 m[3][4];
};

struct GrPlane {  // n * p + d, positive on the side that n points to
    Coord3f n;
    f32 d;
};
struct GrSphere {
    Coord3f center;
    f32 radius;
};
struct GrBound {  // a sphere and a box with the same centre; all 0: empty
    Coord3f center;
    f32 sphereRadius;
    Coord3f boxExtent;  // half sizes
};
static_assert(sizeof(GrBound) == 28 && sizeof(GrPlane) == 16);

constexpr u32 GR_BLACK = 0xFF000000, GR_WHITE = 0xFFFFFFFF;  // ARGB

// Vertex formats. A vertex has a component for each set bit, in this order and without padding.
using GrFvf = u32;
constexpr GrFvf GR_FVF_POSITION = 0x0001;       // 3 floats
constexpr GrFvf GR_FVF_GROUP = 0x0002;          // u32; the low byte indexes the group matrices
constexpr GrFvf GR_FVF_NORMAL = 0x0004;         // 3 floats
constexpr GrFvf GR_FVF_DIFFUSE = 0x0008;        // ARGB
constexpr GrFvf GR_FVF_TANGENT = 0x0010;        // 3 floats
constexpr GrFvf GR_FVF_BITANGENT = 0x0020;      // 3 floats
constexpr GrFvf GR_FVF_TANGENT_FRAME = 0x0040;  // normal, tangent and bitangent, each packed into a u32
constexpr GrFvf GR_FVF_TEXCOORD_MASK = 0xFF00;  // one bit per coordinate set of 2 floats, from 0x100 on
constexpr GrFvf GR_FVF_TEXCOORDS(u32 count) { return ((1u << count) - 1) << 8; }
constexpr u32 GR_FVF_TEXCOORD_COUNT(GrFvf fvf) {  // the format must have coordinates
    return 24u - static_cast<u32>(__builtin_clz(fvf & GR_FVF_TEXCOORD_MASK));
}

constexpr u32 GrFvfGetStride(GrFvf fvf) {  // bytes of one vertex
    const GrFvf vec3Elements =
        GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TANGENT | GR_FVF_BITANGENT | GR_FVF_TANGENT_FRAME;
    return 12u * static_cast<u32>(__builtin_popcount(fvf & vec3Elements)) +
           4u * static_cast<u32>(__builtin_popcount(fvf & (GR_FVF_GROUP | GR_FVF_DIFFUSE))) +
           8u * static_cast<u32>(__builtin_popcount(fvf & GR_FVF_TEXCOORD_MASK));
}

// Textures

// The texture takes ownership of the caller's image block. Applies at creation only.
constexpr u32 GR_TEXTURE_TRANSFER_OWNERSHIP = 0x1;
constexpr u32 GR_TEXTURE_BLIT_SOURCE = 0x2;  // keeps the pixels in memory, as other textures copy them
constexpr u32 GR_TEXTURE_CURSOR = 0x4;       // must be 32 x 32 pixels
constexpr u32 GR_TEXTURE_NO_DETAIL_REDUCTION = 0x10;  // keeps its largest mip levels at any quality setting
constexpr u32 GR_TEXTURE_NO_MIPS = 0x20;
constexpr u32 GR_TEXTURE_ENABLE_MODIFICATION = 0x40;
constexpr u32 GR_TEXTURE_FORCE_MIP_LEVELS = 0x100;  // has as many levels as the caller requests
constexpr u32 GR_TEXTURE_PRELOAD = 0x200;           // a render target that takes priority in video memory
constexpr u32 DDI_TEXTURE_RENDER_TARGET = 0x10000;  // drawn into by the device; no pixels in memory
// The pixels in memory may be freed once the device has a copy.
constexpr u32 DDI_TEXTURE_TRANSFER_DEVICE = 0x20000;
enum DdiTextureType : u32 {
    DDI_TEXTURE_2D = 0,
    DDI_TEXTURE_CUBE = 2
};

// Texture operations combine a stage's texture "tex" with the result of the previous stages "cur".
enum GrTexOp : u32 {
    GR_TEXOP_LOAD,                   // tex
    GR_TEXOP_LOAD_IF_ALPHA,          // tex where tex.a is at least one half
    GR_TEXOP_LOAD_IF_NOT_ALPHA,      // tex where tex.a is below one half
    GR_TEXOP_ADD,                    // cur + tex
    GR_TEXOP_ADD_BY_ALPHA,           // cur + tex * tex.a
    GR_TEXOP_ADD_CURRENT_BY_ALPHA,   // tex + cur * tex.a
    GR_TEXOP_SCREEN,                 // tex + cur - tex * cur
    GR_TEXOP_BLEND_ALPHA,            // tex * tex.a + cur * (1 - tex.a)
    GR_TEXOP_BLEND_INV_ALPHA,        // tex * (1 - tex.a) + cur * tex.a
    GR_TEXOP_BLEND_COLOR,            // tex * tex + cur * (1 - tex)
    GR_TEXOP_BLEND_INV_COLOR,        // tex * (1 - tex) + cur * tex
    GR_TEXOP_BLEND_PREMULTIPLIED,    // tex + cur * (1 - tex.a)
    GR_TEXOP_ADD_BY_INV_ALPHA,       // tex * (1 - tex.a) + cur
    GR_TEXOP_MODULATE,               // tex * cur
    GR_TEXOP_MODULATE_2X,            // 2 * tex * cur
    GR_TEXOP_MODULATE_INV,           // cur * (1 - tex)
    GR_TEXOP_KEEP,                   // cur
    GR_TEXOP_LOAD_IF_NOT_ALPHA_REV,  // _REV: the same with tex and cur exchanged
    GR_TEXOP_LOAD_IF_ALPHA_REV,
    GR_TEXOP_ADD_CURRENT_BY_ALPHA_REV,
    GR_TEXOP_ADD_BY_ALPHA_REV,
    GR_TEXOP_BLEND_INV_ALPHA_REV,
    GR_TEXOP_BLEND_ALPHA_REV,
    GR_TEXOP_BUMP_ENV,  // the texture shifts the next stage's coordinates
    GR_TEXOPS           // no operation; as the alpha operation, it marks the end of a pass
};
constexpr u32 GR_TEXOP_FIRST_EFFECT = 16;  // material layers only allow operations below this one

// Flags of a material's layers, and of the texture stages made from them
constexpr u32 GR_TEXFLAG_ADD_ARG = 0x1;          // combines texture and argument by ADD
constexpr u32 GR_TEXFLAG_MODULATE_ARG = 0x2;     // combines texture and argument by MODULATE
constexpr u32 GR_TEXFLAG_MODULATE_2X_ARG = 0x4;  // combines texture and argument by MODULATE_2X
constexpr u32 GR_TEXFLAG_OP_ARG_MASK = 0x7;
constexpr u32 GR_TEXFLAG_CONSTANT_COLOR = 0x8;  // the argument is the submodel's colour
constexpr u32 GR_TEXFLAG_CONSTANT_ALPHA = 0x10;
constexpr u32 GR_TEXFLAG_VERTEX_COLOR = 0x20;
constexpr u32 GR_TEXFLAG_VERTEX_ALPHA = 0x40;
constexpr u32 GR_TEXFLAG_ARG_COLOR_MASK = 0x28;
constexpr u32 GR_TEXFLAG_ARG_ALPHA_MASK = 0x50;
constexpr u32 GR_TEXFLAG_CLAMP_U = 0x80;
constexpr u32 GR_TEXFLAG_CLAMP_V = 0x100;
constexpr u32 GR_TEXFLAG_TRANSFORM = 0x800;  // applies the layer's texture transform to the coordinates
constexpr u32 GR_TEXFLAG_PROCEDURAL_3D_COORDS = 0x1000;  // projected coordinates; only if they are generated
constexpr u32 GR_TEXFLAG_ANISOTROPIC = 0x2000;
constexpr u32 GR_TEXFLAG_MIP_BIAS_UP = 0x4000;
constexpr u32 GR_TEXFLAG_MIP_BIAS_DOWN = 0x8000;  // overrides UP
constexpr u32 GR_TEXFLAG_MIP_POINT = 0x10000;
constexpr u32 GR_TEXFLAG_MIP_LINEAR = 0x20000;
constexpr u32 GR_TEXFLAG_HARD_ALPHA = 0x40000;   // alpha is either 0 or 1
constexpr u32 GR_TEXFLAG_DEPTH_EQUAL = 0x80000;  // later passes only draw at the depth of the first one
constexpr u32 GR_TEXFLAG_DXTL = 0x100000;        // blends the texture over the constant colour by its alpha
constexpr u32 GR_TEXFLAG_TEXTURE_IDENTITY = 0x200000;  // ignores the texture: the layer is only its argument
constexpr u32 GR_TEXFLAG_WIREFRAME = 0x400000;
constexpr u32 GR_TEXFLAG_BUMP_ENV = 0x800000;
constexpr u32 DDI_TEXFLAG_PROCEDURAL_3D = 0x1000000;  // generated coordinates

// Material flags. Each draw with the material has them as its draw flags.
constexpr u32 GR_MATERIAL_NEEDS_TEXTURES = 0x2;  // not drawn until all textures are loaded
constexpr u32 GR_MATERIAL_DEPTH_EQUAL = 0x4;     // draws only where the depth buffer has the same depth
constexpr u32 GR_MATERIAL_NO_COLOR = 0x8;        // writes only depth
constexpr u32 GR_MATERIAL_ALPHA_ONLY = 0x10;
constexpr u32 GR_MATERIAL_NO_DEPTH_TEST = 0x20;
constexpr u32 GR_MATERIAL_NO_DEPTH_WRITE = 0x40;  // later passes then use the depth test "less or equal"
constexpr u32 GR_MATERIAL_DISABLE_CULLING = 0x80;
constexpr u32 GR_MATERIAL_NO_FOG = 0x100;
constexpr u32 GR_MATERIAL_NO_MULTISAMPLE = 0x200;
constexpr u32 GR_MATERIAL_WRAPPED_LIGHT = 0x800;  // half Lambert: directional light wraps around objects
constexpr u32 GR_MATERIAL_NO_DIRECTIONAL_LIGHT = 0x1000;
constexpr u32 GR_MATERIAL_HALF_COLOR = 0x2000;
constexpr u32 GR_MATERIAL_COORDS_PROJECTED = 0x4000;  // only with material files
constexpr u32 GR_MATERIAL_SORT_NEAREST = 0x20000;  // sorts triangles back to front, by their nearest vertex
constexpr u32 GR_MATERIAL_SORT_CENTER = 0x40000;
constexpr u32 GR_MATERIAL_SORT_FARTHEST = 0x80000;
constexpr u32 GR_MATERIAL_SORT_MASK = 0xE0000;
constexpr u32 GR_MATERIAL_STENCIL_INCR = 0x100000;
constexpr u32 GR_MATERIAL_STENCIL_DECR = 0x200000;
constexpr u32 GR_MATERIAL_STENCIL_TEST = 0x400000;
constexpr u32 GR_MATERIAL_PROGRAM_USES_CONSTANT = 0x800000;  // its programs read the submodel's colour
constexpr u32 GR_MATERIAL_PROGRAM_LIT = 0x1000000;           // its programs read the lights
// Flags of stored models. The back end ignores them, but materials that differ in them have separate shaders.
constexpr u32 GR_MATERIAL_VARIANT = 0x1;
constexpr u32 GR_MATERIAL_VERTEX_VARIANT_1 = 0x400;  // both also set GR_SHADER_VERTEX_PROGRAM
constexpr u32 GR_MATERIAL_VERTEX_VARIANT_2 = 0x8000;
constexpr u32 GR_MATERIAL_STENCIL_VARIANT = 0x10000;  // ignored if another stencil flag is set

// Shader flags, derived from a material's layers and flags
constexpr u32 GR_SHADER_CULL_CCW = 0x4;
constexpr u32 GR_SHADER_CULL_CW = 0x8;
constexpr u32 GR_SHADER_CULL_NONE = 0x10;
constexpr u32 GR_SHADER_NO_COLOR = 0x20;
constexpr u32 GR_SHADER_ALPHA_ONLY = 0x40;
constexpr u32 GR_SHADER_NO_DEPTH_TEST = 0x80;
constexpr u32 GR_SHADER_NO_DEPTH_WRITE = 0x100;
// Precompiled shaders: halves the vertex colour (VS_FEATURE_HALF_COLOR).
constexpr u32 GR_SHADER_COORDS_PROJECTED = 0x1000;
constexpr u32 GR_SHADER_SORT_FIRST = 0x2000;      // the material was requested in sort group 1
constexpr u32 GR_SHADER_BUMP_ENV = 0x4000;        // models have a second set of texture transforms
constexpr u32 GR_SHADER_USES_CONSTANT = 0x20000;  // a stage reads the submodel's colour
constexpr u32 GR_SHADER_DXTL = 0x40000;
constexpr u32 GR_SHADER_LIT = 0x80000;  // a stage reads the vertex colour
constexpr u32 GR_SHADER_GENERATED_COORDS = 0x100000;
constexpr u32 GR_SHADER_TANGENT_FRAME = 0x200000;  // vertices have the packed tangent frame
constexpr u32 GR_SHADER_ORDERED = 0x400000;        // translucent, and the draw order is visible
constexpr u32 GR_SHADER_STENCIL_INCR = 0x800000;
constexpr u32 GR_SHADER_STENCIL_DECR = 0x1000000;
constexpr u32 GR_SHADER_STENCIL_TEST = 0x2000000;
constexpr u32 GR_SHADER_STENCIL_MASK = 0x3800000;
constexpr u32 GR_SHADER_TRANSLUCENT = 0x4000000;    // the result depends on the content of the frame buffer
constexpr u32 GR_SHADER_BLENDS_BUFFER = 0x8000000;  // no pass replaces the frame buffer
constexpr u32 GR_SHADER_PROGRAM = 0x10000000;
constexpr u32 GR_SHADER_VERTEX_PROGRAM = 0x20000000;
constexpr u32 GR_SHADER_WIREFRAME = 0x40000000;
constexpr u32 GR_SHADER_VARIANT = 0x2;  // from here on, like the material flags of the same names
constexpr u32 GR_SHADER_VERTEX_VARIANT_1 = 0x800;
constexpr u32 GR_SHADER_VERTEX_VARIANT_2 = 0x8000;
constexpr u32 GR_SHADER_STENCIL_VARIANT = 0x10000;

constexpr u32 GR_SORTS = 17;  // sort groups, drawn in order
constexpr u32 GR_SORT_DEFAULT = 0;

enum GrLightType : u32 {
    GR_LIGHT_DIRECTIONAL,
    GR_LIGHT_OMNI,
    GR_LIGHTTYPES
};
constexpr u32 GR_LIGHT_SLOTS = 32;  // lights that a device holds at the same time

// Display modes of a device, and metrics: the settings and capabilities in each mode
enum GrMode : u32 {
    GR_MODE_FULL_SCREEN,
    GR_MODE_HIDDEN,
    GR_MODE_WINDOWED,
    GR_MODES
};
enum GrMetric : u32 {
    GR_METRIC_COLOR_DEPTH,
    GR_METRIC_RESET,  // no value: setting it makes the back end reset the device
    GR_METRIC_DIALOG_BOX_MODE,
    GR_METRIC_FRAME_RATE_CAP,  // frames per second; 0: unlimited
    GR_METRIC_GAMMA,           // 16.16 fixed point
    GR_METRIC_MULTISAMPLE,
    GR_METRIC_WINDOW_X,
    GR_METRIC_WINDOW_Y,
    GR_METRIC_REFRESH_RATE,
    GR_METRIC_SHADER_LEVEL,
    GR_METRIC_CX,
    GR_METRIC_CY,
    GR_METRIC_ANISOTROPIC,
    GR_METRIC_TEXTURE_DETAIL,
    GR_METRIC_MIP_LINEAR,
    GR_METRIC_VERTICAL_SYNC,
    GR_METRIC_BORDERLESS,
    GR_METRIC_PCI_DEVICE,  // from here on, set by the back end
    GR_METRIC_PCI_VENDOR,
    GR_METRIC_CAPS,
    GR_METRIC_CLASS_VERTEX,  // speed class of the GPU, 0 to 2, for vertices and for pixels
    GR_METRIC_CLASS_PIXEL,
    GR_METRIC_DESKTOP_REFRESH_RATE,
    GR_METRIC_TEXTURE_MAX_CX,
    GR_METRIC_TEXTURE_MAX_CY,
    GR_METRIC_VIDEO_MEMORY,  // bytes
    GR_METRICS
};

enum GrCaps : u32 {  // bits of GR_METRIC_CAPS
    GR_CAP_CUBE_MIPS = 0x1,
    GR_CAP_ANISOTROPY_4 = 0x2,
    GR_CAP_ANISOTROPY_8 = 0x4,
    GR_CAP_ANISOTROPY_16 = 0x8,
    GR_CAP_MIP_LINEAR = 0x10,
    GR_CAP_GAMMA = 0x20,
    GR_CAP_HARDWARE_CURSOR = 0x40,
    GR_CAP_HARDWARE_RASTER = 0x80,
    GR_CAP_HARDWARE_TRANSFORM = 0x100,
    GR_CAP_MULTISAMPLE_1 = 0x400,  // one bit per level
    GR_CAP_MULTISAMPLE_2 = 0x800,
    GR_CAP_MULTISAMPLE_3 = 0x1000,
    GR_CAP_MULTISAMPLE_4 = 0x2000,
    GR_CAP_ANY_TEXTURE_SIZE = 0x4000,
    GR_CAP_PIXEL_SHADER_1_1 = 0x8000,
    GR_CAP_PIXEL_SHADER_1_4 = 0x10000,
    GR_CAP_PIXEL_SHADER_2_0 = 0x20000,
    GR_CAP_REFERENCE = 0x40000,  // reference rasteriser, far too slow for games
    GR_CAP_RENDER_TARGETS = 0x80000,
    GR_CAP_ALPHA_TARGETS = 0x100000,
    GR_CAP_STENCIL = 0x200000,
    GR_CAP_VERTEX_SHADERS = 0x400000,
    GR_CAP_VERTEX_SHADER_1_1 = 0x800000,
    GR_CAP_ALWAYS = 0x2000000,
};

// Performance counters
enum GrCounter : u32 {
    GR_COUNTER_DRAWS,  // calls of GrDeviceDrawModels
    GR_COUNTER_TRANSFORMS,
    GR_COUNTER_DRAW_CALLS,  // added by the back end
    GR_COUNTER_GLYPH_SHEETS,
    GR_COUNTER_FRAMES,
    GR_COUNTER_LIGHTS,           // the most lights on one submodel
    GR_COUNTER_MATERIALS,        // added by the back end
    GR_COUNTER_MATERIAL_PASSES,  // added by the back end
    GR_COUNTER_MODELS,
    GR_COUNTER_PARTICLES,
    GR_COUNTER_SUBMODELS,
    GR_COUNTER_SUBMODELS_VISIBLE,
    GR_COUNTER_TRIANGLES,
    GR_COUNTER_VERTICES,
    GR_COUNTER_VERTICES_HARDWARE_TRANSFORM,  // from here on, added by the back end
    GR_COUNTER_VERTICES_SOFTWARE_TRANSFORM,
    GR_COUNTER_VIDMEM_RESOURCES,
    GR_COUNTER_VIDMEM_TOTAL,
    GR_COUNTERS
};
