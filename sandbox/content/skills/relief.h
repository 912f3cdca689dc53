// relief.h - gives flat drawings depth: each part of one colour is raised and lit from the upper left.
#pragma once
#include "sandbox/builder/brush.h"

// Paints over what is there. draw: receives a brush of the same size, on a transparent canvas.
void SkillsPaintRelief(const Brush & brush, const std::function<void(const Brush &)> & draw);
