// frdrag.h - drags that only take something away from where it is: a skill off its bar, a thing out of a trade.
//
// Windows keep what is dragged from all that lies behind them, or a sword would lie on the ground there. What is only
// taken away goes past them.
//
// The right button calls off what the left one drags. What hangs at the pointer without a button is put away by it only where
// that is asked for, as for a tool that is to be used on something: for a place in the world one looks round by it.
#pragma once

// Both of the drag that has just begun.
void FrameDragPassWindows();
void FrameDragEndByRight();
