// uibarfill.h - what the game's bars are painted with: fills, arrows, and colours that fade.
//
// An upright bar is painted lying, and its models are turned.
#pragma once
#include "base/archive/filepath.h"
#include "qv/ui/uiart.h"
#include <vector>

class UiModels {  // of a layer, for whoever changes them after they are painted; with handles of its own
public:
    UiModels() = default;
    UiModels(const UiModels &) = delete;
    UiModels & operator=(const UiModels &) = delete;
    ~UiModels() { Clear(); }

    void Clear();
    void Add(HGrModel model);  // takes the handle; null is ignored
    void SetAlpha(f32 opacity) const;
    void SetColor(u32 color) const;
    void Turn() const;

private:
    std::vector<HGrModel> m_models;
};

class UiBarFill {  // the frames of one class share it
public:
    constexpr UiBarFill(const SkinArt & art, const SkinFill & columns) : m_art(art), m_columns(columns) {}

    void Open() { Open(FilePath(m_art.file)); }
    void Open(const char16_t * filename, const struct GrColorAdjustment * shift = nullptr);
    void Close();

    void Draw(FrameId frame, const Rect2f & client, f32 share, FrameLayer layer, UiModels * models) const;

private:
    SkinArt m_art;
    SkinFill m_columns;
    HGrMaterial m_material = nullptr;
};

// Two colours, for a bar that nobody has given a skin yet.
void UiBarDrawPlain(FrameId frame, const Rect2f & client, f32 share, FrameLayer layer, UiModels * models);

f32 UiBarFraction(u32 value, u32 max);  // 0 to 1, also of nonsense

// count: how many, below 0 to the left. They stand on both sides of a text of that width, as many as have room.
void UiBarDrawRates(FrameId frame, const Rect2f & client, const UiArtList & arrows, i32 count, f32 height,
                    f32 textWidth, FrameLayer layer, UiModels * models);

f32 UiSmoothStep(f32 left, f32 whole);  // 0 while all the time is left, 1 when it is over; soft at both ends

class UiFadingColor {
public:
    bool Set(u32 color);        // false: it is that one already
    bool Advance(f32 seconds);  // false: nothing changes
    u32 Now() const;

private:
    static constexpr f32 SECONDS = 0.5f;
    u32 m_from = 0xFFFFFFFF;
    u32 m_to = 0xFFFFFFFF;
    f32 m_left = 0;
};
