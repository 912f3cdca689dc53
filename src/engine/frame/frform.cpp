// Forms: the design of windows, and how it adapts to their size.
#include "base/archive/file.h"
#include "base/os/system/path.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "base/services/profile.h"
#include "engine/frame/frameint.h"
#include <algorithm>
#include <cmath>

// Loads window designs from a profile file or a table in code, and computes from them where a
// child goes when its parent has another size than the design. A form holds the design size and
// one entry per control, found by the hash of its name. FrameSetForm connects a frame to its form
// and its present children to their entries. Layout then asks for a child's size and afterwards
// its position, passing in the size that the child finally got. Forms and entries are referenced
// by plain pointers, so they must stay in place once in use.
struct FrameForm;

struct FrameFormEntry {  // a child's layout in the design; y points down
    // Gives access to the design size of the parent, against which growth and distances are
    // measured.
    const FrameForm * form;
    u32 key;  // hash of the child's name, or its child code
    bool isChildCode;
    // On each axis, one edge fixes the distance to that edge, two opposite edges stretch the
    // control, and none keeps its offset from the centre.
    u32 edges;
    Coord2i position;
    Coord2i size;  // 0: the child measures itself
    Coord2i minSize;
};

struct FrameForm {
    u32 nameHash;
    Coord2i size;
    THashLink link;
    std::vector<FrameFormEntry> entries;  // constant once a frame uses the form
};

// Held by pointer so that a form keeps its address when the vector grows; the hash table, the
// entries and the frames all refer to it.
static std::vector<std::unique_ptr<FrameForm>> s_allForms;  // never freed
static THash<FrameForm, &FrameForm::link, &FrameForm::nameHash> s_forms;

// With the default rounding mode, halves go to the even neighbour: 2.5 becomes 2 and 3.5 becomes
// 4.
static i32 RoundToPixels(f32 value) { return static_cast<i32>(std::nearbyint(value)); }
static Coord2i RoundToPixels(const Coord2f & size) { return {RoundToPixels(size.x), RoundToPixels(size.y)}; }
static Coord2f ToFloat(const Coord2i & size) { return {static_cast<f32>(size.x), static_cast<f32>(size.y)}; }
static constexpr i32 MIN_COORD = -32768, MIN_SIZE = 0;

// Takes i64 so that signed and unsigned 32-bit inputs both arrive unchanged before they are
// limited.
static i32 ClampToI16(i64 value, i32 minimum) {
    constexpr i64 MAX_VALUE = 32767;
    return static_cast<i32>(std::clamp<i64>(value, minimum, MAX_VALUE));
}

// --- loading

static u32 ParseEdgeLetters(const char16_t * letters) {
    u32 edges = 0;
    for (; *letters; ++letters) switch (CharToUpperAscii(*letters)) {
        case 'B': edges |= FRAME_FORM_BOTTOM; break;
        case 'L': edges |= FRAME_FORM_LEFT; break;
        case 'R': edges |= FRAME_FORM_RIGHT; break;
        case 'T': edges |= FRAME_FORM_TOP; break;
        case 'S': edges |= FRAME_FORM_SCREEN; break;
        default: break;
        }
    return edges;
}

static void LogMissingSize(const FrameForm & form, u32 edges, const char16_t * control,
                           const char16_t * formName) {
    constexpr u32 HORIZONTAL = FRAME_FORM_LEFT | FRAME_FORM_RIGHT,
                  VERTICAL = FRAME_FORM_TOP | FRAME_FORM_BOTTOM;
    if (edges & FRAME_FORM_SCREEN) return;
    // A control held by the left edge alone keeps its design position. In the other cases the
    // width of the form enters the calculation, and a zero would shift or stretch the control
    // wrongly. This just logs; the control is loaded anyway.
    if ((edges & HORIZONTAL) != FRAME_FORM_LEFT && !form.size.x)
        LogMsg(LOG_ERROR, "Control '%S' in form '%S' requires a non-zero 'DefSize' width value", control,
               formName);
    if ((edges & VERTICAL) != FRAME_FORM_TOP && !form.size.y)
        LogMsg(LOG_ERROR, "Control '%S' in form '%S' requires a non-zero 'DefSize' height value", control,
               formName);
}

