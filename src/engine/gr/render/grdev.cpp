/*
 * Keeps the state of the rendering devices and turns calls into commands, which wait in a device's
 * queues until GrDeviceFlush sends them to the back end. Metrics, mode and title are stored with
 * dirty bits instead, and GrDeviceApplyPendingSettings announces them with one command before a
 * sub-frame or a query. A frame holds one or more sub-frames: closing one flushes the queues and
 * then releases the models and light slots it used, and GrDeviceEndFrame also lets other modules
 * do their work for the frame. A null handle stands for the default device, at first the first one
 * created successfully.
 */
#include "engine/gr/core/grdev.h"
#include "base/os/system/ansi.h"
#include "base/rtl/str.h"
#include "base/rtl/time.h"
#include "engine/gr/core/grdevint.h"
#include "engine/gr/fnt/fntcolor.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/gr/mat/grmatfile.h"
#include "engine/gr/model/grmodelint.h"
#include "engine/gr/tex/grtex2dint.h"
#include "engine/gr/tex/grtexcube.h"
#include "engine/gr/view/grtrans.h"

// Serves twice: as the initial metric of the modes set up by the constructor, and as the answer of
// GrDeviceGetShaderLevel when there is no device.
static constexpr u32 DEFAULT_SHADER_LEVEL = 3;

// A plain pointer that does not keep the device alive, so the destructor has to clear it.
static GrDevice * s_defaultDevice;
static u32 s_deviceCount;

GrDevice * GrDeviceGetDefault() { return s_defaultDevice; }

GrDevice * GrDeviceFromHandle(HGrDevice handle) {
    if (handle) return GrIdDeref<GrDevice>(handle);
    // Without a default device the result is null, so callers have to test it even if they passed
    // a null handle.
    VERIFY(s_defaultDevice);
    return s_defaultDevice;
}

GrDevice * GrDeviceFromId(u32 device) { return GrIdDerefId<GrDevice>(device); }

GrQueues * GrDeviceGetQueues(GrDevice * device) { return &device->m_queues; }

// --- Frames ---------------------------------------------------------------------------------------

// Updates other modules after each frame. They rely on this order.
static void EndFrameInModules() {
    GrFontFrameEnd();
    GrLightFrameStats();
    GrPerfEndFrame();
    GrTexture2dData::ResetModificationCost();
    GrMaterialPollFiles();
    GrTexture2dData::ProcessFrame();
    GrTextureCubeProcessFrame();
    FontPurgeRamps();
}

bool GrDeviceFlush(GrDevice * device) {
    // GR_QUEUES means that no queue is being sent. The test refuses a nested flush, such as one
    // from a callback that the back end calls while it works through the commands.
    if (!VERIFY(device->m_queues.flushingQueue == GR_QUEUES)) return false;
    // The used textures and the changed texture data go first, because the queued commands may
    // depend on them. The list of used textures is cleared even if sending fails, so the next
    // flush starts with a new one.
    DdiTextureUsedSend(device);
    GrTexture2dData::FlushDirty();
    const DdiResult result = device->m_queues.SendToBackEnd(device->m_interface, device->Id());
    DdiTextureUsedClear(device);
    return result == DDI_OK;
}

void GrDeviceApplyPendingSettings(GrDevice * device) {
    if (!device->m_dirty) return;
    GrDeviceAllocCommand<DdiCmdApplyParameters>(device)->dirty = device->m_dirty;
    // The bits are cleared only on success, so a failed attempt is repeated at the next call.
    // GrDeviceValidate relies on this to tell whether the settings were accepted. The flush also
    // sends whatever was queued before.
    if (GrDeviceFlush(device)) device->m_dirty = 0;
}

void GrDeviceBeginSubFrame(GrDevice * device) {
    // Set before the early return and not reset when the sub-frame closes: only GrDeviceEndFrame
    // ends the frame. Between two sub-frames of one frame, m_inFrame is therefore true while
    // m_inSubFrame is false.
    device->m_inFrame = true;
    if (device->m_inSubFrame) return;
    // Must come before m_inSubFrame is set and before any drawing is queued, so that the new
    // sub-frame is drawn with the current settings.
    GrDeviceApplyPendingSettings(device);
    device->m_inSubFrame = true;
}

