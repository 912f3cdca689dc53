// glyph TYPEFACE HEIGHT FIRST TERM OUT - compiles the font that is built into the program: a source file.
#include "tools/compile/fntcompile.h"
#include <cstdio>
#include <cstdlib>

static bool Write(const char * name, const FontCompileRange & range, const FontCompiled & font) {
    FILE * file = fopen(name, "w");
    if (!file) return false;
    fprintf(file, "#include \"engine/gr/fnt/fntbuiltin.h\"\n\nstatic const u8 s_data[] = {");
    // Starts a new line every 32 bytes. C++ allows the comma after the last one.
    for (u32 i = 0; i < font.data.Count(); ++i) fprintf(file, "%s%u,", i % 32 ? "" : "\n", font.data[i]);
    fprintf(file, "\n};\nconst FontBuiltIn g_fontBuiltIn = {%u, %u, %u, sizeof(s_data), s_data};\n",
            range.first, font.maxWidth, range.cellHeight);
    // Closing writes out the buffered text, so a full disk may show only here.
    return !fclose(file);
}

int main(int count, char ** args) {
    if (count != 6) {
        fprintf(stderr, "usage: glyph TYPEFACE HEIGHT FIRST TERM OUT\n");
        return 2;
    }
    // Base 0 accepts decimal and hexadecimal: "33" and "0x21" are the same character. A leading 0
    // means octal.
    const auto number = [&](int index) { return static_cast<u32>(strtoul(args[index], nullptr, 0)); };
    // TERM is the first character after the range, so 0x21 and 0x7F compile 0x21 to 0x7E.
    const FontCompileRange range = {args[1], number(2), number(3), number(4)};
    FontCompiled font;
    if (!FontCompile(range, &font)) {
        fprintf(stderr, "glyph: cannot read '%s'\n", args[1]);
        return 1;
    }
    if (!Write(args[5], range, font)) {
        fprintf(stderr, "glyph: cannot write '%s'\n", args[5]);
        return 1;
    }
}
