/*
 * Lists square-pixel resizes by 0.5, 0.37 and 1.7, for one and for four channels. Before such a
 * resize, another call writes the size of its work buffer to w.dst32s, and the resize reads it
 * from there to ask for the buffer. So the two have to run in this order.
 */
#include "calls.h"

namespace zelto {

// The whole of a picture, for the length of a call.
class Whole {
public:
    explicit Whole(RegionSize size) : rect{0, 0, size.width, size.height} {}
    // The pointer leads into this object. A temporary Whole is enough for an argument, as it lives
    // until the full expression with the call has ended.
    operator const RegionRect*() const { return &rect; }

private:
    RegionRect rect;
};

// As a template argument the factor can be used in made, which captures nothing.
template <ResizeInterpolation mode, double factor>
static void add(const char* variant) {
    auto made = [](const Workspace& w) { return w.scaled(factor); };
    // Asks for four channels, and the one-channel resize uses the same size.
    auto bufferSize = STEP(vekiResizeGetBufSize, Whole(w.size), Whole(w.scaled(factor)), 4, mode, w.dst32s);
    calls().push_back(STEP(vekiResizeSqrPixel_8u_C1R, w.src8u, w.size, w.step8, Whole(w.size), w.dst8u,
                           w.scaled(factor).width, Whole(w.scaled(factor)), factor, factor, 0, 0, mode,
                           w.buffer(*w.dst32s))
                          .as(variant)
                          .makes(made)
                          .before(bufferSize));
    calls().push_back(STEP(vekiResizeSqrPixel_8u_AC4R, w.src8u, w.size, 4 * w.step8, Whole(w.size), w.dst8u,
                           4 * w.scaled(factor).width, Whole(w.scaled(factor)), factor, factor, 0, 0, mode,
                           w.buffer(*w.dst32s))
                          .as(variant)
                          .makes(made)
                          .before(bufferSize));
}

CALL(vekiResizeGetBufSize, Whole(w.size), Whole(w.scaled(0.5)), 4, resizeModeLanczos, w.dst32s);

// The value doesn't matter. Initialising it runs the lambda, which puts the resizes on the list.
[[maybe_unused]] static const bool added = [] {
    add<resizeModeNearest, 0.5>("nearest 0.5");
    add<resizeModeNearest, 0.37>("nearest 0.37");
    add<resizeModeNearest, 1.7>("nearest 1.7");
    add<resizeModeLinear, 0.5>("linear 0.5");
    add<resizeModeLinear, 0.37>("linear 0.37");
    add<resizeModeLinear, 1.7>("linear 1.7");
    add<resizeModeCubic, 0.5>("cubic 0.5");
    add<resizeModeCubic, 0.37>("cubic 0.37");
    add<resizeModeCubic, 1.7>("cubic 1.7");
    add<resizeModeLanczos, 0.5>("Lanczos 0.5");
    add<resizeModeLanczos, 0.37>("Lanczos 0.37");
    add<resizeModeLanczos, 1.7>("Lanczos 1.7");
    add<resizeModeSuper, 0.5>("mean 0.5");
    add<resizeModeSuper, 0.37>("mean 0.37");
    return true;
}();

} // namespace zelto
