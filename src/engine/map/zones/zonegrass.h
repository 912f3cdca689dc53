// zonegrass.h - ground cover: so many small plants that they are drawn by the square.
//
// A square of four by four cells is one model, made when it is first in view. All of its plants take their pictures from
// one texture, sway in the wind, have the light of the ground that they stand on, and fade where the far grass ends.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/model/grmodel.h"
#include "engine/map/zones/zonefield.h"

class ZoneGrass {
public:
    ZoneGrass(const Rect2f & mapRect, const ZoneData & data, u32 detail);
    ~ZoneGrass() { Forget(); }
    ZoneGrass(const ZoneGrass &) = delete;

    void Forget();  // what was made of it: the ground is another one
    void Blow(f32 seconds, f32 wind);
    // isVisible: of a rectangle of the map.
    template <class F>
    void Render(ZoneField * field, const TerrainRecord * terrain, const Coord3f & eye, const F & isVisible,
                TArray<HGrModel> * models) {
        if (!m_hasPlants) return;
        const Coord2i middle = SquareAt({eye.x, eye.y});
        for (i32 y = middle.y - m_reach; y <= middle.y + m_reach; ++y)
            for (i32 x = middle.x - m_reach; x <= middle.x + m_reach; ++x)
                if (FadeAt({x, y}, eye) && isVisible(RectOf({x, y})))
                    Draw({x, y}, field, terrain, eye, models);
    }

private:
    struct Square {
        Coord2i place = {INT32_MIN, INT32_MIN};  // none yet
        HandleOwner<HGrModel> model;             // null: nothing grows there
        u32 alpha = 255;
        bool isLit = false;  // the ground had its light already
    };
    struct Cover {                      // how a model becomes part of a square
        HandleOwner<HGrGeoset> geoset;  // null: it is no use
        Coord3f textureU;
        Coord3f textureV;
    };

    static Coord2i SquareAt(const Coord2f & point);
    static Rect2f RectOf(const Coord2i & square);
    u32 FadeAt(const Coord2i & square, const Coord3f & eye) const;  // 0 to 255
    void LoadCovers();
    void Grow(Square * square, ZoneField * field);
    bool Light(Square * square, const TerrainRecord * terrain) const;
    void Draw(const Coord2i & place, ZoneField * field, const TerrainRecord * terrain, const Coord3f & eye,
              TArray<HGrModel> * models);

    Rect2f m_mapRect;
    const ZoneData & m_data;
    bool m_hasPlants = false;
    f32 m_farthest;
    i32 m_reach;  // squares
    std::vector<Square> m_squares;
    u32 m_mask;
    f32 m_phase = 0;
    bool m_isLoaded = false;
    std::vector<Cover> m_covers;  // by model
    HandleOwner<HGrTexture> m_atlas;
};
