// uigraphs.h - performance graphs drawn over the screen: network traffic; for game masters also the ping.
#pragma once
#include "host/types.h"

void UiGraphsToggle();
void UiGraphsClose();
