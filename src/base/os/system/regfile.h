// regfile.h - the file format of a registry root.
//
//     [Software\Maker\Program]
//     "Path"="C:\\games\\program.exe"
//     "Territory"=3
//
// Quotes, backslashes and line breaks in strings are escaped with a backslash. Invalid lines are ignored, so that a
// damaged file loses only those.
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
    std::vector<RegFileKey> keys;  // in the order in which they were created
};

RegFile RegFileParse(const char * text, usize bytes);
std::string RegFileFormat(const RegFile & file);
