/*
 * Provides the arrow button and the three pickers from which a guild cape is designed: colours,
 * emblem and pattern. Each picker keeps its own part of the design, starts from the GuildTabard
 * passed at creation if there is one, and sends VnTabardChanged when the player edits it. The
 * owner then calls VnTabardReadChoice on each picker, and each fills in only its own fields of the
 * same struct. VnTabardShuffle changes a picker without a notification, so the caller has to read
 * the choices itself afterwards.
 */
#include "qv/ui/game/merchant/service/vntabardpick.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "base/rtl/random.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/const/constcolor.h"
#include "qv/const/constguild.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmcolorpick.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/merchant/vnart.h"
#include "qv/ui/shared/uitabard.h"
#include "qv/ui/uiart.h"
#include <algorithm>

// --- arrows

static UiArtList s_arrows(VN_ART_ARROWS);

// A button that replaces only the size and the face of CtlBtnProc. The class flags select the
// arrow, and everything not handled here goes on to the base proc.
void VnArrowBtnProc(const FrameMsg & msg) {
    constexpr Coord2f BTN_SIZE = {21, 21};
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = CtlBtnProc; return;
    case FrameMsgClassInit::ID: s_arrows.Open(); return;
    case FrameMsgClassShutdown::ID: s_arrows.Close(); return;
    case FrameMsgMeasure::ID: msg.Data<FrameMsgMeasure>().size = BTN_SIZE; return;
    case FrameMsgContentRequest::ID: {
        const auto & request = msg.Data<FrameMsgContentRequest>();
        // Other parts of the button leave the switch and are drawn by the base proc.
        if (request.part != CTLBTN_PART_FACE) break;
        const u32 flags = msg.classFlags;
        constexpr u32 FAR_LEFT_CELL = 0, LEFT_CELL = 2, RIGHT_CELL = 4, FAR_RIGHT_CELL = 6, ZOOM_CELL = 8;
        // Without any flag the arrow points left, which is how the pattern picker creates
        // CHILD_LEFT. If several flags are set, the first match wins.
        const u32 cell = flags & VN_ARROW_FAR_LEFT    ? FAR_LEFT_CELL
                         : flags & VN_ARROW_RIGHT     ? RIGHT_CELL
                         : flags & VN_ARROW_FAR_RIGHT ? FAR_RIGHT_CELL
                         : flags & VN_ARROW_ZOOM      ? ZOOM_CELL
                                                      : LEFT_CELL;
        // Cells come in pairs, normal and pushed: the right arrow uses cell 4, and cell 5 while it
        // is held down.
        s_arrows.Draw(msg.frame, request.rect, cell + CtlBtnIsPushed(msg.frame), request.layer,
                      request.model);
        return;
    }
    }
    FrameCallBaseProc(msg);
}

namespace {

// Common base of the pickers, so that VnTabardShuffle and VnTabardReadChoice can call any of them
// without knowing which it is. A derived class must write all the fields it is responsible for and
// leave the others alone.
class CPicker : public UiCtlInstance {
public:
    virtual void Shuffle() = 0;
    virtual void WriteTo(GuildTabard * tabard) const = 0;

protected:
    void OnCreate(FrameParam param) override {
        CreateControls();
        // The controls must exist before a design can be shown in them. If creating them destroyed
        // the picker, they are not touched; without a design the defaults of the members remain.
        if (const auto * tabard = param.As<GuildTabard>(); tabard && !IsDestroyed()) ShowTabard(*tabard);
    }
    void NotifyChanged() { Notify(VnTabardChanged{}); }

    virtual void CreateControls() = 0;
    virtual void ShowTabard(const GuildTabard & tabard) = 0;
};

// --- colours of three parts, edited one at a time

class CColors final : public CPicker {
    enum : u32 {
        // The first three values are used both as child codes and as indices into m_colors, so a
        // checked button directly names the part to edit. COLORS is the size of the array, and the
        // next child code continues from it.
        BACKGROUND,  // also the child codes of the buttons
        EMBLEM,
        PATTERN,
        COLORS,
        CHILD_BRIGHTNESS = COLORS,
        CHILD_PALETTE,
    };

