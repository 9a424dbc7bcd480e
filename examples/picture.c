/*
 * Loads a picture, works on it with the library and writes the result:
 *     picture [IN.pgm [OUT.pgm]]
 * Without IN it draws one.
 */
#include "zelto.h"

#include <stdio.h>
#include <stdlib.h>

/* Every function reports its outcome as a status, and the library knows its message. */
static void check(StatusCode status, const char* what) {
    if (status != vekStsNoErr) {
        fprintf(stderr, "%s: %s\n", what, vekGetStatusString(status));
    }
    if (status < vekStsNoErr) {
        exit(1);
    }
}

static uint8_t* newPicture(RegionSize size) {
    uint8_t* pixels = veksMalloc_8u(size.width * size.height);
    if (!pixels) {
        check(vekStsMemAllocErr, "picture");
    }
    return pixels;
}

/* A binary PGM with 8 bits a pixel. */
static uint8_t* loadPicture(const char* path, RegionSize* size) {
    FILE* file = fopen(path, "rb");
    if (!file || fscanf(file, "P5 %d %d 255", &size->width, &size->height) != 2 || fgetc(file) == EOF ||
        size->width < 1 || size->height < 1 || size->width > INT32_MAX / size->height) {
        fprintf(stderr, "%s: not a binary PGM with 8 bits a pixel\n", path);
        exit(1);
    }
    uint8_t* pixels = newPicture(*size);
    if (fread(pixels, size->width, size->height, file) != (size_t)size->height) {
        fprintf(stderr, "%s: ends too early\n", path);
        exit(1);
    }
    fclose(file);
    return pixels;
}

/* A bright disc on a darkened ground that grows lighter to the right. */
static uint8_t* drawPicture(RegionSize* size) {
    size->width = 320;
    size->height = 240;
    uint8_t* pixels = newPicture(*size);
    for (int y = 0; y < size->height; ++y) {
        for (int x = 0; x < size->width; ++x) {
            int dx = x - 160, dy = y - 120;
            pixels[y * size->width + x] = dx * dx + dy * dy < 80 * 80 ? 220 : x / 4;
        }
    }
    return pixels;
}

static void savePicture(const char* path, const uint8_t* pixels, RegionSize size) {
    FILE* file = fopen(path, "wb");
    if (!file || fprintf(file, "P5\n%d %d\n255\n", size.width, size.height) < 0 ||
        fwrite(pixels, size.width, size.height, file) != (size_t)size.height || fclose(file) != 0) {
        perror(path);
        exit(1);
    }
}

int main(int argc, char** argv) {
    const char* out = argc > 2 ? argv[2] : "picture-out.pgm";
    RegionSize size;
    uint8_t* picture = argc > 1 ? loadPicture(argv[1], &size) : drawPicture(&size);
    uint8_t *darkened = newPicture(size), *edges = newPicture(size);
    const int step = size.width; /* bytes from one row to the next */

    /* Everything darker than 60 becomes black. */
    check(vekiThreshold_LTVal_8u_C1R(picture, step, darkened, step, size, 60, 0), "threshold");

    /* The edges. This filter looks at the pixels on all sides, so it can't begin with the outermost ones. */
    const RegionSize inner = {size.width - 2, size.height - 2};
    check(vekiFilterLaplace_8u_C1R(darkened + step + 1, step, edges, inner.width, inner, 33), "edges");

    savePicture(out, edges, inner);
    veksFree(edges);
    veksFree(darkened);
    veksFree(picture);
    printf("%s: %d x %d pixels, made at processor level %s\n", out, inner.width, inner.height,
           vekiGetLibVersion()->levelTag);
    return 0;
}
