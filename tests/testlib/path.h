// path.h - converts a system path to the form that the program uses (C:\folder\file).
#pragma once
#include "host/system/file.h"
#include "testlib/test.h"

inline std::u16string ToProgramPath(const std::string & systemPath) {
    char16_t path[HOST_PATH_CHARS] = {};
    EXPECT_NE(HostPathFromSystem(path, HOST_PATH_CHARS, systemPath.c_str()), 0u) << systemPath;
    return path;
}
