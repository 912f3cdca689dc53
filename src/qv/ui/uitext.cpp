#include "qv/ui/uitext.h"
#include "base/archive/file.h"
#include "engine/frame/frame.h"
#include "engine/gr/core/grdev.h"
#include "qv/const/consttext.h"
#include "qv/pref/prapi.h"
#include "qv/ui/uiart.h"
#include <algorithm>

void UiTextRegisterFonts() {
    FrameCharRange ranges[CONST_FONT_RANGES];
    for (u32 rangeIndex = 0; rangeIndex < CONST_FONT_RANGES; ++rangeIndex)
        ranges[rangeIndex] = {ConstFontRanges()[rangeIndex].first, ConstFontRanges()[rangeIndex].last};
    for (u32 i = 0; i < CONST_FONTS * CONST_FONT_SCALES * CONST_FONT_SETS; ++i) {
        const ConstFont & font = *ConstFontGet(i);
        char16_t paths[CONST_FONT_RANGES][FILE_ID_MAX_PATH];
        const char16_t * filenames[CONST_FONT_RANGES] = {};
        for (u32 rangeIndex = 0; rangeIndex < CONST_FONT_RANGES; ++rangeIndex) {
            if (rangeIndex >= CONST_FONT_OWN_RANGES)
                ranges[rangeIndex].lineHeight = std::min(font.cell.y, CONST_FONT_SHARED_HEIGHT);
            FileIdToPath(font.files[rangeIndex], paths[rangeIndex]);
            filenames[rangeIndex] = paths[rangeIndex];
        }
        FrameFontRegister(
            {font.set, font.scale, font.font, font.flags, font.cell, CONST_FONT_RANGES, filenames, ranges});
    }
}

void UiTextRegisterStyles() {
    for (u32 i = 0; i < CONST_STYLES; ++i) {
        const ConstTextStyle & style = *ConstTextStyleGet(i);
        const u32 color = 0xFF000000 | static_cast<u32>(style.red << 16 | style.green << 8 | style.blue);
        FrameTextStyleRegister(i, {style.font, style.flags, color, style.tag});
    }
}

void UiTextRegisterFiles(TextDownloadProc download) {
    TextSetDownloadFunc(download, CONST_TEXTS_PER_FILE);
    for (u32 language = 0; language < CONST_LANGUAGES; ++language)
        if (const u32 * files = ConstTextFileIds(language); files[0])
            TextSetLanguageFiles(static_cast<TextLanguage>(language), CONST_TEXT_FILES, files);
}

// --- text size ----------------------------------------------------------------------------------------

// Narrow screens count as lower ones, because larger windows do not fit.
static u32 GetUsableHeight() {
    return std::min(GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CY),
                    GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CX) * 3 / 4);
}

static constexpr u32 BODY_FONT = 0, SMALLEST_SCALE = 0;

static u32 GetScreenFontScale() {
    constexpr u32 HEIGHT_AT_SMALLEST_SCALE = 1200;
    u32 scale = 0;
    // Leaves larger scales for the text size that the player chooses.
    while (scale + CONST_FONT_SIZE_OPTIONS < CONST_FONT_SCALES &&
           ConstFontHeight(BODY_FONT, scale + 1) * HEIGHT_AT_SMALLEST_SCALE <=
               ConstFontHeight(BODY_FONT, SMALLEST_SCALE) * GetUsableHeight())
        ++scale;
    return scale;
}

bool UiTextHasSizeChoice() {
    constexpr u32 SMALL_WIDTH = 800, SMALL_HEIGHT = 600;
    return GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CX) > SMALL_WIDTH &&
           GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CY) > SMALL_HEIGHT;
}

static bool IsScreenTooSmall() {
    constexpr Coord2f MIN_SIZE = {792, 536};  // the largest windows need that much
    const auto getSize = [](GrMetric side) {
        return static_cast<f32>(GrDeviceGetMetric(GR_DEFAULT_DEVICE, side)) * FrameGetPixelSize();
    };
    return getSize(GR_METRIC_CX) < MIN_SIZE.x || getSize(GR_METRIC_CY) < MIN_SIZE.y;
}

void UiTextFitScreen() {
    constexpr i32 SMALLEST_SIZE = -1;
    i32 size = UiTextHasSizeChoice()
                   ? PrefGetEnum(PREF_ENUM_UI_SCALE) + static_cast<i32>(GetScreenFontScale())
                   : SMALLEST_SIZE;
    if (size != FrameGetTextSize()) FrameSetTextSize(size);
    while (size > 0 && IsScreenTooSmall()) FrameSetTextSize(--size);
}

f32 UiTextGetScreenScale() {
    return static_cast<f32>(ConstFontHeight(BODY_FONT, GetScreenFontScale())) /
           static_cast<f32>(ConstFontHeight(BODY_FONT, SMALLEST_SCALE));
}
