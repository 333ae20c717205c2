#ifndef MAX_SAMPLE
#define MAX_SAMPLE 31
#endif
#ifndef COMPONENT
#define COMPONENT x
#endif
uniform sampler2D textureSampler0;
uniform vec2 u_invPixelSize;
uniform float factors[MAX_SAMPLE];
uniform vec2 offsets[MAX_SAMPLE];
uniform int n_sample;
varying vec2 TexCoord;

// Each texel counts as much as its alpha says, so the two of a tap can't be read at once.
void main()
{
    vec4 sum = vec4(0.0);
    for (int i = 0; i < n_sample; i++) {
        vec2 next = vec2(0.0);
        float place = offsets[i].COMPONENT / u_invPixelSize.COMPONENT;
        float nearer = floor(abs(place) + 0.0001);
        float mixed = clamp(abs(place) - nearer, 0.0, 1.0);
        next.COMPONENT = sign(place) * u_invPixelSize.COMPONENT;
        vec4 first = texture2D(textureSampler0, TexCoord + nearer * next);
        vec4 second = texture2D(textureSampler0, TexCoord + (nearer + 1.0) * next);
        sum += factors[i] * (1.0 - mixed) * vec4(first.rgb, 1.0) * first.a;
        sum += factors[i] * mixed * vec4(second.rgb, 1.0) * second.a;
    }
    gl_FragColor = sum.a > 0.0 ? vec4(sum.rgb / sum.a, sum.a) : texture2D(textureSampler0, TexCoord);
}
