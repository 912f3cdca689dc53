#include "qv/ui/char/uichsummary.h"

bool UiCharSummaryRead(u32, const void *, UiCharSummary *) { return false; }
u32  UiCharSummaryWrite(const UiCharSummary &, u8 (&)[SUMMARY_BYTES]) { return 0; }
bool UiCharSummaryUpdate(UiCharSummary *, const UiCharSummary &, bool) { return false; }
