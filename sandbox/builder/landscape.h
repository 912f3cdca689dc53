// landscape.h - a country in the evening: one range of hills behind the other, with firs on the near ones.
//
// It lies behind who stands on cards, in the shop, and between two places until their pictures are there.
#pragma once
#include "sandbox/builder/brush.h"
#include <array>
#include <vector>

struct Landscape {
    Color sky;      // high up,
    Color horizon;  // and where the sun has gone
    Color ground;
    f32 steepness;
    f32 lake;  // how high the water stands, 0: none
    u32 seed;
};

class LandscapePainter {
public:
    explicit LandscapePainter(const Landscape & land);
    Color operator()(f32 u, f32 v) const;  // from the top left of a picture twice as wide as high

    void Fill(const Brush & b) const;  // with its middle, as much as has room

private:
    static constexpr u32 RANGES = 6, COLUMNS = 4096;

    Color Sky(f32 u, f32 height) const;
    Color Land(f32 u, f32 height) const;
    f32 Top(u32 range, i32 column) const {
        return m_tops[range][static_cast<usize>(std::clamp(column, 0, static_cast<i32>(COLUMNS) - 1))];
    }

    Landscape m_land;
    f32 m_sun;                                    // from the left
    std::array<std::vector<f32>, RANGES> m_tops;  // heights, from the farthest
};
