// grdevint.h - the device object, for the renderer's own modules.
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

struct DdiBits {  // a set of ids
    TArray<u32> words;

    bool Test(u32 bit) const { return bit / 32 < words.Count() && words[bit / 32] >> (bit % 32) & 1; }
    void Set(u32 bit) {
        if (bit / 32 >= words.Count()) words.SetCountZero(bit / 32 + 1);
        words[bit / 32] |= 1u << (bit % 32);
    }
    void Reset(u32 bit) { words[bit / 32] &= ~(1u << (bit % 32)); }
};

struct DdiResidency {       // what the device keeps copies of
    DdiBits held[DDI_IDS];  // by type
    DdiBits texturesUsed;   // since the last flush
};

class GrDevice : public GrIdObject {
public:
    static constexpr DdiIdType ID_TYPE = DDI_ID_DEVICE;
    static constexpr u32 ACCESS_KEY = HandleKey("grdv");

    explicit GrDevice(GrInterface interfaceId);
    ~GrDevice() override;

    bool GetMetric(GrMode mode, GrMetric metric, u32 * value) const;
    void SetMetric(GrMode mode, GrMetric metric, u32 value, bool raiseDirty);
    void SetMode(GrMode mode, bool allDirty);

    GrQueues m_queues;
    DdiResidency m_residency;

    GrInterface m_interface;
    u32 m_metrics[GR_MODES][GR_METRICS] = {};
    u32 m_validMetrics[GR_MODES] = {};  // one bit a metric that has a value
    GrMode m_mode = GR_MODES;
    u32 m_dirty = DDI_DIRTY_ALL;
    TArray<char> m_title;
    TArray<GrFloat4> m_constants;  // by index of the registry of material constants

    bool m_inFrame = false;
    bool m_inSubFrame = false;
    bool m_wasReset = false;  // since the last end of frame
    u32 m_resetCount = 0;

    TArray<GrFogState> m_fog;  // never empty
    GrRef<GrTexture> m_cursor;
    GrRef<GrTexture> m_renderTarget;
    TArray<GrModel *> m_models;  // drawn in this sub-frame; each holds a reference

    GrDebugMode m_debugMode = GR_DEBUG_NONE;
    bool IsLightingForced() const { return m_debugMode >= GR_DEBUG_LIGHTS_CLEARED_1; }
    bool IsClearForced() const { return IsLightingForced() && m_debugMode <= GR_DEBUG_LIGHTS_CLEARED_2; }

    GrPerfGraph * m_frameTimeGraph = nullptr;
    u64 m_lastFrameTime = 0;
};

GrDevice * GrDeviceGetDefault();                  // or null
GrDevice * GrDeviceFromHandle(HGrDevice device);  // null: the default one; reported when there is none

void GrDeviceBeginSubFrame(GrDevice * device);  // harmless when one is open
bool GrDeviceCloseSubFrame(GrDevice * device);  // sends everything; false as GrDeviceFlush
void GrDeviceApplyPending(GrDevice * device);   // settings that the back end does not know yet
