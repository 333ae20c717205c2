// Adaptive predicates: plain arithmetic answers where rounding can't change the sign, else
// floating-point expansions do.

#include "ZandorRuntime/Math/ZDRExactSign.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

template <class Number> int signOf(Number number)
{
    return (number > 0) - (number < 0);
}

// A number as a sum of doubles that don't overlap, the smallest first: nothing is ever rounded.
template <int capacity> class Sum {
public:
    // Each step replaces the value and one term by their rounded sum and the exact error of that
    // rounding, so the total stays the same. Adding 1e-20 to {1} gives {1e-20, 1}. The operations
    // must run as written: a compiler allowed to reorder them would reduce `rest` to 0. A call
    // adds at most one term, and the capacity is not checked.
    void add(double value)
    {
        int kept = 0;
        for (int i = 0; i < count; i++) {
            double sum = value + terms[i], part = sum - value;
            double rest = (value - (sum - part)) + (terms[i] - part);
            // Writing in place is possible because `kept` never gets ahead of `i`. Dropping zeros
            // keeps the last term nonzero, which sign() relies on.
            if (rest != 0)
                terms[kept++] = rest;
            value = sum;
        }
        if (value != 0)
            terms[kept++] = value;
        count = kept;
    }

    void addProduct(double a, double b)
    {
        double product = a * b;
        // The fused operation rounds once, so it yields exactly what the product lost. That holds
        // while nothing overflows or underflows, which is why the header limits the coordinates.
        add(std::fma(a, b, -product));
        add(product);
    }

    // Each pair of terms adds up to two terms, so the capacity must have room for 2 * m * n per
    // call.
    template <int m, int n> void addProduct(const Sum<m>& a, const Sum<n>& b, double sign = 1)
    {
        for (int i = 0; i < a.count; i++) {
            for (int k = 0; k < b.count; k++)
                addProduct(sign * a.terms[i], b.terms[k]);
        }
    }

    // The terms don't overlap, so the largest outweighs all the others together and alone decides
    // the sign.
    int sign() const { return count ? signOf(terms[count - 1]) : 0; }

    double terms[capacity];
    int count = 0;
};

Sum<2> difference(double a, double b)
{
    Sum<2> result;
    result.add(a);
    result.add(-b);
    return result;
}

// The way from one point to another.
struct Way {
    Way(const ZDRVector2& from, const ZDRVector2& to)
        : x(difference(to.x, from.x))
        , y(difference(to.y, from.y))
    {
    }
    Sum<2> x, y;
};

// Two products of 2 by 2 terms, with two results for each pair, make the 16.
Sum<16> cross(const Way& a, const Way& b)
{
    Sum<16> result;
    result.addProduct(a.x, b.y);
    result.addProduct(a.y, b.x, -1);
    return result;
}

Sum<16> square(const Way& a)
{
    Sum<16> result;
    result.addProduct(a.x, a.x);
    result.addProduct(a.y, a.y);
    return result;
}

// Emulators such as valgrind compute with doubles in their place.
bool areLongDoublesLong()
{
    static const bool areLong = [] {
        // Volatile keeps the compiler from working this out itself, with a precision the running
        // machine may not have. Where doubles stand in, the epsilon is lost in the addition and
        // `next` equals `one`; the error bound for long doubles would then be too small.
        volatile long double one = 1, next = one + std::numeric_limits<long double>::epsilon();
        return next != one;
    }();
    return areLong;
}

// Plain arithmetic. False when the sum could be rounding alone.
template <class Number>
bool decideCircle(const ZDRVector2& a, const ZDRVector2& b, const ZDRVector2& c,
    const ZDRVector2& point, int* sign)
{
    Number ax = Number(a.x) - point.x, ay = Number(a.y) - point.y;
    Number bx = Number(b.x) - point.x, by = Number(b.y) - point.y;
    Number cx = Number(c.x) - point.x, cy = Number(c.y) - point.y;
    Number squareA = ax * ax + ay * ay, squareB = bx * bx + by * by, squareC = cx * cx + cy * cy;
    Number bxcy = bx * cy, cxby = cx * by, cxay = cx * ay, axcy = ax * cy, axby = ax * by,
           bxay = bx * ay;
    Number sum = squareA * (bxcy - cxby) + squareB * (cxay - axcy) + squareC * (axby - bxay);
    // The same sum with absolute values: the rounding error is at most a small multiple of epsilon
    // times this. When both are 0 the comparison fails, so the next method decides.
    Number size = squareA * (std::abs(bxcy) + std::abs(cxby))
        + squareB * (std::abs(cxay) + std::abs(axcy)) + squareC * (std::abs(axby) + std::abs(bxay));
    *sign = signOf(sum);
    return std::abs(sum) > size * (6 * std::numeric_limits<Number>::epsilon());
}

} // namespace

int ZDRSignOfTurn(const ZDRVector2& a, const ZDRVector2& b, const ZDRVector2& c)
{
    // For (0,0), (1,0), (1,1) left is 1 and right is 0, so the result is 1, a left turn. Points on
    // one line never pass the test below and go on to the exact calculation.
    double left = (a.x - c.x) * (b.y - c.y), right = (a.y - c.y) * (b.x - c.x);
    double size = std::abs(left) + std::abs(right);
    if (std::abs(left - right) > size * (2 * std::numeric_limits<double>::epsilon()))
        return signOf(left - right);
    return cross({c, a}, {c, b}).sign();
}

bool ZDRCircumcircleContainsPoint(
    const ZDRVector2& a, const ZDRVector2& b, const ZDRVector2& c, const ZDRVector2& point)
{
    int sign;
    if (decideCircle<double>(a, b, c, point, &sign)
        || (areLongDoublesLong() && decideCircle<long double>(a, b, c, point, &sign)))
        return sign > 0;
    Way toA{point, a}, toB{point, b}, toC{point, c};
    // Three products of two 16-term sums, with two results for each pair of terms.
    Sum<3 * 2 * 16 * 16> sum;
    sum.addProduct(square(toA), cross(toB, toC));
    sum.addProduct(square(toB), cross(toC, toA));
    sum.addProduct(square(toC), cross(toA, toB));
    return sum.sign() > 0;
}

static bool rangesMeet(double a, double b, double c, double d)
{
    return std::min(a, b) <= std::max(c, d) && std::min(c, d) <= std::max(a, b);
}

bool ZDRSegmentIntersectsSegment(
    const ZDRVector2& a, const ZDRVector2& b, const ZDRVector2& c, const ZDRVector2& d)
{
    // The ranges matter when all four points lie on one line, where every turn is 0 and the other
    // tests pass: (0,0) to (1,0) and (2,0) to (3,0) are told apart only here.
    return rangesMeet(a.x, b.x, c.x, d.x) && rangesMeet(a.y, b.y, c.y, d.y)
        && ZDRSignOfTurn(a, b, c) * ZDRSignOfTurn(a, b, d) <= 0
        && ZDRSignOfTurn(c, d, a) * ZDRSignOfTurn(c, d, b) <= 0;
}