    void CreateControls() override {
        constexpr u32 BTN_STYLES = CTLBTN_STYLE_RADIO;
        u32 palette[COLOR_COUNT_GUILD];
        FillPalette(palette);
        const GmColorPick pick = {
            .colors = palette, .count = COLOR_COUNT_GUILD, .rows = 4, .areGuildColors = true};
        const UiChild children[] = {
            // child, name in the form, proc, text, styles
            {EMBLEM, u"BtnEmblem", UiCtlBtnProc, TextId{1029}, BTN_STYLES | CTLBTN_STYLE_GROUP},
            {BACKGROUND, u"BtnBackground", UiCtlBtnProc, TextId{1030}, BTN_STYLES},
            {PATTERN, u"BtnPattern", UiCtlBtnProc, TextId{1031}, BTN_STYLES},
            {.code = CHILD_PALETTE, .name = u"ColorPick", .proc = GmColorPickProc, .param = &pick},
            {CHILD_BRIGHTNESS, u"Brightness", UiCtlSliderProc}};
        if (!CreateChildren(children, u"VnGuildTabardColor")) return;
        // Has to match the initial value of m_currentPart, or the checked button and the edited
        // part would differ.
        CtlBtnSetChecked(Child(EMBLEM), true);
        CtlSliderSetRange(Child(CHILD_BRIGHTNESS), {0, COLOR_COUNT_GUILD_BRIGHTNESS - 1});
        ShowCurrentPart();
    }
    // Every colour is shown in the brightness of the current part, so the palette must be filled
    // again when the part or its brightness changes.
    void FillPalette(u32 (&palette)[COLOR_COUNT_GUILD]) const {
        for (u32 i = 0; i < COLOR_COUNT_GUILD; ++i)
            palette[i] = ConstColorGuildPack({i, m_colors[m_currentPart].brightness});
    }
    void ShowCurrentPart() {
        u32 palette[COLOR_COUNT_GUILD];
        FillPalette(palette);
        GmColorPickSetColors(Child(CHILD_PALETTE), palette, m_colors[m_currentPart].color);
        CtlSliderSetValue(Child(CHILD_BRIGHTNESS), static_cast<i32>(m_colors[m_currentPart].brightness));
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        // A button that loses its check also notifies; it is ignored, since only the newly checked
        // one names the part. Switching parts changes no colour, so the owner is not notified.
        if (const auto * button = notify.As<BtnChecked>(); button && button->isChecked) {
            m_currentPart = notify.childCode;
            return ShowCurrentPart();
        }
        if (const auto * picked = notify.As<ColorPicked>()) {
            // The remainder keeps the index within the guild colours, whatever the control
            // reports.
            m_colors[m_currentPart].color = picked->color % COLOR_COUNT_GUILD;
            return NotifyChanged();
        }
        if (!notify.Is<SliderChanged>() && !notify.Is<SliderReleased>()) return;
        m_colors[m_currentPart].brightness =
            static_cast<u32>(CtlSliderGetValue(Child(CHILD_BRIGHTNESS))) % COLOR_COUNT_GUILD_BRIGHTNESS;
        // The palette depends on the brightness that has just changed, so it has to be shown again
        // before the owner is told.
        ShowCurrentPart();
        NotifyChanged();
    }

    // Shuffles all three parts, not only the one being edited, and then shows the current one
    // again.
    void Shuffle() override {
        for (GuildColor & color : m_colors)
            color = {RandomUnsigned() % COLOR_COUNT_GUILD, RandomUnsigned() % COLOR_COUNT_GUILD_BRIGHTNESS};
        ShowCurrentPart();
    }
    // The design stores each colour packed into one value. It is split into colour and brightness
    // here, and WriteTo packs it again.
    void ShowTabard(const GuildTabard & tabard) override {
        m_colors[BACKGROUND] = ConstColorGuildUnpack(tabard.background);
        m_colors[EMBLEM] = ConstColorGuildUnpack(tabard.emblemColor);
        m_colors[PATTERN] = ConstColorGuildUnpack(tabard.patternColor);
        ShowCurrentPart();
    }
    void WriteTo(GuildTabard * tabard) const override {
        tabard->background = ConstColorGuildPack(m_colors[BACKGROUND]);
        tabard->emblemColor = ConstColorGuildPack(m_colors[EMBLEM]);
        tabard->patternColor = ConstColorGuildPack(m_colors[PATTERN]);
    }

