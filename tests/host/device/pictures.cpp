#include "scene.h"
#include <bit>

namespace {

std::vector<u32> Noise(u32 count, u64 seed = 1) {
    TestRandom       random(seed);
    std::vector<u32> pixels(count);
    for (u32 & pixel : pixels) pixel = static_cast<u32>(random.Next()) | 0xFF000000;
    return pixels;
}

TEST(Picture, ArtInItsOwnSizeReadsBackTexelForTexel) {
    Scene                  scene(48, 32);
    const std::vector<u32> art = Noise(48 * 32);
    IDirect3DTexture9 *    texture = scene.Texture(48, 32, art);
    scene->SetTexture(0, texture);
    for (u32 filter : {D3DTEXF_POINT, D3DTEXF_LINEAR}) {
        scene->SetSamplerState(0, D3DSAMP_MINFILTER, filter);
        scene->SetSamplerState(0, D3DSAMP_MAGFILTER, filter);
        scene->Clear(D3DCLEAR_TARGET, 0, 1, 0);
        // Pixel centres lie on whole coordinates: art begins half a pixel before them.
        scene.Quad(-0.5f, -0.5f, 47.5f, 31.5f);
        const std::vector<u32> drawn = scene.Read();
        TestWritePicture("device_art", drawn.data(), 48, 32);
        EXPECT_EQ(drawn, art) << "filter " << filter;
    }
    texture->Release();
}

}  // namespace
