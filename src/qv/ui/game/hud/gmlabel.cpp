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
#include <cmath>
#include <vector>

namespace {

constexpr f32 FADE_SECONDS = 2;

struct LabelParams {
    const CodedChar * title;
    const CodedChar * subtitle;
    u32 subtitleStyle;
    u32 color;
    f32 delaySeconds;
    f32 holdSeconds;  // from the start until the fade-out
};

enum LabelTimer : u32 {
    TIMER_TITLE,
    TIMER_SUBTITLE,
    TIMER_END,
};

std::vector<FrameId> s_labels;

class CTitleLabel final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_FILL_PARENT; }

private:
    enum : u32 {
        CHILD_TITLE,
        CHILD_SUBTITLE
    };

    void OnCreate(FrameParam param) override;
    void OnDestroy() override { std::erase(s_labels, Id()); }
    void OnSize(const FrameMsgSize & msg) override;
    void OnTimer(const FrameMsgTimer & timer) override;
    void AddLine(u32 code, const CodedChar * text, u32 style, u32 color);

    f32 m_holdSeconds = 0;
};

void CTitleLabel::AddLine(u32 code, const CodedChar * text, u32 style, u32 color) {
    const FrameId line =
        FrameCreate(Id(), CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE | FRAME_STYLE_RELAYOUT_PARENT, code,
                    CtlTextProc, text);
    FrameSetTextStyle(line, style);
    FrameSetOpacity(line, 0);
    CtlTextSetColor(line, color);
}

void CTitleLabel::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<LabelParams>())) return;
    const LabelParams & params = *param.As<LabelParams>();
    FrameIgnoreMouse(Id());
    AddLine(CHILD_TITLE, params.title, CONST_STYLE_BANNER, params.color);
    AddLine(CHILD_SUBTITLE, params.subtitle, params.subtitleStyle, params.color);
    m_holdSeconds = std::round(params.holdSeconds);
    s_labels.push_back(Id());
    FrameSetTimer(Id(), TIMER_TITLE, params.delaySeconds);
}

void CTitleLabel::OnTimer(const FrameMsgTimer & timer) {
    constexpr f32 SUBTITLE_DELAY_SECONDS = 1;
    switch (timer.code) {
    case TIMER_TITLE:
        FrameFadeOpacity(Child(CHILD_TITLE), 0, 1, FADE_SECONDS);
        FrameSetTimer(Id(), TIMER_SUBTITLE, SUBTITLE_DELAY_SECONDS);
        FrameSetTimer(Id(), TIMER_END, m_holdSeconds);
        return;
    case TIMER_SUBTITLE: return FrameFadeOpacity(Child(CHILD_SUBTITLE), 0, 1, FADE_SECONDS);
    case TIMER_END: return FrameFadeOpacity(Id(), 1, 0, FADE_SECONDS, FRAME_FADE_DESTROY);
    }
}

void CTitleLabel::OnSize(const FrameMsgSize & msg) {
    constexpr f32 GAP = 12;
    const FrameId title = Child(CHILD_TITLE), subtitle = Child(CHILD_SUBTITLE);
    const Coord2f titleSize = FrameCalcSize(title, msg.size),
                  subtitleSize = FrameCalcSize(subtitle, msg.size);
    const f32 y = (msg.size.y - titleSize.y - subtitleSize.y - GAP) / 2;
    FrameSetRect(subtitle, {(msg.size.x - subtitleSize.x) / 2, y}, subtitleSize);
    FrameSetRect(title, {(msg.size.x - titleSize.x) / 2, y + subtitleSize.y + GAP}, titleSize);
}

FrameId CreateLabel(FrameId parent, u32 childCode, const LabelParams & params) {
    LabelClearAll();
    return FrameCreate(parent, FRAME_STYLE_NONE, childCode, UiCtlInstanceProc<CTitleLabel>, &params);
}

}  // namespace

