#include "qv/ui/loading/ldframe.h"
#include "base/archive/file.h"
#include "base/archive/filepath.h"
#include "base/os/system/netaddr.h"
#include "base/rtl/owner.h"
#include "base/rtl/time.h"
#include "engine/controls/ctlimg.h"
#include "engine/controls/view/ctlmarkup.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/frame/frstack.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/map.h"
#include "qv/agentview/avapi.h"
#include "qv/const/constmission.h"
#include "qv/const/consttext.h"
#include "qv/download/dn.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlprogress.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uisettings.h"
#include <algorithm>
#include <bit>
#include <cmath>

namespace {

constexpr u32 MAP_WITHOUT_IMAGE = 855;
constexpr f32 BAND_HEIGHT_FRACTION = 0.13020833f;  // fraction of the screen's height

// --- background image ---------------------------------------------------------------------------------

u32 GetRegionImageFile(u32 region) {
    // Indexed by region.
    constexpr u32 FILES[] = {134761, 134767, 134771, 134773, 134769, 134763, 134775, 134765, 164522,
                             164516, 164520, 164518, 205497, 205495, 205491, 205493, 205499, 283969,
                             283975, 283971, 283973, 293929, 337363, 337357, 337361, 337359, 369352};
    return FILES[region < ArrayLength(FILES) ? region : 0];
}

void RenderMapView(const Coord2u & screenSize) {
    constexpr f32 FOV = 1.308997f, FAR_PLANE = 48000;
    const Coord3f up = {0, 0, -1};
    Coord3f eye, direction;
    MapMissionGetCamera(&eye, &direction);
    const Coord3f target = {eye.x + direction.x, eye.y + direction.y, eye.z + direction.z};
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    GrTransformPerspective(GR_TRANSFORM_CAMERA, FOV, FAR_PLANE,
                           static_cast<f32>(screenSize.x) / static_cast<f32>(screenSize.y),
                           GR_PERSPECTIVE_HORIZONTAL);
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformLookAt(GR_TRANSFORM_VIEW, eye, target, up);
    AvHide();
    MapRenderView(eye, target, up, nullptr);
    GrDeviceEndSubFrame(GR_DEFAULT_DEVICE);
    AvShow();
}

// Captures the current map from the camera position that the map defines. Null: not supported.
HGrTexture CaptureMapImage(const Coord2u & screenSize) {
    constexpr u32 MAX_SIDE = 1024, LEVEL_COUNT = 1;
    constexpr f32 SHARPNESS = 0;
    if (!(GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CAPS) & GR_CAP_RENDER_TARGETS) || !screenSize.x ||
        !screenSize.y)
        return nullptr;
    RenderMapView(screenSize);
    const Coord2u textureDims = {std::min(std::bit_ceil(screenSize.x), MAX_SIDE),
                                 std::min(std::bit_ceil(screenSize.y), MAX_SIDE)};
    const ImgBits capturedImage = GrImageAlloc(GR_FORMAT_ARGB8888, screenSize, LEVEL_COUNT);
    const ImgBits scaledImage = GrImageAlloc(GR_FORMAT_ARGB8888, textureDims, LEVEL_COUNT);
    HGrTexture mapImage = nullptr;
    if (GrDeviceCaptureFrame(GR_DEFAULT_DEVICE, GR_FORMAT_ARGB8888, screenSize, capturedImage[0])) {
        GrImageScale(scaledImage[0], nullptr, GR_FORMAT_ARGB8888, textureDims, capturedImage[0], nullptr,
                     GR_FORMAT_ARGB8888, screenSize, SHARPNESS);
        mapImage = GrTextureCreate(scaledImage, GR_FORMAT_ARGB8888, textureDims, LEVEL_COUNT,
                                   GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS);
    }
    GrImageFree(scaledImage);
    GrImageFree(capturedImage);
    return mapImage;
}

HGrMaterial CreateFadingMaterial(HGrTexture texture) {
    return FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_FADES);
}

FrameId CreateBackgroundImage(FrameId parent, u32 childCode) {
    const FrameId image =
        FrameCreate(parent, FRAME_STYLE_FILL_PARENT | CTLIMG_STYLE_COVER, childCode, CtlImgProc);
    FrameSetDepth(image, FRAME_DEPTH_BELOW);
    return image;
}

