uniform sampler2D downSampler;
uniform sampler2D depthSampler;
uniform vec3 CocScaleBias;
varying vec2 TexCoord;

// Keeps the circles of what is in front.
void main()
{
    vec4 color = texture2D(downSampler, TexCoord);
    float depth = texture2D(depthSampler, TexCoord).r;
    gl_FragColor =
        vec4(color.rgb, color.a * step(0.0, depth * CocScaleBias.x + CocScaleBias.y));
}
