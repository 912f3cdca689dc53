// material TEXT OUT - writes a material file (see tools/compile/dx9mattext.h). An OUT that ends in .cpp becomes a
// source that makes the material part of the program (see engine/gr/mat/grmatbuiltin.h).
#include "tools/compile/dx9mattext.h"
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <sstream>

static void WriteSource(std::ostream & out, const std::string & name, const std::vector<u8> & image) {
    out << "#include \"engine/gr/mat/grmatbuiltin.h\"\n\nalignas(16) static const u8 s_data[] = {";
    // The separator comes before each byte: a line break at 0, a comma with a line break at 24, 48
    // and so on. Without the cast, a u8 would be written as a character.
    for (usize i = 0; i < image.size(); ++i) out << (i % 24 ? "," : i ? ",\n" : "\n") << u32{image[i]};
    // The name becomes part of an identifier, so the stem of OUT must consist of characters that
    // C++ allows there.
    out << "};\n\nGR_BUILTIN_MATERIAL(" << name << ");\nconst GrBuiltinMaterial g_material_" << name
        << " = {s_data, sizeof(s_data)};\n";
}

int main(int count, char ** arguments) {
    if (count != 3) {
        std::fputs("usage: material TEXT OUT\n", stderr);
        return 2;
    }
    std::ifstream in(arguments[1]);
    std::ostringstream text;
    text << in.rdbuf();
    const MaterialCompiled material = MaterialCompile(text.str());
    // An unreadable file is compiled as empty text, so the stream's state decides which message is
    // printed.
    if (!in || !material.error.empty()) {
        std::fprintf(stderr, "%s: %s\n", arguments[1], in ? material.error.c_str() : "cannot be read");
        return 1;
    }
    const std::filesystem::path path = arguments[2];
    // Opened only after compiling succeeded, so a faulty text leaves an existing OUT as it was.
    std::ofstream out(path, std::ios::binary);
    if (path.extension() == ".cpp")
        WriteSource(out, path.stem().string(), material.image);
    else
        out.write(reinterpret_cast<const char *>(material.image.data()),
                  static_cast<std::streamsize>(material.image.size()));
    return out.flush() ? 0 : 1;
}