void ShowRegionImage(FrameId image, u32 map) {
    // The files have 1024 x 512 texels, but show an image with this aspect ratio. Half a texel is cut off at the
    // edges, where filtering would blend with the opposite edge.
    constexpr Coord2f DISPLAY_SIZE = {1024, 768}, TEXEL = {1.0f / 1024, 1.0f / 512};
    const u32 region = map < MAP_COUNT ? ConstMissionGet(map).region : 0;
    const u32 availableRegion = FileExists(nullptr, GetRegionImageFile(region)) ? region : 0;
    const HandleOwner<HGrMaterial> material =
        CtlMarkupOpenImage(FilePath(GetRegionImageFile(availableRegion)));
    CtlImgSetImage(image, {material, DISPLAY_SIZE, {{TEXEL.x / 2, TEXEL.y / 2}, {1 - TEXEL.x, 1 - TEXEL.y}}});
}

// --- loading screen -----------------------------------------------------------------------------------

class CGlow : public UiCtlInstance {
public:
    void OnCreate(FrameParam) override { FrameIgnoreMouse(Id()); }
    void OnDraw(const FrameMsgDraw & draw) override { UiArtDrawGlow(Id(), draw.size, FRAME_LAYER_FACE); }
};

class CLoading : public UiCtlInstance {
public:
    void OnCreate(FrameParam createParam) override;
    void OnDestroy() override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnTime(const FrameMsgTime & time) override;
    void FadeOut();

private:
    enum ChildCode : u32 {
        CHILD_BAND,
        CHILD_SERVER,
        CHILD_PROGRESS,
        CHILD_MISSION,
        CHILD_STATUS,
        CHILD_FILES,
        CHILD_BACKGROUND,
        CHILD_GLOW = 8,
    };

    void CreateBackground(const LdFrameParam & param);
    void CreateForeground(u32 map);
    void ShowServerAddress();
    void ShowProgress(const DnProgress & progress);

    u32 m_shownChangeHash = 0;  // of the progress shown last
    u32 m_lastUpdateMs = 0;     // time of the last update
    bool m_isFading = false;
};

u32 s_count;

void CLoading::OnCreate(FrameParam createParam) {
    constexpr u32 MAX_FRAME_RATE = 60;  // leaves CPU time for loading
    if (!VERIFY(createParam.Is<LdFrameParam>())) return;
    VERIFY(!s_count++);
    const auto & param = *createParam.As<LdFrameParam>();
    FrameIgnoreMouse(Id());
    UiSetDeviceMetric(GR_METRIC_FRAME_RATE_CAP, MAX_FRAME_RATE);
    CreateBackground(param);
    DnCancelAll();
    DnRequestBaseFiles();
    DnTrackBegin();
    CreateForeground(param.map);
    FrameSubscribe<FrameMsgTime>(Id());
}

void CLoading::OnDestroy() {
    VERIFY(!--s_count);
    UiUpdateFrameRateCap();
    DnTrackEnd();
}

void CLoading::CreateBackground(const LdFrameParam & param) {
    const FrameId image = CreateBackgroundImage(Id(), CHILD_BACKGROUND);
    const Coord2u screenSize = {GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CX),
                                GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CY)};
    FrameSetHideWithUi(image, false);
    const bool canCaptureMap = param.showsMapImage && param.map != MAP_WITHOUT_IMAGE && MapIsCreated();
    const HandleOwner<HGrTexture> mapImage = canCaptureMap ? CaptureMapImage(screenSize) : nullptr;
    if (mapImage) {
        const HandleOwner<HGrMaterial> material = CreateFadingMaterial(mapImage);
        CtlImgSetImage(image, {material, {static_cast<f32>(screenSize.x), static_cast<f32>(screenSize.y)}});
        return;
    }
    ShowRegionImage(image, param.map);
}

