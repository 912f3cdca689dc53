// soundscript.h - writes sound scripts from readable text.
//
//     ; Birds, now and then one.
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
// A line is an instruction of engine/sound/sndopcode.h, or a label with a colon, or "file NAME ID", which gives a file
// of the archive a name. What an instruction takes from the stack can stand behind it, the first that it takes first:
// "wait 100" pushes 100, and waits. Numbers are decimal or hexadecimal; a name is a file's number in the script, or
// else the number that the engine makes of it (categories and variables).
#pragma once
#include "host/types.h"
#include <string>
#include <vector>

struct SoundScript {
    std::vector<u8> image;  // a whole file
    std::string error;      // with the line's number; empty: all is well
};

SoundScript SoundScriptCompile(const std::string & text);
