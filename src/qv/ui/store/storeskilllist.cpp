// The skills in a skill pack: a group per profession, sorted by name, two skills per row.
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/const/constchar.h"
#include "qv/const/constskill.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/shared/uiicon.h"
#include "qv/ui/store/storeart.h"
#include "qv/ui/store/storecontrols.h"
#include "qv/ui/store/storedetails.h"
#include "qv/ui/store/storefile.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <span>
#include <string>
#include <vector>

namespace {

// Fills a scrolling list with the skills of one pack and returns how many are core and how many
// belong to the chapter. CSkillList::ShowPack stores the product and runs FillList, which adds a
// header and blank CSkillRow items per profession, then requests the names. They come back through
// OnDecodedText by index into m_skills; with the last name of a group, the group is sorted and
// ShowRows hands its skills to the rows. A row then polls for its icon files on FrameMsgTime until
// they are drawn. A language change runs FillList again for the same product.
struct Skill {
    u32 id;
    std::u16string name;
    bool isNameDecoded = false;
};

// --- header of a group ---------------------------------------------------------------------------------------------

class CGroupHeader final : public UiCtlInstance {
private:
    enum ChildCode : u32 {
        CHILD_NAME,
        CHILD_DIVIDER,
    };
    void OnCreate(FrameParam profession) override {
        static constexpr TextId TEXT_NAMES[CHAR_PROFESSIONS] = {
            TextId{57818}, TextId{2041}, TextId{2042}, TextId{2043},  TextId{2044}, TextId{2045},
            TextId{2046},  TextId{2047}, TextId{2048}, TextId{31548}, TextId{31549}};
        if (!VERIFY(profession.Is<u32>())) return;
        // The index comes from CSkillList::AddGroup. It fits the table because no entry of PACKS
        // has more than 11 professions, and there are 11 names.
        const u32 professionIndex = *profession.As<u32>();
        const FrameId name = FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_NAME, CtlTextProc,
                                         TextEncode(TEXT_NAMES[professionIndex]));
        FrameSetTextStyle(name, CONST_STYLE_HEADER_2);
        StoreImageCreate(Id(), CHILD_DIVIDER, STORE_ART_DIVIDER);
    }
    // Reserves one font height above the name and one below it, where the divider goes. With a
    // font height of 16 and a name 20 high, the header is 52 high; y grows upwards, so OnSize puts
    // the name at 16 to 36 and the divider at 8 to 12.
    void OnMeasure(FrameMsgMeasure & measure) override {
        measure.size = {measure.limit.x,
                        FrameCalcSize(Child(CHILD_NAME), {}).y + 2 * FrameGetFontHeight(Id())};
        SkipBaseProc();
    }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 DIVIDER_HEIGHT = 4;
        const f32 fontHeight = FrameGetFontHeight(Id());
        const Coord2f nameSize = FrameCalcSize(Child(CHILD_NAME), {});
        FrameSetRect(Child(CHILD_NAME), {(msg.size.x - nameSize.x) / 2, msg.size.y - fontHeight - nameSize.y},
                     nameSize);
        FrameSetRect(Child(CHILD_DIVIDER), {fontHeight / 2, fontHeight / 2},
                     {std::max(1.0f, msg.size.x - fontHeight), DIVIDER_HEIGHT});
    }
};

// --- row of two skills ----------------------------------------------------------------------------------------------

constexpr u32 SKILLS_PER_ROW = 2;

class CSkillRow final : public UiCtlInstance {
public:
    void SetSkills(std::span<const Skill> skills);  // 1 or 2
    ~CSkillRow() noexcept override {}
    // The border art is shared by all rows, so it is opened for the class and not per row.
    // DrawIcon copies from it.
    static void OnClassInit() { s_borders.Open(); }
    static void OnClassShutdown() { s_borders.Close(); }

private:
    static constexpr f32 ICON_SIZE = 32;

    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnTime(const FrameMsgTime &) override { PollIcons(); }
    void PollIcons();
    void DrawIcon(u32 column);

    static UiArtList s_borders;

    HandleOwner<HFrameImageList> m_icons;
    // 0 marks an empty column: no icon to wait for and none to draw.
    u32 m_skills[SKILLS_PER_ROW] = {0, 0};
    // OnDraw leaves out a column while this is false, and PollIcons keeps asking for its file.
    bool m_isIconDrawn[SKILLS_PER_ROW] = {false, false};
};
UiArtList CSkillRow::s_borders(SKIN_SKILL_FRAMES);

}  // namespace

void CSkillRow::OnCreate(FrameParam) {
    m_icons = UiIconCreate(SKILLS_PER_ROW);
    // The column number doubles as the child code, so Child(column) is the name in that column.
    for (u32 column = 0; column < SKILLS_PER_ROW; ++column)
        FrameCreate(Id(), CTLTEXT_STYLE_MIDDLE | CTLTEXT_STYLE_SINGLE_LINE, column, CtlTextProc);
}

