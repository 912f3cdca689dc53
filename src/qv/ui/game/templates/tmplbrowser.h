// tmplbrowser.h - base class of the windows that load, save and manage templates: the template list and a row of
// buttons. The action button works on the selected template. While a folder is selected, a button that opens it takes
// its place.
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
        CHILD_ACTION,
        CHILD_OPEN_FOLDER,
        CHILD_REFRESH,
        CHILD_SUMMARY,
        CHILD_NOTICE,
        CHILD_FIRST_DERIVED,  // first code of the derived class
    };

    void CreateBrowser(TemplateType type, TextId actionText);
    virtual void OnSelectionChanged(const TmplSelection &) {}  // selection or folder has changed
    virtual bool ValidateInput() = 0;                          // false: disables the button; can set its tip
    virtual void RunAction() = 0;

    void RefreshButtons();
    void ShowNotice(const CodedChar * text);
    void PressDefaultButton();
    // Places the buttons from the right, along the bottom or top edge.
    static constexpr std::initializer_list<u32> BUTTONS = {CHILD_CLOSE, CHILD_ACTION, CHILD_OPEN_FOLDER,
                                                           CHILD_REFRESH};
    void LayOutButtons(GmDockLayout & layout, std::initializer_list<u32> buttons = BUTTONS,
                       FrameMargins edge = FRAME_MARGIN_BOTTOM);
    void DestroyWindow() { FrameDestroy(Id()); }
    // Fills the remaining space. Sets the window's minimum size so that both fit.
    void LayOutSummaryAndList(GmDockLayout & layout, const FrameMsgSize & msg);
    FrameId GetList() const { return Child(CHILD_LIST); }

private:
    void OnListChanged();
    void OpenFolder() { TmplListOpenFolder(GetList()); }
    void ReloadTemplates() { TmplListRefresh(GetList()); }
};
