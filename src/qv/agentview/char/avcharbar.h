// avcharbar.h - the health bar above a character's head, and the pointer above the target.
#pragma once
#include "base/rtl/array.h"
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

void AvCharBarStartup();
void AvCharBarShutdown();
void AvCharBarUpdate(f32 seconds);  // animates the pointers

class CAvCharBar {
public:
    ~CAvCharBar();
    void Create(u32 color);
    void SetColor(u32 color);
    void SetFraction(f32 fraction);
    void Draw(const Coord3f & head, TArray<HGrModel> * renderables, bool isSelected = false,
              bool isTarget = false);

private:
    void UpdateVertices();

    HGrDynaset m_vertexSet = nullptr;
    HGrModel m_bar = nullptr;
    HGrModel m_pointer = nullptr;
    f32 m_fraction = 1;
    bool m_isSelected = false;
};
