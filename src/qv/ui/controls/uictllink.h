// uictllink.h - texts that open a web page.
#pragma once
#include "engine/controls/ctltextbtn.h"

// A predefined link with its text. createParam: const u32 *, its row in LINKS (uictllink.cpp).
constexpr u32 UI_LINKS = 26;
void UiCtlUrlProc(const FrameMsg & msg);
void UiCtlUrlSetLink(FrameId btn, u32 link);

// A link with any text to a page about a subject of the game. Its tip shows the address.
constexpr u32 UI_WEB_LINK_PADDED = FRAME_STYLE_EX;  // with space below the text

void UiCtlWebLinkProc(const FrameMsg & msg);
void UiCtlWebLinkSetUrl(FrameId link, u32 urlId);
void UiCtlWebLinkSetQuest(FrameId link, u32 quest);
void UiCtlWebLinkSetGuild(FrameId link, const char16_t * name);
void UiCtlWebLinkSetMission(FrameId link, u32 mission, bool isOutpost);  // isOutpost: the mission's outpost
void UiCtlWebLinkSetSkill(FrameId link, u32 skill);
void UiCtlWebLinkSetProfession(FrameId link, u32 profession);
void UiCtlWebLinkSetText(FrameId link, const CodedChar * text);
const char16_t * UiCtlWebLinkGetText(FrameId link);  // empty until the text is translated
