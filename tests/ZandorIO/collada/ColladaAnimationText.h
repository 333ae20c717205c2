/*
 * Writes the animation library of a COLLADA document as text. ColladaKeys holds times, values and
 * optional kinds and control points; colladaAnimation turns it into sources, a sampler that refers
 * to them by ids derived from its own, and a channel that leads to the target. colladaEasedWay
 * fills a ColladaKeys for one second of movement, and colladaAnimations wraps the finished texts.
 */
#pragma once

#include "ZandorIO/collada/ColladaText.h"

#include <cmath>

// What drives one number, or all numbers of one value.
struct ColladaKeys {
    std::vector<double> times, values;
    std::string kinds{}; // names, with a blank after each
    // The control points: a time and a number for each value.
    std::vector<double> in{}, out{};
};

inline std::string colladaNames(const std::string& id, const std::string& names)
{
    // Counts the blanks, so the last name needs one as well: "BEZIER BEZIER " gives 2.
    auto count = std::to_string(std::ranges::count(names, ' '));
    return "<source id=\"" + id + "\"><Name_array id=\"" + id + "-array\" count=\"" + count + "\">"
        + names + "</Name_array></source>";
}

inline std::string colladaAnimation(
    const std::string& id, const std::string& target, const ColladaKeys& keys)
{
    std::string sources = colladaSource(id + "-t", 1, keys.times)
        + colladaSource(id + "-v", 1, keys.values),
                inputs = colladaInput("INPUT", id + "-t") + colladaInput("OUTPUT", id + "-v");
    if (!keys.kinds.empty()) {
        sources += colladaNames(id + "-k", keys.kinds);
        inputs += colladaInput("INTERPOLATION", id + "-k");
    }
    // The out points are written only together with the in points, so both must be filled or both
    // empty.
    if (!keys.in.empty()) {
        sources += colladaSource(id + "-i", 2, keys.in) + colladaSource(id + "-o", 2, keys.out);
        inputs += colladaInput("IN_TANGENT", id + "-i") + colladaInput("OUT_TANGENT", id + "-o");
    }
    return "<animation id=\"" + id + "\">" + sources + "<sampler id=\"" + id + "-s\">" + inputs
        + "</sampler><channel source=\"#" + id + "-s\" target=\"" + target + "\"/></animation>";
}

// A second in which one of the numbers eases, and the others go straight. -1: all of them ease.
inline ColladaKeys colladaEasedWay(const std::vector<double>& from, const std::vector<double>& to,
    int easedNumber, double start = 0)
{
    ColladaKeys keys{{start, start + 1}, from, "BEZIER BEZIER ", {}, {}};
    keys.values.insert(keys.values.end(), to.begin(), to.end());
    size_t count = from.size();
    // Two keys with a pair for each number make 4 * count entries. Only the first key's out and
    // the second key's in points are set, as they shape the way between the keys; with 16 numbers,
    // number 7 has its pairs at out[14] and in[46]. The rest stays 0.
    keys.in.resize(4 * count);
    keys.out.resize(4 * count);
    for (size_t i = 0; i < count; i++) {
        bool isEased = easedNumber < 0 || int(i) == easedNumber;
        double* out = &keys.out[2 * i];
        double* in = &keys.in[2 * (count + i)];
        // Points at one and two thirds of the way make a straight line: from 0 to 90 they are 30
        // and 60. An eased number keeps its end values there, so it starts and stops flat.
        out[0] = start + (isEased ? 0.6 : 1 / 3.0);
        out[1] = isEased ? from[i] : std::lerp(from[i], to[i], 1 / 3.0);
        in[0] = start + (isEased ? 0.4 : 2 / 3.0);
        in[1] = isEased ? to[i] : std::lerp(from[i], to[i], 2 / 3.0);
    }
    return keys;
}

inline std::string colladaAnimations(const std::string& animations)
{
    return "<library_animations>" + animations + "</library_animations>";
}
