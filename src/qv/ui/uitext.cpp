#include "qv/ui/uitext.h"
#include "base/archive/file.h"
#include "engine/frame/frame.h"
#include "qv/const/consttext.h"
#include "qv/ui/uiart.h"

void UiTextRegisterFonts() {
    FrameCharRange ranges[CONST_FONT_SLOTS];
    for (u32 slot = 0; slot < CONST_FONT_SLOTS; ++slot)
        ranges[slot] = {ConstFontRanges()[slot].first, ConstFontRanges()[slot].last};
    for (u32 i = 0; i < CONST_FONTS * CONST_FONT_SCALES * CONST_FONT_SETS; ++i) {
        const ConstFont & font = *ConstFontGet(i);
        char16_t paths[CONST_FONT_SLOTS][FILE_ID_MAX_PATH];
        const char16_t * filenames[CONST_FONT_SLOTS] = {};
        for (u32 slot = 0; slot < CONST_FONT_SLOTS; ++slot) {
            if (!font.files[slot]) continue;
            FileIdToPath(font.files[slot], paths[slot]);
            filenames[slot] = paths[slot];
        }
        FrameFontRegister(
            {font.set, font.scale, font.font, font.flags, font.cell, CONST_FONT_SLOTS, filenames, ranges});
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