    // Colour 0 with brightness 8 for each part, used when no design was passed.
    GuildColor m_colors[COLORS] = {{0, 8}, {0, 8}, {0, 8}};
    u32 m_currentPart = EMBLEM;
};

// --- emblems, in two rows that scroll horizontally

class CEmblemTile final : public GmRow {  // the frame's child code is the emblem
public:
    ~CEmblemTile() noexcept override {}
    // The tile art is shared by all emblem tiles, so it is opened and closed with the class rather
    // than by each tile.
    static void OnClassInit() { s_tile.Open(); }
    static void OnClassShutdown() { s_tile.Close(); }

private:
    static inline UiArtList s_tile{VN_ART_EMBLEM_TILE};

    void OnCreate(FrameParam) override {}  // without the highlight of GmRow
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {64, 64}; }
    // The selection mark is part of the drawn content, which therefore has to be drawn again.
    void OnSelected(bool) override { FrameContentClear(Id()); }
    void OnDraw(const FrameMsgDraw & draw) override {
        // A draw message covers certain layers only, and each cell is drawn just when its own
        // layer is due. The background, the emblem, the selection mark and the rim each use a
        // different layer.
        const auto drawCell = [&](VnEmblemCell cell, FrameLayer layer) {
            if (draw.Has(layer)) s_tile.Draw(Id(), draw.clientRect, cell, layer);
        };
        drawCell(VN_EMBLEM_BACKGROUND, FRAME_LAYER_FACE);
        if (IsSelected()) drawCell(VN_EMBLEM_SELECTED, FRAME_LAYER_TEXT);
        drawCell(VN_EMBLEM_RIM, FRAME_LAYER_OVERLAY);
        if (!draw.Has(FRAME_LAYER_IMAGE)) return;
        // If loading yields no material, the tile is drawn without an emblem and the next draw of
        // the image layer tries again.
        if (!m_material) LoadEmblem();
        if (m_material) UiTabardDrawUpright(Id(), draw.clientRect, m_material);
    }
    void LoadEmblem();

    HandleOwner<HGrMaterial> m_material;  // loaded when the emblem first becomes visible
};

// Gets the file from the child id, which CEmblems sets to the emblem number. The texture is tinted
// before the material is made from it. Its owner releases the local handle on return, while
// m_material lives as long as the tile.
void CEmblemTile::LoadEmblem() {
    // The last colour at the highest brightness, so that all tiles show their emblem in the same
    // tint, independent of the colours picked.
    constexpr GuildColor WHITE = {COLOR_COUNT_GUILD - 1, COLOR_COUNT_GUILD_BRIGHTNESS - 1};
    const HandleOwner<HGrTexture> texture =
        GrTextureCreateFromFile(FilePath(ConstGuildGetEmblem(FrameGetChildId(Id()))),
                                GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_ENABLE_MODIFICATION);
    GrTextureAdjustColor(texture, ConstColorGuildGetAdjust(WHITE));
    m_material = FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, GR_TEXFLAG_TRANSFORM);
}

class CEmblems final : public CPicker {
    static constexpr u32 CHILD_EMBLEMS = 0;
    static constexpr f32 TILE_SIZE = 64;