bool GrDeviceCloseSubFrame(GrDevice * device) {
    // The models may be released only after the flush, because the back end reads their matrices
    // through callbacks while it executes the commands. The cleanup also runs after a failed
    // flush, whose result is kept for the caller.
    const bool result = GrDeviceFlush(device);
    GrModelsReleaseRender(device);
    GrLightResetSlots();
    device->m_inSubFrame = false;
    return result;
}

// Exponential smoothing. The difference from the real time is carried over to the next frames, so that both add up to
// the same total. Long frames are not smoothed.
static f32 SmoothFrameTime(f32 seconds) {
    static constexpr f32 LONG_FRAME_SECONDS = 0.25f;
    static constexpr f32 SMOOTHING_FACTOR = 0.125f;
    static f32 s_averageSeconds;
    static f32 s_carriedSeconds;
    // Written as a negation so that NaN takes this path too and stays out of the average. The
    // carried time is paid out at once: a frame of 0.5 s with 0.007 s carried returns 0.507 s. The
    // average does not change.
    if (!(seconds < LONG_FRAME_SECONDS)) return seconds + std::exchange(s_carriedSeconds, 0.0f);
    // With an average of 0.016 s and nothing carried, a frame of 0.024 s moves the average to
    // 0.017 s. That is returned, and the missing 0.007 s is carried. The next frame gets an eighth
    // of it on top of its average.
    s_averageSeconds += (seconds - s_averageSeconds) * SMOOTHING_FACTOR;
    const f32 smoothedSeconds = s_averageSeconds + s_carriedSeconds * SMOOTHING_FACTOR;
    s_carriedSeconds += seconds - smoothedSeconds;
    return smoothedSeconds;
}

static void RecordFrameTime(GrDevice * device) {
    if (!device->m_frameTimeGraph) return;
    const u64 now = TimeGetRealTime();
    // The exchange reads the time of the previous frame and stores the current one in one step, so
    // each call measures the distance to the call before.
    const f32 ms = static_cast<f32>(now - std::exchange(device->m_lastFrameTime, now)) / TIME_UNITS_PER_MS;
    // The order must match the series names in CreateFrameTimeGraph. The smoothing works in
    // seconds, the graph in milliseconds.
    const f32 values[] = {ms, SmoothFrameTime(ms / 1000) * 1000};
    IGrPerfGraphSetValues(device->m_frameTimeGraph, values);
}

bool GrDeviceEndSubFrame(HGrDevice handle) {
    GrDevice * device = GrDeviceFromHandle(handle);
    if (!device) return false;
    // Does nothing more than mark the frame if a sub-frame is already open. Otherwise it opens an
    // empty one, so that pending settings are applied even if nothing was drawn.
    GrDeviceBeginSubFrame(device);
    return GrDeviceCloseSubFrame(device);
}

void GrDeviceEndFrame(HGrDevice handle) {
    GrDevice * device = GrDeviceFromHandle(handle);
    if (!device) return;
    GrDeviceBeginSubFrame(device);
    RecordFrameTime(device);
    // Has to be queued before the sub-frame closes, because closing is what sends it. The exchange
    // reports a reset in one frame only.
    GrDeviceAllocCommand<DdiCmdEndFrame>(device)->wasReset = std::exchange(device->m_wasReset, false);
    GrDeviceCloseSubFrame(device);
    // Cleared after the last flush and before the modules run, so a metric queried from there on
    // may apply pending settings again.
    device->m_inFrame = false;
    EndFrameInModules();
}

// --- Creation -------------------------------------------------------------------------------------

static GrInterface ChooseInterface() {
    static constexpr GrInterface PREFERENCES[] = {GR_INTERFACE_STUB, GR_INTERFACE_DX9};
    constexpr u32 FIRST_ADAPTER = 0;
    // Zero means that nothing was chosen yet. The choice is made once and then holds for all later
    // calls.
    static GrInterface s_chosenInterface;
    for (u32 i = 0; !s_chosenInterface && i < ArrayLength(PREFERENCES); ++i) {
        u32 caps = 0;
        // The interface passed here must not be zero: GrDeviceGetAdapter would call
        // ChooseInterface again, without end. Adapters that report GR_CAP_REFERENCE are passed
        // over.
        if (GrDeviceGetAdapter(PREFERENCES[i], FIRST_ADAPTER, 0, nullptr, &caps, nullptr) &&
            !(caps & GR_CAP_REFERENCE))
            s_chosenInterface = PREFERENCES[i];
    }
    // Used if no candidate qualified, so the function never returns zero and the caller gets its
    // error from the back end.
    if (!s_chosenInterface) s_chosenInterface = GR_INTERFACE_DX9;
    return s_chosenInterface;
}

