// dx9ddi.cpp - entry point of the back end: dispatches the commands of a buffer.
#include "base/rtl/str.h"
#include "engine/gr/dx9/dx9context.h"
#include "host/system/thread.h"

DdiCallbackTable g_ddi;

static TArray<DxDeviceContext *> s_contexts;  // by device id; the last one is never null
static u32 s_threadId;                        // 0: no device exists, so any thread may call

bool DxReportFailure(HRESULT result, const char * file, u32 line) {
    char text[64];
    StrPrintfA(text, ArrayLength(text), "!FAILED(result), result = 0x%x", static_cast<u32>(result));
    return VerifyFail(text, file, line);
}

//===== Simple commands =====

static DdiResult SetFog(DxDeviceContext * context, const DdiCmdFog & command) {
    DxFog * fog = &context->fog;
    fog->isEnabled = command.end != 0 && command.end >= command.start;
    if (!fog->isEnabled) return DDI_OK;
    const f32 depth = std::max(command.end - command.start, 1e-3f);  // avoids a division by 0
    fog->color = command.color;
    for (u32 i = 0; i < 3; i++)
        fog->colorFloat[i] = static_cast<f32>(command.color >> (16 - 8 * i) & 0xFF) / 255;
    fog->colorFloat[3] = 1;
    fog->distanceParams[0] = command.start;
    fog->distanceParams[1] = command.end;
    fog->distanceParams[2] = 1 / depth;
    fog->distanceParams[3] = command.end / depth;
    return DDI_OK;
}

static DdiResult SetHaze(DxDeviceContext * context, const DdiCmdHaze & command) {
    if (context->desc.compatFlags & DX_COMPAT_NO_HAZE) return DDI_OK;
    DxFog * fog = &context->fog;
    const f32 depth = command.end - command.start;
    fog->isHeightFogEnabled = depth > 0;
    if (!fog->isHeightFogEnabled) return DDI_OK;
    fog->heightParams[0] = command.start;
    fog->heightParams[1] = 1 / (2 * depth);
    fog->heightParams[2] = 1 / depth;
    fog->heightParams[3] = command.end / depth;
    return DDI_OK;
}

static DdiResult SetLight(DxDeviceContext * context, const DdiCmdLight & command) {
    if (!VERIFY(command.slot < GR_LIGHT_SLOTS)) return DDI_OK;
    const f32 range = std::min(command.farDistance, 1e19f);  // its square is finite
    const bool isOmni = command.light == GR_LIGHT_OMNI;
    context->lights[command.slot] = {
        .type = command.light,
        .positionOrDirection = {command.positionOrDirection.x, command.positionOrDirection.y,
                                command.positionOrDirection.z, isOmni ? range / 32 : 0},
        .color = {command.color.r, command.color.g, command.color.b, isOmni ? range : 0},
        .ambient = {command.ambient.r, command.ambient.g, command.ambient.b, 0},
    };
    return DDI_OK;
}

static DdiResult DescribeDevice(DxDeviceContext * context, const DdiCmdDescription & command) {
    if (command.accelerated) *command.accelerated = !(context->desc.compatFlags & DX_COMPAT_OLD_DRIVER);
    if (command.name) StrCopy(command.name, context->desc.vendorName, command.nameChars);
    return DDI_OK;
}

static DdiResult GetWindow(DxDeviceContext * context, const DdiCmdGetWindow & command) {
    if (command.window) *command.window = context->devWindow;
    return context->hasDirect3D ? DDI_OK : DDI_NO_DIRECT3D;
}

static DdiResult FreeObject(DxDeviceContext * context, const DdiCmdFree & command) {
    switch (command.idType) {
    case DDI_ID_GEOSET: BufferFreeGeoset(context, command.id); break;
    case DDI_ID_PERF_GRAPH: PerfFreeGraph(context, command.id); break;
    case DDI_ID_SHADER: ShaderFree(context, command.id); break;
    case DDI_ID_TEXTURE: TextureDestroy(context, command.id); break;
    default: VERIFY(!"No valid case for switch variable 'cmd.type'");
    }
    return DDI_OK;
}

static DdiResult ValidateShader(DxDeviceContext * context, const DdiCmdValidateShader & command) {
    if (!context->device) return DDI_NO_DEVICE;
    return context->devLost ? DDI_DEVICE_LOST : ShaderValidate(context, command.shader);
}

static DdiResult MarkTexturesUsed(DxDeviceContext * context, const DdiCmdTexturesUsed & command) {
    const u64 bytes = sizeof(command) + u64{command.wordCount} * sizeof(u32);
    if (context->device && !context->devLost && VERIFY(bytes <= command.size))
        TextureMarkUsed(context, command);
    return DDI_OK;
}

static DdiResult UpdateTexture(DxDeviceContext * context, const DdiCmdTextureRect & command) {
    if (!context->device || context->devLost)
        TextureDestroy(context, command.texture);  // created again for its next draw
    else
        TextureUpdateRect(context, command.texture, command.rect);
    return DDI_OK;
}

