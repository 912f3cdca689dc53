// uiart.h - draws images of the interface's skin into frames, stretched as constskin.h defines for each.
//
//     UiArtDraw(msg.frame, draw.outer, SKIN_TIP, FRAME_LAYER_BACKGROUND_2);
//
// Images with cells are loaded into image lists, which all frames of a class share:
//
//     static UiArtList s_close(SKIN_CLOSE);
//     ... s_close.Open() in FrameMsgClassInit, s_close.Close() in FrameMsgClassShutdown
//     s_close.Draw(msg.frame, rect, SKIN_CLOSE_HOVERED, FRAME_LAYER_BACKGROUND_3);
#pragma once
#include "engine/frame/frame.h"
#include "qv/const/constskin.h"

enum UiArtMode : u8 {
    UI_ART_BLEND,
    UI_ART_COLORED,  // blended, and multiplied by the model's colour
    UI_ART_ADD,
    UI_ART_MODULATE,  // multiplies the background by twice the image
};

// For images without cells; UiArtList draws the others. model: receives a handle that the caller must close.
void UiArtDraw(FrameId frame, const Rect2f & rect, const SkinArt & art, FrameLayer layer,
               UiArtMode mode = UI_ART_BLEND, HGrModel * model = nullptr);
// part: measured from the image's top left corner.
void UiArtDrawPart(FrameId frame, const Rect2f & rect, const SkinArt & art, const FrameArtRegion & region,
                   FrameLayer layer, HGrModel * model = nullptr);

struct UiHighlight {
    bool isSelected = false, isHovered = false;
};
// Draws the border of a selected or hovered element, slightly larger than `rect`.
void UiArtDrawHighlight(FrameId frame, const Rect2f & rect, FrameLayer layer, const UiHighlight & highlight,
                        HGrModel * model = nullptr);

void UiArtDrawBottomBar(FrameId frame, f32 width, FrameLayer layer);  // at the lower edge, 64 units high
// A band of light at the upper edge.
void UiArtDrawGlow(FrameId frame, const Coord2f & size, FrameLayer layer);

// A rectangle with one corner at {0, 0} and `count` sets of texture coordinates. The caller must close it.
HGrGeoset UiGeosetBuildQuad(const Coord2f & size, u32 uvSetCount, const FrameUvRect * uvRects);

class UiArtList {
public:
    constexpr explicit UiArtList(const SkinArt & art, UiArtMode mode = UI_ART_BLEND)
        : m_art(art), m_mode(mode) {}

    void Open();
    void Close();
    HFrameImageList Get() const { return m_list; }
    void Draw(FrameId frame, const Rect2f & rect, u32 cell, FrameLayer layer,
              HGrModel * model = nullptr) const;

private:
    SkinArt m_art;
    UiArtMode m_mode;
    HFrameImageList m_list = nullptr;
};

// The cell of SKIN_CLOSE or SKIN_HINT_CLOSE for the state of a frame's close button.
SkinClose UiArtGetCloseCell(const FrameMsgDraw & draw);