static void LoadControl(HProfile profile, const char16_t * section, const char16_t * key, FrameForm * form) {
    const u32 keyHash = StrHashI(key);
    const auto hasSameHash = [keyHash](const FrameFormEntry & entry) { return entry.key == keyHash; };
    // FrameSetForm finds children by this hash, so two entries with the same one couldn't be told
    // apart. The first one stays.
    if (std::any_of(form->entries.begin(), form->entries.end(), hasSameHash)) {
        LogMsg(LOG_ERROR,
               "Frame: Control key '%S' in form '%S' hashes to the same value as another key in the same "
               "section.",
               key, section);
        return;
    }
    // Values: x, y, width, height, edges, minimum width, minimum height.
    constexpr i32 DEFAULT_VALUE = 0;
    const auto readSize = [&](u32 index) {
        return ClampToI16(ProfileGetInt(profile, section, key, DEFAULT_VALUE, index), MIN_SIZE);
    };
    const auto readCoord = [&](u32 index) {
        return ClampToI16(ProfileGetInt(profile, section, key, DEFAULT_VALUE, index), MIN_COORD);
    };
    constexpr u32 EDGES_INDEX = 4;
    const u32 edges = ParseEdgeLetters(ProfileGetString(profile, section, key, u"", EDGES_INDEX));
    LogMissingSize(*form, edges, key, section);
    // The values 10, 20, 100, 30, LR, 50 give position (10, 20), size (100, 30), both horizontal
    // edges and the minimum size (50, 0), as the absent seventh value defaults to 0.
    form->entries.push_back({.form = form,
                             .key = keyHash,
                             .isChildCode = false,
                             .edges = edges,
                             .position = {readCoord(0), readCoord(1)},
                             .size = {readSize(2), readSize(3)},
                             .minSize = {readSize(5), readSize(6)}});
}

// The caller must have checked that the name's hash is free. The entries are still empty and must
// be filled before a frame uses the form.
static FrameForm * AddForm(const char16_t * name, const Coord2i & size) {
    FrameForm * form = s_allForms.emplace_back(new FrameForm{StrHashI(name), size, {}, {}}).get();
    s_forms.Add(form);
    return form;
}

static void LoadForm(HProfile profile, const char16_t * section) {
    constexpr const char16_t * DEF_SIZE = u"DefSize";
    constexpr i32 DEFAULT_VALUE = 0;
    constexpr u32 WIDTH_INDEX = 0, HEIGHT_INDEX = 1;
    // The first form of a name wins, also across files and forms made from tables.
    if (s_forms.Find(StrHashI(section))) {
        LogMsg(LOG_ERROR, "Frame: Form '%S' hashes to same value as an existing form.", section);
        return;
    }
    const Coord2i size = {
        ClampToI16(ProfileGetInt(profile, section, DEF_SIZE, DEFAULT_VALUE, WIDTH_INDEX), MIN_SIZE),
        ClampToI16(ProfileGetInt(profile, section, DEF_SIZE, DEFAULT_VALUE, HEIGHT_INDEX), MIN_SIZE)};
    // The size has to be known before the controls are read, because LogMissingSize checks it.
    FrameForm * form = AddForm(section, size);
    const HProfKeyEnum keys = ProfileEnumKeys(profile, section);
    while (const char16_t * key = ProfileKeyEnumNext(keys))
        if (StrCmpI(key, DEF_SIZE) != 0) LoadControl(profile, section, key, form);
    HandleCloseSafe(keys);
}

// The result tells whether the file could be opened. Duplicate forms and controls are logged and
// skipped without affecting it.
bool FrameLoadForms(const char16_t * filename) {
    if (!VERIFY(filename)) return false;
    const HProfile profile = ProfileCreate();
    const bool isOpen = ProfileAddFile(profile, filename);
    if (isOpen) {
        const HProfSectionEnum sections = ProfileEnumSections(profile);
        while (const char16_t * section = ProfileEnumNext(sections))
            if (*section) LoadForm(profile, section);
        HandleCloseSafe(sections);
    } else {
        char16_t name[MAX_PATH];
        FileRefGetName(filename, name, ArrayLength(name));
        LogMsg(LOG_ERROR, "Frame: Failed to load form file %S", static_cast<const char16_t *>(name));
    }
    // Possible because the forms keep numbers and hashes, but no strings of the profile.
    HandleClose(profile);
    return isOpen;
}

bool FrameHasForm(const char16_t * formName) { return formName && s_forms.Find(StrHashI(formName)); }

// --- applying

void FrameSetForm(FrameId id, const char16_t * formName) {
    Frame * frame = FrameFromIdOrRoot(id);
    if (!frame || !VERIFY(formName)) return;
    const FrameForm * form = s_forms.Find(StrHashI(formName));
    if (!form) return LogMsgAt(LOG_ERROR, __FILE__, __LINE__, "Frame: There is no form '%S'.", formName);
    frame->form = form;
    // Connects the children that exist now; entries without a matching child are skipped.
    for (const FrameFormEntry & entry : form->entries) {
        Frame * child =
            entry.isChildCode ? FrameFindChild(frame, entry.key) : FrameFindNamedChild(frame, entry.key);
        if (!child) continue;
        // Points into the form's vector, so adding an entry later could leave this pointer
        // dangling.
        child->formEntry = &entry;
        FrameQueueLayout(child);
    }
}

