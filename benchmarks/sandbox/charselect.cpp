// The animated portraits of eight characters on the selection screen, without drawing.
#include "bench.h"
#include "benchmarks/engine/benchframes.h"
#include "benchmarks/sandbox/benchcontent.h"
#include "host/system/clock.h"
#include "qv/const/constchar.h"
#include "qv/const/constpregame.h"
#include "qv/ui/char/uichportrait.h"
#include <algorithm>

BENCH(CharSelect) {
    constexpr u32 CHARACTERS = 8, FRAMES = 300;
    // That is 0.0024 s, so the report wants about 417 frames per second, each with all eight
    // portraits.
    constexpr f64 TARGET_SECONDS = 0.016 * 0.15;  // 15 % of a frame
    constexpr f32 STEP = 1.0f / 60;
    const BenchContent content;
    BenchFramesStart();
    GrDeviceSetMode(GR_DEFAULT_DEVICE, GR_MODE_WINDOWED);
    GrDeviceSetParam(GR_DEFAULT_DEVICE, GR_MODE_WINDOWED, GR_METRIC_CAPS, GR_CAP_RENDER_TARGETS);
    // Only the frame loop adds to this, so creating the figures and portraits is not counted.
    f64 seconds = 0;
    {
        UiCharModelRef figures[CHARACTERS];
        // The portraits get a pointer to these samples. Declared before them, the samples are
        // destroyed after them.
        UiCharSamples samples{UiCharSamples::OPAQUE};
        UiCharPortrait portraits[CHARACTERS];
        const HandleOwner<HGrModel> land = UiCharPortraitCreateBackground(PREGAME_REGION_FILES[0]);
        for (u32 i = 0; i < CHARACTERS; ++i) {
            figures[i] = std::make_shared<UiCharPreviewModel>();
            figures[i]->SetAppearance(CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, i + 1));
            figures[i]->EquipStarterItems(1, i);
            portraits[i].Create({128, 128}, &samples);
        }
        for (u32 image = 0; image < FRAMES; ++image) {
            const u64 start = HostCounter();
            // The shared systems step once per frame, then each figure is updated before its
            // portrait draws it.
            CpsUpdate(STEP);
            ModelTick(STEP);
            for (u32 i = 0; i < CHARACTERS; ++i) {
                figures[i]->Update(STEP);
                portraits[i].Draw(*figures[i], land, UI_CHAR_PORTRAIT_HEAD);
            }
            // Called once per frame, after the last portrait and before the device's frame ends.
            UiCharPortraitsEndRendering();
            GrDeviceEndFrame(nullptr);
            seconds += static_cast<f64>(HostCounter() - start) / HOST_COUNTER_FREQUENCY;
        }
    }
    // Runs after the block above has released the figures, portraits and background.
    CpsShutdown();
    BenchReport("select_pictures_per_s", FRAMES / seconds, 1 / TARGET_SECONDS, 1);
}
