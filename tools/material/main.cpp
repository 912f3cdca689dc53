// material TEXT OUT - writes a material file (see tools/compile/dx9mattext.h).
#include "tools/compile/dx9mattext.h"
#include <cstdio>
#include <fstream>
#include <sstream>

int main(int count, char ** arguments) {
    if (count != 3) {
        std::fputs("usage: material TEXT OUT\n", stderr);
        return 2;
    }
    std::ifstream      in(arguments[1]);
    std::ostringstream text;
    text << in.rdbuf();
    const MaterialText material = MaterialCompile(text.str());
    if (!in || !material.error.empty()) {
        std::fprintf(stderr, "%s: %s\n", arguments[1], in ? material.error.c_str() : "cannot be read");
        return 1;
    }
    std::ofstream out(arguments[2], std::ios::binary);
    out.write(reinterpret_cast<const char *>(material.image.data()),
              static_cast<std::streamsize>(material.image.size()));
    return out.flush() ? 0 : 1;
}