static GrPerfGraph * CreateFrameTimeGraph() {
    static const char16_t * const NAMES[] = {u"Time", u"Smooth time"};
    static constexpr u32 COLORS[] = {0xFF4040FF, 0xFFFFFF00};
    return IGrPerfGraphCreate({.title = u"Frame Time (ms)",
                               .seriesCount = 2,
                               .seriesNames = NAMES,
                               .seriesColors = COLORS,
                               .minimum = 0,
                               .maximum = 100,
                               .toggleCount = 0,
                               .toggleNames = nullptr});
}

GrDevice::GrDevice(GrInterface interfaceId) : GrIdObject(ID_TYPE), m_interface(interfaceId) {
    // Gives each of these modes a valid level without marking anything dirty, since these are
    // starting values and not changes.
    for (const GrMode mode : {GR_MODE_FULL_SCREEN, GR_MODE_HIDDEN, GR_MODE_WINDOWED})
        SetMetric(mode, GR_METRIC_SHADER_LEVEL, DEFAULT_SHADER_LEVEL, DDI_NOT_DIRTY);
    // The bottom entry of the fog stack. Top() needs at least one entry, and GrDevicePopFog
    // refuses to remove the last one.
    m_fog.Add({});
    m_frameTimeGraph = CreateFrameTimeGraph();
    ++s_deviceCount;
}

GrDevice::~GrDevice() {
    if (m_inSubFrame)
        GrDeviceCloseSubFrame(this);  // its commands need models that only the device still references
    GrFontFrameEnd();
    GrDeviceAllocCommand<DdiCmdDestroyDevice>(this);  // required even if creation failed
    // Sent while the object still exists, because the back end may look the device up by its id
    // during the command.
    GrDeviceFlush(this);
    DdiResidencyFreeDevice(this);
    IGrPerfGraphRelease(m_frameTimeGraph);
    if (s_defaultDevice == this) s_defaultDevice = nullptr;
    // The code below frees resources that all devices share, so only the last device may reach it.
    if (--s_deviceCount) return;
    GrTransformFlushSpares();
    FontClearRamps();
}

HGrDevice GrDeviceCreate(GrInterface interfaceId, u32 adapter, HGrDevice sourceHandle) {
    VERIFY(PropIsInteractive());
    const GrDevice * source = sourceHandle ? GrIdDeref<GrDevice>(sourceHandle) : nullptr;
    // The reference owns the device until a handle exists. If the flush below fails, leaving the
    // function destroys the device, and its destructor sends the destroy command.
    GrRef<GrDevice> device(new GrDevice(interfaceId ? interfaceId : ChooseInterface()));
    if (source) {
        // Replaces the constructor's defaults. Both arrays must be copied together, because a
        // value counts only if its bit in m_validMetrics is set. This comes before the create
        // command so that the back end already finds the settings through its callbacks.
        MemCopy(device->m_metrics, source->m_metrics, sizeof(source->m_metrics));
        MemCopy(device->m_validMetrics, source->m_validMetrics, sizeof(source->m_validMetrics));
        device->m_mode = source->m_mode;
        device->m_title.AddArray(source->m_title.Data(), source->m_title.Count());
    }
    auto * command = GrDeviceAllocCommand<DdiCmdCreateDevice>(device.Get());
    command->callbacks = &g_ddiCallbacks;
    command->adapter = adapter;
    if (!GrDeviceFlush(device.Get())) return nullptr;
    // Only the first device becomes the default by itself. Later ones need GrDeviceSetDefault.
    if (!s_defaultDevice) s_defaultDevice = device.Get();
    return HandleCreate<HGrDevice>(device.Get(), GrDevice::ACCESS_KEY);
}

