// mapchunks.h - the detailed images of a world's map, one per chunk of 512 x 512 pixels, loaded when they become
// visible.
//
// The images that are visible at first load immediately. Later ones load in the background, are built one per frame,
// and fade in. An image that has not been visible for ten seconds is freed. Only the explored part of an image is
// drawn.
#pragma once
#include "base/archive/file.h"
#include "qv/ui/game/map/mapdraw.h"
#include <deque>
#include <vector>

class GmMapChunks {
public:
    explicit GmMapChunks(u32 world);

    void SetWindow(const Rect2f & rect);  // part of the map whose images are loaded
    void Update(f32 seconds);
    void UpdateExplored(const Rect2f & rect);
    // Appends the loaded models in the window, and sets their opacity.
    void CollectModels(f32 opacity, TArray<HGrModel> * models) const;

private:
    struct Chunk {
        bool isRequested = false;
        f32 remainingFadeSeconds = 0;
        f64 lastVisibleSeconds = 0;  // by m_clockSeconds
        f64 nextAttemptSeconds = 0;  // when to try again to open a missing file
        HandleOwner<HFile> file;
        MapModel model;
    };
    struct ChunkRange {
        i32 x0 = 0, y0 = 0, x1 = 0, y1 = 0;
    };
    ChunkRange ToChunkRange(const Rect2f & rect, f32 margin) const;
    void RequestVisibleChunks();
    enum FileWait : bool {
        ONLY_IF_LOADED,
        WAIT_FOR_FILE
    };
    // false: the file is still loading, and wait is ONLY_IF_LOADED
    bool BuildChunk(u32 index, FileWait wait);
    template <class Visit>
    void ForEachChunk(const ChunkRange & range, Visit visit) const {
        for (i32 y = range.y0; y < range.y1; ++y)
            for (i32 x = range.x0; x < range.x1; ++x)
                visit(static_cast<u32>(y) * m_world.chunks.x + static_cast<u32>(x));
    }

    const ConstWorld & m_world;
    u32 m_worldIndex;
    std::vector<Chunk> m_chunks;  // in rows
    std::deque<u32> m_loadingChunks;
    ChunkRange m_chunkWindow;
    MapTexture m_opacityRamp;  // opacity by how much of the surroundings is explored
    f64 m_clockSeconds = 0;
    bool m_isInitialLoad = true;
    bool m_isMaterialSupported = true;  // false: the device does not support the material
};
