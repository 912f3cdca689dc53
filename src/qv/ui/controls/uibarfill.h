// uibarfill.h - parts of the game's bars: fills, arrows for rates, and colours that fade.
//
// A vertical bar is drawn horizontally, and its models are then rotated.
#pragma once
#include "base/archive/filepath.h"
#include "qv/ui/uiart.h"
#include <vector>

class UiModels {  // the models of a drawn layer, to change them later; owns the handles
public:
    UiModels() = default;
    UiModels(const UiModels &) = delete;
    UiModels & operator=(const UiModels &) = delete;
    ~UiModels() { Clear(); }

    void Clear();
    void Add(HGrModel model);  // takes over the handle; null is ignored
    void SetAlpha(f32 opacity) const;
    void SetColor(u32 color) const;
    void RotateToVertical() const;

private:
    std::vector<HGrModel> m_models;
};

class UiBarFill {  // shared by all frames of a class
public:
    constexpr UiBarFill(const SkinArt & art, const SkinFill & columns) : m_art(art), m_transition(columns) {}

    void Open() { Open(FilePath(m_art.file)); }
    void Open(const char16_t * filename, const struct GrColorAdjustment * adjustment = nullptr);
    void Close();

    void Draw(FrameId frame, const Rect2f & client, f32 fraction, FrameLayer layer, UiModels * models) const;

private:
    SkinArt m_art;
    SkinFill m_transition;  // columns of the image that contain the end of the fill
    HGrMaterial m_material = nullptr;
};

// Two plain colours, for a bar without a skin.
void UiBarDrawPlain(FrameId frame, const Rect2f & client, f32 fraction, FrameLayer layer, UiModels * models);

f32 UiBarFraction(u32 value, u32 max);  // 0 to 1, whatever the values are

// Draws `rate` arrows beside the bar's text: to its right, or to its left if `rate` is negative; only as many as fit.
void UiBarDrawRateArrows(FrameId frame, const Rect2f & client, const UiArtList & arrows, i32 rate,
                         f32 arrowHeight, f32 textWidth, FrameLayer layer, UiModels * models);

// Progress of an animation from 0 to 1, which eases in and out.
f32 UiSmoothStep(f32 remainingSeconds, f32 totalSeconds);

class UiFadingColor {
public:
    bool FadeTo(u32 color);     // starts to fade to this colour; returns whether it differs from the last one
    bool Advance(f32 seconds);  // returns whether the colour has changed
    u32 GetCurrent() const;

private:
    static constexpr f32 FADE_SECONDS = 0.5f;
    u32 m_startColor = 0xFFFFFFFF;
    u32 m_targetColor = 0xFFFFFFFF;
    f32 m_remainingSeconds = 0;
};