void CLoading::CreateForeground(u32 map) {
    constexpr TextId TEXT_WAITING{680};
    constexpr u32 ADDRESS_COLOR = 0xFF7F7F7F;
    const TextId name = map < MAP_COUNT ? ConstMissionGet(map).nameText : TEXT_EMPTY;
    const UiChild CHILDREN[] = {
        {CHILD_SERVER, u"ServerIp", CtlTextProc, TEXT_EMPTY, FRAME_STYLE_HIDDEN},
        {CHILD_MISSION, u"Mission", CtlTextProc, name, CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE},
        {CHILD_PROGRESS, nullptr, UiCtlProgressActionProc, TEXT_EMPTY, FRAME_STYLE_RELAYOUT_PARENT},
        {CHILD_STATUS, nullptr, CtlTextProc, TEXT_WAITING,
         FRAME_STYLE_RELAYOUT_PARENT | CTLTEXT_STYLE_SINGLE_LINE},
        {CHILD_FILES, nullptr, CtlTextProc, TEXT_EMPTY, FRAME_STYLE_RELAYOUT_PARENT | CTLTEXT_STYLE_RIGHT},
        {CHILD_GLOW, nullptr, UiCtlInstanceProc<CGlow>, TEXT_EMPTY, FRAME_STYLE_FILL_PARENT},
        {CHILD_BAND, nullptr, CtlImgProc, TEXT_EMPTY, FRAME_STYLE_RELAYOUT_PARENT}};
    if (!CreateChildren(CHILDREN, u"Loading")) return;
    constexpr u32 BAND_FILE = 205453;
    const HandleOwner<HGrMaterial> band = CtlMarkupOpenImage(FilePath(BAND_FILE));
    constexpr Coord2f BAND_SIZE = {8, 32};
    // Half a texel is cut off at both ends, where filtering would blend with the other end.
    CtlImgSetImage(Child(CHILD_BAND), {band, BAND_SIZE, {{0, 0.5f / BAND_SIZE.y}, {1, 1 - 1 / BAND_SIZE.y}}});
    UiCtlProgressActionSetSkin(Child(CHILD_PROGRESS), UI_ACTION_LOADING);
    FrameSetTextStyle(Child(CHILD_SERVER), CONST_STYLE_DEEMPHASIS);
    CtlTextSetColor(Child(CHILD_SERVER), ADDRESS_COLOR);
    FrameSetTextStyle(Child(CHILD_MISSION), CONST_STYLE_HEADER_2);
    CtlTextSetColor(Child(CHILD_MISSION), UI_WHITE);
    // Above the band and the glow, which have depth 0.
    FrameSetDepth(Child(CHILD_SERVER), 2);
    for (const u32 child : {CHILD_MISSION, CHILD_PROGRESS, CHILD_STATUS, CHILD_FILES})
        FrameSetDepth(Child(child), 1);
    for (const u32 child : {CHILD_STATUS, CHILD_FILES}) CtlTextSetTextFlags(Child(child), GR_FONT_OUTLINE);
}

void CLoading::OnSize(const FrameMsgSize & msg) {
    constexpr f32 BAR_WIDTH_FRACTION = 0.8f, BAR_BOTTOM_FRACTION = 1.0f / 48, GAP = 4;
    const Coord2f screenSize = msg.size;
    const FrameId bar = Child(CHILD_PROGRESS), status = Child(CHILD_STATUS), files = Child(CHILD_FILES);
    if (!bar || !Child(CHILD_BAND)) return;
    const f32 barWidth = std::round(screenSize.x * BAR_WIDTH_FRACTION),
              barHeight = FrameCalcSize(bar, {.x = barWidth}).y;
    const Coord2f barPosition = {(screenSize.x - barWidth) / 2, screenSize.y * BAR_BOTTOM_FRACTION};
    const f32 textY = barPosition.y + barHeight + GAP;
    const Coord2f statusSize = FrameCalcSize(status, screenSize),
                  filesSize = FrameCalcSize(files, screenSize);
    FrameSetRect(bar, barPosition, {barWidth, barHeight});
    FrameSetRect(status, {barPosition.x, textY}, statusSize);
    FrameShow(files, statusSize.x <= barWidth - filesSize.x);
    FrameSetRect(files, {barPosition.x + barWidth - filesSize.x, textY}, filesSize);
    FrameSetRect(Child(CHILD_BAND), {0, 0}, {screenSize.x, screenSize.y * BAND_HEIGHT_FRACTION});
}

