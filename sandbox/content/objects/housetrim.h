// housetrim.h - the parts of houses that are too fine for a solid mesh: doors, windows, shutters, railings, awnings,
// plants, signs and washing. All houses share one texture, in which transparent texels are holes. From afar, only the
// solid mesh is drawn, so houses have doors and windows painted on that, too.
#pragma once
#include "sandbox/builder/model/modelfile.h"

enum TrimPart : u32 {  // a rectangle of the texture
    TRIM_DOOR_OAK,     // of planks
    TRIM_DOOR_GREEN,
    TRIM_DOOR_RED,
    TRIM_DOOR_BLUE,  // panelled
    TRIM_DOOR_TEAL,
    TRIM_DOOR_WALNUT,
    TRIM_BALCONY_DOOR,
    TRIM_CREEPER,  // a narrow plant
    TRIM_WINDOW_DARK,
    TRIM_WINDOW_LIT,
    TRIM_WINDOW_WHITE,  // southern windows
    TRIM_WINDOW_CURTAIN,
    TRIM_SHUTTER_BLUE,
    TRIM_SHUTTER_TEAL,
    TRIM_SHUTTER_OLIVE,
    TRIM_SHUTTER_BROWN,
    TRIM_SHUTTER_RED,
    TRIM_ROUND_WINDOW,
    TRIM_RAIL_IRON,
    TRIM_RAIL_WOOD,
    TRIM_AWNING_RED,
    TRIM_AWNING_BLUE,
    TRIM_IVY,
    TRIM_BLOSSOMS,
    TRIM_FLOWER_BOX,
    TRIM_POTS,
    TRIM_WASHING,
    TRIM_SIGN_ANCHOR,
    TRIM_SIGN_FISH,
    TRIM_SIGN_JUG,
    TRIM_SIGN_KEY,
    TRIM_WOOD_DARK,  // plain materials
    TRIM_WOOD_LIGHT,
    TRIM_SANDSTONE,
    TRIM_IRON,
    TRIM_PART_COUNT
};
Color TrimGetColor(TrimPart part, f32 u, f32 v);  // 0 to 1, from the part's top left corner

class TrimMesh {
public:
    // Corners as seen from the front: top left, top right, bottom left.
    void AddPanel(const Coord3f & topLeft, const Coord3f & topRight, const Coord3f & bottomLeft,
                  TrimPart part);
    // Without a back. outwards: horizontal unit vector
    void AddBox(const Coord3f & centre, const Coord3f & outwards, f32 halfWidth, f32 halfHeight,
                f32 halfDepth, TrimPart part);
    void AddTo(ModelFile * model) const;

private:
    Mesh m_opaqueMesh;  // doors, windows, boxes: covers much of the screen, so it needs the cheaper material
    Mesh m_transparentMesh;  // parts with holes, visible from both sides
    bool m_hasLight = false;
};

void WriteTrimTextures();