// Called by CSkillList::ShowRows once the group is sorted; until then the row is blank. Both
// columns are replaced: given a single skill, the second gets id 0 and an empty text, so nothing
// of an earlier skill remains.
void CSkillRow::SetSkills(std::span<const Skill> skills) {
    constexpr u32 COLOR_ELITE = 0xFFE6B932;
    for (u32 column = 0; column < SKILLS_PER_ROW; ++column) {
        const Skill * skill = column < skills.size() ? &skills[column] : nullptr;
        m_skills[column] = skill ? skill->id : 0;
        m_isIconDrawn[column] = false;
        CtlTextSetText(Child(column), skill ? skill->name.c_str() : u"");
        const bool isElite = skill && (ConstSkillGet(skill->id).flags & SKILL_ELITE);
        CtlTextSetColor(Child(column), isElite ? COLOR_ELITE : UI_OFF_WHITE);
    }
    FrameContentClear(Id());
    // Must come before the first poll, because PollIcons unsubscribes when nothing is left to wait
    // for. The other way round, a row whose icons are all there at once would stay subscribed for
    // no reason.
    FrameSubscribe<FrameMsgTime>(Id());
    PollIcons();
}

// Tries each outstanding icon again. Empty and finished columns are skipped and leave hasAllIcons
// true, so a row with one skill waits for one icon only.
void CSkillRow::PollIcons() {
    bool hasAllIcons = true;
    for (u32 column = 0; column < SKILLS_PER_ROW; ++column) {
        if (!m_skills[column] || m_isIconDrawn[column]) continue;
        m_isIconDrawn[column] = StoreFileRequest(UiSkillGetIconFileId(m_skills[column]));
        if (m_isIconDrawn[column]) {
            DrawIcon(column);
            // Earlier content was built without this icon, so it is cleared for OnDraw to add the
            // image.
            FrameContentClear(Id());
        }
        hasAllIcons = hasAllIcons && m_isIconDrawn[column];
    }
    if (hasAllIcons) FrameUnsubscribe<FrameMsgTime>(Id());
}

// Composes one slot of the image list: the icon, then the frame, then an overlay for elite skills.
// PollIcons calls it only after StoreFileRequest has returned true for the icon file.
void CSkillRow::DrawIcon(u32 column) {
    constexpr u32 BORDER_TEXELS = 4;  // cropped from each side of the icon file
    constexpr auto OVERLAY_FLAGS = FRAME_IMAGE_BLT_LAYER_2 | FRAME_IMAGE_BLT_BLEND;
    const HandleOwner<HGrTexture> icon =
        GrTextureCreateFromFile(FilePath(UiSkillGetIconFileId(m_skills[column])),
                                GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS);
    FrameImageListBlt(m_icons, column, icon, {BORDER_TEXELS, BORDER_TEXELS});
    FrameImageListCopy(m_icons, column, s_borders.Get(), SKIN_SKILL_FRAME, FRAME_IMAGE_BLT_LAYER_2);
    // Must follow the plain frame: both go to layer 2, and this one is blended with what is
    // already there.
    if (ConstSkillGet(m_skills[column]).flags & SKILL_ELITE)
        FrameImageListCopy(m_icons, column, s_borders.Get(), SKIN_SKILL_FRAME_ELITE, OVERLAY_FLAGS);
}

void CSkillRow::OnDraw(const FrameMsgDraw & draw) {
    if (!draw.Has(FRAME_LAYER_BACKGROUND_2)) return;
    // The free half font height lies below the icon, so at the height given by OnMeasure the icon
    // ends exactly at the top of the row.
    const f32 bottom = FrameGetFontHeight(Id()) / 2;
    for (u32 column = 0; column < SKILLS_PER_ROW; ++column) {
        const f32 left = draw.size.x * static_cast<f32>(column) / SKILLS_PER_ROW;
        if (m_isIconDrawn[column])
            FrameContentAddImage(Id(), {left, bottom, left + ICON_SIZE, bottom + ICON_SIZE}, m_icons, column,
                                 FRAME_LAYER_BACKGROUND_2);
    }
}

void CSkillRow::OnMeasure(FrameMsgMeasure & measure) {
    measure.size = {measure.limit.x, ICON_SIZE + FrameGetFontHeight(Id()) / 2};
    SkipBaseProc();
}

