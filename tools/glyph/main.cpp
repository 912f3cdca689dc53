// glyph TYPEFACE HEIGHT FIRST TERM OUT - compiles the font that is built into the program: a source file.
#include "engine/gr/fnt/fntcompile.h"
#include <cstdio>
#include <cstdlib>

static bool Write(const char * name, const FontCompileRange & range, u32 widest, const TArray<u8> & data) {
    FILE * file = fopen(name, "w");
    if (!file) return false;
    fprintf(file, "#include \"engine/gr/fnt/fntbuiltin.h\"\n\nstatic const u8 s_data[] = {");
    for (u32 i = 0; i < data.Count(); ++i) fprintf(file, "%s%u,", i % 32 ? "" : "\n", data[i]);
    fprintf(file, "\n};\nconst FontBuiltIn g_fontBuiltIn = {%u, %u, %u, sizeof(s_data), s_data};\n",
            range.first, widest, range.cellHeight);
    return !fclose(file);
}

int main(int count, char ** args) {
    if (count != 6) {
        fprintf(stderr, "usage: glyph TYPEFACE HEIGHT FIRST TERM OUT\n");
        return 2;
    }
    const auto number = [&](int index) { return static_cast<u32>(strtoul(args[index], nullptr, 0)); };
    const FontCompileRange range = {args[1], number(2), number(3), number(4)};
    TArray<u8>             data;
    u32                    widest = 0;
    if (!FontCompile(range, &data, &widest)) {
        fprintf(stderr, "glyph: cannot read '%s'\n", args[1]);
        return 1;
    }
    if (!Write(args[5], range, widest, data)) {
        fprintf(stderr, "glyph: cannot write '%s'\n", args[5]);
        return 1;
    }
}
