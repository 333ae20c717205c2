uniform sampler2D colorSampler;
uniform vec2 InvRenderTargetSize;
varying vec2 TexCoord;

void main()
{
    vec4 sum = vec4(0.0);
    for (int i = 0; i < 4; i++) {
        vec2 side = vec2(i < 2 ? -0.5 : 0.5, i == 0 || i == 2 ? -0.5 : 0.5);
        sum += texture2D(colorSampler, TexCoord + side * InvRenderTargetSize);
    }
    gl_FragColor = sum * 0.25;
}