void GrDeviceSetDefault(HGrDevice handle) {
    // A handle that does not resolve leaves the current default in place.
    if (auto * device = GrIdDeref<GrDevice>(handle)) s_defaultDevice = device;
}

bool GrDeviceIsCreated() { return s_defaultDevice; }
u32 IGrDeviceGetCount() { return s_deviceCount; }
u32 GrDeviceGetDefaultId() { return s_defaultDevice ? s_defaultDevice->Id() : DDI_INVALID_ID; }

GrInterface GrDeviceGetInterface(HGrDevice handle) {
    const GrDevice * device = GrDeviceFromHandle(handle);
    return device ? device->m_interface : GR_INTERFACES;
}

u32 GrDeviceGetResetCount(HGrDevice handle) {
    const GrDevice * device = GrDeviceFromHandle(handle);
    return device ? device->m_resetCount : 0;
}

// --- Adapters and display modes -------------------------------------------------------------------

template <class T>
static T MakeCommand() {
    // For commands that go straight to DdiExecute and not through a queue. Size and type are
    // filled in here, and the remaining members start as zero.
    T command = {};
    command.size = sizeof(T);
    command.type = T::TYPE;
    return command;
}

bool GrDeviceGetAdapter(GrInterface interfaceId, u32 adapter, u32 nameChars, char16_t * name, u32 * caps,
                        u32 * videoMemory) {
    // The outputs are cleared before the query, so a failure leaves an empty name and zeros. Each
    // output may be null if the caller does not need it.
    if (name && nameChars) name[0] = 0;
    if (caps) *caps = 0;
    if (videoMemory) *videoMemory = 0;
    auto command = MakeCommand<DdiCmdAdapter>();
    command.adapter = adapter;
    command.name = name;
    command.nameChars = nameChars;
    command.caps = caps;
    command.videoMemory = videoMemory;
    // Zero as the interface selects the preferred one. The query needs no device, so it also works
    // before one is created.
    return DdiExecute(interfaceId ? interfaceId : ChooseInterface(), 0, &command) == DDI_OK;
}

bool GrDeviceGetDisplayMode(GrInterface interfaceId, u32 adapter, u32 index, u32 * width, u32 * height,
                            u32 * colorBits, u32 * refreshRate) {
    // Runs before the null checks: if one output is missing, the others are still zeroed. Unlike
    // in GrDeviceGetAdapter, all four are required.
    for (u32 * output : {width, height, colorBits, refreshRate}) {
        if (output) *output = 0;
    }
    if (!VERIFY(width) || !VERIFY(height) || !VERIFY(refreshRate) || !VERIFY(colorBits)) return false;
    auto command = MakeCommand<DdiCmdDisplayMode>();
    command.adapter = adapter;
    command.mode = index;
    command.width = width;
    command.height = height;
    command.colorBits = colorBits;
    command.refreshRate = refreshRate;
    return DdiExecute(interfaceId ? interfaceId : ChooseInterface(), 0, &command) == DDI_OK;
}

// --- Settings -------------------------------------------------------------------------------------

static constexpr u32 s_metricDirtyFlags[GR_METRICS] = {
    DDI_DIRTY_COLOR_DEPTH,
    DDI_DIRTY_RESET,
    DDI_DIRTY_DIALOG_BOX_MODE,
    DDI_DIRTY_FRAME_RATE_CAP,
    DDI_DIRTY_GAMMA,
    DDI_DIRTY_MULTISAMPLE,
    DDI_DIRTY_WINDOW_POSITION,
    DDI_DIRTY_WINDOW_POSITION,
    DDI_DIRTY_PRESENTATION,
    DDI_DIRTY_SHADER_LEVEL,
    DDI_DIRTY_DIMS,
    DDI_DIRTY_DIMS,
    DDI_DIRTY_ANISOTROPIC,
    DDI_DIRTY_TEXTURE_DETAIL,
    DDI_DIRTY_MIP_LINEAR,
    DDI_DIRTY_PRESENTATION,
    DDI_DIRTY_BORDERLESS | DDI_DIRTY_DIMS | DDI_DIRTY_WINDOW_POSITION,
};

