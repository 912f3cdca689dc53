// grdevint.h - the device object. Internal to the renderer.
#pragma once
#include "engine/gr/core/grdev.h"
#include "engine/gr/core/grobject.h"
#include "engine/gr/core/grperf.h"
#include "engine/gr/core/grqueue.h"
#include "engine/gr/tex/grtex.h"

class GrModel;

struct GrFogState {
    u32 color;  // ARGB
    f32 fogStart;
    f32 fogEnd;
    f32 hazeStart;
    f32 hazeEnd;
};

struct DdiIdSet {  // one bit per id
    TArray<u32> words;

    bool Test(u32 bit) const { return bit / 32 < words.Count() && words[bit / 32] >> (bit % 32) & 1; }
    void Set(u32 bit) {
        if (bit / 32 >= words.Count()) words.SetCountZero(bit / 32 + 1);
        words[bit / 32] |= 1u << (bit % 32);
    }
    void Reset(u32 bit) { words[bit / 32] &= ~(1u << (bit % 32)); }
};

struct DdiResidency {
    DdiIdSet residentIds[DDI_IDS];  // objects that the device has a copy of, by type
    DdiIdSet usedTextures;          // since the last flush
};

class GrDevice : public GrIdObject {
public:
    static constexpr DdiIdType ID_TYPE = DDI_ID_DEVICE;
    static constexpr u32 ACCESS_KEY = HandleKey("grdv");

    explicit GrDevice(GrInterface interfaceId);
    ~GrDevice() override;

    bool GetMetric(GrMode mode, GrMetric metric, u32 * value) const;
    void SetMetric(GrMode mode, GrMetric metric, u32 value, DdiDirtyMark mark);
    void SetMode(GrMode mode, DdiDirtyMark mark);  // marks all settings

    GrQueues m_queues;
    DdiResidency m_residency;

    GrInterface m_interface;
    u32 m_metrics[GR_MODES][GR_METRICS] = {};
    u32 m_validMetrics[GR_MODES] = {};  // bit n: metric n has a value
    GrMode m_mode = GR_MODES;
    u32 m_dirty = DDI_DIRTY_ALL;
    TArray<char> m_title;
    TArray<GrFloat4> m_constants;  // by index of the material constant

    bool m_inFrame = false;
    bool m_inSubFrame = false;
    bool m_wasReset = false;  // in this frame
    u32 m_resetCount = 0;

    TArray<GrFogState> m_fog;  // stack, never empty
    GrRef<GrTexture> m_cursor;
    GrRef<GrTexture> m_renderTarget;
    TArray<GrModel *> m_models;  // drawn in this sub-frame; owns a reference to each

    GrDebugMode m_debugMode = GR_DEBUG_NONE;
    bool IsLightingForced() const { return m_debugMode >= GR_DEBUG_LIGHTS_CLEARED_1; }
    bool IsClearForced() const { return IsLightingForced() && m_debugMode <= GR_DEBUG_LIGHTS_CLEARED_2; }

    GrPerfGraph * m_frameTimeGraph = nullptr;
    u64 m_lastFrameTime = 0;
};

GrDevice * GrDeviceGetDefault();                  // null: none
GrDevice * GrDeviceFromHandle(HGrDevice device);  // null: the default device; reports if there is none

void GrDeviceBeginSubFrame(GrDevice * device);         // no effect within a sub-frame
bool GrDeviceCloseSubFrame(GrDevice * device);         // flushes the commands; false: see GrDeviceFlush
void GrDeviceApplyPendingSettings(GrDevice * device);  // sends changed settings to the back end