void CLoading::OnTime(const FrameMsgTime &) {
    constexpr u32 MIN_INTERVAL_MS = 100;
    if (m_isFading) return;
    ShowServerAddress();
    DnProgress progress = {};
    DnGetProgress(&progress);
    const u32 nowMs = TimeGetMs();
    if (nowMs - m_lastUpdateMs < MIN_INTERVAL_MS || progress.changeHash == m_shownChangeHash) return;
    m_lastUpdateMs = nowMs;
    m_shownChangeHash = progress.changeHash;
    ShowProgress(progress);
}

void CLoading::ShowServerAddress() {
    NetAddr server;
    if (FrameIsShown(Child(CHILD_SERVER)) || !MissionCliGetServerAddress(&server)) return;
    char16_t address[32];
    AddrToString(server, address, ArrayLength(address), ADDR_FORMAT_ADDRESS);
    CtlTextSetCodedText(Child(CHILD_SERVER), TextEncode(TEXT_PLAIN, {{TEXT_STR1, address}}));
    FrameShow(Child(CHILD_SERVER), true);
}

void CLoading::ShowProgress(const DnProgress & progress) {
    constexpr TextId TEXT_WAITING{680}, TEXT_KILOBYTES{681}, TEXT_MEGABYTES{682}, TEXT_WRITING{683},
        TEXT_LOADING{684}, TEXT_CONNECTING{685}, TEXT_FILES{686}, TEXT_NO_FILES{1};
    constexpr u32 KILOBYTE = 1024, STATE_CONNECTING = 5;
    const u32 kilobytes = progress.bytesReceived / KILOBYTE;
    const u32 kilobytesPerSecond = (progress.bytesPerSecond + KILOBYTE / 2) / KILOBYTE;
    const CodedChar * statusText = TextEncode(TEXT_WAITING);
    switch (progress.state) {
    case DN_STATE_IDLE: break;
    case DN_STATE_FETCHING:
        statusText = kilobytes < 1000 ? TextEncode(TEXT_KILOBYTES,
                                                   {{TEXT_NUM1, kilobytes}, {TEXT_NUM2, kilobytesPerSecond}})
                                      : TextEncode(TEXT_MEGABYTES, {{TEXT_NUM1, kilobytes / 1000},
                                                                    {TEXT_NUM2, kilobytes / 100 % 10},
                                                                    {TEXT_NUM3, kilobytesPerSecond}});
        break;
    case DN_STATE_WRITING: statusText = TextEncode(TEXT_WRITING); break;
    case DN_STATE_DONE: statusText = TextEncode(TEXT_LOADING); break;
    case STATE_CONNECTING: statusText = TextEncode(TEXT_CONNECTING); break;
    default: VERIFY(!"unknown download state"); break;
    }
    CtlProgressSetPercent(Child(CHILD_PROGRESS), progress.percent);
    CtlTextSetCodedText(Child(CHILD_STATUS), statusText);
    CtlTextSetCodedText(Child(CHILD_FILES),
                        progress.filesLeft < 0
                            ? TextEncode(TEXT_NO_FILES)
                            : TextEncode(TEXT_FILES, {{TEXT_NUM1, static_cast<u32>(progress.filesLeft)}}));
}

void CLoading::FadeOut() {
    constexpr f32 FADE_SECONDS = 1.5f;
    if (std::exchange(m_isFading, true)) return;
    FrameMakeOverlay(Id());  // stays above the new game windows
    FrameFadeOpacity(Id(), 1, 0, FADE_SECONDS, FRAME_FADE_DESTROY);
}

}  // namespace

void LdShowRegion(FrameId parent, u32 childCode, u32 map) {
    ShowRegionImage(CreateBackgroundImage(parent, childCode), map);
}

void LdFrameProc(const FrameMsg & msg) { UiCtlInstanceProc<CLoading>(msg); }
void LdFrameFadeOut(FrameId frame) { CtlCall(frame, &CLoading::FadeOut); }