void CSkillRow::OnSize(const FrameMsgSize & msg) {
    // With a row width of 400 and a font height of 16, the gap is 8 and a column is 200 wide. The
    // names then start at x 40 and 240 and are 160 wide. They start at the same y as the icons in
    // OnDraw.
    const f32 gap = FrameGetFontHeight(Id()) / 2, columnWidth = msg.size.x / SKILLS_PER_ROW,
              textLeft = ICON_SIZE + gap;
    for (u32 column = 0; column < SKILLS_PER_ROW; ++column)
        FrameSetRect(Child(column), {static_cast<f32>(column) * columnWidth + textLeft, gap},
                     {std::max(1.0f, columnWidth - textLeft), std::max(1.0f, msg.size.y - gap)});
}

// --- list -------------------------------------------------------------------------------------------------------------

namespace {

class CSkillList final : public UiCtlInstance {
public:
    StoreSkillCounts ShowPack(u32 product);

private:
    enum ChildCode : u32 {
        CHILD_LIST,
        CHILD_CAPTION,
    };
    // A run of neighbouring entries in m_skills and the rows that show them. Sorting stays within
    // the run, so these bounds hold until the next FillList.
    struct Group {
        u32 firstSkill;  // index into m_skills
        u32 skillCount;
        u32 firstRowCode;  // item code in the list
        // Counts down as names arrive; at 0 the group is sorted and shown.
        u32 pendingNames;
    };

    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnDecodedText(const FrameMsgDecodedText & text) override;
    void OnLanguage(const FrameMsgLanguage &) override { FillList(); }

    void FillList();
    void AddGroup(u32 chapter, u32 profession, bool includesCore);
    u32 AddSkills(u32 chapter, u32 profession);
    void ShowRows(const Group & group);

    std::vector<Skill> m_skills;
    std::vector<Group> m_groups;
    StoreSkillCounts m_counts = {0, 0};
    u32 m_product = STORE_PRODUCT_NONE;
    // Headers and rows take their codes from this one sequence, so no two items in the list share
    // a code.
    u32 m_nextItemCode = 0;
};

}  // namespace

void CSkillList::OnCreate(FrameParam) {
    constexpr TextId TEXT_SKILLS{353};
    static constexpr CtlViewPage ROWS = {.styles = FRAME_STYLE_NONE, .proc = CtlFrameListProc};
    const FrameId caption =
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_CAPTION, CtlTextProc, TextEncode(TEXT_SKILLS));
    FrameSetTextStyle(caption, CONST_STYLE_HEADER_2);
    CtlTextSetColor(caption, UI_CREAM);
    CtlTextSetTextFlags(caption, GR_FONT_SHADOW);
    FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_LIST, UiCtlViewProc, &ROWS);
    FrameSubscribe<FrameMsgLanguage>(Id());
}

void CSkillList::OnSize(const FrameMsgSize & msg) {
    const f32 captionHeight = FrameCalcSize(Child(CHILD_CAPTION), {.x = msg.size.x}).y;
    // The caption sits at the top; the list gets what is left below it, less a gap of half a font
    // height, and at least 1.
    const f32 listHeight = std::max(1.0f, msg.size.y - captionHeight - FrameGetFontHeight(Id()) / 2);
    FrameSetRect(Child(CHILD_CAPTION), {0, msg.size.y - captionHeight}, {msg.size.x, captionHeight});
    FrameSetRect(Child(CHILD_LIST), {0, 0}, {msg.size.x, listHeight});
}

// The counts are complete on return even if names are still missing, because AddGroup counts the
// skills before any name is requested.
StoreSkillCounts CSkillList::ShowPack(u32 product) {
    m_product = product;
    FillList();
    return m_counts;
}

// Rebuilds the list, the groups and the counts from m_product. A product without an entry in PACKS
// leaves the list empty and both counts at 0.
void CSkillList::FillList() {
    static constexpr struct {
        u32 product;
        u32 chapter;
        u32 professionCount;
        bool includesCore;  // also the skills of chapter 0, shared by all chapters
    } PACKS[] = {
        {PRODUCT_FIRST_SKILLS_OLD, 1, 7, true},  {PRODUCT_SECOND_SKILLS_OLD, 2, 9, true},
        {PRODUCT_THIRD_SKILLS_OLD, 3, 11, true}, {PRODUCT_SHARED_SKILLS, 0, 7, false},
        {PRODUCT_FIRST_SKILLS, 1, 7, false},     {PRODUCT_SECOND_SKILLS, 2, 9, false},
        {PRODUCT_THIRD_SKILLS, 3, 11, false},    {PRODUCT_EXPANSION_SKILLS, 4, 11, false},
    };
    m_counts = {0, 0};
    m_nextItemCode = 0;
    m_skills.clear();
    m_groups.clear();
    CtlFrameListClear(Child(CHILD_LIST));
    for (const auto & pack : PACKS)
        for (u32 profession = 0; pack.product == m_product && profession < pack.professionCount; ++profession)
            AddGroup(pack.chapter, profession, pack.includesCore);
    // OnDecodedText can run within this call, and needs all groups.
    for (u32 i = 0; i < m_skills.size(); ++i)
        FrameDecodeText(Id(), TextEncode(ConstSkillGet(m_skills[i].id).nameText), i);
}