static DdiResult DrawBatch(DxDeviceContext * context, const DdiCmdBatch & command) {
    if (context->inScene && (context->devLost || context->resetPending)) return DDI_OK;
    return DrawBatchExecute(context, command);
}

static DdiResult ApplyParameters(DxDeviceContext * context, const DdiCmdApplyParameters & command) {
    return DeviceApplyParameters(context, command.dirty);
}

static DdiResult SetCursor(DxDeviceContext * context, const DdiCmdCursor & command) {
    if (!(context->desc.caps & GR_CAP_HARDWARE_CURSOR)) return DDI_NOT_POSSIBLE;
    context->cursorTexture = command.texture;
    context->cursorHotspot = {static_cast<i32>(command.hotspotX), static_cast<i32>(command.hotspotY)};
    WindowBuildCursor(context);
    return DDI_OK;
}

//===== Commands without a device =====

static DdiResult CreateDevice(u32 deviceId, const DdiCmdCreateDevice & command) {
    DxDeviceContext ** slot = DxGetSlot(&s_contexts, deviceId);
    if (!slot || !VERIFY(command.callbacks && !*slot)) return DDI_NO_DEVICE;
    g_ddi = *command.callbacks;
    DxDeviceContext * context = *slot = new DxDeviceContext;
    context->deviceId = deviceId;
    return DeviceCreate(context, command.adapter);
}

static DdiResult DestroyDevice(u32 deviceId) {
    DxDeviceContext * context = s_contexts[deviceId];
    DeviceDestroy(context);
    s_contexts[deviceId] = nullptr;
    delete context;
    while (!s_contexts.IsEmpty() && !s_contexts.Top()) s_contexts.Pop();
    return DDI_OK;
}

static DdiResult DescribeAdapter(const DdiCmdAdapter & command) {
    IDirect3D9 * direct3D = DxGetDirect3D();
    DxDeviceDesc desc;
    D3DADAPTER_IDENTIFIER9 identifier = {};
    if (!direct3D) return DDI_NO_DIRECT3D;
    if (!DxAdapterGetDesc(command.adapter, &desc)) return DDI_NO_DEVICE;
    if (command.name) {
        DxCheck(direct3D->GetAdapterIdentifier(desc.adapter, &identifier));
        StrPrintf(command.name, command.nameChars, u"%S", identifier.Description);
    }
    if (command.caps) *command.caps = desc.caps;
    if (command.videoMemory) *command.videoMemory = desc.videoMemory;
    return DDI_OK;
}

static DdiResult DescribeMode(const DdiCmdDisplayMode & command) {
    IDirect3D9 * direct3D = DxGetDirect3D();
    DxDeviceDesc desc;
    D3DDISPLAYMODE mode = {};
    if (!direct3D) return DDI_NO_DIRECT3D;
    if (!DxAdapterGetDesc(command.adapter, &desc)) return DDI_NO_DEVICE;
    if (command.mode >= direct3D->GetAdapterModeCount(desc.adapter, D3DFMT_X8R8G8B8)) return DDI_NO_MODE;
    if (!DxCheck(direct3D->EnumAdapterModes(desc.adapter, D3DFMT_X8R8G8B8, command.mode, &mode)))
        return DDI_NO_MODE;
    if (command.width) *command.width = mode.Width;
    if (command.height) *command.height = mode.Height;
    if (command.colorBits) *command.colorBits = TextureBitsPerPixel(mode.Format) > 16 ? 24 : 16;
    if (command.refreshRate) *command.refreshRate = mode.RefreshRate;
    return DDI_OK;
}

//===== Dispatch =====

template <class C>
static DdiResult CallHandler(DdiResult (*proc)(DxDeviceContext *, const C &), DxDeviceContext * context,
                             const GrCommand * record) {
    const C * command = DdiRecordAs<C>(record);
    return command ? proc(context, *command) : DDI_UNKNOWN_COMMAND;
}

static DdiResult ExecuteWithoutDevice(u32 deviceId, const GrCommand * record) {
    switch (record->type) {
    case DDI_CMD_CREATE_DEVICE:
        if (const auto * command = DdiRecordAs<DdiCmdCreateDevice>(record))
            return CreateDevice(deviceId, *command);
        break;
    case DDI_CMD_ADAPTER:
        if (const auto * command = DdiRecordAs<DdiCmdAdapter>(record)) return DescribeAdapter(*command);
        break;
    case DDI_CMD_DISPLAY_MODE:
        if (const auto * command = DdiRecordAs<DdiCmdDisplayMode>(record)) return DescribeMode(*command);
        break;
    }
    return DDI_UNKNOWN_COMMAND;
}

static DxDeviceContext * FindContext(u32 deviceId) {
    return deviceId < s_contexts.Count() ? s_contexts[deviceId] : nullptr;
}

