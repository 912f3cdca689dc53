// compassmap.h - the ground of the compass: a piece of the world's map around the player, and the compass's face over it.
#pragma once
#include "engine/gr/img/img.h"
#include "qv/ui/game/compass/compassview.h"

class CompassMap {
public:
    CompassMap();
    ~CompassMap();
    void AddContent(FrameId frame) const;
    void Update(const CompassView & view, f32 seconds);

private:
    static constexpr u32 SIDE = 128;  // pixels of the piece that is shown, 96 units each
    static constexpr u32 CHUNKS = 4;  // that are kept

    struct Image {  // DXT1
        ImgBits bits = nullptr;
        Coord2u dims = {};
        u32 late = 0;  // its file, while that is still to come
        Coord2i chunk = {-1, -1};
        u32 used = 0;
    };
    static Image Load(u32 file);
    void TakeLate(f32 seconds);
    const Image * FindChunk(const Coord2i & chunk);
    const u8 * BlockAt(i32 x, i32 y);
    void Fill(const Coord2i & corner);

    Image m_unknown;
    Image m_own;  // of the mission alone
    Image m_chunks[CHUNKS];
    u32 m_clock = 0;
    Rect2f m_mapRect = {};
    static constexpr Coord2i NOWHERE = {0x7FFFFFFF, 0};
    Coord2i m_corner = NOWHERE;  // of the piece, in pixels of the map
    f32 m_sinceFileCheck = 0;    // for late files
    HandleOwner<HGrModel> m_disc;
    GmSprites m_rose, m_rim, m_shade;
};
