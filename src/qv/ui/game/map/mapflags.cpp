// The flags that tell whom the player commands where to stand: his party's and three heroes'.
#include "qv/char/chclimap.h"
#include "qv/state/topictypes.h"
#include "qv/ui/game/compass/compassart.h"
#include "qv/ui/game/compass/compassflags.h"
#include "qv/ui/game/map/mapdraw.h"
#include "qv/ui/game/map/maplayers.h"

namespace {

class CGmMapFlagLayer final : public CGmMapLayer {
public:
    using CGmMapLayer::CGmMapLayer;
    void Draw(const Rect2f & seen) override;

private:
    GmSprites m_flags{COMPASS_ART_FLAGS};
};

}  // namespace

static bool IsOnMarker(const MapPoint & flag, const CGmMapCamera & camera) {
    constexpr f32 NEAR = 384;
    u32 cursor = 0;
    for (MapMarker marker; CharCliMarkerEnum(&cursor, &marker);)
        if (std::hypot(marker.point.x - flag.x, marker.point.y - flag.y) < NEAR &&
            (marker.flags & MAP_MARKER_SHOWN_UNEXPLORED || GmMapUsesMissionImage() ||
             GmMapIsExplored(camera.WorldToMap({marker.point.x, marker.point.y}))))
            return true;
    return false;
}

void CGmMapFlagLayer::Draw(const Rect2f & seen) {
    constexpr f32 HALF = 16, CELL = 0.25f;
    for (u32 flag = 0; flag < COMPASS_BUTTONS; ++flag) {
        if (!CompassFlagIsPlaced(flag)) continue;
        const MapPoint place = CompassFlagGetPoint(flag);
        const Coord2f point = Camera().WorldToMap({place.x, place.y});
        const f32 u = CELL * static_cast<f32>(flag), v = IsOnMarker(place, Camera()) ? 0.5f : 0;
        const f32 texel = 1 / Camera().Zoom(), toFoot = v ? 0 : texel;  // its ring lies around the marker
        m_flags.Add({point.x - toFoot * COMPASS_FLAG_ANCHOR.x, -point.y - toFoot * COMPASS_FLAG_ANCHOR.y},
                    HALF * texel, 0xFFFFFFFF, {u, v, u + CELL, v + 0.5f});
    }
    m_flags.UpdateModel();
    MapScene(seen).Draw(m_flags.Model());
}

GmMapLayerOwner GmMapCreateFlagLayer(CGmMapCamera * camera) {
    return std::make_unique<CGmMapFlagLayer>(camera);
}
