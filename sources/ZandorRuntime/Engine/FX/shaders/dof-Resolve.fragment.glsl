uniform sampler2D colorSampler;
uniform sampler2D smallBlurSampler;
uniform sampler2D largeBlurSampler;
uniform sampler2D depthSampler;
uniform vec3 CocScaleBias;
uniform vec4 dofLerpScale;
uniform vec4 dofLerpBias;
uniform vec2 InvRenderTargetSize;
varying vec2 TexCoord;

vec3 tap(float x, float y)
{
    return texture2D(colorSampler, TexCoord + vec2(x, y) * InvRenderTargetSize).rgb;
}

void main()
{
    vec3 sharp = tap(0.0, 0.0);
    vec3 taps = tap(0.5, -1.5) + tap(-1.5, -0.5) + tap(-0.5, 1.5) + tap(1.5, 0.5);
    vec3 small = (4.0 * taps + sharp) / 17.0;
    vec4 medium = texture2D(smallBlurSampler, TexCoord);
    vec3 large = texture2D(largeBlurSampler, TexCoord).rgb;

    float depth = texture2D(depthSampler, TexCoord).r;
    float far = clamp(-(CocScaleBias.x * depth + CocScaleBias.y), 0.0, 1.0);
    float circle = max(medium.a, far * CocScaleBias.z);
    vec4 weights = clamp(circle * dofLerpScale + dofLerpBias, 0.0, 1.0);
    weights.yz = min(weights.yz, 1.0 - weights.xy);
    gl_FragColor = vec4(weights.x * sharp + weights.y * small + weights.z * medium.rgb
            + weights.w * large, 1.0);
}
