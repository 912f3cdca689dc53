// The callback table through which a device back end reads the renderer's objects.
#include "engine/gr/core/grdevint.h"
#include "engine/gr/mat/grmatfile.h"
#include "engine/gr/mat/grmatint.h"
#include "engine/gr/math/grfvf.h"
#include "engine/gr/model/grdynint.h"
#include "engine/gr/model/grgeoint.h"
#include "engine/gr/model/grmodelint.h"
#include "engine/gr/tex/grtexddi.h"
#include "engine/gr/view/grtransstate.h"

// Returns the device's own array, not a copy. GrDeviceSetMaterialConstant can grow that array, so
// the pointer must not be kept across such a call. An unknown id gives null and a count of 0.
static const GrFloat4 * DdiDeviceGetConstants(u32 id, u32 * count) {
    const GrDevice * device = GrDeviceFromId(id);
    *count = device ? device->m_constants.Count() : 0;
    return device ? device->m_constants.Data() : nullptr;
}

static bool DdiDeviceGetMetric(u32 id, GrMetric metric, u32 * value) {
    // The metric is checked first because GetMetric uses it as a shift count and as an array
    // index. The value is that of the current mode. If it was never set there, the result is false
    // and *value stays unchanged.
    const GrDevice * device = VERIFY(metric < GR_METRICS) ? GrDeviceFromId(id) : nullptr;
    return device && device->GetMetric(device->m_mode, metric, value);
}

static bool DdiDeviceGetMode(u32 id, GrMode * mode) {
    const GrDevice * device = GrDeviceFromId(id);
    // GR_MODES is the count of modes, so a value that high is no mode that the back end could use.
    // *mode is then left alone.
    if (!device || device->m_mode >= GR_MODES) return false;
    *mode = device->m_mode;
    return true;
}

static HWindow DdiDeviceGetParentWindow(u32) { return nullptr; }  // device windows are top-level windows

static const char * DdiDeviceGetTitle(u32 id) {
    const GrDevice * device = GrDeviceFromId(id);
    // The pointer leads into the device's title buffer, which GrDeviceSetTitle resizes, so it must
    // not be kept. An unknown id and a title that was never set both give the fallback.
    return device && !device->m_title.IsEmpty() ? device->m_title.Data() : "Untitled";
}

static void DdiDeviceSetMetric(u32 id, GrMode mode, GrMetric metric, u32 value, DdiDirtyMark mark) {
    // SetMetric indexes its arrays without checks, so both values are tested here. The mark lets
    // the back end record a value without having it sent back as a changed setting.
    GrDevice * device = VERIFY(mode < GR_MODES) && VERIFY(metric < GR_METRICS) ? GrDeviceFromId(id) : nullptr;
    if (device) device->SetMetric(mode, metric, value, mark);
}

static void DdiDeviceSetMode(u32 id, GrMode mode, DdiDirtyMark mark) {
    // SetMode does nothing if the mode is already current. Otherwise the mark decides whether all
    // settings become dirty.
    GrDevice * device = VERIFY(mode < GR_MODES) ? GrDeviceFromId(id) : nullptr;
    if (device) device->SetMode(mode, mark);
}

static void DdiDeviceNoteReset(u32 id) {
    GrDevice * device = GrDeviceFromId(id);
    if (!device) return;
    // The count only grows, and callers can compare it through GrDeviceGetResetCount. The flag is
    // for one use: GrDeviceEndFrame passes it on with the next end-of-frame command and clears it.
    ++device->m_resetCount;
    device->m_wasReset = true;
}

// GrDeviceCreate passes the address of this table to the back end with the create command.
// Designated initializers must follow the order of the members in DdiCallbackTable, so a new entry
// has to go in the matching place.
const DdiCallbackTable g_ddiCallbacks = {
    .collageGetTextures = DdiCollageGetTextures,
    .getGroupMatrices3x4 = DdiGetGroupMatrices3x4,
    .deviceGetConstants = DdiDeviceGetConstants,
    .deviceGetMetric = DdiDeviceGetMetric,
    .deviceGetMode = DdiDeviceGetMode,
    .deviceGetParentWindow = DdiDeviceGetParentWindow,
    .deviceGetTitle = DdiDeviceGetTitle,
    .deviceSetMetric = DdiDeviceSetMetric,
    .deviceSetMode = DdiDeviceSetMode,
    .deviceNoteReset = DdiDeviceNoteReset,
    .dynasetGetFvf = DdiDynasetGetFvf,
    .dynasetGetIndexCount = DdiDynasetGetIndexCount,
    .dynasetGetVertexCount = DdiDynasetGetVertexCount,
    .dynasetOutputVertices = DdiDynasetOutputVertices,
    .vertexPlaneDistances = DdiVertexPlaneDistances,
    .convertVertices = DdiConvertVertices,
    .geosetGetIndices = DdiGeosetGetIndices,
    .geosetGetVertices = DdiGeosetGetVertices,
    .idMarkResident = DdiIdMarkResident,
    .modelGetTag = DdiModelGetTag,
    .perfAddCounter = GrPerfAddCounter,
    .perfGraphGetDescription = DdiPerfGraphGetDescription,
    .perfGraphSetToggles = DdiPerfGraphSetToggles,
    .shaderGetPass = DdiShaderGetPass,
    .materialConstantRegister = GrMaterialConstantRegister,
    .materialConstantGetName = GrMaterialConstantGetName,
    .shaderGetChunk = DdiShaderGetChunk,
    .pixelProgramGet = DdiPixelProgramGet,
    .vertexProgramGet = DdiVertexProgramGet,
    .shaderIsBinary = DdiShaderIsBinary,
    .textureDiscardBits = DdiTextureDiscardBits,
    .textureBlt = DdiTextureBlt,
    .textureBltRect = DdiTextureBltRect,
    .textureCubeBlt = DdiTextureCubeBlt,
    .textureGetDescription = DdiTextureGetDescription,
    .textureGetFormat = DdiTextureGetFormat,
    .textureGetType = DdiTextureGetType,
    .textureIsValid = DdiTextureIsValid,
    .getViewProjection = DdiGetViewProjection,
    .getGroupDepthRows = DdiGetGroupDepthRows,
    .getGroupMatrixArray = DdiGetGroupMatrixArray,
    .getGroupMatrices4x4 = DdiGetGroupMatrices4x4,
    .getTexTransforms2x2 = DdiGetTexTransforms2x2,
    .getTexTransformMatrices = DdiGetTexTransformMatrices,
    .textureNoteVisible = DdiTextureNoteVisible,
};
