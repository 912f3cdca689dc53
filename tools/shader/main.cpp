// shader TEXT OUT - writes the token stream of a program (see tools/compile/shadertext.h).
#include "tools/compile/shadertext.h"
#include <cstdio>
#include <fstream>
#include <sstream>

int main(int count, char ** arguments) {
    if (count != 3) {
        std::fputs("usage: shader TEXT OUT\n", stderr);
        return 2;
    }
    std::ifstream in(arguments[1]);
    std::ostringstream text;
    text << in.rdbuf();
    const ShaderAssembled shader = ShaderAssemble(text.str().c_str());
    // The stream is tested first, because an unreadable file reaches the assembler as empty text
    // and its error would mislead.
    if (!in || !shader.error.empty()) {
        std::fprintf(stderr, "%s: %s\n", arguments[1], in ? shader.error.c_str() : "cannot be read");
        return 1;
    }
    std::ofstream out(arguments[2], std::ios::binary);
    // Tokens are written in the machine's byte order; three of them make 12 bytes.
    out.write(reinterpret_cast<const char *>(shader.tokens.data()),
              static_cast<std::streamsize>(shader.tokens.size() * sizeof(u32)));
    // Also false if the file could not be opened or written.
    return out.flush() ? 0 : 1;
}
