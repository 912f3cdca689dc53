#include "engine/gr/tex/grtexdecode.h"
#include "base/os/exe/worker.h"
#include "base/rtl/mem.h"
#include "host/system/thread.h"

GrFileImage GrFileDecode(HFile file, GrFileDecodeProc decode) {
    GrFileImage image;
    const void * data = FileLock(file, &image.fileBytes);
    decode(data, image.fileBytes, &image);
    FileUnlock(file, data);
    return image;
}

class GrFileDecodeTask : public WorkQueue {  // one queue per image, so that they are decoded in parallel
public:
    GrFileDecodeTask(HFile file, GrFileDecodeProc decode) : m_file(file), m_decode(decode) {
        perform = [](WorkQueue * queue, WorkItem *) {
            auto * self = static_cast<GrFileDecodeTask *>(queue);
            self->m_image = GrFileDecode(self->m_file, self->m_decode);
        };
        notify = [](WorkQueue *, WorkItem *) {};
        destroy = [](WorkQueue * queue) { delete static_cast<GrFileDecodeTask *>(queue); };
        m_item = WorkPost(this, new (MemAlloc(sizeof(WorkItem))) WorkItem);
    }

    GrFileImage WaitForImageAndRelease() {
        WorkWait(m_item, HOST_INFINITE);
        const GrFileImage image = m_image;
        WorkRelease(this);
        return image;
    }

private:
    HFile m_file;
    GrFileDecodeProc m_decode;
    GrFileImage m_image;
    u32 m_item;
};

GrFileDecodeTask * GrFileDecodeStart(HFile file, GrFileDecodeProc decode) {
    return new GrFileDecodeTask(file, decode);
}
GrFileImage GrFileDecodeFinish(GrFileDecodeTask * task) { return task->WaitForImageAndRelease(); }