void LabelClearAll() {
    constexpr f32 FADE_SECONDS = 1;
    for (const FrameId label : std::exchange(s_labels, {})) {
        for (const u32 timer : {TIMER_TITLE, TIMER_SUBTITLE, TIMER_END}) FrameKillTimer(label, timer);
        FrameFadeOpacity(label, 1, 0, FADE_SECONDS, FRAME_FADE_DESTROY);
    }
}

FrameId LabelShow(FrameId parent, u32 childCode, const Label & label) {
    constexpr f32 DEFAULT_SECONDS = 4, MAX_SECONDS = 36000;
    const bool isLarge = label.isSubtitleLarge && label.subtitle && *label.subtitle != CodedChar{};
    return CreateLabel(
        parent, childCode,
        {.title = label.title,
         .subtitle = label.subtitle,
         .subtitleStyle = isLarge ? CONST_STYLE_HEADER_2 : CONST_STYLE_BANNER_SUB,
         .color = label.color,
         .delaySeconds = 0,
         .holdSeconds = label.seconds > 0 ? std::min(label.seconds, MAX_SECONDS) : DEFAULT_SECONDS});
}

// --- map name

static const CodedChar * FormatGuild(const char16_t * name, const char16_t * tag) {
    constexpr TextId TEXT_GUILD{510};
    return TextEncode(TEXT_GUILD, {{TEXT_STR1, name}, {TEXT_STR2, tag}});
}

static const CodedChar * FormatMapType(u32 type) {
    // indexed by mission type
    static constexpr u32 TYPE_TEXTS[] = {819,   23682, 23681, 0,     0,     31435, 31435, 818, 1213,  820,
                                         32240, 31434, 23682, 32241, 23681, 23682, 0,     0,   71287, 77605};
    if (type == MISSION_TYPE_GUILD_HALL) {
        // the district of a guild hall is its guild's id
        const u32 guild = static_cast<u32>(MissionCliGetDistrict());
        const char16_t * const name = GuildCliGetName(guild);
        return guild && name ? FormatGuild(name, GuildCliGetTag(guild)) : nullptr;
    }
    return type < ArrayLength(TYPE_TEXTS) && TYPE_TEXTS[type] ? TextEncode(TextId{TYPE_TEXTS[type]})
                                                              : nullptr;
}

void LabelShowMapName(FrameId view, u32 childCode) {
    constexpr u32 UNNAMED_MAP = 646;
    constexpr u32 TYPES_SHOWN_IN_MISSIONS[] = {MISSION_TYPE_EXPLORABLE, MISSION_TYPE_HIDDEN,
                                               MISSION_TYPE_LANDMARK_2};
    constexpr f32 DELAY_SECONDS = 3, HOLD_SECONDS = 6;
    constexpr TextId TEXT_OWNED_BY{33061};
    const u32 map = MissionCliGetMapId();
    if (map >= MAP_COUNT || map == UNNAMED_MAP) return;
    const u32 type = GmMapGetMissionKind(map);
    if (!std::ranges::count(TYPES_SHOWN_IN_MISSIONS, type) && MissionCliGetMap() != MISSION_MAP_OUTPOST)
        return;
    const CodedChar * subtitle = FormatMapType(type);
    u32 style = type == MISSION_TYPE_GUILD_HALL ? CONST_STYLE_HEADER_2 : CONST_STYLE_BANNER_SUB;
    if (const TownOwner * owner = GuildCliGetMapOwner(map)) {
        subtitle = TextEncode(TEXT_OWNED_BY, {{TEXT_CODED1, subtitle ? subtitle : TextEncode(TEXT_EMPTY)},
                                              {TEXT_CODED2, FormatGuild(owner->name, owner->tag)}});
        style = CONST_STYLE_HEADER_2;
    }
    CreateLabel(view, childCode,
                {.title = TextEncode(ConstMissionGet(map).nameText),
                 .subtitle = subtitle,
                 .subtitleStyle = style,
                 .color = 0,
                 .delaySeconds = DELAY_SECONDS,
                 .holdSeconds = HOLD_SECONDS});
}