u32 CSkillList::AddSkills(u32 chapter, u32 profession) {
    constexpr u32 EXCLUDED_FLAGS = SKILL_MAX_THREE_PER_BAR | SKILL_NOT_FOR_HEROES;
    u32 count = 0, skillId = 0;
    // The walk starts with id 0 and ends when 0 comes back. An excluded skill still becomes the
    // starting point of the next step, so the walk goes on after it.
    while ((skillId = StoreSkillNext(chapter, profession, skillId)) != 0) {
        if (ConstSkillGet(skillId).flags & EXCLUDED_FLAGS) continue;
        m_skills.push_back({skillId, {}});
        ++count;
    }
    return count;
}

// Takes the code for the header first, then one code per row. If the first group has 5 skills, its
// header is 0, its (5 + 1) / 2 = 3 rows are 1 to 3, and the next header is 4.
void CSkillList::AddGroup(u32 chapter, u32 profession, bool includesCore) {
    constexpr u32 CORE_CHAPTER = 0;
    const FrameId list = Child(CHILD_LIST);
    const u32 headerCode = m_nextItemCode++, firstSkill = static_cast<u32>(m_skills.size());
    CtlFrameListAddItem(list, FRAME_STYLE_NONE, headerCode, UiCtlInstanceProc<CGroupHeader>, &profession);
    if (includesCore) m_counts.core += AddSkills(CORE_CHAPTER, profession);
    m_counts.chapter += AddSkills(chapter, profession);
    const u32 skillCount = static_cast<u32>(m_skills.size()) - firstSkill;
    // Core and chapter skills were added back to back, so one range covers both and they are
    // sorted together. In a group without skills pendingNames starts at 0, but no index falls into
    // its empty range, so it is never lowered below that.
    m_groups.push_back({.firstSkill = firstSkill,
                        .skillCount = skillCount,
                        .firstRowCode = m_nextItemCode,
                        .pendingNames = skillCount});
    for (u32 row = 0; row < (skillCount + SKILLS_PER_ROW - 1) / SKILLS_PER_ROW; ++row)
        CtlFrameListAddItem(list, FRAME_STYLE_NONE, m_nextItemCode++, UiCtlInstanceProc<CSkillRow>);
    // The header of an empty group is hidden, not removed, and keeps its code. In packs with core
    // skills it stays visible.
    if (!skillCount && !includesCore) CtlFrameListShowItem(list, headerCode, false);
}

void CSkillList::OnDecodedText(const FrameMsgDecodedText & text) {  // text.param: index into m_skills
    // Ignores an index beyond the list and a second text for the same entry. A repeat would lower
    // pendingNames twice, and after sorting the index may belong to another skill.
    if (text.param >= m_skills.size() || std::exchange(m_skills[text.param].isNameDecoded, true)) return;
    m_skills[text.param].name = text.text;
    for (Group & group : m_groups) {
        // The order of these tests matters: pendingNames is lowered only if the index lies in this
        // group, and a result other than 0 means that names are still missing.
        if (text.param < group.firstSkill || text.param >= group.firstSkill + group.skillCount ||
            --group.pendingNames)
            continue;
        // Sorting has to wait for the last name, since requests refer to skills by position.
        // Moving entries earlier would give later names to the wrong skills.
        const auto begin = m_skills.begin() + group.firstSkill;
        std::sort(begin, begin + group.skillCount,
                  [](const Skill & a, const Skill & b) { return a.name < b.name; });
        return ShowRows(group);
    }
}

void CSkillList::ShowRows(const Group & group) {
    // With 5 skills the rows get 2, 2 and 1: the last one starts at offset 4, and min(2, 5 - 4) is
    // 1. A row for which the list returns no frame is passed over.
    for (u32 row = 0; SKILLS_PER_ROW * row < group.skillCount; ++row)
        if (const FrameId skillRow = CtlFrameListGetItemFrameId(Child(CHILD_LIST), group.firstRowCode + row))
            CtlCall(skillRow, &CSkillRow::SetSkills,
                    std::span(&m_skills[group.firstSkill + SKILLS_PER_ROW * row],
                              std::min(u32{SKILLS_PER_ROW}, group.skillCount - SKILLS_PER_ROW * row)));
}

void StoreSkillListProc(const FrameMsg & msg) { UiCtlInstanceProc<CSkillList>(msg); }
StoreSkillCounts StoreSkillListShowPack(FrameId list, u32 product) {
    return CtlCall(list, &CSkillList::ShowPack, product);
}
