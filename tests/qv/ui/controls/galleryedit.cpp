// Fields that are typed into, in the game's skin, and what hangs on them. The pictures are looked at.
#include "engine/frame/frameint.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/edit/uictlime.h"
#include "testlib/uibench.h"

static void GroundProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_GROUND))
        FrameContentAddColor(msg.frame, msg.Data<FrameMsgDraw>().outer, 0xFF171B22, FRAME_LAYER_GROUND);
}

class Fields {
public:
    Fields() { m_ground = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, GroundProc); }

    FrameId Add(FrameProc proc, u32 styles, const Rect2f & rect, const char16_t * text,
                const void * param = nullptr) {
        const FrameId field = FrameCreate(m_ground, styles, ++m_codes, proc, param);
        FrameSetRect(field, {rect.x0, rect.y0}, {rect.x1 - rect.x0, rect.y1 - rect.y0});
        if (text) CtlEditSetText(field, text);
        return field;
    }
    void Focus(FrameId field) {
        bench.Settle();
        FrameSetFocus(field);
    }

    UiBench bench;

private:
    FrameId m_ground;
    u32     m_codes = 0;
};

static const CodedChar * Text(const char16_t * text) { return TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}}); }

TEST(UiControlsGallery, Edits) {
    Fields     fields;
    f32        y = 700;
    const auto line = [&] { return Rect2f{60, y -= 40, 360, y + 26}; };
    fields.Add(UiCtlEditProc, 0, line(), u"The road to the lake");
    FrameEnable(fields.Add(UiCtlEditProc, 0, line(), u"Not now"), false);
    CtlEditSetHintText(fields.Add(UiCtlEditProc, 0, line(), u""), Text(u"Name of a friend"));
    const UiLabeledEdit labeled = {0, Text(u"Guild")};
    fields.Add(UiCtlLabeledEditProc, 0, line(), u"Keepers of the Salt", &labeled);
    const FrameId marked = fields.Add(UiCtlEditProc, 0, line(), u"Wrong let7ers 9");
    const u32     marks[] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    CtlEditSetHighlights(marked, ArrayLength(marks), marks);
    fields.Add(UiCtlEditProc, CTL_EDIT_STYLE_PASSWORD, line(), u"secret");
    fields.Add(CtlEditProc, 0, line(), u"without the skin");
    fields.Add(
        UiCtlEditProc, CTL_EDIT_STYLE_MULTILINE, {60, 200, 360, 380},
        u"A letter may be long, and is broken into lines where there is a blank.\n\nIt scrolls when there "
        u"is more than the field can show, by its bar, by the wheel, and by the caret that leaves what is "
        u"seen.\nThis line is the last one.");

    const FrameId name =
        fields.Add(UiCtlEditAutoCompleteProc, CTL_EDITAUTOCOMPLETE_STYLE_SHOW_ALL, {460, 600, 700, 626}, u"");
    const CodedChar * const names[] = {Text(u"Maren Tollgate"), Text(u"mariner"), Text(u"Ossric Vane"),
                                       Text(u"Marrow")};
    CtlEditAutoCompleteSetCandidates(name, ArrayLength(names), names);
    fields.Focus(name);
    fields.bench.Type(u"ma");
    fields.bench.Settle();
    fields.bench.Picture("controls-edits");
}
