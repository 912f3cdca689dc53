// tmplbrowser.h - what the windows that work on templates share: the list, and a row of buttons. One of them acts on the
// chosen template; while a folder is chosen, another one in its place opens that.
#pragma once
#include "engine/controls/ctlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/templates/tmpllist.h"
#include <initializer_list>

class GmDockLayout;

class CTmplBrowser : public UiCtlInstance {
protected:
    enum : u32 {
        CHILD_LIST,
        CHILD_CLOSE,
        CHILD_ACT,
        CHILD_ENTER,
        CHILD_REFRESH,
        CHILD_SUMMARY,
        CHILD_NOTICE,
        CHILD_OWN,  // of each window itself
    };

    void CreateBrowser(TemplateType type, TextId act);
    virtual void OnChosen(const TmplSelection &) {}  // something else
    virtual bool CanAct() = 0;
    virtual void Act() = 0;

    void ShowButtons();
    void ShowNotice(const CodedChar * text);
    void PressAct();
    // From the right, along the lower edge or the upper one.
    static constexpr std::initializer_list<u32> BUTTONS = {CHILD_CLOSE, CHILD_ACT, CHILD_ENTER,
                                                           CHILD_REFRESH};
    void PlaceButtons(GmDockLayout & place, std::initializer_list<u32> buttons = BUTTONS,
                      FrameMargins edge = FRAME_MARGIN_BOTTOM);
    void Leave() { FrameDestroy(Id()); }
    // In what is left, which has room for both at least.
    void PlaceSummaryAndList(GmDockLayout & place, const FrameMsgSize & msg);
    FrameId List() const { return Child(CHILD_LIST); }

private:
    void OnListChanged();
    void Enter() { TmplListEnter(List()); }
    void Refresh() { TmplListRefresh(List()); }
};
