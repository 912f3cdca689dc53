// painted.h - frames on the real device, each painted by a function of the test.
#pragma once
#include "engine/frame/frameint.h"
#include "testlib/grpicture.h"
#include <functional>
#include <map>

// A Painted object describes a test frame, and PaintedProc calls its functions when the frame is
// rendered or drawn. The frame stores just a pointer to it, so changes take effect at the next
// message, and the object must live as long as ticks can reach the frame. The fixture builds such
// frames and runs the passes of a screen update in order.
struct Painted {  // what a test frame does; may be changed at any time
    std::function<void(FrameId, const FrameMsgDraw &)> draw;
    std::function<void(FrameId)> render;
    FrameInsets insets = {};
    u32 paints = 0;  // so far
    u32 layers = 0;  // of the last one
};

inline void PaintedProc(const FrameMsg & msg) {
    if (!msg.param) return;  // no frame is there yet
    // The frame's parameter slot is used as the pointer itself, so what is assigned on creation is
    // what later messages read back.
    auto & self = reinterpret_cast<Painted *&>(*msg.param);
    switch (msg.id) {
    case FrameMsgCreate::ID:
        self = const_cast<Painted *>(msg.Data<FrameMsgCreate>().param.As<Painted>());
        return;
    case FrameMsgInsets::ID: msg.Data<FrameMsgInsets>().insets = self->insets; return;
    case FrameMsgRender::ID:
        if (self->render) self->render(msg.frame);
        return;
    case FrameMsgDraw::ID:
        ++self->paints;
        self->layers = msg.Data<FrameMsgDraw>().layers;
        if (self->draw) self->draw(msg.frame, msg.Data<FrameMsgDraw>());
        return;
    default: return;
    }
}

class PaintedFrames : public GrRenderTest {
protected:
    explicit PaintedFrames(const Coord2u & dims) : GrRenderTest(dims), m_screen(dims) {}

    void SetUp() override {
        GrRenderTest::SetUp();
        FrameSetScreenSize(m_screen);
        FrameMakeRoot();
    }
    void TearDown() override {
        FrameDestroy(FrameRoot());
        FrameRecycleIds();
        FrameDrawShutdown();
        GrRenderTest::TearDown();
    }

    static FrameId Make(FrameId parent, Painted * painted, const Rect2f & rect, u32 styles = 0) {
        const FrameId frame = FrameCreate(parent, styles, 0, PaintedProc, painted);
        // The size is the difference of the corners: {10, 20, 110, 70} becomes position 10, 20 and
        // size 100, 50.
        FrameSetRect(frame, {rect.x0, rect.y0}, {rect.x1 - rect.x0, rect.y1 - rect.y0});
        return frame;
    }
    void Tick(f32 seconds = 0.016f) {
        FrameRecycleIds();
        FrameLayoutPass();
        FrameContentUpdate(seconds);
        // Clearing has to come before the cached content is drawn, or it would erase the picture.
        GrDeviceClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0xFF000000);
        FrameCacheDraw(seconds);
        GrDeviceEndSubFrame(nullptr);
    }
    void Draw(const char * picture) {
        Tick();
        Capture(picture);
        GrDeviceEndFrame(nullptr);
    }

    const Coord2u m_screen;
};
