// uigraphs.h - graphs of the connection over the picture: bytes, and for game masters more.
#pragma once
#include "host/types.h"

void UiGraphsToggle();
void UiGraphsClose();
