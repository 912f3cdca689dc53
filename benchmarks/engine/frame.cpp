// What a large interface costs: two thousand frames laid out anew.
#include "base/os/exe/ops.h"
#include "bench.h"
#include "engine/event/event.h"
#include "engine/frame/frameint.h"
#include "engine/gr/core/grdev.h"
#include "host/system/clock.h"
#include "testlib/devicerecord.h"
#include <algorithm>

// Each frame gets up to CHILDREN children, so the number of children sets how deep the tree of
// FRAMES frames becomes.
static constexpr u32 FRAMES = 2000, CHILDREN = 9;

// The cast comes before the division so that fractions of a second are kept.
static f64 Seconds() { return static_cast<f64>(HostCounter()) / HOST_COUNTER_FREQUENCY; }

static void BoxProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgMeasure::ID) msg.Data<FrameMsgMeasure>().size = {30, 20};
    FrameCallBaseProc(msg);
}
// Names BoxProc as its base when asked, so a message that it passes on, such as the measure
// request, is answered there with a size of 30 by 20.
static void SkinProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassQuery::ID) msg.Data<FrameMsgClassQuery>().baseProc = BoxProc;
    if (msg.id == FrameMsgInsets::ID) msg.Data<FrameMsgInsets>().insets = {2, 2, 2, 2};
    FrameCallBaseProc(msg);
}

// Windows of rows of controls, as deep as a game's are.
static void MakeFrames() {
    std::vector<FrameId> frames = {FRAME_ROOT};
    for (u32 i = 0; i < FRAMES; ++i) {
        // Index 0 holds the root, so frame i lands at index i + 1 and its parent is already in the
        // list. Frames 0 to 8 hang from the root, frames 9 to 17 from frame 0, and frame 1999 is
        // four levels down.
        const FrameId frame = FrameCreate(frames[i / CHILDREN], 0, i, SkinProc);
        const f32     at = static_cast<f32>(i % CHILDREN) * 3;
        if (i % 2)
            FrameSetRect(frame, {at, at}, {0, 0});
        else
            FrameSetRectAnchored(frame, {at, at}, {200, 100}, FRAME_ANCHOR_LEFT | FRAME_ANCHOR_RIGHT);
        frames.push_back(frame);
    }
}

static void Measure(const EventHdr *, const void *) {
    constexpr f64   WANTED_SECONDS = 0.003;
    const HGrDevice device = GrDeviceCreate(GR_INTERFACE_DX9, 0, nullptr);
    FrameInit(device);
    MakeFrames();
    f64 fastest = 1;
    for (const f64 end = Seconds() + BenchSeconds(); Seconds() < end;) {
        FrameRelayoutAll();
        // The clock starts after FrameRelayoutAll, so the pass alone is timed.
        const f64 start = Seconds();
        FrameLayoutPass();
        fastest = std::min(fastest, Seconds() - start);
    }
    BenchReport("frame_layouts_of_2000_per_s", 1 / fastest, 1 / WANTED_SECONDS, 1);
    // FrameInit was given the device, so the frames are shut down before its handle is closed.
    FrameShutdown();
    HandleClose(device);
    EventQuit();
}

BENCH(FrameLayout) {
    DeviceRecordStart();
    DeviceRecordKeep(false, false);
    EventContextCreateInteractive(Measure, 0, nullptr);
    ExeRun();
}
