// compassmap.h - the background of the compass: the part of the world map around the player, and the compass's face.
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
    static constexpr u32 TEXTURE_SIZE = 128;  // pixels of the texture; a pixel is 96 units wide
    static constexpr u32 CHUNKS = 4;          // size of the cache

    struct Image {  // in DXT1 format
        ImgBits bits = nullptr;
        Coord2u dims = {};
        u32 pendingFile = 0;  // file that is still downloading; 0: none
        Coord2i chunk = {-1, -1};
        u32 lastUse = 0;
    };
    static Image LoadOrRequestImage(u32 file);
    void LoadDownloadedImages(f32 seconds);
    const Image * FindOrLoadChunk(const Coord2i & chunk);
    const u8 * FindBlock(i32 x, i32 y);
    void RebuildTexture(const Coord2i & corner);

    Image m_unknownAreaImage;
    Image m_missionImage;  // the mission's own map image
    Image m_chunks[CHUNKS];
    u32 m_useCount = 0;
    Rect2f m_mapRect = {};
    static constexpr Coord2i NO_TEXTURE_CORNER = {0x7FFFFFFF, 0};
    Coord2i m_textureCorner = NO_TEXTURE_CORNER;  // in pixels of the map
    f32 m_secondsSinceFileCheck = 0;
    HandleOwner<HGrModel> m_disc;
    GmSprites m_rose, m_rim, m_shading;
};
