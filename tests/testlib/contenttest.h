// contenttest.h - fixture for tests that render models of the sandbox's data archive.
#pragma once
#include "base/archive/file.h"
#include "testlib/modelrendertest.h"
#include "testlib/path.h"
#include "testlib/reads.h"
#include <filesystem>

class ContentTest : public ModelRenderTest {
protected:
    using ModelRenderTest::ModelRenderTest;

    void SetUp() override {
        const auto buildFolder = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
        // The archive is opened for writing too, so each test gets its own copy and the built one
        // stays as it was.
        std::filesystem::copy_file(buildFolder / "sandbox.dat", m_folder.File("Qv.dat"));
        TrackReads();
        m_archive =
            FileOpenArchive(ToProgramPath(m_folder.File("Qv.dat")).c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE);
        ASSERT_NE(m_archive, nullptr);
        FileSetDefaultArchive(m_archive);
        // The base class sets up after the archive has become the default, and TearDown undoes
        // these steps in reverse.
        ModelRenderTest::SetUp();
        ModelSuppressAsyncLoad(true);
    }
    void TearDown() override {
        ModelSuppressAsyncLoad(false);
        ModelRenderTest::TearDown();
        FileSetDefaultArchive(nullptr);
        // GoogleTest calls TearDown even after a failed assertion in SetUp, so the handle may
        // still be null here.
        HandleCloseSafe(m_archive);
    }

    static std::u16string ToPath(u32 fileId) {
        char16_t path[FILE_ID_MAX_PATH];
        FileIdToPath(fileId, path);
        return path;
    }

    TestFolder m_folder;

private:
    HArchive m_archive = nullptr;
};
