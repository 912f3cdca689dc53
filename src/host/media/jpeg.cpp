#include "host/media/jpeg.h"
#include <csetjmp>
#include <cstdio>
#include <jpeglib.h>

namespace {

struct Output {  // the library sees its first member alone
    jpeg_destination_mgr manager;
    HostJpegWriteProc write;
    void * user;
    u8 buffer[16384];
};

struct Failure {
    jpeg_error_mgr manager;
    std::jmp_buf leave;
};

void StartBuffer(Output * output) {
    output->manager.next_output_byte = output->buffer;
    output->manager.free_in_buffer = sizeof output->buffer;
}

Output * OutputOf(j_compress_ptr jpeg) { return reinterpret_cast<Output *>(jpeg->dest); }

void Begin(j_compress_ptr jpeg) { StartBuffer(OutputOf(jpeg)); }

boolean Flush(j_compress_ptr jpeg) {
    Output * output = OutputOf(jpeg);
    output->write(output->user, output->buffer, sizeof output->buffer);
    StartBuffer(output);
    return TRUE;
}

void End(j_compress_ptr jpeg) {
    Output * output = OutputOf(jpeg);
    output->write(output->user, output->buffer, sizeof output->buffer - output->manager.free_in_buffer);
}

// The library expects this not to return.
[[noreturn]] void Leave(j_common_ptr jpeg) { std::longjmp(reinterpret_cast<Failure *>(jpeg->err)->leave, 1); }

void Ignore(j_common_ptr) {}

}  // namespace

bool HostJpegEncode(const u8 * pixels, Coord2u dims, u32 quality, HostJpegWriteProc write, void * user) {
    jpeg_compress_struct jpeg = {};
    Failure failure = {};
    Output output;
    output.manager = {};
    output.manager.init_destination = Begin;
    output.manager.empty_output_buffer = Flush;
    output.manager.term_destination = End;
    output.write = write;
    output.user = user;

    jpeg.err = jpeg_std_error(&failure.manager);
    failure.manager.error_exit = Leave;
    failure.manager.output_message = Ignore;
    if (setjmp(failure.leave)) {  // nothing on the way has a destructor
        jpeg_destroy_compress(&jpeg);
        return false;
    }
    jpeg_create_compress(&jpeg);
    jpeg.dest = &output.manager;
    jpeg.image_width = dims.x;
    jpeg.image_height = dims.y;
    jpeg.input_components = 4;
    jpeg.in_color_space = JCS_EXT_BGRX;
    jpeg_set_defaults(&jpeg);
    jpeg_set_quality(&jpeg, static_cast<int>(quality), TRUE);
    jpeg_start_compress(&jpeg, TRUE);
    while (jpeg.next_scanline < jpeg.image_height) {
        JSAMPROW row = const_cast<u8 *>(pixels) + usize{jpeg.next_scanline} * dims.x * 4;
        jpeg_write_scanlines(&jpeg, &row, 1);
    }
    jpeg_finish_compress(&jpeg);
    jpeg_destroy_compress(&jpeg);
    return true;
}