static DdiResult ExecuteOnDevice(DxDeviceContext * context, const GrCommand * record) {
    // The interface draws many small batches in a row, so buffers and textures stay bound between these commands.
    const bool keepsBindings =
        record->type == DDI_CMD_BATCH || record->type == DDI_CMD_LIGHT || record->type == DDI_CMD_VIEWPORT;
    if (!keepsBindings) DrawUnbind(context);
    switch (record->type) {
    case DDI_CMD_CLEAR: return CallHandler(DeviceClear, context, record);
    case DDI_CMD_CLIP_PLANES: return CallHandler(DeviceSetClipPlanes, context, record);
    case DDI_CMD_DESTROY_WINDOW: HostWindowDestroy(context->devWindow); return DDI_OK;
    case DDI_CMD_COPY_BACK_BUFFER: return CallHandler(DeviceCopyBackBuffer, context, record);
    case DDI_CMD_CURSOR: return CallHandler(SetCursor, context, record);
    case DDI_CMD_DESTROY_DEVICE: return DestroyDevice(context->deviceId);
    case DDI_CMD_DISABLE_CAPS: return CallHandler(DeviceDisableCaps, context, record);
    case DDI_CMD_DESCRIPTION: return CallHandler(DescribeDevice, context, record);
    case DDI_CMD_GET_WINDOW: return CallHandler(GetWindow, context, record);
    case DDI_CMD_FOG: return CallHandler(SetFog, context, record);
    case DDI_CMD_HAZE: return CallHandler(SetHaze, context, record);
    case DDI_CMD_IME: return CallHandler(WindowControlIme, context, record);
    case DDI_CMD_RESET_DEVICE: return DeviceReset(context);
    case DDI_CMD_PERF_DISPLAY: return CallHandler(PerfEnable, context, record);
    case DDI_CMD_END_FRAME: return CallHandler(DeviceEndFrame, context, record);
    case DDI_CMD_CAPTURE_FRAME: return CallHandler(DeviceCaptureFrame, context, record);
    case DDI_CMD_APPLY_PARAMETERS: return CallHandler(ApplyParameters, context, record);
    case DDI_CMD_RENDER_TARGET: return CallHandler(DeviceSetRenderTarget, context, record);
    case DDI_CMD_VIEWPORT: return CallHandler(DeviceSetViewport, context, record);
    case DDI_CMD_BATCH: return CallHandler(DrawBatch, context, record);
    case DDI_CMD_COLLAGE:
    case DDI_CMD_DRAW_DYNASET:
    case DDI_CMD_DRAW_GEOSET: VERIFY(!"Encountered draw command outside of draw batch"); return DDI_OK;
    case DDI_CMD_FREE: return CallHandler(FreeObject, context, record);
    case DDI_CMD_LIGHT: return CallHandler(SetLight, context, record);
    case DDI_CMD_PERF_GRAPH_VALUES: return CallHandler(PerfAddValues, context, record);
    case DDI_CMD_VALIDATE_SHADER: return CallHandler(ValidateShader, context, record);
    case DDI_CMD_TEXTURES_USED: return CallHandler(MarkTexturesUsed, context, record);
    case DDI_CMD_TEXTURE_RECT: return CallHandler(UpdateTexture, context, record);
    }
    return DDI_UNKNOWN_COMMAND;
}

// Returns the size of a command, including all records of a batch. 0: invalid.
static u32 GetCommandBytes(const GrCommand * record, u32 remainingBytes) {
    if (!DdiIsRecordValid(record, remainingBytes)) return 0;
    if (record->type != DDI_CMD_BATCH) return record->size;
    if (record->size < sizeof(DdiCmdBatch)) return 0;
    const u32 bytes = static_cast<const DdiCmdBatch *>(record)->batchBytes;
    return bytes >= record->size && bytes <= remainingBytes && bytes % 8 == 0 ? bytes : 0;
}

static DdiResult Dx9DdiExecuteCommand(u32 deviceId, const GrCommand * record) {
    const DdiResult result = ExecuteWithoutDevice(deviceId, record);
    if (result != DDI_UNKNOWN_COMMAND) return result;
    DxDeviceContext * context = FindContext(deviceId);
    return context ? ExecuteOnDevice(context, record) : DDI_UNKNOWN_COMMAND;
}

static DdiResult ExecuteAll(u32 deviceId, u32 bytes, const void * records) {
    DdiResult result = DDI_OK;
    const u8 * cursor = static_cast<const u8 *>(records);
    while (bytes) {
        const GrCommand * record = reinterpret_cast<const GrCommand *>(cursor);
        const u32 commandBytes = GetCommandBytes(record, bytes);
        if (!VERIFY(commandBytes)) return DDI_UNKNOWN_COMMAND;
        result = Dx9DdiExecuteCommand(deviceId, record);
        if (result == DDI_DEVICE_LOST || result == DDI_DRIVER_ERROR)
            result = DDI_OK;  // the core is notified by an input message instead
        cursor += commandBytes;
        bytes -= commandBytes;
    }
    return result;
}

DdiResult Dx9DdiExecute(u32 deviceId, u32 bytes, const void * records) {
    const u32 threadId = HostThreadCurrentId();
    if (!s_threadId) s_threadId = threadId;
    VERIFY(s_threadId == threadId);
    const DdiResult result = ExecuteAll(deviceId, bytes, records);
    if (DxDeviceContext * context = FindContext(deviceId)) DrawUnbind(context);
    if (s_contexts.IsEmpty()) s_threadId = 0;
    return result;
}
