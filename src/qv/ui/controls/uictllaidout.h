// uictllaidout.h - a window whose children lie as a CtlLayout (ctllayout.h) says, from which it has its own size too.
//
// It describes m_layout once, when the children are there.
#pragma once
#include "engine/controls/ctllayout.h"
#include "qv/ui/controls/uictlinstance.h"

template <class Base>  // a UiCtlInstance
class UiCtlLayoutPanelOn : public Base {
protected:
    void OnSize(const FrameMsgSize & msg) override { m_layout.Apply(Base::Id(), msg.size); }
    void OnMeasure(FrameMsgMeasure & msg) override { m_layout.Measure(Base::Id(), &msg); }

    CtlLayout m_layout;
};
using UiCtlLayoutPanel = UiCtlLayoutPanelOn<UiCtlInstance>;
