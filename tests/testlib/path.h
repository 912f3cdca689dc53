// path.h - a test's files as the program names them.
#pragma once
#include "host/system/file.h"
#include "testlib/test.h"

inline std::u16string Inside(const std::string & systemPath) {
    char16_t path[HOST_PATH_CHARS] = {};
    EXPECT_NE(HostPathFromSystem(path, HOST_PATH_CHARS, systemPath.c_str()), 0u) << systemPath;
    return path;
}
