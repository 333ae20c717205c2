uniform sampler2D textureSampler0; // the edges
uniform sampler2D searchTexSampler;
uniform sampler2D areaTexSampler;
uniform vec2 u_pixelSize;
uniform vec2 u_invPixelSize;
varying vec2 TexCoord;

const int kSearchSteps = 32;   // of two pixels
const int kDiagonalSteps = 16; // of one

// Places are in pixels. Of an edge that runs upwards the picture is looked at with its axes
// exchanged, so that one text serves both directions: x goes along the edge, y across it.
vec2 edgesAt(vec2 place, bool isUpright)
{
    vec2 edges = texture2D(textureSampler0, (isUpright ? place.yx : place) * u_invPixelSize).rg;
    return isUpright ? edges.yx : edges; // those that cross, and the one itself
}

// The end of the edge on one side, -1 or 1. Read between the pixels, a texel tells of four edges;
// the search table knows how far the last one of them reaches.
float findEnd(vec2 pixel, float side, bool isUpright)
{
    vec2 place = pixel + vec2(side < 0.0 ? -0.25 : 1.25, -0.125);
    vec2 edges = vec2(0.0, 1.0);
    for (int i = 0; i < kSearchSteps && edges.y > 0.8281 && edges.x == 0.0; i++) {
        edges = edgesAt(place, isUpright);
        place.x += 2.0 * side;
    }
    vec2 entry = vec2(side < 0.0 ? 0.5 : 33.5, 32.5) + vec2(32.0, -32.0) * edges;
    float reach = texture2D(searchTexSampler, entry / vec2(64.0, 16.0)).r * 255.0 / 127.0;
    return place.x - side * (3.25 - reach);
}

// How much of the two pixels beside the edge the line covers that the steps stand for.
vec2 weightsOfEdge(vec2 pixel, bool isUpright)
{
    vec2 ends = vec2(findEnd(pixel, -1.0, isUpright), findEnd(pixel, 1.0, isUpright));
    vec2 distances = abs(floor(ends - pixel.x + 0.5));
    vec2 crossing = vec2(edgesAt(vec2(ends.x, pixel.y - 0.25), isUpright).x,
        edgesAt(vec2(ends.y + 1.0, pixel.y - 0.25), isUpright).x);
    vec2 entry = 16.0 * floor(4.0 * crossing + 0.5) + sqrt(distances) + 0.5;
    vec2 weights = texture2D(areaTexSampler, entry / vec2(160.0, 560.0)).rg;

    // Real corners stay sharp.
    vec2 nearer = step(distances, distances.yx);
    vec2 rounding = 0.75 * nearer / (nearer.x + nearer.y);
    vec2 corners = vec2(0.0);
    for (int i = 0; i < 2; i++) {
        float across = pixel.y + (i == 0 ? 1.0 : -2.0);
        vec2 found = vec2(edgesAt(vec2(ends.x, across), isUpright).x,
            edgesAt(vec2(ends.y + 1.0, across), isUpright).x);
        corners[i] = dot(rounding, found);
    }
    return weights * clamp(1.0 - corners, 0.0, 1.0);
}

// The edge on the left of the pixel `right` places on, and the one below this pixel.
vec2 stairAt(vec2 place, float right)
{
    return vec2(edgesAt(place + vec2(right, 0.0), false).x, edgesAt(place, false).y);
}

// Follows a staircase: its length, whether it goes on, and the edges at its end.
vec4 followStairs(vec2 place, vec2 direction, float right)
{
    vec2 edges = vec2(1.0);
    float length = -1.0;
    for (int i = 0; i < kDiagonalSteps && edges.x + edges.y > 1.8; i++) {
        place += direction;
        length += 1.0;
        edges = stairAt(place, right);
    }
    return vec4(length, 0.5 * (edges.x + edges.y), edges);
}

vec2 weightsOfStairs(vec4 start, vec4 end, vec4 crossing)
{
    vec2 ends = 2.0 * crossing.xz + crossing.yw;
    ends *= 1.0 - step(0.9, vec2(start.y, end.y));
    vec2 entry = vec2(start.x, end.x) + 20.0 * ends + 0.5;
    return texture2D(areaTexSampler, entry / vec2(160.0, 560.0) + vec2(0.5, 0.0)).rg;
}

vec2 weightsOfDiagonals(vec2 pixel, vec2 edges)
{
    vec2 weights = vec2(0.0);
    vec4 start = vec4(0.0), end = followStairs(pixel, vec2(1.0, -1.0), 0.0);
    if (edges.x > 0.0) {
        start = followStairs(pixel, vec2(-1.0, 1.0), 0.0);
        start.x += start.w > 0.9 ? 1.0 : 0.0;
    }
    if (start.x + end.x > 2.0) {
        vec2 first = pixel + vec2(-start.x, start.x), last = pixel + vec2(end.x, -end.x);
        weights += weightsOfStairs(start, end,
            vec4(edgesAt(first + vec2(-1.0, 0.0), false).y, edgesAt(first, false).x,
                edgesAt(last + vec2(1.0, 0.0), false).y, edgesAt(last + vec2(1.0, -1.0), false).x));
    }

    start = followStairs(pixel, vec2(-1.0, -1.0), 1.0);
    end = vec4(0.0);
    if (edgesAt(pixel + vec2(1.0, 0.0), false).x > 0.0) {
        end = followStairs(pixel, vec2(1.0, 1.0), 1.0);
        end.x += end.w > 0.9 ? 1.0 : 0.0;
    }
    if (start.x + end.x > 2.0) {
        vec2 first = pixel - start.x, last = pixel + end.x;
        weights += weightsOfStairs(start, end,
            vec4(edgesAt(first + vec2(-1.0, 0.0), false).y, edgesAt(first + vec2(0.0, -1.0), false).x,
                edgesAt(last + vec2(1.0, 0.0), false).yx)).yx;
    }
    return weights;
}

// Red and green: what the edge below asks for; blue and alpha: the one on the left. Diagonals have
// both, and are found from the first.
void main()
{
    vec2 pixel = TexCoord * u_pixelSize;
    vec2 edges = edgesAt(pixel, false);
    vec4 weights = vec4(0.0);
    if (edges.y > 0.0) {
        weights.rg = weightsOfDiagonals(pixel, edges);
        if (weights.r + weights.g == 0.0)
            weights.rg = weightsOfEdge(pixel, false);
        else
            edges.x = 0.0;
    }
    if (edges.x > 0.0)
        weights.ba = weightsOfEdge(pixel.yx, true);
    gl_FragColor = weights;
}
