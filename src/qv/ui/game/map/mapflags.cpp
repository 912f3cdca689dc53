// Map layer: the flags that the player has placed for the henchmen and the first three heroes.
#include "qv/char/chclimap.h"
#include "qv/state/topictypes.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/game/compass/compassart.h"
#include "qv/ui/game/compass/compassflags.h"
#include "qv/ui/game/map/mapdraw.h"
#include "qv/ui/game/map/maplayers.h"

namespace {

class CGmMapFlagLayer final : public CGmMapLayer {
public:
    using CGmMapLayer::CGmMapLayer;
    void Draw(const Rect2f & visibleRect) override;

private:
    GmSprites m_flags{COMPASS_ART_FLAGS};
};

}  // namespace

static bool IsFlagOnMarker(const MapPoint & flag, const CGmMapCamera & camera) {
    constexpr f32 MAX_DISTANCE = 384;
    u32 cursor = 0;
    for (MapMarker marker; CharCliMarkerEnum(&cursor, &marker);)
        if (std::hypot(marker.point.x - flag.x, marker.point.y - flag.y) < MAX_DISTANCE &&
            (marker.flags & MAP_MARKER_SHOWN_UNEXPLORED || GmMapUsesMissionImage() ||
             GmMapIsExplored(camera.WorldToMap({marker.point.x, marker.point.y}))))
            return true;
    return false;
}

void CGmMapFlagLayer::Draw(const Rect2f & visibleRect) {
    constexpr f32 ICON_RADIUS = 16, CELL_WIDTH = 0.25f, CELL_HEIGHT = 0.5f;
    constexpr u32 DRAWN_FLAG_COUNT = COMPASS_BUTTON_COUNT;  // those that have a button
    for (u32 flag = 0; flag < DRAWN_FLAG_COUNT; ++flag) {
        if (!CompassFlagIsPlaced(flag)) continue;
        const MapPoint flagPosition = CompassFlagGetPoint(flag);
        const Coord2f point = Camera().WorldToMap({flagPosition.x, flagPosition.y});
        const f32 u = CELL_WIDTH * static_cast<f32>(flag),
                  v = IsFlagOnMarker(flagPosition, Camera()) ? CELL_HEIGHT : 0;
        // The flag's foot is on the point. On a marker, a ring around it is drawn instead, centred on the point.
        const f32 unitSize = 1 / Camera().Zoom(), anchorScale = v ? 0 : unitSize;
        m_flags.Add(
            {point.x - anchorScale * COMPASS_FLAG_ANCHOR.x, -point.y - anchorScale * COMPASS_FLAG_ANCHOR.y},
            ICON_RADIUS * unitSize, UI_WHITE, {u, v, u + CELL_WIDTH, v + CELL_HEIGHT});
    }
    m_flags.UpdateModel();
    MapScene(visibleRect).Draw(m_flags.Model());
}

GmMapLayerOwner GmMapCreateFlagLayer(CGmMapCamera * camera) {
    return std::make_unique<CGmMapFlagLayer>(camera);
}
