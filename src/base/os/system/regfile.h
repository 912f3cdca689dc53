// regfile.h - the file behind one root of the registry.
//
//     [Software\Maker\Program]
//     "Path"="C:\\games\\program.exe"
//     "Territory"=3
//
// A backslash marks quotes, backslashes and line ends inside the quotes. Lines of another form are left out
// when the file is read, so that a damaged one loses no more than them.
#pragma once
#include "host/types.h"
#include <string>
#include <vector>

struct RegFileValue {
    std::u16string name;
    std::u16string text;
    u32 number;
    bool isNumber;
};

struct RegFileKey {
    std::u16string path;
    std::vector<RegFileValue> values;
};

struct RegFile {
    std::vector<RegFileKey> keys;  // in the order they were made
};

RegFile RegFileParse(const char * text, usize bytes);
std::string RegFileWrite(const RegFile & file);
