uniform sampler2D colorSampler;
uniform sampler2D depthSampler;
uniform sampler2D lightDepthSampler;
uniform vec2 kernel[32];
uniform float softenFactor;
uniform mat4 camera_MVP_i;
uniform mat4 light_MVP;
uniform vec3 u_lightDir;
uniform vec3 u_lightSpotAtt;
uniform vec4 shadowColor;
uniform float hasSamples;
varying vec2 TexCoord;

// Places count from the light, along the axes of the world.
vec3 placeAt(vec2 pixel, float depth)
{
    vec4 place = camera_MVP_i * vec4(2.0 * vec3(pixel, depth) - 1.0, 1.0);
    return place.xyz / place.w;
}

// How much of the spot's light goes there.
float lightAt(vec3 place)
{
    float cosine = dot(normalize(-place), u_lightDir);
    if (u_lightSpotAtt.z == 0.0)
        return step(u_lightSpotAtt.x, cosine + 0.00004);
    return pow(clamp(cosine * u_lightSpotAtt.x + u_lightSpotAtt.y, 0.0, 1.0), u_lightSpotAtt.z);
}

// With the depth there.
vec3 inMap(vec3 place)
{
    vec4 seen = light_MVP * vec4(place, 1.0);
    return 0.5 * seen.xyz / seen.w + 0.5;
}

// To the next pixel of the same surface: of both sides the one that is closer in depth.
float depthStep(vec2 pixel, float depth, vec2 way)
{
    float next = texture2D(depthSampler, pixel + way).r - depth;
    float last = depth - texture2D(depthSampler, pixel - way).r;
    return abs(next) < abs(last) ? next : last;
}

// How fast the surface goes away from the light across the map, and how far it can be from where it
// seems to be: both pictures have the depth of some place within each pixel.
vec3 slopeAt(vec2 pixel, vec2 size)
{
    pixel = clamp(pixel, 1.5 * size, 1.0 - 1.5 * size); // all neighbours are in the picture
    vec2 right = vec2(size.x, 0.0), up = vec2(0.0, size.y);
    float depth = texture2D(depthSampler, pixel).r;
    float stepRight = depthStep(pixel, depth, right), stepUp = depthStep(pixel, depth, up);
    vec3 place = inMap(placeAt(pixel, depth));
    vec3 normal = cross(inMap(placeAt(pixel + right, depth + stepRight)) - place,
        inMap(placeAt(pixel + up, depth + stepUp)) - place);
    if (normal.z == 0.0)
        return vec3(0.0);
    vec3 behind = inMap(placeAt(pixel, depth + 0.5 * (abs(stepRight) + abs(stepUp)))) - place;
    vec2 slope = -normal.xy / normal.z;
    return vec3(slope, 0.5 * dot(abs(slope), size) + abs(dot(normal, behind) / normal.z));
}

// How much is taken away. The place is in the shadow map, with its depth there. Only in half shade
// the other points of the kernel count, too. The surface covers nothing of itself, also where it
// comes closer to the light.
float shadeAt(vec3 place, vec3 slope)
{
    float strength = 100.0 / exp(place.z);
    float sum = 0.0;
    for (int i = 0; i < 32; i++) {
        if (i == 8 && abs(sum / 8.0 - 0.5) >= 0.4375)
            return sum / 8.0;
        vec2 way = softenFactor * kernel[i];
        float cover = texture2D(lightDepthSampler, place.xy + way).r;
        float surface = place.z + min(dot(slope.xy, way) - slope.z, 0.0);
        sum += clamp(strength * (surface - cover), 0.0, 1.0);
    }
    return sum / 32.0;
}

// How much of the shadow's colour a pixel takes.
float darknessAt(vec2 pixel, vec2 size)
{
    float depth = texture2D(depthSampler, pixel).r;
    if (depth == 1.0)
        return 0.0; // nothing is there
    vec3 place = placeAt(pixel, depth);
    vec3 seen = inMap(place);
    float light = lightAt(place);
    if (light == 0.0 || any(greaterThan(abs(seen.xy - 0.5), vec2(0.5))) || seen.z >= 1.0)
        return 0.0;
    return shadeAt(seen, slopeAt(pixel, size)) * light * shadowColor.a;
}

// To the neighbour where another surface begins, or 0.
vec2 wayToEdge(vec2 size)
{
    float depth = texture2D(depthSampler, TexCoord).r, most = 1e-6;
    vec2 way = vec2(0.0), side = vec2(size.x, 0.0);
    for (int i = 0; i < 4; i++) {
        float jump = abs(texture2D(depthSampler, TexCoord + side).r - depth)
            - 2.0 * abs(texture2D(depthSampler, TexCoord - side).r - depth);
        if (jump > most) {
            most = jump;
            way = side;
        }
        side = i == 1 ? vec2(0.0, size.y) : -side;
    }
    return way;
}

// A pixel with samples of two surfaces, each in its own shade. The colours beside it tell how many
// are of the other one.
vec4 mixAtEdge(vec4 color, float darkness, vec2 way, vec2 size)
{
    vec4 here = texture2D(colorSampler, TexCoord - way);
    vec4 there = texture2D(colorSampler, TexCoord + way);
    vec4 change = there - here, shadow = vec4(shadowColor.rgb, 1.0);
    float share = clamp(dot(color - here, change) / max(dot(change, change), 1e-6), 0.0, 1.0);
    float otherDarkness = darknessAt(TexCoord + way, size);
    vec4 mixed = color + (1.0 - share) * darkness * (shadow - here)
        + share * otherDarkness * (shadow - there);
    vec4 one = mix(color, shadow, darkness), other = mix(color, shadow, otherDarkness);
    return clamp(mixed, min(one, other), max(one, other));
}

void main()
{
    vec2 size = fwidth(TexCoord); // of a pixel, here and in the map
    gl_FragColor = texture2D(colorSampler, TexCoord);
    if (shadowColor.a == 0.0)
        return;
    float darkness = darknessAt(TexCoord, size);
    vec2 way = hasSamples == 0.0 ? vec2(0.0) : wayToEdge(size);
    if (way == vec2(0.0))
        gl_FragColor = mix(gl_FragColor, vec4(shadowColor.rgb, 1.0), darkness);
    else
        gl_FragColor = mixAtEdge(gl_FragColor, darkness, way, size);
}
