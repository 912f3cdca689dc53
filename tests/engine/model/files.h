// files.h - an archive in memory that holds a test's model files.
#pragma once
#include "base/archive/file.h"
#include "base/rtl/prop.h"
#include "engine/model/model.h"
#include "figure.h"
#include "testlib/memops.h"

// Gives tests an archive on a disk in memory and makes it the default, so that files can be
// written and opened by id. ModelTest adds the property context that models need and takes both
// down again.
class ModelFiles {
public:
    ModelFiles() : m_archive(FileOpenArchive(u"C:\\Test.dat", FILE_OPEN_READ | FILE_OPEN_WRITE)) {
        FileSetDefaultArchive(m_archive);
    }
    ~ModelFiles() {
        FileSetDefaultArchive(nullptr);
        HandleClose(m_archive);
        disk.Run();
    }

    static std::u16string ToPath(u32 fileId) {
        char16_t path[FILE_ID_MAX_PATH];
        FileIdToPath(fileId, path);
        return path;
    }
    static void Write(u32 fileId, const TArray<u8> & bytes) {
        const HFile file = FileOpenId(fileId, FILE_OPEN_WRITE);
        ASSERT_TRUE(file && FileWrite(file, bytes.Data(), bytes.Count()));
        HandleClose(file);
    }

    // Must stay above m_archive: members are built in this order, and the archive is opened on
    // this disk.
    MemOps disk;

private:
    HArchive m_archive;
};

class ModelTest : public testing::Test {  // works without a graphics device
protected:
    ModelTest() { PropContextSet(m_context); }
    ~ModelTest() override {
        // Runs while the context is still set and the archive, a member, is still open.
        ModelShutdown();
        PropContextSet(nullptr);
        PropContextDestroy(m_context);
    }

    ModelFiles files;

private:
    PropContext * m_context = PropContextCreate(PROP_CONTEXT_INTERACTIVE);
};