bool GrDevice::GetMetric(GrMode mode, GrMetric metric, u32 * value) const {
    // Bit n of the mask tells whether metric n was set: for metric 3, the mask is shifted right by
    // 3 and its lowest bit tested. On failure *value is not touched, so callers can store their
    // default in it first.
    if (mode >= GR_MODES || !(m_validMetrics[mode] >> metric & 1)) return false;
    *value = m_metrics[mode][metric];
    return true;
}

void GrDevice::SetMetric(GrMode mode, GrMetric metric, u32 value, DdiDirtyMark mark) {
    m_metrics[mode][metric] = value;
    m_validMetrics[mode] |= 1u << metric;
    // A change to another mode needs no dirty bit now, because SetMode marks everything dirty when
    // that mode becomes current. The caller must have checked both indices.
    if (mark == DDI_MARK_DIRTY && mode == m_mode) m_dirty |= s_metricDirtyFlags[metric];
}

void GrDevice::SetMode(GrMode mode, DdiDirtyMark mark) {
    if (mode == m_mode) return;
    m_mode = mode;
    if (mark == DDI_MARK_DIRTY) m_dirty = DDI_DIRTY_ALL;
}

// Applies changed settings before a query, because metrics such as the window's size depend on them.
static GrDevice * ApplySettingsOutsideFrame(GrDevice * device) {
    // Within a frame the settings wait for the next sub-frame, because applying them flushes the
    // queues. A query then returns the value stored so far.
    if (device && !device->m_inFrame) GrDeviceApplyPendingSettings(device);
    return device;
}

u32 GrDeviceGetMetric(HGrDevice handle, GrMetric metric) {
    const GrDevice * device =
        VERIFY(metric < GR_METRICS) ? ApplySettingsOutsideFrame(GrDeviceFromHandle(handle)) : nullptr;
    // Also the result for a metric that was never set, which callers cannot tell from a stored 0.
    u32 value = 0;
    if (device) device->GetMetric(device->m_mode, metric, &value);
    return value;
}

u32 GrDeviceGetParam(HGrDevice handle, GrMode mode, GrMetric metric) {
    if (!VERIFY(mode < GR_MODES) || !VERIFY(metric < GR_METRICS)) return 0;
    const GrDevice * device = ApplySettingsOutsideFrame(GrDeviceFromHandle(handle));
    u32 value = 0;
    if (device) device->GetMetric(mode, metric, &value);
    return value;
}

void GrDeviceSetParam(HGrDevice handle, GrMode mode, GrMetric metric, u32 value) {
    // The two texture limits can be read but not set through this function.
    if (!VERIFY(mode < GR_MODES) || !VERIFY(metric < GR_METRICS) ||
        !VERIFY(metric != GR_METRIC_TEXTURE_MAX_CX) || !VERIFY(metric != GR_METRIC_TEXTURE_MAX_CY))
        return;
    // Only stores the value. The back end learns of it when pending settings are next applied, so
    // several changes share one command.
    if (GrDevice * device = GrDeviceFromHandle(handle))
        device->SetMetric(mode, metric, value, DDI_MARK_DIRTY);
}

GrMode GrDeviceGetMode(HGrDevice handle) {
    const GrDevice * device = ApplySettingsOutsideFrame(GrDeviceFromHandle(handle));
    return device ? device->m_mode : GR_MODES;
}

void GrDeviceSetMode(HGrDevice handle, GrMode mode) {
    if (!VERIFY(mode < GR_MODES)) return;
    if (GrDevice * device = GrDeviceFromHandle(handle)) device->SetMode(mode, DDI_MARK_DIRTY);
}

u32 GrDeviceGetShaderLevel(u32 id) {
    const GrDevice * device = GrDeviceFromId(id);
    // Stays in place if the id does not resolve or the current mode has no level.
    u32 level = DEFAULT_SHADER_LEVEL;
    if (device) device->GetMetric(device->m_mode, GR_METRIC_SHADER_LEVEL, &level);
    return level;
}

// For functions that need an answer from the back end. Returns null inside a sub-frame.
static GrDevice * GetDeviceOutsideSubFrame(HGrDevice handle) {
    GrDevice * device = GrDeviceFromHandle(handle);
    return device && VERIFY(!device->m_inSubFrame) ? device : nullptr;
}

bool GrDeviceValidate(HGrDevice handle) {
    GrDevice * device = GetDeviceOutsideSubFrame(handle);
    if (!device) return false;
    GrDeviceApplyPendingSettings(device);
    // Bits that are still set mean that the back end did not accept the settings.
    return !device->m_dirty;
}

