/*
 * Creates Direct3D objects through a registered procedure; null without one.
 */
#include "host/device.h"

static Direct3DCreateProc s_create;

void Direct3DSetCreate(Direct3DCreateProc proc) { s_create = proc; }

IDirect3D9 * Direct3DCreate9(u32 sdkVersion) { return s_create ? s_create(sdkVersion) : nullptr; }
