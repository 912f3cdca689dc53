/*
 * Sets up the game's interface on a private copy of the data archive and draws it in steps that
 * the test controls. UiHarnessContent is the first base class, so the archive is open before
 * FrameHarness is constructed and is closed only after it is destroyed. Settle and Run both update
 * the texts before each frame step.
 */
#include "testlib/uibench.h"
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
    // Two levels above the program: build/tests/name leads to build.
    const auto built = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
    std::filesystem::copy_file(built / "sandbox.dat", m_folder.File("Qv.dat"));
    TrackReads();
    m_archive = FileOpenArchive(Inside(m_folder.File("Qv.dat")).c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE);
    EXPECT_NE(m_archive, nullptr);
    FileSetDefaultArchive(m_archive);
    PrefInit();
}

UiHarnessContent::~UiHarnessContent() {
    // The archive is closed here, before the destructor of m_folder deletes the file.
    FileSetDefaultArchive(nullptr);
    HandleCloseSafe(m_archive);
}

UiHarness::UiHarness(Coord2u screen, TextLanguage language) : FrameHarness(screen, DRAWS), m_screen(screen) {
    constexpr u32 FORMS = 96337;
    TextSetSecurity(CONST_TEXTS, ConstTextGetStringTable());
    // Texts, frames and URLs each have their own language setting, so the three calls belong
    // together.
    TextSetLanguage(language);
    FrameSetLanguage(language);
    UrlSetLanguage(static_cast<i32>(language));
    UiTextRegisterFiles([](u32) {});
    UiTextRegisterFonts();
    UiTextRegisterStyles();
    EXPECT_TRUE(FrameLoadForms(FilePath(FORMS)));
    const FilePath bullet(SKIN_TEXT_BULLET.file);
    CtlTextMlSetBulletArt({bullet, {16, 16}, {0, 0}, {16, 16}, {0, 3}});
    UiArtList icons(SKIN_MESSAGE);
    icons.Open();
    DlgMsgSetImageList(icons.Get());
    icons.Close();
}

UiHarness::~UiHarness() { CtlTextMlSetBulletArt({}); }

// What is read in the background is drawn when it is there: the picture comes to rest.
void UiHarness::Settle() {
    constexpr u32 ROUNDS_AT_REST = 8;
    std::vector<u32> before, now(usize{m_screen.x} * m_screen.y);
    u32 atRest = 0;
    EXPECT_TRUE(TestUntil([&] {
        TextUpdate(1);
        Step(1);
        GrDeviceCaptureFrame(nullptr, GR_FORMAT_ARGB8888, m_screen, now.data());
        // The first comparison fails because before is empty, so at least 9 frames are captured. A
        // single changed pixel restarts the count.
        atRest = now == before ? atRest + 1 : 0;
        before = now;
        return atRest == ROUNDS_AT_REST;
    }));
}

void UiHarness::Run(u32 milliseconds) {
    constexpr u32 STEP = 16;
    // Rounds up to whole steps: 100 ms take 7 steps, which are 112 ms.
    for (u32 passed = 0; passed < milliseconds; passed += STEP) {
        TextUpdate(STEP);
        Step(STEP);
    }
}