void GrDeviceDisableCaps(HGrDevice handle, u32 caps) {
    GrDevice * device = GrDeviceFromHandle(handle);
    if (!device) return;
    GrDeviceAllocCommand<DdiCmdDisableCaps>(device)->caps = caps;
    // Sent at once, so that the limits hold for whatever the caller does next.
    GrDeviceFlush(device);
}

HWindow GrDeviceGetWindow(HGrDevice handle) {
    GrDevice * device = GetDeviceOutsideSubFrame(handle);
    if (!device) return nullptr;
    GrDeviceApplyPendingSettings(device);
    // The back end writes to this local variable through the pointer in the command, so the flush
    // must happen before the return. It stays null if the command fails.
    HWindow window = nullptr;
    GrDeviceAllocCommand<DdiCmdGetWindow>(device)->window = &window;
    GrDeviceFlush(device);
    return window;
}

void GrDeviceSetTitle(HGrDevice handle, const char16_t * title) {
    GrDevice * device = GrDeviceFromHandle(handle);
    if (!device || !VERIFY(title)) return;
    static constexpr u32 MAX_UTF8_PER_CHAR = 3;
    // A UTF-16 unit needs at most 3 bytes in UTF-8, and a surrogate pair needs 4 for its two
    // units. A title of 10 units thus gets 31 bytes, including the terminator.
    device->m_title.SetCount(StrLen(title) * MAX_UTF8_PER_CHAR + 1);
    StrWideToAnsi(device->m_title.Data(), title, device->m_title.Count());
    // No command carries the text. The dirty bit announces the change, and the back end fetches
    // the title through its callback.
    device->m_dirty |= DDI_DIRTY_TITLE;
}

void GrDeviceSetCursor(HGrDevice handle, HGrTexture textureHandle, const Coord2u & hotspot) {
    GrTexture * texture = nullptr;
    // A null handle is allowed and removes the cursor's texture, but a handle that does not
    // resolve ends the call with no change.
    if (textureHandle && !(texture = GrTextureFromHandle(textureHandle))) return;
    GrDevice * device = texture ? GetDeviceOutsideSubFrame(handle) : GrDeviceFromHandle(handle);
    if (!device) return;
    GrDeviceApplyPendingSettings(device);
    // Applying the settings flushes only if something was dirty. This flush sends the older
    // commands in any case, before m_cursor lets go of the texture they may name.
    GrDeviceFlush(device);
    if (texture) texture->Data()->Update();
    device->m_cursor.Set(texture);
    // Not flushed here: the new cursor takes effect with the next flush.
    auto * command = GrDeviceAllocCommand<DdiCmdCursor>(device);
    command->texture = texture ? texture->Id() : DDI_INVALID_ID;
    command->hotspotX = hotspot.x;
    command->hotspotY = hotspot.y;
}

bool GrDeviceImeCommand(HGrDevice handle, GrImeCommand command, u32 argument1, u32 argument2) {
    GrDevice * device = GetDeviceOutsideSubFrame(handle);
    if (!device) return false;
    auto * ime = GrDeviceAllocCommand<DdiCmdIme>(device);
    ime->command = command;
    ime->argument1 = argument1;
    ime->argument2 = argument2;
    return GrDeviceFlush(device);
}

// --- Drawing --------------------------------------------------------------------------------------

void GrDeviceClear(HGrDevice handle, u32 flags, u32 color) {
    GrDevice * device = GrDeviceFromHandle(handle);
    if (!device) return;
    GrDeviceBeginSubFrame(device);
    static constexpr u32 DEBUG_COLOR = 0x80;
    const bool isForced = device->IsClearForced();
    auto * command = GrDeviceAllocCommand<DdiCmdClear>(device);
    // A forced clear adds the color buffer even if the caller asked only for others, and replaces
    // the caller's color.
    command->flags = isForced ? flags | DDI_CLEAR_COLOR : flags;
    command->color = isForced ? DEBUG_COLOR : color;
}

