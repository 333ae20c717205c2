uniform sampler2D downSampler;
uniform sampler2D blurSampler;
varying vec2 TexCoord;

// Spread outwards, the circles stay as large as they were inside.
void main()
{
    vec4 color = texture2D(downSampler, TexCoord);
    float blurred = texture2D(blurSampler, TexCoord).a;
    gl_FragColor = vec4(color.rgb, max(color.a, 2.0 * blurred - color.a));
}