void FrameSetFormFromTable(FrameId frame, const char16_t * formName, Coord2u size, u32 count,
                           const FrameFormControl * controls) {
    if (!VERIFY(formName && count && controls)) return;
    // The table is read on the first call for a name. Later calls reuse that form, whatever size
    // and controls they pass.
    if (!FrameHasForm(formName)) {
        FrameForm * form = AddForm(formName, {ClampToI16(size.x, MIN_SIZE), ClampToI16(size.y, MIN_SIZE)});
        for (u32 i = 0; i < count; ++i) {
            const FrameFormControl & control = controls[i];
            form->entries.push_back(
                {.form = form,
                 .key = control.childCode,
                 .isChildCode = true,
                 .edges = control.edges,
                 .position = {ClampToI16(control.x, MIN_COORD), ClampToI16(control.y, MIN_COORD)},
                 .size = {ClampToI16(control.width, MIN_SIZE), ClampToI16(control.height, MIN_SIZE)},
                 .minSize = {ClampToI16(control.minWidth, MIN_SIZE),
                             ClampToI16(control.minHeight, MIN_SIZE)}});
        }
    }
    FrameSetForm(frame, formName);
}

// --- layout of the children

Coord2f FrameFormGetDesignSize(const Frame * frame) {
    return frame->form ? ToFloat(frame->form->size) : Coord2f{};
}
Coord2f FrameFormGetMinSize(const Frame * frame) {
    return frame->formEntry ? ToFloat(frame->formEntry->minSize) : Coord2f{};
}

// Controls marked with FRAME_FORM_SCREEN are laid out against the root's size, whatever the size
// of their parent.
static Coord2i GetAvailableSize(const FrameFormEntry & entry, const Coord2f & parentSize) {
    return RoundToPixels(entry.edges & FRAME_FORM_SCREEN ? FrameGetRootSize() : parentSize);
}

// A size of 0 stays 0, since it means that the child measures itself. For the same reason a
// stretched size stops at 1: design size 100 gives 60 at a growth of -40, but 1 at -120.
static i32 GetStretchedSize(i32 size, bool isStretched, i32 growth) {
    return size && isStretched ? std::max(size + growth, 1) : size;
}

Coord2f FrameFormGetControlSize(const Frame * frame, const Coord2f & parentSize) {
    if (!frame->formEntry) return {};
    const FrameFormEntry & entry = *frame->formEntry;
    const Coord2i available = GetAvailableSize(entry, parentSize), designSize = entry.form->size;
    const bool stretchesX = (entry.edges & FRAME_FORM_LEFT) && (entry.edges & FRAME_FORM_RIGHT);
    const bool stretchesY = (entry.edges & FRAME_FORM_TOP) && (entry.edges & FRAME_FORM_BOTTOM);
    return ToFloat({GetStretchedSize(entry.size.x, stretchesX, available.x - designSize.x),
                    GetStretchedSize(entry.size.y, stretchesY, available.y - designSize.y)});
}

struct AxisDesign {
    i32 position;
    i32 size;
    i32 formSize;
};

// Both halves are rounded down, so a growing window moves the child by one unit at every second step.
static i32 CalcAxisPosition(const AxisDesign & design, bool isAnchoredNear, bool isAnchoredFar,
                            i32 parentSize, i32 size) {
    if (isAnchoredNear) return design.position;
    // Keeps the distance to the far edge. Position 500 and size 100 in a form of 640 leave 40; in
    // a parent of 800 the result is 660, which leaves 40 again.
    if (isAnchoredFar) return design.position + design.size + parentSize - design.formSize - size;
    // Keeps the offset between the two centres. Position 270 and size 100 are centred in a form of
    // 640; a parent of 800 gives 350, centred again.
    return (design.size >> 1) + (parentSize >> 1) + design.position - (design.formSize >> 1) - (size >> 1);
}

Coord2f FrameFormGetControlPosition(const Frame * frame, const Coord2f & parentSize, const Coord2f & size) {
    if (!frame->formEntry) return {};
    const FrameFormEntry & entry = *frame->formEntry;
    const Coord2i available = GetAvailableSize(entry, parentSize), roundedSize = RoundToPixels(size);
    const u32 edges = entry.edges;
    Coord2f position = ToFloat(
        {CalcAxisPosition({entry.position.x, entry.size.x, entry.form->size.x}, edges & FRAME_FORM_LEFT,
                          edges & FRAME_FORM_RIGHT, available.x, roundedSize.x),
         CalcAxisPosition({entry.position.y, entry.size.y, entry.form->size.y}, edges & FRAME_FORM_TOP,
                          edges & FRAME_FORM_BOTTOM, available.y, roundedSize.y)});
    // The position so far is relative to the screen, but it must be relative to the parent. As y
    // points down here and up in client, the parent's top is measured from the root's top: with a
    // root height of 600 and client.y1 at 500, 100 is subtracted.
    if ((edges & FRAME_FORM_SCREEN) && frame->parent) {
        position.x -= frame->parent->client.x0;
        position.y -= FrameGetRootSize().y - frame->parent->client.y1;
    }
    return position;
}
