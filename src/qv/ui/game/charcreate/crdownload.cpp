// Which pieces that the figure is to wear are still being downloaded.
#include "base/archive/file.h"
#include "engine/controls/ctltext.h"
#include "engine/text/text.h"
#include "qv/const/constcomposite.h"
#include "qv/download/dn.h"
#include "qv/item/itcli.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/charcreate/crpages.h"
#include "qv/ui/game/controls/gmitemimage.h"
#include <algorithm>
#include <cmath>

namespace {

class CDownload final : public UiCtlInstance {
    static constexpr u32 CHILD_TEXT = ITEM_EQUIP_SLOTS;  // the others are the pieces, by their slots
    static constexpr f32 FADE_SECONDS = 0.5f;

    void OnCreate(FrameParam createParam) override {
        constexpr TextId TEXT_ALMOST{684};
        if (!VERIFY(createParam)) return;
        m_context = createParam.As<CrContext>();
        FrameIgnoreMouse(Id());
        FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_TEXT, CtlTextProc, TextEncode(TEXT_ALMOST));
        FrameSetOpacity(Child(CHILD_TEXT), 0);
        FrameSubscribe<FrameMsgTime>(Id());
    }
    void OnTime(const FrameMsgTime & time) override {
        if (FrameIsVisible(Id())) Look();
        Glide(time.seconds);
    }

    bool Fetch(u32 item) const {  // what the figure wears of it; true: it is there
        const ConstComposite & row = ConstCompositeGet(ItemCliGetData(item).file);
        bool isThere = true;
        for (const u32 file : (m_context->Sex() ? row.women : row.men).pieces) {
            if (!file || FileExists(nullptr, file)) continue;
            DnRequestFiles(1, &file, DN_REQUEST_HIGH_PRIORITY);
            isThere = false;
        }
        return isThere;
    }
    void Look() {
        const bool wasWaiting = IsWaiting();
        for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot) {
            const u32 item = m_context->Item(slot);
            const bool isAwaited = item && !Fetch(item) && slot > EQUIP_OFF_HAND;  // weapons come unseen
            const u32 awaited = isAwaited ? item : 0;
            if (std::exchange(m_awaited[slot], awaited) == awaited) continue;
            awaited ? Show(slot) : FrameFadeOpacity(Child(slot), 1, 0, FADE_SECONDS, FRAME_FADE_DESTROY);
        }
        if (IsWaiting() != wasWaiting)
            FrameFadeOpacity(Child(CHILD_TEXT), wasWaiting, !wasWaiting, FADE_SECONDS);
    }
    bool IsWaiting() const {
        return std::any_of(m_awaited, std::end(m_awaited), [](u32 item) { return item != 0; });
    }
    void Show(u32 slot) {
        const GmItemImage image = {.flags = GM_ITEM_IMAGE_NO_TIP, .item = m_awaited[slot]};
        DestroyChild(slot);
        FrameCreate(Id(), 0, slot, GmItemImageProc, &image);
        FrameIgnoreMouse(Child(slot));
        FrameFadeOpacity(Child(slot), 0, 1, FADE_SECONDS, FRAME_FADE_FROM_SOURCE);
        m_places[slot] = {.to = PlaceOf(slot)};
    }

    // One behind the other; where one has come, the rest move up.
    f32 PlaceOf(u32 slot) const {
        constexpr f32 GAP = 4;
        f32 x = FrameGetGeometry(Child(CHILD_TEXT)).size.x + GAP;
        for (u32 before = 0; before < slot; ++before)
            if (m_awaited[before]) x += SIDE + GAP;
        return x;
    }
    void Glide(f32 seconds) {
        for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot) {
            if (!m_awaited[slot]) continue;
            Place & place = m_places[slot];
            if (const f32 to = PlaceOf(slot); to != place.to) place = {place.Now(), to, 0};
            place.seconds = std::min(1.0f, place.seconds + seconds);
            FrameSetRect(Child(slot), {place.Now() + (SIDE - WIDTH) / 2, 0}, {WIDTH, SIDE});
        }
    }
    void OnSize(const FrameMsgSize & msg) override {
        const Coord2f text = FrameCalcSize(Child(CHILD_TEXT), {0, 0});
        FrameSetRect(Child(CHILD_TEXT), {0, (msg.size.y - text.y) / 2}, text);
    }

    struct Place {
        f32 from = 0, to = 0;
        f32 seconds = 1;  // on its way, which takes one
        f32 Now() const { return std::lerp(from, to, seconds); }
    };
    static constexpr f32 SIDE = 24, WIDTH = 19.5f;  // of a place, and of the picture in it
    const CrContext * m_context = nullptr;
    u32 m_awaited[ITEM_EQUIP_SLOTS] = {};  // items
    Place m_places[ITEM_EQUIP_SLOTS];
};

}  // namespace

void CrDownloadProc(const FrameMsg & msg) { UiCtlInstanceProc<CDownload>(msg); }
