#include "net/diaglib/netdiag.h"
#include "base/os/dialog/osdialog.h"
#include "base/rtl/log.h"
#include "base/rtl/owner.h"
#include "base/services/url.h"
#include "host/system/file.h"
#include "net/diaglib/diagnosis.h"

namespace {

class CDiagWindow final : public OsDialog {
public:
    explicit CDiagWindow(Diagnosis * diagnosis) : m_diagnosis(diagnosis) {
        constexpr i16 WIDTH = 330, MARGIN = 10, ROW_HEIGHT = 13, NAME_WIDTH = 90, LINE_HEIGHT = 10,
                      REPORT_WIDTH = 75, CLOSE_WIDTH = 55, BUTTON_GAP = 5, BUTTON_HEIGHT = 14;
        constexpr i16 BUTTONS_Y = MARGIN + DIAG_STEPS * ROW_HEIGHT + MARGIN / 2;
        constexpr u8 NO_FLAGS = 0;
        std::vector<DialogControl> controls;
        for (u32 step = 0; step < DIAG_STEPS; ++step) {
            const i16 y = static_cast<i16>(MARGIN + static_cast<i16>(step) * ROW_HEIGHT);
            controls.push_back({GetNameId(step), DIALOG_LABEL, NO_FLAGS, MARGIN, y, NAME_WIDTH, LINE_HEIGHT});
            controls.push_back({GetResultId(step), DIALOG_LABEL, NO_FLAGS, MARGIN + NAME_WIDTH, y,
                                WIDTH - NAME_WIDTH - 2 * MARGIN, LINE_HEIGHT});
        }
        controls.push_back({DIALOG_OK, DIALOG_BUTTON, NO_FLAGS,
                            WIDTH - MARGIN - CLOSE_WIDTH - BUTTON_GAP - REPORT_WIDTH, BUTTONS_Y, REPORT_WIDTH,
                            BUTTON_HEIGHT});
        controls.push_back({DIALOG_CANCEL, DIALOG_BUTTON, NO_FLAGS, WIDTH - MARGIN - CLOSE_WIDTH, BUTTONS_Y,
                            CLOSE_WIDTH, BUTTON_HEIGHT});
        Create("Network Diagnostics", {WIDTH, BUTTONS_Y + BUTTON_HEIGHT + MARGIN}, controls.data(),
               static_cast<u32>(controls.size()));
        for (u32 step = 0; step < DIAG_STEPS; ++step)
            SetText(GetNameId(step), DiagGetName(static_cast<DiagStep>(step)));
        SetText(DIALOG_OK, "&Show report");
        SetText(DIALOG_CANCEL, "Close");
        SetEnabled(DIALOG_OK, false);
    }

private:
    static u16 GetNameId(u32 step) { return static_cast<u16>(100 + step); }
    static u16 GetResultId(u32 step) { return static_cast<u16>(200 + step); }

    void OnTick() override {
        for (u32 step = 0; step < DIAG_STEPS; ++step) {
            const DiagResult result = m_diagnosis->GetResult(static_cast<DiagStep>(step));
            if (result.text == m_shownTexts[step]) continue;
            m_shownTexts[step] = result.text;
            SetText(GetResultId(step), ((result.state == DiagState::PASSED   ? "\u2713  "
                                         : result.state == DiagState::FAILED ? "\u2717  "
                                                                             : "") +
                                        result.text)
                                           .c_str());
        }
        if (m_isDone || !m_diagnosis->IsDone()) return;
        m_isDone = true;
        SetEnabled(DIALOG_OK, true);
        FocusControl(DIALOG_OK);
    }
    void OnCommand(u32 id) override { End(id == DIALOG_OK); }

    Diagnosis * const m_diagnosis;
    std::string m_shownTexts[DIAG_STEPS];
    bool m_isDone = false;
};

}  // namespace

const char16_t * NetDiagGetLogName() { return u"NetworkDiag.log"; }

void NetDiagRun(const char16_t * logPath, const char16_t * authServer) {
    Diagnosis diagnosis(authServer);
    bool isReportRequested = false;
    if (HostScreenExists())
        isReportRequested = CDiagWindow(&diagnosis).Run();
    else
        while (!diagnosis.IsDone()) HostSleep(10);
    const std::string report = diagnosis.GetReport();
    const HostFileOwner file = HostFileOpen(logPath, HOST_FILE_WRITE | HOST_FILE_CREATE | HOST_FILE_TRUNCATE);
    if (!file || !HostFileWrite(file, HOST_FILE_START, report.data(), report.size()))
        LogMsg(LOG_ERROR, "The network diagnostics report cannot be written");
    else if (isReportRequested)
        UrlOpenOwnFile(logPath);
}
