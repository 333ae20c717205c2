uniform sampler2D textureSampler0;
varying vec2 TexCoord;

// Colours are multiplied by alpha.
void main()
{
    vec4 color = texture2D(textureSampler0, TexCoord);
    gl_FragColor = vec4(color.a - color.rgb, color.a);
}
