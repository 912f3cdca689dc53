// filepath.h - a file id as a temporary path argument: ModelLoad(FilePath(id), ...).
#pragma once
#include "base/archive/file.h"

class FilePath {
public:
    explicit FilePath(u32 fileId) { FileIdToPath(fileId, m_path); }
    operator const char16_t *() const { return m_path; }

private:
    char16_t m_path[FILE_ID_MAX_PATH];
};
