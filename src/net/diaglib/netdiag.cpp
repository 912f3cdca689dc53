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
        constexpr i16 WIDTH = 330, MARGIN = 10, ROW = 13, NAMES = 90, LINE = 10, BUTTON = 14;
        constexpr i16 BUTTONS_Y = MARGIN + DIAG_STEPS * ROW + MARGIN / 2;
        std::vector<DialogControl> controls;
        for (u32 step = 0; step < DIAG_STEPS; ++step) {
            const i16 y = static_cast<i16>(MARGIN + static_cast<i16>(step) * ROW);
            controls.push_back({Name(step), DIALOG_LABEL, 0, MARGIN, y, NAMES, LINE});
            controls.push_back(
                {Result(step), DIALOG_LABEL, 0, MARGIN + NAMES, y, WIDTH - NAMES - 2 * MARGIN, LINE});
        }
        controls.push_back({DIALOG_OK, DIALOG_BUTTON, 0, WIDTH - MARGIN - 135, BUTTONS_Y, 75, BUTTON});
        controls.push_back({DIALOG_CANCEL, DIALOG_BUTTON, 0, WIDTH - MARGIN - 55, BUTTONS_Y, 55, BUTTON});
        Create("Network Diagnostics", {WIDTH, BUTTONS_Y + BUTTON + MARGIN}, controls.data(),
               static_cast<u32>(controls.size()));
        for (u32 step = 0; step < DIAG_STEPS; ++step)
            SetText(Name(step), DiagGetName(static_cast<DiagStep>(step)));
        SetText(DIALOG_OK, "&Show the report");
        SetText(DIALOG_CANCEL, "Close");
        Enable(DIALOG_OK, false);
    }

private:
    static u16 Name(u32 step) { return static_cast<u16>(100 + step); }
    static u16 Result(u32 step) { return static_cast<u16>(200 + step); }

    void OnTick() override {
        for (u32 step = 0; step < DIAG_STEPS; ++step) {
            const DiagResult result = m_diagnosis->Get(static_cast<DiagStep>(step));
            if (result.text == m_shown[step]) continue;
            m_shown[step] = result.text;
            SetText(Result(step), ((result.state == DiagState::GOOD  ? "\u2713  "
                                    : result.state == DiagState::BAD ? "\u2717  "
                                                                     : "") +
                                   result.text)
                                      .c_str());
        }
        if (m_isDone || !m_diagnosis->IsDone()) return;
        m_isDone = true;
        Enable(DIALOG_OK, true);
        Focus(DIALOG_OK);
    }
    void OnCommand(u32 id) override { End(id == DIALOG_OK); }

    Diagnosis * const m_diagnosis;
    std::string m_shown[DIAG_STEPS];
    bool m_isDone = false;
};

}  // namespace

const char16_t * NetDiagGetLogName() { return u"NetworkDiag.log"; }

void NetDiagRun(const char16_t * logPath, const char16_t * authServer) {
    Diagnosis diagnosis(authServer);
    bool wantsReport = false;
    if (HostScreenExists())
        wantsReport = CDiagWindow(&diagnosis).Run();
    else
        while (!diagnosis.IsDone()) HostSleep(10);
    const std::string report = diagnosis.GetReport();
    const HostFileOwner file = HostFileOpen(logPath, HOST_FILE_WRITE | HOST_FILE_CREATE | HOST_FILE_TRUNCATE);
    if (!file || !HostFileWrite(file, 0, report.data(), report.size()))
        LogMsg(LOG_ERROR, "The network's report cannot be written");
    else if (wantsReport)
        UrlOpenOwnFile(logPath);
}
