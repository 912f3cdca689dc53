#include "sandbox/content/checkout/wheels.h"
#include "qv/ui/store/storebackdrop.h"
#include "sandbox/builder/model/modelfile.h"
#include "sandbox/builder/model/stuff.h"
#include <cmath>
#include <numbers>

// Rings with a crown of stones, which turn slowly before the eye; each chapter has its own number and colour.
static void Wheel(u32 file, u32 stones, const Paint & colour) {
    constexpr f32 RADIUS = 30, SECONDS = 60, EVERY = 10;
    Solid         wheel;
    wheel.Add(FormRing(At(0, 0, 0), VEC_RIGHT, RADIUS, 1.4f));
    wheel.Add(FormRing(At(0, 0, 0), VEC_RIGHT, RADIUS * 0.62f, 0.9f));
    for (u32 i = 0; i < stones; ++i) {
        const f32     angle = 2 * std::numbers::pi_v<f32> * static_cast<f32>(i) / static_cast<f32>(stones);
        const Coord3f out = At(0, std::cos(angle), std::sin(angle));
        wheel.Add(FormCone(out * (RADIUS * 0.62f), out * RADIUS, 0.8f, 1.2f));
        wheel.Add(FormBall(out * RADIUS, 3.6f), 0.5f);
    }
    const auto paint = [&](const auto & s) { return Coat{Metal(s, colour)}; };
    ModelFile  model(file, {{MDL_NONE, {}}});
    model.AddSkin(Carve(wheel, {{-6, -36, -36}, {6, 36, 36}}, {1.1f, 240, 128, 128, false, paint}),
                  FINISH_PLAIN);
    Motion turns = {0, SECONDS};
    for (f32 degrees = 0; degrees <= 360; degrees += EVERY)
        turns.keys.push_back({{TurnAbout(VEC_RIGHT, degrees)}});
    MotionsWrite({turns}, &model.file);
    model.Write();
}

void WheelsWrite() {
    constexpr Paint COLORS[STORE_MODELS] = {{0.85f, 0.55f, 0.30f},
                                            {0.45f, 0.65f, 0.85f},
                                            {0.60f, 0.50f, 0.80f},
                                            {0.80f, 0.55f, 0.75f},
                                            {0.50f, 0.80f, 0.55f}};
    constexpr u32   STONES[STORE_MODELS] = {5, 6, 8, 7, 9};
    for (u32 i = 0; i < STORE_MODELS; ++i) Wheel(STORE_MODEL_FILES[i], STONES[i], COLORS[i]);
}
