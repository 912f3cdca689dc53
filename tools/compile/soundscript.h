// soundscript.h - compiles sound scripts from text.
//
//     ; Plays one of two bird calls every 4 to 12 seconds.
//     file bird1 3900201
//     file bird2 3900202
//     again:
//         random 0 1
//         category birds
//         volume 40
//         play
//         random 4000 12000
//         wait
//         jump again
//
// A line is an instruction of engine/sound/sndopcode.h, a label with a colon, or "file NAME ID", which names a file of the
// archive. Operands may follow the instruction, in the order in which it pops them: "wait 100" pushes 100 and waits. Numbers are
// decimal or hexadecimal. A name means a file's index in the script, or the id of a category or variable, which is the name's hash.
#pragma once
#include "host/types.h"
#include <string>
#include <vector>

struct SoundScript {
    std::vector<u8> image;  // the complete file
    std::string error;      // begins with the line number; empty: none
};

SoundScript SoundScriptCompile(const std::string & text);
