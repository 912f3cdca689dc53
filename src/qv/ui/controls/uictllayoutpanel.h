// uictllayoutpanel.h - base class of a window whose layout is a CtlLayout (ctllayout.h), which also determines its
// size.
//
// The window fills m_layout once, after it has created its children.
#pragma once
#include "engine/controls/ctllayout.h"
#include "qv/ui/controls/uictlinstance.h"

template <class Base>  // derived from UiCtlInstance
class UiCtlLayoutPanelOn : public Base {
protected:
    void OnSize(const FrameMsgSize & msg) override { m_layout.Apply(Base::Id(), msg.size); }
    void OnMeasure(FrameMsgMeasure & msg) override { m_layout.Measure(Base::Id(), &msg); }

    CtlLayout m_layout;
};
using UiCtlLayoutPanel = UiCtlLayoutPanelOn<UiCtlInstance>;
