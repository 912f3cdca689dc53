/*
 * Puts the vendor window's procedure into its slot for GmBindWindows.
 */
#include "qv/ui/game/vendor/vntab.h"
#include "qv/ui/game/view/gmwindows.h"

void VendorBindWindows() { GmBind(GM_SLOT_VENDOR, VendorProc); }
