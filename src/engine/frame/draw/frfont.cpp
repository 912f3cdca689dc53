#include "engine/frame/frameint.h"

static constexpr f32 DEFAULT_HEIGHT = 14;

void FrameFontRegister(const FrameFontDesc &) {}
void FrameFontGet(u32, HGrFont * handle, f32 * height, u32 * fontFlags) {
    if (handle) *handle = nullptr;
    if (height) *height = DEFAULT_HEIGHT;
    if (fontFlags) *fontFlags = 0;
}
f32  FrameFontGetScale() { return 1; }
void FrameFontSetLanguageSet(u32) {}
void FrameFontSetScale(i32) {}
i32  FrameFontGetSizeClass() { return 0; }
void FrameFontFlush() {}

void FrameTextStyleRegister(u32, const FrameTextStyle &) {}
u32  FrameTextStyleFind(const char16_t *) { return FRAME_TEXT_STYLE_DEFAULT; }

const FrameTextStyle & FrameTextStyleGet(u32) {
    static const FrameTextStyle PLAIN;
    return PLAIN;
}
f32 FrameGetFontHeight(FrameId) { return DEFAULT_HEIGHT; }
f32 FrameTextStyleGetFontHeight(u32) { return DEFAULT_HEIGHT; }
