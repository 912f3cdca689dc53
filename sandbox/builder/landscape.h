// landscape.h - a country in the evening: one range of hills behind the other, with firs on the near ones.
//
// It lies behind the screen between two places, on the cards of the first steps, and in the shop.
#pragma once
#include "sandbox/builder/brush.h"
#include <array>
#include <vector>

struct Landscape {
    Paint sky;      // high up,
    Paint horizon;  // and where the sun has gone
    Paint ground;
    f32 steepness;
    f32 lake;  // how high the water stands, 0: none
    u32 seed;
    f32 harbour = 0;  // where its lighthouse stands, from the left; 0: none
    bool hasFirs = true;
};

class LandscapePainter {
public:
    explicit LandscapePainter(const Landscape & land);
    Paint operator()(f32 u, f32 v) const;  // from the top left of a picture twice as wide as high

    void Fill(const Brush & b) const;  // with its middle, as much as has room

private:
    static constexpr u32 RANGES = 6, COLUMNS = 4096;

    Paint Sky(f32 u, f32 height) const;
    Paint Land(f32 u, f32 height) const;
    void AddLighthouse(f32 u, f32 height, Paint * color) const;
    void AddHouses(f32 u, f32 height, Paint * color) const;
    f32 Top(u32 range, i32 column) const {
        return m_tops[range][static_cast<usize>(std::clamp(column, 0, static_cast<i32>(COLUMNS) - 1))];
    }

    Landscape m_land;
    f32 m_sun;                                    // from the left
    std::array<std::vector<f32>, RANGES> m_tops;  // heights, from the farthest
};

// Those of the world (constmission.h), from 0, anywhere.
constexpr Landscape LANDSCAPES[] = {
    {Hex(0x1B2A4A), Hex(0xE8A25E), Hex(0x24332E), 0.9f, 0.16f, 7},
    {Hex(0x20406B), Hex(0xF3C987), Hex(0x2B4430), 0.75f, 0.20f, 138, 0.3f},
    {Hex(0x31263E), Hex(0xD9754B), Hex(0x4A3426), 0.8f, 0.0f, 269},
    {Hex(0x2A4C66), Hex(0xD7E6EA), Hex(0x51636E), 1.5f, 0.10f, 400},
    {Hex(0x18303A), Hex(0x9CC7A0), Hex(0x1D3B2C), 0.7f, 0.14f, 531},
    {Hex(0x3A2C4E), Hex(0xF0B0A0), Hex(0x453A4E), 1.2f, 0.0f, 662},
    {Hex(0x4A3A2A), Hex(0xF4D28A), Hex(0x6B5030), 0.4f, 0.0f, 793, 0, false},
    {Hex(0x14213A), Hex(0x86A8D8), Hex(0x1E2A3C), 1.1f, 0.24f, 924},
};
