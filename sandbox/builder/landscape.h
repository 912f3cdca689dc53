// landscape.h - paints an evening landscape: ranges of hills, with firs on the nearer ones.
//
// Used as a background for character cards and the store, and while the image of a map loads.
#pragma once
#include "sandbox/builder/brush.h"
#include <array>
#include <vector>

struct Landscape {
    Color sky;      // at the zenith
    Color horizon;  // near the sun
    Color ground;
    f32 steepness;
    f32 lakeHeight;  // height of the water, 0 to 1; 0: none
    u32 seed;
};

class LandscapePainter {
public:
    explicit LandscapePainter(const Landscape & landscape);
    // 0 to 1 from the top left of an image with the aspect ratio 2:1
    Color operator()(f32 u, f32 v) const;

    void Fill(const Brush & brush) const;  // Fills the brush's bounds. Crops the image around its centre.

private:
    static constexpr u32 RIDGE_COUNT = 6, COLUMN_COUNT = 4096;

    Color GetSkyColor(f32 u, f32 height) const;
    Color GetLandColor(f32 u, f32 height) const;
    f32 GetRidgeHeight(u32 ridge, i32 column) const {
        return m_ridgeHeights[ridge]
                             [static_cast<usize>(std::clamp(column, 0, static_cast<i32>(COLUMN_COUNT) - 1))];
    }

    Landscape m_landscape;
    f32 m_sunX;                                                // horizontal position, 0 to 1
    std::array<std::vector<f32>, RIDGE_COUNT> m_ridgeHeights;  // one height per column; farthest ridge first
};
