// tmplsummary.h - what a template holds: professions, attributes and skills, or equipment with its upgrades.
//
// Professions that do not fit the character that it is told are marked. With a button it opens the window with the code.
#pragma once
#include "engine/frame/frame.h"
#include "qv/account/acctclitemplate.h"

constexpr u32 TMPL_SUMMARY_CODE = FRAME_STYLE_EX;            // styles: the button
constexpr u32 TMPL_SUMMARY_READ_ONLY = FRAME_STYLE_EX << 1;  // nothing in it takes the mouse

void TmplSummaryProc(const FrameMsg & msg);  // no createParam

void TmplSummarySetAgent(FrameId summary, u32 agent);
void TmplSummarySetTitle(FrameId summary, const CodedChar * title);      // null: the template's name
void TmplSummarySetBuild(FrameId summary, const TemplateBuild & build);  // of type NONE: nothing
void TmplSummarySetTemplate(FrameId summary, u32 id);  // follows it when it is saved anew; 0: nothing

struct TmplTip {
    u32 id;
    u32 agent;
};
void TmplTipProc(const FrameMsg & msg);  // createParam: a TmplTip
