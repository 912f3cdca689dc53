// drawnframes.h - frames on the real device, each drawn by a function of the test.
#pragma once
#include "engine/frame/frameint.h"
#include "testlib/grrendertest.h"
#include <functional>
#include <map>

// The frame keeps a pointer to this object, so it must stay at its address while the frame is in
// use. Several frames may share one.
struct DrawnFrame {  // behaviour of a test frame; can be changed at any time
    std::function<void(FrameId, const FrameMsgDraw &)> draw;
    std::function<void(FrameId)> render;
    FrameInsets insets = {};
    u32 drawCount = 0;
    u32 layers = 0;  // of the last FrameMsgDraw
};

inline void DrawnFrameProc(const FrameMsg & msg) {
    if (!msg.param) return;  // the frame does not exist yet
    // The frame's own parameter serves as storage for the pointer. FrameMsgCreate fills it, and
    // the cases below read it.
    auto & self = reinterpret_cast<DrawnFrame *&>(*msg.param);
    switch (msg.id) {
    case FrameMsgCreate::ID:
        self = const_cast<DrawnFrame *>(msg.Data<FrameMsgCreate>().param.As<DrawnFrame>());
        return;
    case FrameMsgInsets::ID: msg.Data<FrameMsgInsets>().insets = self->insets; return;
    case FrameMsgRender::ID:
        if (self->render) self->render(msg.frame);
        return;
    case FrameMsgDraw::ID:
        // Counted before the call, so that a draw function can test which redraw it is in.
        ++self->drawCount;
        self->layers = msg.Data<FrameMsgDraw>().layers;
        if (self->draw) self->draw(msg.frame, msg.Data<FrameMsgDraw>());
        return;
    // Must not touch self: TearDown destroys the frames after the DrawnFrame variables of the test
    // body are gone.
    default: return;
    }
}

class DrawnFrameTest : public GrRenderTest {
protected:
    explicit DrawnFrameTest(const Coord2u & dims) : GrRenderTest(dims), m_screen(dims) {}

    void SetUp() override {
        GrRenderTest::SetUp();
        FrameSetScreenSize(m_screen);
        FrameMakeRoot();
    }
    void TearDown() override {
        // Takes down in reverse: the frames first, then their ids and the drawing data, and last
        // the device that they use.
        FrameDestroy(FrameRoot());
        FrameRecycleIds();
        FrameDrawShutdown();
        GrRenderTest::TearDown();
    }

    static FrameId Make(FrameId parent, DrawnFrame * drawn, const Rect2f & rect, u32 styles = 0) {
        const FrameId frame = FrameCreate(parent, styles, 0, DrawnFrameProc, drawn);
        // Turns corners into position and size: {10, 10, 100, 100} becomes a frame of 90 by 90 at
        // (10, 10).
        FrameSetRect(frame, {rect.x0, rect.y0}, {rect.x1 - rect.x0, rect.y1 - rect.y0});
        return frame;
    }
    // Layout comes before the content update, which redraws invalid frames, and that before
    // drawing to the cleared screen. It does not end the device's frame, so a test can still
    // capture the image.
    void Tick(f32 seconds = 0.016f) {
        FrameRecycleIds();
        FrameLayoutPass();
        FrameContentUpdate(seconds);
        GrDeviceClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0xFF000000);
        FrameCacheDraw(seconds);
        GrDeviceEndSubFrame(nullptr);
    }
    void Draw(const char * imageName) {
        Tick();
        Capture(imageName);
        GrDeviceEndFrame(nullptr);
    }

    const Coord2u m_screen;
};
