/*
 * Owns the single UiContext and creates, resets and destroys the district counts and the GmContext
 * along with it. The context must exist before a session is set. Another account first clears the
 * dependents, then starts all three times at the same moment; the same account changes nothing.
 */
#include "qv/ui/uicontext.h"
#include "base/rtl/time.h"
#include "qv/ui/game/view/gmcontext.h"
#include "qv/ui/uidistrictcounts.h"
#include <optional>

static std::optional<UiContext> s_context;

void UiContextCreate() {
    if (!VERIFY(!s_context)) return;
    s_context.emplace();
    DistrictCountsCreate();
    GmContextCreate();
}

void UiContextDestroy() {
    if (!s_context) return;
    GmContextDestroy();
    DistrictCountsDestroy();
    s_context.reset();
}

UiContext * UiContextGet() { return s_context ? &*s_context : nullptr; }

void UiContextSetSession(const NetKey & account) {
    if (!VERIFY(s_context) || s_context->account == account) return;
    DistrictCountsReset();
    GmContextReset();
    const u32 nowMs = TimeGetMs();
    *s_context = {
        .account = account, .playStartMs = nowMs, .lastPlayNoticeMs = nowMs, .lastPlayEndMs = nowMs};
}
