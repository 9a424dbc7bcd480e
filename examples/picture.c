/*
 * Loads a picture, works on it with the library and writes the result:
 *     picture [IN.pgm [OUT.pgm [THUMBNAIL.pgm]]]
 * IN may also be a PPM, whose colours become gray. Without IN it draws a picture.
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

/* Reads red, green and blue and turns them to gray. */
static size_t readColours(FILE* file, uint8_t* gray, RegionSize size) {
    const int step = 4 * size.width; /* the library works on four channels; the last stays unused */
    uint8_t* colours = newPicture((RegionSize){step, size.height});
    size_t pixels = 0;
    while (pixels < (size_t)size.width * size.height && fread(colours + 4 * pixels, 3, 1, file) == 1) {
        ++pixels;
    }
    check(vekiRGBToGray_8u_AC4C1R(colours, step, gray, size.width, size), "gray");
    veksFree(colours);
    return pixels;
}

/* A binary PGM or PPM with 8 bits a channel. */
static uint8_t* loadPicture(const char* path, RegionSize* size) {
    FILE* file = fopen(path, "rb");
    if (!file) {
        perror(path);
        exit(1);
    }
    char type;
    int white;
    if (fscanf(file, "P%c #%*[^\n]", &type) != 1 || /* there may be a comment */
        fscanf(file, "%d %d %d", &size->width, &size->height, &white) != 3 || white != 255 ||
        fgetc(file) == EOF || (type != '5' && type != '6') || size->width < 1 || size->height < 1 ||
        size->width > INT32_MAX / 4 / size->height) {
        fprintf(stderr, "%s: not a binary PGM or PPM with 8 bits a channel\n", path);
        exit(1);
    }
    uint8_t* gray = newPicture(*size);
    const size_t pixels = (size_t)size->width * size->height;
    if ((type == '6' ? readColours(file, gray, *size) : fread(gray, 1, pixels, file)) != pixels) {
        fprintf(stderr, "%s: ends too early\n", path);
        exit(1);
    }
    fclose(file);
    return gray;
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

/* Saves the picture at a quarter of its width and height, each pixel the mean of those it stands for. */
static void saveThumbnail(const char* path, const uint8_t* picture, RegionSize size) {
    const RegionSize small = {(size.width + 3) / 4, (size.height + 3) / 4};
    const double xFactor = (double)small.width / size.width, yFactor = (double)small.height / size.height;
    const RegionRect from = {0, 0, size.width, size.height}, to = {0, 0, small.width, small.height};
    int32_t bufferSize;
    check(vekiResizeGetBufSize(&from, &to, 1, resizeModeSuper, &bufferSize), "thumbnail");
    uint8_t *thumbnail = newPicture(small), *buffer = newPicture((RegionSize){bufferSize, 1});
    check(vekiResizeSqrPixel_8u_C1R(picture, size, size.width, &from, thumbnail, small.width, &to, xFactor,
                                    yFactor, 0, 0, resizeModeSuper, buffer),
          "thumbnail");
    savePicture(path, thumbnail, small);
    veksFree(buffer);
    veksFree(thumbnail);
}

int main(int argc, char** argv) {
    const char* out = argc > 2 ? argv[2] : "picture-out.pgm";
    RegionSize size;
    uint8_t* picture = argc > 1 ? loadPicture(argv[1], &size) : drawPicture(&size);
    uint8_t *darkened = newPicture(size), *edges = newPicture(size);
    const int step = size.width; /* bytes from one row to the next */

    uint8_t darkest, brightest;
    check(vekiMinMax_8u_C1R(picture, step, size, &darkest, &brightest), "minimum and maximum");
    printf("pixels from %d to %d\n", darkest, brightest);

    /* Everything darker than 60 becomes black. */
    check(vekiThreshold_LTVal_8u_C1R(picture, step, darkened, step, size, 60, 0), "threshold");

    /* The edges. This filter looks at the pixels on all sides, so it can't begin with the outermost ones. */
    const RegionSize inner = {size.width - 2, size.height - 2};
    check(vekiFilterLaplace_8u_C1R(darkened + step + 1, step, edges, inner.width, inner, 33), "edges");

    savePicture(out, edges, inner);
    saveThumbnail(argc > 3 ? argv[3] : "picture-thumbnail.pgm", picture, size);
    veksFree(edges);
    veksFree(darkened);
    veksFree(picture);
    printf("%s: %d x %d pixels, made at processor level %s\n", out, inner.width, inner.height,
           vekiGetLibVersion()->levelTag);
    return 0;
}
