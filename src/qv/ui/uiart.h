// uiart.h - draws the pictures of the interface into frames, stretched as their rows in constskin.h say.
//
//     UiArtDraw(msg.frame, draw.outer, SKIN_TIP, FRAME_LAYER_BACKGROUND_2);
//
// Cells lie in image lists, which the frames of one class share:
//
//     static UiArtList s_close(SKIN_CLOSE);
//     ... s_close.Open() in FrameMsgClassInit, s_close.Close() in FrameMsgClassShutdown
//     s_close.Draw(msg.frame, rect, SKIN_CLOSE_HOVERED, FRAME_LAYER_BACKGROUND_3);
#pragma once
#include "engine/frame/frame.h"
#include "qv/const/constskin.h"

enum UiArtMode : u8 {
    UI_ART_BLEND,
    UI_ART_COLORED,   // the same, times the model's colour
    UI_ART_ADD,       // light
    UI_ART_MODULATE,  // what lies below, times twice the picture
};

// What has cells is drawn by UiArtList. model: the caller's own handle, which he closes.
void UiArtDraw(FrameId frame, const Rect2f & rect, const SkinArt & art, FrameLayer layer,
               UiArtMode mode = UI_ART_BLEND, HGrModel * model = nullptr);
// A part of a picture, from its top left corner.
void UiArtDrawPart(FrameId frame, const Rect2f & rect, const SkinArt & art, const FrameArtRegion & part,
                   FrameLayer layer, HGrModel * model = nullptr);

// The border of what is chosen or under the pointer, a little around the rectangle; nothing for neither.
void UiArtDrawHighlight(FrameId frame, const Rect2f & rect, FrameLayer layer, bool isSelected, bool isHovered,
                        HGrModel * model = nullptr);

void UiArtDrawBottomBar(FrameId frame, f32 width, FrameLayer layer);        // along the lower edge, 64 high
void UiArtDrawGlow(FrameId frame, const Coord2f & size, FrameLayer layer);  // falls from the upper edge

// A rectangle from {0, 0}, with `count` parts of textures; the caller closes it.
HGrGeoset UiGeosetBuildQuad(const Coord2f & size, u32 count, const FrameUvRect * texels);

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

// Which cell of SKIN_CLOSE, or of a hint's, shows what the player does with a frame's close box.
SkinClose UiArtCloseCell(const FrameMsgDraw & draw);