    void CreateControls() override {
        static constexpr CtlViewPage ROWS = {CTLFRAMELIST_STYLE_NATURAL_WIDTH, CtlFrameListSelProc};
        static constexpr UiChild CHILDREN[] = {{.code = CHILD_EMBLEMS,
                                                .name = u"Emblems",
                                                .proc = UiCtlViewProc,
                                                .styles = CTLVIEW_STYLE_SCROLL_BOTTOM,
                                                .param = &ROWS}};
        if (!CreateChildren(CHILDREN, u"VnGuildTabardEmblem")) return;
        FrameSubclass(Child(CHILD_EMBLEMS), UiCtlPanelSkinProc);
        // One scroll step moves by two tiles, 128 units.
        CtlViewSetLineStep(Child(CHILD_EMBLEMS), 2 * static_cast<i32>(TILE_SIZE));
        // Places the first half of the emblems in one row and the rest in the other; an odd count
        // leaves the second row one short. With 5 tiles there are 3 per row, so tile 4 goes to
        // column 1, at x = 64, and 128 above the height of the list. An empty list never reaches
        // the division by tilesPerRow.
        CtlFrameListSetLayoutHandler(
            Child(CHILD_EMBLEMS), [](u32 count, const FrameId * items, const FrameMsgSize & msg) {
                const u32 tilesPerRow = (count + 1) / 2;
                for (u32 i = 0; i < count; ++i)
                    FrameSetRect(items[i],
                                 {TILE_SIZE * static_cast<f32>(i % tilesPerRow),
                                  msg.size.y - TILE_SIZE * (i < tilesPerRow ? 1.0f : 2.0f)},
                                 {TILE_SIZE, TILE_SIZE});
            });
        // Must use the same rounding as the layout above: 5 tiles need a width of 3 tiles, or the
        // last column would not fit.
        CtlFrameListSetMeasureHandler(
            Child(CHILD_EMBLEMS), [](u32 count, const FrameId *, FrameMsgMeasure * measure) {
                measure->size = {TILE_SIZE * static_cast<f32>((count + 1) / 2), 2 * TILE_SIZE};
            });
        for (u32 i = 0; i < GUILD_EMBLEMS_OFFERED; ++i)
            CtlFrameListAddItem(Child(CHILD_EMBLEMS), FRAME_STYLE_NONE, i, UiCtlInstanceProc<CEmblemTile>);
        SelectEmblem(0);
    }
    // Selects an emblem from code, not by a click. A number outside the offered emblems, as a
    // stored design may contain, becomes 0.
    void SelectEmblem(u32 emblem) {
        constexpr u32 TILES_PER_ROW = (GUILD_EMBLEMS_OFFERED + 1) / 2;
        m_emblem = emblem < GUILD_EMBLEMS_OFFERED ? emblem : 0;
        // Setting the selection can send ListSelected like a click does. The flag makes OnNotify
        // ignore it, so that the owner is not told of a change while a design is being loaded or
        // shuffled.
        m_isSelecting = true;
        CtlFrameListSetSelection(Child(CHILD_EMBLEMS), m_emblem);
        m_isSelecting = false;
        // Scrolls to the column of the emblem. The remainder gives the same column for both rows:
        // with 10 emblems there are 5 per row, and emblems 2 and 7 both scroll to 128.
        CtlViewSetScrollPosH(Child(CHILD_EMBLEMS),
                             static_cast<i32>(TILE_SIZE) * static_cast<i32>(m_emblem % TILES_PER_ROW));
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        const auto * selected = notify.As<ListSelected>();
        if (!selected || m_isSelecting) return;
        m_emblem = selected->item;
        NotifyChanged();
    }
    void Shuffle() override {  // always selects another emblem
        const u32 emblem = RandomUnsigned() % GUILD_EMBLEMS_OFFERED;
        // If the random number hits the current emblem, the next one is taken, and after the last
        // one it continues with 0.
        SelectEmblem(emblem == m_emblem ? (emblem + 1) % GUILD_EMBLEMS_OFFERED : emblem);
    }
    void ShowTabard(const GuildTabard & tabard) override { SelectEmblem(tabard.emblem); }
    void WriteTo(GuildTabard * tabard) const override { tabard->emblem = m_emblem; }

    u32 m_emblem = 0;
    bool m_isSelecting = false;
};

// --- patterns: the inner arrows select another variant, the outer ones another pattern

class CPatterns final : public CPicker {
    enum : u32 {
        CHILD_TEXT = 1,
        CHILD_FAR_LEFT,
        CHILD_LEFT,
        CHILD_RIGHT,
        CHILD_FAR_RIGHT,
    };
    // All variants of all patterns are numbered in one sequence, so a single index covers both
    // choices.
    static constexpr u32 TOTAL_VARIANTS = GUILD_PATTERNS * GUILD_PATTERN_VARIANTS;

