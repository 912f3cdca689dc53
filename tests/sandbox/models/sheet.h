// sheet.h - the models of the sandbox's archive, drawn side by side on contact sheets: somebody has to look at them.
#pragma once
#include "base/archive/file.h"
#include "engine/gr/model/grlight.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "engine/model/model.h"
#include "qv/agentview/avkeys.h"
#include "testlib/grpicture.h"
#include "testlib/path.h"
#include <filesystem>

class ModelSheet : public GrRenderTest {
protected:
    static constexpr f32 AFAR = 2.6f;  // where most things have fewer triangles; at twice that even fewer
    static constexpr u32 CLEAR = 0xFF3A4048;

    explicit ModelSheet(const Coord2u & cell = {200, 260}) : GrRenderTest(cell), m_cell(cell) {}

    void SetUp() override {
        const auto built = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
        std::filesystem::copy_file(built / "sandbox.dat", m_folder.File("Qv.dat"));
        m_archive = FileOpenArchive(Inside(m_folder.File("Qv.dat")).c_str(), FILE_OPEN_READ);
        ASSERT_NE(m_archive, nullptr);
        FileSetDefaultArchive(m_archive);
        GrRenderTest::SetUp();
        GrTextureSetModificationBudget(false);
        m_light = GrLightCreate(GR_LIGHT_DIRECTIONAL, 0xFFFFF0E0, 0.75f);
        GrLightSetDirection(m_light, MathNormalizeCopy({-0.5f, -0.7f, 0.6f}), false);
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

    static std::u16string PathOf(u32 fileId) {
        char16_t path[FILE_ID_MAX_PATH];
        FileIdToPath(fileId, path);
        return path;
    }
    static HModel Load(u32 fileId) {
        const HModel model = ModelLoad(PathOf(fileId).c_str(), {}, 0);
        EXPECT_TRUE(ModelIsLoaded(model)) << "no model " << fileId;
        return model;
    }
    static u32 IndexOf(HModel model, u32 id) {
        u32 count = 0, first = 0;
        EXPECT_TRUE(ModelSeqGetRange(model, id, &count, &first)) << std::hex << id;
        return first;
    }
    static Coord3f PointOf(HModel model, u32 key) {
        TArray<Coord3f> places;
        ModelGetAttachPoints(model, key, &places, nullptr);
        EXPECT_GE(places.Count(), 1u) << std::hex << key;
        return places.IsEmpty() ? Coord3f{} : places[0];
    }
    static f32 ExecuteTime(HModel model,
                           u32 id) {  // when the blow falls or the lid opens; below 0 it never does
        u32 count = 0;
        const ModelSeqEvent * events = ModelSeqGetEvents(model, IndexOf(model, id), &count);
        for (u32 i = 0; i < count; ++i)
            if (events[i].key == AV_EVENT_EXECUTE) return events[i].time;
        return -1;
    }

    void Begin(u32 columns, u32 rows) {
        m_columns = columns;
        m_sheet.assign(usize{columns} * rows * m_cell.x * m_cell.y, CLEAR);
        m_next = 0;
    }
    // Draws one model into the next cell, from the front and a little aside unless `eye` says otherwise.
    // afar: as it is drawn from so many times the distance.
    void Cell(HModel model, f32 height = 84, const Coord3f & eye = {-0.35f, 1, -0.12f}, f32 afar = 1) {
        const Coord3f middle = {0, 0, -height * 0.42f},
                      from = middle + MathNormalizeCopy(eye) * (height * 2.3f);
        GrTransformIdentity(GR_TRANSFORM_CAMERA);
        GrTransformPerspectiveDevice(GR_TRANSFORM_CAMERA, 0.46f, 5000, GR_PERSPECTIVE_VERTICAL);
        GrTransformIdentity(GR_TRANSFORM_VIEW);
        GrTransformLookAt(GR_TRANSFORM_VIEW, from, middle, {0, 0, -1});
        ModelViewSet(from * afar, MathNormalizeCopy(middle - from));
        TArray<HGrModel> shown;
        for (u32 i = 0; i < 2; ++i) {  // the first time it finds out what it needs for that
            shown.Clear();
            ModelAnimate(model, 0, &shown, 0);
        }
        GrModelsCaptureTransform(shown.Count(), shown.Data());
        GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, CLEAR);
        GrDeviceDrawModels(device, shown.Count(), shown.Data(), 0);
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
    u32 CountDifferent(u32 cell, u32 other) const {  // pixels
        constexpr i32 ALIKE = 48;
        u32 different = 0;
        for (u32 at = 0; at < m_cell.x * m_cell.y; ++at) {
            const auto green = [&](u32 of) {
                return static_cast<i32>(Pixel(of, at % m_cell.x, at / m_cell.x) >> 8 & 0xFF);
            };
            different += std::abs(green(cell) - green(other)) > ALIKE;
        }
        return different;
    }
    u32 CountCovered(u32 cell) const {  // pixels
        u32 covered = 0;
        for (u32 at = 0; at < m_cell.x * m_cell.y; ++at)
            covered += Pixel(cell, at % m_cell.x, at / m_cell.x) != CLEAR;
        return covered;
    }
    void End(const char * name) {  // build/pictures/NAME.png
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
