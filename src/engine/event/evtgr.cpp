// The graphics device of the interactive context. Handlers of its last event still use it.
#include "engine/event/event.h"
#include "engine/gr/core/grdev.h"
#include <utility>

static HGrDevice s_device;

void EvtSetGrDevice(HGrDevice device) {
    if (!VERIFY(device && !s_device)) return;
    if (!GrDeviceValidate(device)) VERIFY(!"Failed to validate Gr device");
    s_device = HandleDuplicate(device);
    EventSetEndHook([] { HandleClose(std::exchange(s_device, nullptr)); });
}