void GrDeviceSetClipPlanes(HGrDevice handle, u32 count, const GrFloat4 * planes) {
    GrDevice * device = GrDeviceFromHandle(handle);
    if (!device) return;
    // The planes are copied into space behind the command, so the caller's array need not outlive
    // the call. Two planes of four floats take 32 bytes.
    const u32 bytes = count * static_cast<u32>(sizeof(GrFloat4));
    auto * command = GrDeviceAllocCommand<DdiCmdClipPlanes>(device, GR_QUEUE_FRAME, bytes);
    command->inFrame = device->m_inFrame;
    command->count = count;
    MemCopy(command->Planes(), planes, bytes);
    // Outside a frame, the dirty bit also makes the next sub-frame start by applying the settings.
    if (!device->m_inFrame) device->m_dirty |= DDI_DIRTY_CLIP_PLANES;
}

void GrDeviceSetViewport(HGrDevice handle, const Rect2f & viewport) {
    GrDevice * device = GrDeviceFromHandle(handle);
    if (!device) return;
    // The viewport is given in fractions of the target: x0 = 0 and x1 = 0.5 cover its left half.
    VERIFY(viewport.x0 >= 0 && viewport.x0 <= viewport.x1 && viewport.x1 <= 1);
    VERIFY(viewport.y0 >= 0 && viewport.y0 <= viewport.y1 && viewport.y1 <= 1);
    auto * command = GrDeviceAllocCommand<DdiCmdViewport>(device);
    command->rect = viewport;
    command->inFrame = device->m_inFrame;
    if (!device->m_inFrame) device->m_dirty |= DDI_DIRTY_VIEWPORT;
}

void GrDeviceSetMaterialConstant(HGrDevice handle, u32 index, const GrFloat4 & value) {
    GrDevice * device = GrDeviceFromHandle(handle);
    if (!device) return;
    // Writing index 5 to an array of 2 makes it 6 long, with zeros in 2 to 4. No command is
    // queued: the back end reads the array through its callback, so it sees the values present at
    // that time.
    if (index >= device->m_constants.Count()) device->m_constants.SetCountZero(index + 1);
    device->m_constants[index] = value;
}

static void SendFog(GrDevice * device) {
    const GrFogState & state = device->m_fog.Top();
    auto * command = GrDeviceAllocCommand<DdiCmdFog>(device);
    command->color = state.color;
    command->start = state.fogStart;
    command->end = state.fogEnd;
    command->inFrame = device->m_inFrame;
    if (!device->m_inFrame) device->m_dirty |= DDI_DIRTY_FOG;
}

static void SendHaze(GrDevice * device) {
    const GrFogState & state = device->m_fog.Top();
    auto * command = GrDeviceAllocCommand<DdiCmdHaze>(device);
    command->start = state.hazeStart;
    command->end = state.hazeEnd;
    command->inFrame = device->m_inFrame;
    // Haze shares the dirty bit with fog, as both live in the same stack entry.
    if (!device->m_inFrame) device->m_dirty |= DDI_DIRTY_FOG;
}

void GrDeviceSetFog(HGrDevice handle, u32 color, f32 start, f32 end) {
    GrDevice * device = GrDeviceFromHandle(handle);
    if (!device) return;
    // Changes only the top entry, so the values saved below it come back with GrDevicePopFog.
    GrFogState & state = device->m_fog.Top();
    state.color = color;
    state.fogStart = start;
    state.fogEnd = end;
    SendFog(device);
}

void GrDeviceSetHaze(HGrDevice handle, f32 start, f32 end) {
    GrDevice * device = GrDeviceFromHandle(handle);
    if (!device) return;
    device->m_fog.Top().hazeStart = start;
    device->m_fog.Top().hazeEnd = end;
    SendHaze(device);
}

void GrDevicePushFog(HGrDevice handle) {
    if (GrDevice * device = GrDeviceFromHandle(handle)) device->m_fog.Add(device->m_fog.Top());
}

void GrDevicePopFog(HGrDevice handle) {
    GrDevice * device = GrDeviceFromHandle(handle);
    if (!device || !VERIFY(device->m_fog.Count() > 1)) return;
    device->m_fog.Pop();
    // An entry holds both fog and haze, so both must be sent again to restore the earlier state.
    SendFog(device);
    SendHaze(device);
}

// --- Render targets and textures ------------------------------------------------------------------

