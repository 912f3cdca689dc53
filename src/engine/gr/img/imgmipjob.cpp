// Completes the mip chain of a downloaded texture, which only has its largest level. The work is divided into steps
// of one level each, so that the caller can spread it over time.
#include "engine/gr/img/grimage.h"
#include "engine/gr/img/imgfile.h"
#include "engine/gr/img/imgscale.h"

struct ImgMipJob {
    ImgBits image;      // the result, in the file's format
    ImgBits argbImage;  // intermediate levels in ARGB 8888
    GrFormat format;
    Coord2u dims;
    u32 levels;           // length of the full mip chain
    u32 scaledLevels;     // levels available in argbImage
    u32 convertedLevels;  // levels available in image
};

namespace {

constexpr f32 SHARPNESS = 1;

enum class Step {
    FAILED,
    CONTINUE,
    DONE
};

Step DecodeFile(ImgMipJob * job, const void * data, usize bytes) {
    u32 fileLevels;
    // Without outputs for the pixels, this only reads the header.
    if (!GrImageDecode(data, bytes, nullptr, IMG_NO_PALETTE, &job->format, &job->dims, &fileLevels))
        return Step::FAILED;
    // ARGB needs up to 8 times the memory of the blocks.
    if (!ImgIsSizeAllowed(GR_FORMAT_ARGB8888, job->dims)) return Step::FAILED;
    GrImageDecode(data, bytes, &job->image);
    job->levels = ImgCalcLevelCount(job->dims);
    job->scaledLevels = job->convertedLevels = fileLevels;
    return Step::CONTINUE;
}

Step BeginScaling(ImgMipJob * job) {
    job->argbImage = ImgAlloc(GR_FORMAT_ARGB8888, job->dims, IMG_ALL_LEVELS);
    u32 lastLevel = job->scaledLevels - 1;
    ImgBlt({.bits = job->argbImage + lastLevel, .format = GR_FORMAT_ARGB8888},
           {.bits = job->image + lastLevel, .format = job->format}, ImgCalcLevelDims(job->dims, lastLevel));
    return Step::CONTINUE;
}

Step ScaleLevel(ImgMipJob * job) {
    u32 level = job->scaledLevels++;
    ImgScale(reinterpret_cast<u32 *>(job->argbImage[level]), ImgCalcLevelDims(job->dims, level),
             reinterpret_cast<u32 *>(job->argbImage[level - 1]), ImgCalcLevelDims(job->dims, level - 1),
             SHARPNESS);
    return Step::CONTINUE;
}

Step ConvertLevel(ImgMipJob * job) {
    u32 level = job->convertedLevels++;
    ImgBlt({.bits = job->image + level, .format = job->format},
           {.bits = job->argbImage + level, .format = GR_FORMAT_ARGB8888},
           ImgCalcLevelDims(job->dims, level));
    return Step::CONTINUE;
}

Step RunStep(ImgMipJob * job, const void * data, usize bytes, TArray<u8> * file) {
    if (!job->image) return DecodeFile(job, data, bytes);
    if (!job->argbImage) return BeginScaling(job);
    if (job->scaledLevels < job->levels) return ScaleLevel(job);
    if (job->convertedLevels < job->levels) return ConvertLevel(job);
    return GrImageEncode(file, u"ytex", job->image, IMG_NO_PALETTE, job->format, job->dims, IMG_ALL_LEVELS)
               ? Step::DONE
               : Step::FAILED;
}

void FreeJob(ImgMipJob * job) {
    GrImageFree(job->image);
    GrImageFree(job->argbImage);
    MemFree(job);
}

}  // namespace

bool GrImageCompleteYtexMips(const void * data, usize bytes, TArray<u8> * file, ImgMipJob ** job) {
    if (ImgFileData(data, bytes).Get<u32>(0) != ImgFourCc("YTEX")) return false;
    ImgMipJob * activeJob = job ? *job : nullptr;
    if (!activeJob) activeJob = static_cast<ImgMipJob *>(MemAlloc(sizeof(ImgMipJob), MEM_FLAG_ZERO));
    Step step;
    do {
        step = RunStep(activeJob, data, bytes, file);
        // A caller with a job continues it in its next call.
    } while (step == Step::CONTINUE && !job);
    if (step != Step::CONTINUE) {
        FreeJob(activeJob);
        activeJob = nullptr;
    }
    if (job) *job = activeJob;
    return step != Step::FAILED;
}
