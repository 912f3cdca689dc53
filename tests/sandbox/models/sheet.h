// sheet.h - fixture that renders models of the sandbox's archive to contact sheets, for visual inspection.
#pragma once
#include "base/archive/file.h"
#include "engine/gr/model/grlight.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "engine/model/model.h"
#include "qv/agentview/avkeys.h"
#include "testlib/grrendertest.h"
#include "testlib/path.h"
#include <filesystem>

class ContactSheetTest : public GrRenderTest {
protected:
    static constexpr f32 LOD_DISTANCE_FACTOR =
        2.6f;  // at this distance most models use a lower level of detail, and at twice this distance the next one
    static constexpr u32 BACKGROUND = 0xFF3A4048;

    explicit ContactSheetTest(const Coord2u & cell = {200, 260}) : GrRenderTest(cell), m_cell(cell) {}

    void SetUp() override {
        const auto built = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
        std::filesystem::copy_file(built / "sandbox.dat", m_folder.File("Qv.dat"));
        m_archive = FileOpenArchive(ToProgramPath(m_folder.File("Qv.dat")).c_str(), FILE_OPEN_READ);
        ASSERT_NE(m_archive, nullptr);
        FileSetDefaultArchive(m_archive);
        GrRenderTest::SetUp();
        GrTextureLimitModifications(false);
        m_light = GrLightCreate(GR_LIGHT_DIRECTIONAL, 0xFFFFF0E0, 0.75f);
        GrLightSetDirection(m_light, MathNormalizeCopy({-0.5f, -0.7f, 0.6f}), GR_WORLD_SPACE);
        GrLightSetColorSecondary(m_light, 0xFF788498, 0.6f);
        GrLightEnable(m_light);
        ModelSuppressAsyncLoad(true);
    }
    void TearDown() override {
        ModelSuppressAsyncLoad(false);
        HandleClose(m_light);
        ModelShutdown();
        GrRenderTest::TearDown();
        FileSetDefaultArchive(nullptr);
        HandleClose(m_archive);
    }

    static std::u16string ToPath(u32 fileId) {
        char16_t path[FILE_ID_MAX_PATH];
        FileIdToPath(fileId, path);
        return path;
    }
    static HModel Load(u32 fileId) {
        const HModel model = ModelLoad(ToPath(fileId).c_str(), {});
        EXPECT_TRUE(ModelIsLoaded(model)) << "no model " << fileId;
        return model;
    }
    static u32 GetSequenceIndex(HModel model, u32 id) {
        u32 count = 0, first = 0;
        EXPECT_TRUE(ModelSeqGetRange(model, id, &count, &first)) << std::hex << id;
        return first;
    }
    static Coord3f GetAttachPoint(HModel model, u32 key) {
        TArray<Coord3f> positions;
        ModelGetAttachPoints(model, key, &positions, nullptr);
        EXPECT_GE(positions.Count(), 1u) << std::hex << key;
        return positions.IsEmpty() ? Coord3f{} : positions[0];
    }
    // Returns the time at which the hit lands or the lid opens, in seconds. -1: the sequence has no such event.
    static f32 GetExecuteTime(HModel model, u32 id) {
        u32 count = 0;
        const ModelSeqEvent * events = ModelSeqGetEvents(model, GetSequenceIndex(model, id), &count);
        for (u32 i = 0; i < count; ++i)
            if (events[i].key == AV_EVENT_EXECUTE) return events[i].time;
        return -1;
    }

    void BeginSheet(u32 columns, u32 rows) {
        m_columns = columns;
        m_sheet.assign(usize{columns} * rows * m_cell.x * m_cell.y, BACKGROUND);
        m_next = 0;
    }
    // Draws a model into the next cell. eye: the direction from the model to the camera. distanceFactor: multiplies the distance that
    // decides on the level of detail.
    void DrawCell(HModel model, f32 height = 84, const Coord3f & eye = {-0.35f, 1, -0.12f},
                  f32 distanceFactor = 1) {
        const Coord3f center = {0, 0, -height * 0.42f},
                      eyePosition = center + MathNormalizeCopy(eye) * (height * 2.3f);
        GrTransformIdentity(GR_TRANSFORM_CAMERA);
        GrTransformPerspectiveDevice(GR_TRANSFORM_CAMERA, 0.46f, 6000, GR_PERSPECTIVE_VERTICAL);
        GrTransformIdentity(GR_TRANSFORM_VIEW);
        GrTransformLookAt(GR_TRANSFORM_VIEW, eyePosition, center, {0, 0, -1});
        ModelViewSet(eyePosition * distanceFactor, MathNormalizeCopy(center - eyePosition));
        TArray<HGrModel> renderables;
        for (u32 i = 0; i < 2; ++i) {  // the first call loads that level of detail
            renderables.Clear();
            ModelAnimate(model, 0, &renderables);
        }
        GrModelsCaptureTransform(renderables.Count(), renderables.Data());
        GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, BACKGROUND);
        GrDeviceDrawModels(device, renderables.Count(), renderables.Data(), 0);
        std::vector<u32> pixels(usize{m_cell.x} * m_cell.y);
        EXPECT_TRUE(GrDeviceCaptureFrame(device, GR_FORMAT_ARGB8888, m_cell, pixels.data()));
        GrDeviceEndFrame(device);
        const usize pitch = usize{m_columns} * m_cell.x;
        const usize first = m_next / m_columns * m_cell.y * pitch + m_next % m_columns * m_cell.x;
        for (u32 y = 0; y < m_cell.y; ++y)
            for (u32 x = 0; x < m_cell.x; ++x)
                m_sheet[first + y * pitch + x] = pixels[usize{y} * m_cell.x + x] | 0xFF000000;
        ++m_next;
    }
    u32 Pixel(u32 cell, u32 x, u32 y) const {
        return m_sheet[(usize{cell / m_columns} * m_cell.y + y) * m_columns * m_cell.x +
                       cell % m_columns * m_cell.x + x];
    }
    u32 CountDifferentPixels(u32 cell, u32 other) const {
        constexpr i32 MAX_GREEN_DIFFERENCE = 48;
        u32 different = 0;
        for (u32 at = 0; at < m_cell.x * m_cell.y; ++at) {
            const auto green = [&](u32 of) {
                return static_cast<i32>(Pixel(of, at % m_cell.x, at / m_cell.x) >> 8 & 0xFF);
            };
            different += std::abs(green(cell) - green(other)) > MAX_GREEN_DIFFERENCE;
        }
        return different;
    }
    u32 CountCoveredPixels(u32 cell) const {
        u32 covered = 0;
        for (u32 at = 0; at < m_cell.x * m_cell.y; ++at)
            covered += Pixel(cell, at % m_cell.x, at / m_cell.x) != BACKGROUND;
        return covered;
    }
    void WriteSheet(const char * name) {  // to build/pictures/NAME.png
        const u32 width = m_columns * m_cell.x;
        TestWriteImage(name, m_sheet.data(), width, static_cast<u32>(m_sheet.size() / width));
    }

private:
    const Coord2u m_cell;
    TestFolder m_folder;
    HArchive m_archive = nullptr;
    HGrLight m_light = nullptr;
    u32 m_columns = 1;
    u32 m_next = 0;
    std::vector<u32> m_sheet;
};
