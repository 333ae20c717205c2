uniform sampler2D colorSampler;
uniform sampler2D depthSampler;
uniform vec2 InvRenderTargetSize;
uniform vec3 CocScaleBias;
varying vec2 TexCoord;

// Sixteen pixels become one. It is as far out of focus as the worst of them.
void main()
{
    vec3 color = vec3(0.0);
    for (int y = -1; y <= 1; y += 2) {
        for (int x = -1; x <= 1; x += 2)
            color += texture2D(colorSampler, TexCoord + vec2(x, y) * InvRenderTargetSize).rgb;
    }
    float circle = 0.0;
    for (int y = 0; y < 4; y++) {
        for (int x = 0; x < 4; x++) {
            vec2 place = TexCoord + (vec2(x, y) - 1.5) * InvRenderTargetSize;
            float depth = texture2D(depthSampler, place).r;
            circle = max(circle, abs(depth * CocScaleBias.x + CocScaleBias.y));
        }
    }
    gl_FragColor = vec4(color * 0.25, circle);
}
