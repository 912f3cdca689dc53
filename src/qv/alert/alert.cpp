#include "qv/alert/alert.h"
#include "base/os/dialog/osdialog.h"
#include "base/services/url.h"
#include "qv/const/constemb.h"
#include <atomic>
#include <string>

static bool ShowMessageBox(const char * text, u32 urlId, const char * yesLabel, const char * noLabel) {
    char url[URL_CHARS];
    UrlGet(urlId, ArrayLength(url), url);
    return OsConfirmBox(ConstTextEmbGet(CONST_TEXT_PRODUCT), text, yesLabel, noLabel, url[0] ? url : nullptr);
}

void AlertShow(const char * text, u32 urlId) {
    ShowMessageBox(text, urlId, ConstTextEmbGet(CONST_TEXT_OK), nullptr);
}

bool AlertAsk(const char * question, const char * text, u32 urlId) {
    const std::string textAndQuestion = std::string(text) + "\n\n" + question;
    return ShowMessageBox(textAndQuestion.c_str(), urlId, ConstTextEmbGet(CONST_TEXT_YES),
                          ConstTextEmbGet(CONST_TEXT_NO));
}

static std::atomic<bool> s_hasStartupFailed;

void AlertStartupError(const char * reason) {
    OsMessageBox(ConstTextEmbGet(CONST_TEXT_INSTALL_FIRST), reason);
    AlertSetFailed();
}
void AlertSetFailed() { s_hasStartupFailed = true; }
i32 AlertGetExitCode() { return s_hasStartupFailed; }