    void CreateControls() override {
        constexpr u32 BTN_STYLES = CTLBTN_STYLE_PLAIN;
        static constexpr UiChild CHILDREN[] = {
            {CHILD_TEXT, u"TxtPattern", CtlTextProc, TextId{1028},
             CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE},
            {CHILD_FAR_LEFT, u"BtnLeftLarge", VnArrowBtnProc, TEXT_EMPTY, BTN_STYLES, VN_ARROW_FAR_LEFT},
            {CHILD_LEFT, u"BtnLeft", VnArrowBtnProc, TEXT_EMPTY, BTN_STYLES},
            {CHILD_RIGHT, u"BtnRight", VnArrowBtnProc, TEXT_EMPTY, BTN_STYLES, VN_ARROW_RIGHT},
            {CHILD_FAR_RIGHT, u"BtnRightLarge", VnArrowBtnProc, TEXT_EMPTY, BTN_STYLES, VN_ARROW_FAR_RIGHT}};
        CreateChildren(CHILDREN, u"VnGuldTabardPattern");
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (notify.childCode == CHILD_TEXT || !notify.Is<BtnClicked>()) return;
        // Steps to the left are written as additions of the total minus the step, because the
        // index is unsigned and must not drop below 0. With 10 patterns of 4 variants, left from
        // index 0 gives 39, the last variant of the last pattern. The outer arrows move by a whole
        // pattern and keep the variant: from 5 to 9 or to 1.
        const u32 step = notify.childCode == CHILD_FAR_LEFT ? TOTAL_VARIANTS - GUILD_PATTERN_VARIANTS
                         : notify.childCode == CHILD_LEFT   ? TOTAL_VARIANTS - 1
                         : notify.childCode == CHILD_RIGHT  ? 1
                                                            : GUILD_PATTERN_VARIANTS;
        m_variantIndex = (m_variantIndex + step) % TOTAL_VARIANTS;
        NotifyChanged();
    }
    void Shuffle() override { m_variantIndex = RandomUnsigned() % TOTAL_VARIANTS; }
    void ShowTabard(const GuildTabard & tabard) override {
        // The variant is reduced first, so that a bad one cannot spill into the next pattern. The
        // outer remainder does the same for a pattern beyond the last.
        m_variantIndex = (tabard.pattern * GUILD_PATTERN_VARIANTS + tabard.variant % GUILD_PATTERN_VARIANTS) %
                         TOTAL_VARIANTS;
    }
    // Splits the index again: with 4 variants per pattern, index 9 is pattern 2, variant 1.
    void WriteTo(GuildTabard * tabard) const override {
        const GuildTabard * currentTabard = GuildCliGetTabard(OWN_GUILD);
        tabard->pattern = m_variantIndex / GUILD_PATTERN_VARIANTS;
        tabard->variant = m_variantIndex % GUILD_PATTERN_VARIANTS;
        // The flags cannot be edited here. They are taken from the guild's present cape, so that
        // an unchanged design stays equal to it and a new one does not lose them; without a cape
        // they are 0.
        tabard->flags = currentTabard ? currentTabard->flags : 0;
    }

    u32 m_variantIndex = 0;  // pattern * GUILD_PATTERN_VARIANTS + variant
};

}  // namespace

void VnTabardColorProc(const FrameMsg & msg) { UiCtlInstanceProc<CColors>(msg); }
void VnTabardEmblemProc(const FrameMsg & msg) { UiCtlInstanceProc<CEmblems>(msg); }
void VnTabardPatternProc(const FrameMsg & msg) { UiCtlInstanceProc<CPatterns>(msg); }
// Works on the frame of any of the three pickers through the virtual method of CPicker. A frame of
// another class must not be passed.
void VnTabardShuffle(FrameId picker) { CtlCall(picker, &CPicker::Shuffle); }
// Changes only the fields that belong to this picker, so the struct is complete only after all
// three have been read.
void VnTabardReadChoice(FrameId picker, GuildTabard * tabard) { CtlCall(picker, &CPicker::WriteTo, tabard); }
