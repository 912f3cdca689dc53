/*
 * Gives tests a frame harness with real skin, fonts and texts, read from a temporary copy of the
 * built archive. The base class UiHarnessContent makes that copy the default archive before the
 * frame system starts, and the constructor of UiHarness then registers the content. Tests advance
 * time themselves, either until the image is stable or by a given duration.
 */
#include "testlib/uiharness.h"
#include "base/archive/file.h"
#include "base/archive/filepath.h"
#include "base/services/url.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/controls/view/dlgmsg.h"
#include "engine/gr/core/grdev.h"
#include "qv/const/consttext.h"
#include "qv/pref/prapi.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitext.h"
#include "testlib/path.h"
#include "testlib/reads.h"
#include <filesystem>

UiHarnessContent::UiHarnessContent() {
    const auto buildFolder = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
    // The archive is opened for writing, so each test works on its own copy and leaves the one in
    // the build folder unchanged.
    std::filesystem::copy_file(buildFolder / "sandbox.dat", m_folder.File("Qv.dat"));
    TrackReads();
    m_archive =
        FileOpenArchive(ToProgramPath(m_folder.File("Qv.dat")).c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE);
    EXPECT_NE(m_archive, nullptr);
    FileSetDefaultArchive(m_archive);
    PrefInit();
}

UiHarnessContent::~UiHarnessContent() {
    // The default is cleared first, so that it does not refer to a closed archive.
    FileSetDefaultArchive(nullptr);
    HandleCloseSafe(m_archive);
}

UiHarness::UiHarness(Coord2u screen, TextLanguage language) : FrameHarness(screen, DRAWS), m_screen(screen) {
    constexpr u32 FORMS_FILE = 96337;
    TextSetSecurity(CONST_TEXTS, ConstTextGetStringTable());
    TextSetLanguage(language);
    FrameSetLanguage(language);
    UrlSetLanguage(static_cast<i32>(language));
    UiTextRegisterFiles([](u32) {});
    UiTextRegisterFonts();
    UiTextRegisterStyles();
    EXPECT_TRUE(FrameLoadForms(FilePath(FORMS_FILE)));
    const FilePath bullet(SKIN_TEXT_BULLET.file);
    CtlTextMlSetBulletArt({bullet, {16, 16}, {0, 0}, {16, 16}, {0, 3}});
    UiArtList icons(SKIN_MESSAGE);
    icons.Open();
    DlgMsgSetImageList(icons.Get());
    icons.Close();
}

// The bullet art is global state. It is reset before the base classes shut down the frames and
// close the archive.
UiHarness::~UiHarness() { CtlTextMlSetBulletArt({}); }

// Content that loads asynchronously changes the frame when it arrives.
void UiHarness::WaitUntilStill() {
    constexpr u32 MIN_EQUAL_FRAMES = 8;
    // The size is computed in usize, as one ARGB word per pixel. An empty previous makes the first
    // frame count as changed.
    std::vector<u32> previous, current(usize{m_screen.x} * m_screen.y);
    u32 equalFrames = 0;
    EXPECT_TRUE(TestUntil([&] {
        TextUpdate(1);
        Step(1);
        GrDeviceCaptureFrame(nullptr, GR_FORMAT_ARGB8888, m_screen, current.data());
        equalFrames = current == previous ? equalFrames + 1 : 0;
        previous = current;
        // The count grows by one per poll and polling ends on true, so the test for equality
        // cannot skip the limit.
        return equalFrames == MIN_EQUAL_FRAMES;
    }));
}

void UiHarness::Advance(u32 milliseconds) {
    constexpr u32 STEP_MS = 16;
    // The last step is not shortened: 20 ms run two steps, 32 ms in total.
    for (u32 elapsedMs = 0; elapsedMs < milliseconds; elapsedMs += STEP_MS) {
        TextUpdate(STEP_MS);
        Step(STEP_MS);
    }
}
