// Completes the chain of a downloaded texture, which comes with its largest level alone. The work is cut into
// steps of one level each, so that whoever drives it can let others run in between.
#include "engine/gr/img/grimage.h"
#include "engine/gr/img/imgfile.h"
#include "engine/gr/img/imgscale.h"

struct ImgMipJob {
    ImgBits image;  // in the file's format
    ImgBits work;   // ARGB 8888
    GrFormat format;
    Coord2u dims;
    u32 levels;     // of the full chain
    u32 scaled;     // levels that are there in `work`
    u32 converted;  // levels that are there in `image`
};

namespace {

constexpr f32 SHARPNESS = 1;

enum class Step {
    FAILED,
    MORE,
    DONE
};

Step Decode(ImgMipJob * job, const void * data, usize bytes) {
    u32 provided;
    if (!GrImageDecode(data, bytes, nullptr, nullptr, &job->format, &job->dims, &provided))
        return Step::FAILED;
    if (!ImgFileFits(GR_FORMAT_ARGB8888, job->dims, 1)) return Step::FAILED;  // up to 8 times its blocks
    GrImageDecode(data, bytes, &job->image, nullptr, nullptr, nullptr, nullptr);
    job->levels = ImgCalcLevelCount(job->dims);
    job->scaled = job->converted = provided;
    return Step::MORE;
}

Step BeginScaling(ImgMipJob * job) {
    job->work = ImgAlloc(GR_FORMAT_ARGB8888, job->dims, 0, nullptr);
    u32 last = job->scaled - 1;
    ImgBlt({job->work + last, nullptr, GR_FORMAT_ARGB8888, nullptr},
           {job->image + last, nullptr, job->format, nullptr}, ImgCalcLevelDims(job->dims, last), 1, 0);
    return Step::MORE;
}

Step ScaleLevel(ImgMipJob * job) {
    u32 level = job->scaled++;
    ImgScale(reinterpret_cast<u32 *>(job->work[level]), ImgCalcLevelDims(job->dims, level),
             reinterpret_cast<u32 *>(job->work[level - 1]), ImgCalcLevelDims(job->dims, level - 1),
             SHARPNESS);
    return Step::MORE;
}

Step ConvertLevel(ImgMipJob * job) {
    u32 level = job->converted++;
    ImgBlt({job->image + level, nullptr, job->format, nullptr},
           {job->work + level, nullptr, GR_FORMAT_ARGB8888, nullptr}, ImgCalcLevelDims(job->dims, level), 1,
           0);
    return Step::MORE;
}

Step DoStep(ImgMipJob * job, const void * data, usize bytes, TArray<u8> * file) {
    if (!job->image) return Decode(job, data, bytes);
    if (!job->work) return BeginScaling(job);
    if (job->scaled < job->levels) return ScaleLevel(job);
    if (job->converted < job->levels) return ConvertLevel(job);
    return GrImageEncode(file, u"ytex", job->image, nullptr, job->format, job->dims, 0) ? Step::DONE
                                                                                        : Step::FAILED;
}

void Free(ImgMipJob * job) {
    GrImageFree(job->image);
    GrImageFree(job->work);
    MemFree(job);
}

}  // namespace

bool GrImageCompleteYtexMips(const void * data, usize bytes, TArray<u8> * file, ImgMipJob ** job) {
    if (ImgFileData(data, bytes).Get<u32>(0) != ImgFourCc("YTEX")) return false;
    ImgMipJob * current = job ? *job : nullptr;
    if (!current) current = static_cast<ImgMipJob *>(MemAlloc(sizeof(ImgMipJob), MEM_FLAG_ZERO));
    Step step;
    do {
        step = DoStep(current, data, bytes, file);
    } while (step == Step::MORE && !job);
    if (step != Step::MORE) {
        Free(current);
        current = nullptr;
    }
    if (job) *job = current;
    return step != Step::FAILED;
}
