#include "qv/alert/alert.h"
#include "base/os/dialog/osdialog.h"
#include "base/services/url.h"
#include "qv/const/constemb.h"
#include <atomic>
#include <string>

static bool ShowBox(const char * text, u32 urlId, const char * yes, const char * no) {
    char url[URL_CHARS];
    UrlGet(urlId, ArrayLength(url), url);
    return OsConfirmBox(ConstTextEmbGet(CONST_TEXT_PRODUCT), text, yes, no, url[0] ? url : nullptr);
}

void AlertShow(const char * text, u32 urlId) {
    ShowBox(text, urlId, ConstTextEmbGet(CONST_TEXT_OK), nullptr);
}

bool AlertAsk(const char * question, const char * text, u32 urlId) {
    const std::string textAndQuestion = std::string(text) + "\n\n" + question;
    return ShowBox(textAndQuestion.c_str(), urlId, ConstTextEmbGet(CONST_TEXT_YES),
                   ConstTextEmbGet(CONST_TEXT_NO));
}

static std::atomic<bool> s_hasFailed;

void AlertStartupError(const char * reason) {
    OsMessageBox(ConstTextEmbGet(CONST_TEXT_INSTALL_FIRST), reason);
    AlertSetFailed();
}
void AlertSetFailed() { s_hasFailed = true; }
i32 AlertGetExitCode() { return s_hasFailed; }
