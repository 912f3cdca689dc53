#include "qv/ui/game/hud/gmlabel.h"
#include "engine/controls/ctltext.h"
#include "qv/const/constmission.h"
#include "qv/const/consttext.h"
#include "qv/guild/gldcli.h"
#include "qv/guild/gldclitown.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmmission.h"
#include <algorithm>
#include <vector>

namespace {

constexpr f32 FADE = 2;

struct Shown {
    const CodedChar * title;
    const CodedChar * subtitle;
    u32 subtitleStyle;
    u32 color;
    f32 delay;
    f32 hold;  // until it begins to fade away
};

std::vector<FrameId> s_labels;

class CLabel final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_FILL_PARENT; }

private:
    enum : u32 {
        CHILD_TITLE,
        CHILD_SUBTITLE
    };
    enum Timer : u32 {
        TIMER_TITLE,
        TIMER_SUBTITLE,
        TIMER_END,
    };

    void OnCreate(FrameParam param) override;
    void OnDestroy() override { std::erase(s_labels, Id()); }
    void OnSize(const FrameMsgSize & layout) override;
    void OnTimer(const FrameMsgTimer & timer) override;
    void AddLine(u32 code, const CodedChar * text, u32 style, u32 color);

    f32 m_hold = 0;
};

void CLabel::AddLine(u32 code, const CodedChar * text, u32 style, u32 color) {
    const FrameId line =
        FrameCreate(Id(), CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE | FRAME_STYLE_RELAYOUT_PARENT, code,
                    CtlTextProc, text);
    FrameSetTextStyle(line, style);
    FrameSetOpacity(line, 0);
    CtlTextSetColor(line, color);
}

void CLabel::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<Shown>())) return;
    const Shown & shown = *param.As<Shown>();
    FrameIgnoreMouse(Id());
    AddLine(CHILD_TITLE, shown.title, CONST_STYLE_BANNER, shown.color);
    AddLine(CHILD_SUBTITLE, shown.subtitle, shown.subtitleStyle, shown.color);
    m_hold = shown.hold;
    s_labels.push_back(Id());
    FrameSetTimer(Id(), TIMER_TITLE, shown.delay);
}

void CLabel::OnTimer(const FrameMsgTimer & timer) {
    constexpr f32 BETWEEN = 1;
    switch (timer.code) {
    case TIMER_TITLE:
        FrameFadeOpacity(Child(CHILD_TITLE), 0, 1, FADE);
        FrameSetTimer(Id(), TIMER_SUBTITLE, BETWEEN);
        FrameSetTimer(Id(), TIMER_END, m_hold);
        return;
    case TIMER_SUBTITLE: return FrameFadeOpacity(Child(CHILD_SUBTITLE), 0, 1, FADE);
    case TIMER_END: return FrameFadeOpacity(Id(), 1, 0, FADE, FRAME_FADE_DESTROY);
    }
}

void CLabel::OnSize(const FrameMsgSize & layout) {
    constexpr f32 GAP = 12;
    const FrameId title = Child(CHILD_TITLE), subtitle = Child(CHILD_SUBTITLE);
    const Coord2f above = FrameCalcSize(title, layout.size), below = FrameCalcSize(subtitle, layout.size);
    const f32 y = (layout.size.y - above.y - below.y - GAP) / 2;
    FrameSetRect(subtitle, {(layout.size.x - below.x) / 2, y}, below);
    FrameSetRect(title, {(layout.size.x - above.x) / 2, y + below.y + GAP}, above);
}

FrameId Show(FrameId parent, u32 childCode, const Shown & shown) {
    LabelClearAll();
    return FrameCreate(parent, 0, childCode, UiCtlInstanceProc<CLabel>, &shown);
}

}  // namespace

void LabelClearAll() {
    constexpr f32 SECONDS = 1;
    for (const FrameId label : std::exchange(s_labels, {})) {
        for (const u32 timer : {0u, 1u, 2u}) FrameKillTimer(label, timer);
        FrameFadeOpacity(label, 1, 0, SECONDS, FRAME_FADE_DESTROY);
    }
}

FrameId LabelShow(FrameId parent, u32 childCode, const Label & label) {
    constexpr f32 USUAL = 4, LONGEST = 36000;
    const bool isLarge = label.isSubtitleLarge && label.subtitle && *label.subtitle != CodedChar{};
    return Show(parent, childCode,
                {label.title, label.subtitle, isLarge ? CONST_STYLE_HEADER_2 : CONST_STYLE_BANNER_SUB,
                 label.color, 0, label.seconds > 0 ? std::min(label.seconds, LONGEST) : USUAL});
}

// --- where one has arrived

static const CodedChar * Owner(const char16_t * name, const char16_t * tag) {
    constexpr TextId TEXT_GUILD{510};
    return TextEncode(TEXT_GUILD, {{TEXT_STR1, name}, {TEXT_STR2, tag}});
}

static const CodedChar * DescribeKind(u32 kind) {
    static constexpr u32 TEXTS[] = {819,   23682, 23681, 0,     0,     31435, 31435, 818, 1213,  820,
                                    32240, 31434, 23682, 32241, 23681, 23682, 0,     0,   71287, 77605};
    if (kind == MISSION_TYPE_GUILD_HALL) {
        const u32 guild = static_cast<u32>(MissionCliGetDistrict());  // a hall's is its guild's number
        const char16_t * const name = GuildCliGetName(guild);
        return guild && name ? Owner(name, GuildCliGetTag(guild)) : nullptr;
    }
    return kind < ArrayLength(TEXTS) && TEXTS[kind] ? TextEncode(TextId{TEXTS[kind]}) : nullptr;
}

void LabelShowMapName(FrameId view, u32 childCode) {
    constexpr u32 NAMELESS = 646;
    constexpr u32 ALWAYS[] = {MISSION_TYPE_EXPLORABLE, MISSION_TYPE_HIDDEN,
                              MISSION_TYPE_LANDMARK_2};  // elsewhere only in towns
    constexpr f32 DELAY = 3, HOLD = 6;
    constexpr TextId TEXT_HELD_BY{33061};
    const u32 map = MissionCliGetMapId();
    if (map >= MISSIONS || map == NAMELESS) return;
    const u32 kind = GmMapGetMissionKind(map);
    if (!std::ranges::count(ALWAYS, kind) && MissionCliGetMap() != MISSION_MAP_OUTPOST) return;
    const CodedChar * subtitle = DescribeKind(kind);
    u32 style = kind == MISSION_TYPE_GUILD_HALL ? CONST_STYLE_HEADER_2 : CONST_STYLE_BANNER_SUB;
    if (const TownOwner * owner = GuildCliGetMapOwner(map)) {
        subtitle = TextEncode(TEXT_HELD_BY, {{TEXT_CODED1, subtitle ? subtitle : TextEncode(TEXT_EMPTY)},
                                             {TEXT_CODED2, Owner(owner->name, owner->tag)}});
        style = CONST_STYLE_HEADER_2;
    }
    Show(view, childCode, {TextEncode(ConstMissionGet(map).nameText), subtitle, style, 0, DELAY, HOLD});
}
