// benchcontent.h - opens the sandbox's data archive as the default archive.
#pragma once
#include "base/archive/file.h"
#include "base/rtl/prop.h"
#include "engine/model/model.h"
#include <filesystem>
#include <string>

// Keeps the archive and an interactive property context open for as long as the object lives, so a
// benchmark declares it before it touches files, models or properties.
class BenchContent {
public:
    BenchContent() {
        // A benchmark at /opt/a/bench gives C:\opt\a\sandbox.dat.
        std::u16string path = u"C:";
        for (const char c :
             (std::filesystem::read_symlink("/proc/self/exe").parent_path() / "sandbox.dat").string())
            path += c == '/' ? u'\\' : static_cast<char16_t>(c);
        m_archive = FileOpenArchive(
            path.c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE);  // write access: bloated maps are saved
        FileSetDefaultArchive(m_archive);
        PropContextSet(m_context);
    }
    ~BenchContent() {
        // Models go first, while the context and the archive are still set. Each global setting is
        // cleared before its object is destroyed.
        ModelShutdown();
        PropContextSet(nullptr);
        PropContextDestroy(m_context);
        FileSetDefaultArchive(nullptr);
        HandleClose(m_archive);
    }

private:
    HArchive m_archive;
    PropContext * const m_context = PropContextCreate(PROP_CONTEXT_INTERACTIVE);
};
