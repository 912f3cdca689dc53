// grrendertest.h - fixture for tests that render with the real device, in a hidden window.
#pragma once
#include "base/rtl/prop.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/core/grqueue.h"
#include "testlib/grbatch.h"
#include <cstdlib>

class GrRenderTest : public ::testing::Test {
protected:
    explicit GrRenderTest(const Coord2u & dims) : m_dims(dims) {}

    void SetUp() override {
        if (!std::getenv("SDL_VIDEODRIVER")) setenv("SDL_VIDEODRIVER", "offscreen", 1);
        PropContextSet(m_context);
        s_realBackEnd = DdiSetBackEnd(CheckAndDraw);
        device = GrDeviceCreate(GR_INTERFACE_DX9);
        ASSERT_NE(device, nullptr);
        GrDeviceSetParam(device, GR_MODE_HIDDEN, GR_METRIC_CX, m_dims.x);
        GrDeviceSetParam(device, GR_MODE_HIDDEN, GR_METRIC_CY, m_dims.y);
        GrDeviceSetMode(device, GR_MODE_HIDDEN);
        ASSERT_TRUE(GrDeviceValidate(device));
    }
    void TearDown() override {
        HandleCloseSafe(device);
        DdiSetBackEnd(s_realBackEnd);
        PropContextSet(nullptr);
        PropContextDestroy(m_context);
    }

    // Copies the frame to `pixels`, and to build/pictures.
    void Capture(const char * name) {
        pixels.resize(usize{m_dims.x} * m_dims.y);
        EXPECT_TRUE(GrDeviceCaptureFrame(device, GR_FORMAT_ARGB8888, m_dims, pixels.data()));
        for (u32 & pixel : pixels) pixel |= 0xFF000000;
        TestWriteImage(name, pixels.data(), m_dims.x, m_dims.y);
    }
    u32 PixelAt(f32 x, f32 y) const {  // 0 to 1, from the top left
        return pixels[static_cast<u32>(y * static_cast<f32>(m_dims.y)) * m_dims.x +
                      static_cast<u32>(x * static_cast<f32>(m_dims.x))] &
               0xFFFFFF;
    }

    HGrDevice device = nullptr;
    std::vector<u32> pixels;

private:
    static DdiResult CheckAndDraw(u32 id, u32 bytes, const void * records) {
        const u8 * const first = static_cast<const u8 *>(records);
        for (u32 at = 0; at < bytes;) {
            const auto * command = reinterpret_cast<const GrCommand *>(first + at);
            const auto * batch = static_cast<const DdiCmdBatch *>(command);
            const bool isBatch = command->type == DDI_CMD_BATCH;
            if (isBatch) GrBatchReader().Read(batch);
            at += isBatch ? batch->batchBytes : command->size;
        }
        return s_realBackEnd(id, bytes, records);
    }

    static inline DdiExecuteProc s_realBackEnd;

    const Coord2u m_dims;
    PropContext * m_context = PropContextCreate(PROP_CONTEXT_INTERACTIVE);
};
