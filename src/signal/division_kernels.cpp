// Divisions of other types, which no export reaches. All tell about zeros among the divisors.
#include "level/checks.h"
#include "level/rounding.h"
#include "signal/kernels.h"
#include "simd/vector.h"

#include <cmath>

namespace zelto::LEVEL {

// dst[i] = quotient(divisor, dividend, isZero), which sets isZero if it can't divide by such a divisor.
template <class Divisor, class Dividend, class D, class Quotient>
static StatusCode divideEach(const Divisor* pSrc1, const Dividend* pSrc2, D* pDst, int32_t len,
                             Quotient quotient) {
    if (StatusCode error = nullError(pSrc1, pSrc2, pDst) ?: sizeError(len)) {
        return error;
    }
    // Quotients set this and never clear it, so one zero anywhere decides the status, after the
    // whole vector has been written.
    bool isZero = false;
    for (int64_t i = 0; i < len; ++i) {
        store(pDst + i, quotient(load<Divisor>(pSrc1 + i), load<Dividend>(pSrc2 + i), isZero));
    }
    return isZero ? vekStsDivByZero : vekStsNoErr;
}

// Infinities have the dividend's sign, whatever that of the zero.
static float divideFloats(float d, float x, bool& isZero) {
    // A NaN divisor differs from 0 too and gives NaN. With a zero divisor, dividends of 0 or NaN
    // fail both comparisons below and give NAN.
    if (d != 0) {
        return x / d;
    }
    isZero = true;
    return x > 0 ? INFINITY : x < 0 ? -INFINITY : NAN;
}

static StatusCode divKernel_32f(const float* pSrc1, const float* pSrc2, float* pDst, int32_t len) {
    return divideEach(pSrc1, pSrc2, pDst, len, divideFloats);
}

static StatusCode constDivKernel_32f(const float* pSrc, float value, float* pDst, int32_t len) {
    // The elements are the divisors. pSrc goes in a second time just to fill the dividends' place,
    // which the operation ignores in favour of value.
    return divideEach(pSrc, pSrc, pDst, len,
                      [=](float d, float, bool& isZero) { return divideFloats(d, value, isZero); });
}

static StatusCode divKernel_64f(const double* pSrc1, const double* pSrc2, double* pDst, int32_t len) {
    return divideEach(pSrc1, pSrc2, pDst, len, [](double d, double x, bool& isZero) {
        // Unlike the floats above, doubles get NAN for every division by zero, 1 / 0 included.
        isZero |= d == 0;
        return d == 0 ? NAN : x / d;
    });
}

// The dividend times the divisor's conjugate, and the square that this has to be divided by. Wide has room
// for the squares of T.
template <class Wide, class T>
struct ComplexQuotient {
    // For x = 1 + 2i and d = 3 + 4i these are 11, 2 and 25, so the quotient is 0.44 + 0.08i.
    Wide re, im, square;

