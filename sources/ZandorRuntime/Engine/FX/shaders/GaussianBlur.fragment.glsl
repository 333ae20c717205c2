#ifndef MAX_SAMPLE
#define MAX_SAMPLE 31
#endif
uniform sampler2D textureSampler0;
uniform float factors[MAX_SAMPLE];
uniform vec2 offsets[MAX_SAMPLE];
uniform int n_sample;
varying vec2 TexCoord;

void main()
{
    vec4 sum = vec4(0.0);
    for (int i = 0; i < n_sample; i++)
        sum += factors[i] * texture2D(textureSampler0, TexCoord + offsets[i]);
    gl_FragColor = sum;
}
