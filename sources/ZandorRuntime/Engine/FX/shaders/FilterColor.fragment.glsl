uniform sampler2D textureSampler0;
varying vec2 TexCoord;

// The rest adds no alpha either, which would be a dark rim before a transparent background.
void main()
{
    vec4 color = texture2D(textureSampler0, TexCoord);
    bool glows = all(greaterThan(color.rgb, vec3(0.8)));
    gl_FragColor = glows ? color : vec4(0.0);
}