    // The first factor is widened before each product is formed: for d = -32768 - 32768i the
    // square is 2147483648, one more than int32_t holds.
    ComplexQuotient(Complex<T> d, Complex<T> x)
        : re(Wide(x.re) * d.re + Wide(x.im) * d.im), im(Wide(x.im) * d.re - Wide(x.re) * d.im),
          square(Wide(d.re) * d.re + Wide(d.im) * d.im) {}
};

template <class Wide, class T>
static StatusCode divideComplex(const Complex<T>* pSrc1, const Complex<T>* pSrc2, Complex<T>* pDst,
                                int32_t len) {
    return divideEach(pSrc1, pSrc2, pDst, len, [](Complex<T> d, Complex<T> x, bool& isZero) {
        const ComplexQuotient<Wide, T> q(d, x);
        // Squares of tiny numbers don't vanish in Wide, so this is 0 just where both parts of the
        // divisor are. In T they could underflow and make a small divisor look like zero.
        isZero |= q.square == 0;
        return q.square == 0 ? Complex<T>{NAN, NAN} : Complex<T>{T(q.re / q.square), T(q.im / q.square)};
    });
}

// 2^-scaleFactor, or a factor with the same results where that is out of bounds.
static double scaleOf(int32_t scaleFactor) {
    // The clamp also keeps INT32_MIN from being negated.
    return std::ldexp(1.0, -max(-100, min(scaleFactor, 100)));
}

static Complex<int16_t> scaled(Complex<int16_t> d, Complex<int16_t> x, double scale) {
    const ComplexQuotient<int64_t, int16_t> q(d, x);
    // Callers must have ruled out d = 0, as the square isn't tested here. One division serves both
    // parts, and doubles hold the square and both products exactly.
    const double factor = scale / double(q.square);
    return {toInteger<int16_t>(double(q.re) * factor), toInteger<int16_t>(double(q.im) * factor)};
}

static StatusCode divKernel_16sc_Sfs(const Complex<int16_t>* pSrc1, const Complex<int16_t>* pSrc2,
                                     Complex<int16_t>* pDst, int32_t len, int32_t scaleFactor) {
    const double scale = scaleOf(scaleFactor);
    return divideEach(pSrc1, pSrc2, pDst, len, [=](Complex<int16_t> d, Complex<int16_t> x, bool& isZero) {
        // The result is then d itself, so 0 in both parts whatever the dividend.
        if (d.re == 0 && d.im == 0) {
            isZero = true;
            return d;
        }
        return scaled(d, x, scale);
    });
}

static StatusCode divCKernel_16sc_Sfs(const Complex<int16_t>* pSrc, Complex<int16_t> value,
                                      Complex<int16_t>* pDst, int32_t len, int32_t scaleFactor) {
    // A zero constant is an error, found before pointers and length are checked, and nothing is
    // written. Zeros among the divisors of a vector give vekStsDivByZero instead, with results
    // stored.
    if (value.re == 0 && value.im == 0) {
        return vekStsDivByZeroErr;
    }
    const double scale = scaleOf(scaleFactor);
    // pSrc has the dividends here and also fills the divisors' place, which is ignored. isZero
    // stays false.
    return divideEach(pSrc, pSrc, pDst, len,
                      [=](Complex<int16_t>, Complex<int16_t> x, bool&) { return scaled(value, x, scale); });
}

static StatusCode constDivKernel_16u(const uint16_t* pSrc, uint16_t value, uint16_t* pDst, int32_t len) {
    return divideEach(pSrc, pSrc, pDst, len, [=](uint16_t d, uint16_t, bool& isZero) {
        isZero |= d == 0;
        // A zero divisor gives 65535 even for a value of 0. Other quotients can't exceed value, so
        // they fit.
        return d == 0 ? uint16_t(UINT16_MAX) : toInteger<uint16_t>(double(value) / d);
    });
}

static StatusCode divKernel_32s16s_Sfs(const int16_t* pSrc1, const int32_t* pSrc2, int16_t* pDst, int32_t len,
                                       int32_t scaleFactor) {
    const double scale = scaleOf(scaleFactor);
    return divideEach(pSrc1, pSrc2, pDst, len, [=](int16_t d, int32_t x, bool& isZero) {
        if (d == 0) {
            isZero = true;
            // Saturates by the dividend's sign: 5 / 0 gives 32767, -5 / 0 gives -32768 and 0 / 0
            // gives 0.
            return int16_t(x > 0 ? INT16_MAX : x < 0 ? INT16_MIN : 0);
        }
        return toInteger<int16_t>(double(x) / d * scale);
    });
}

const DivisionKernels* divisionKernels() {
    // Designated initializers must keep the order of the struct's fields. Complex floats are
    // divided in doubles and complex doubles in long doubles, to make room for the squares.
    static constexpr DivisionKernels kernels = {
        .divKernel_32f = divKernel_32f,
        .divKernel_64f = divKernel_64f,
        .divKernel_32fc = divideComplex<double, float>,
        .divKernel_64fc = divideComplex<long double, double>,
        .constDivKernel_32f = constDivKernel_32f,
        .divKernel_16sc_Sfs = divKernel_16sc_Sfs,
        .divCKernel_16sc_Sfs = divCKernel_16sc_Sfs,
        .constDivKernel_16u = constDivKernel_16u,
        .divKernel_32s16s_Sfs = divKernel_32s16s_Sfs,
    };
    return &kernels;
}

} // namespace zelto::LEVEL
