// mapchunks.h - the detailed pictures of a world's map, one a chunk of 512 pixels. They come while they are looked at.
//
// The first ones are there at once; those that follow are read in the background, built one a frame, and fade in. What
// nobody has looked at for ten seconds goes again. Each picture ends where the character's knowledge does.
#pragma once
#include "base/archive/file.h"
#include "qv/ui/game/map/mapdraw.h"
#include <deque>
#include <vector>

class GmMapChunks {
public:
    explicit GmMapChunks(u32 world);

    void SetWindow(const Rect2f & rect);  // of the map: what shall be there
    void Update(f32 seconds);
    void UpdateExplored(const Rect2f & rect);
    // Adds what is seen, with this opacity.
    void Collect(f32 opacity, TArray<HGrModel> * models) const;

private:
    struct Chunk {
        bool isWanted = false;
        f32 fade = 0;  // seconds that are left of it
        f64 asked = 0;
        f64 lookAgain = 0;  // for its file, which was missing
        HandleOwner<HFile> file;
        MapModel model;
    };
    struct Span {  // of chunks
        i32 x0 = 0, y0 = 0, x1 = 0, y1 = 0;
    };
    Span ChunksOf(const Rect2f & rect, f32 around) const;
    void Request();
    bool Build(u32 index, bool isUrgent);  // false: its file is still being read
    template <class Visit>
    void ForEach(const Span & span, Visit visit) const {
        for (i32 y = span.y0; y < span.y1; ++y)
            for (i32 x = span.x0; x < span.x1; ++x)
                visit(static_cast<u32>(y) * m_world.chunks.x + static_cast<u32>(x));
    }

    const ConstWorld & m_world;
    u32 m_index;
    std::vector<Chunk> m_chunks;  // row by row
    std::deque<u32> m_waiting;    // for their files
    Span m_window;
    MapTexture m_ramp;  // from what is known of a place to how much of it is seen
    f64 m_clock = 0;
    bool m_isFirst = true;
    bool m_canDraw = true;
};