void GrDeviceSetRenderTarget(HGrDevice handle, HGrTexture textureHandle, bool useDepthBuffer) {
    if (!VERIFY(textureHandle || useDepthBuffer)) return;
    GrTexture * texture = nullptr;
    if (textureHandle && !(texture = GrTextureFromHandle(textureHandle))) return;
    // Switching to a texture must happen between sub-frames. Switching back may happen inside one,
    // as the sub-frame that drew to the texture is usually still open.
    GrDevice * device = texture ? GetDeviceOutsideSubFrame(handle) : GrDeviceFromHandle(handle);
    if (!device) return;
    GrDeviceApplyPendingSettings(device);
    // Drawing queued so far belongs to the old target and has to go out before the switch, while
    // m_renderTarget still refers to that texture.
    GrDeviceFlush(device);
    device->m_renderTarget.Set(texture);
    auto * command = GrDeviceAllocCommand<DdiCmdRenderTarget>(device);
    command->texture = texture ? texture->Id() : DDI_INVALID_ID;
    command->useDepthBuffer = useDepthBuffer;
    GrDeviceBeginSubFrame(device);
    // With a texture the sub-frame stays open for the drawing that follows. Without one it is
    // closed at once, which sends the command and ends the drawing to the texture.
    if (!texture) GrDeviceCloseSubFrame(device);
}

const GrTexture * GrDeviceGetRenderTarget(HGrDevice handle) {
    const GrDevice * device = GrDeviceFromHandle(handle);
    return device ? device->m_renderTarget.Get() : nullptr;
}

bool GrDeviceCopyBackBuffer(HGrDevice handle, HGrTexture textureHandle) {
    const GrTexture * texture = GrTextureFromHandle(textureHandle);
    GrDevice * device = texture ? GetDeviceOutsideSubFrame(handle) : nullptr;
    if (!device) return false;
    GrDeviceAllocCommand<DdiCmdCopyBackBuffer>(device)->texture = texture->Id();
    return GrDeviceFlush(device);
}

void GrDevicePreloadTextures(HGrDevice handle, u32 count, const HGrTexture * textures) {
    GrDevice * device = count ? GrDeviceFromHandle(handle) : nullptr;
    if (!device) return;
    TArray<u32> ids;
    for (u32 i = 0; i < count; ++i) {
        const GrTexture * texture = GrTextureFromHandle(textures[i]);
        // All handles are resolved before the first texture is marked, so one bad handle means
        // that nothing is preloaded.
        if (!texture) return;
        ids.Add(texture->Id());
    }
    DdiTextureMarkUsed(device, count, ids.Data(), ~0u);
    // No drawing command is needed: the flush itself sends the list of used textures.
    GrDeviceFlush(device);
}

DdiResult GrDeviceReset(HGrDevice handle) {
    GrDevice * device = GrDeviceFromHandle(handle);
    if (!device) return DDI_NO_DEVICE;
    // The reset bypasses the queues, so commands queued earlier must be sent first to keep their
    // order.
    GrDeviceFlush(device);
    const auto command = MakeCommand<DdiCmdResetDevice>();
    const DdiResult result = DdiExecute(device->m_interface, device->Id(), &command);
    // Counted whether or not the reset succeeded, so a change of the count does not prove success.
    ++device->m_resetCount;
    return result;
}

// --- Debug modes ----------------------------------------------------------------------------------

void GrDeviceSetDebugMode(HGrDevice handle, GrDebugMode mode) {
    GrDevice * device = VERIFY(mode < GR_DEBUGS) ? GrDeviceFromHandle(handle) : nullptr;
    if (!device) return;
    device->m_debugMode = mode;
    // The mode belongs to the given device, but the performance display is switched on the default
    // device. Choosing another mode than GR_DEBUG_PERFORMANCE turns it off.
    if (s_defaultDevice)
        GrDeviceAllocCommand<DdiCmdPerfDisplay>(s_defaultDevice, GR_QUEUE_RESOURCES)->enable =
            mode == GR_DEBUG_PERFORMANCE;
}

GrDebugMode GrDeviceGetDebugMode(HGrDevice handle) {
    const GrDevice * device = GrDeviceFromHandle(handle);
    return device ? device->m_debugMode : GR_DEBUG_NONE;
}
