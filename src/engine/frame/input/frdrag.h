// frdrag.h - drags that only take something away from where it is: a skill off its bar, a thing out of a trade.
//
// Windows keep what is dragged from all that lies behind them, or a sword would lie on the ground there. What is only
// taken away goes past them.
#pragma once

void FrameDragIgnoreWindows();  // of the drag that has just begun
