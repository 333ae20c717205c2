uniform sampler2D textureSampler0;
uniform vec2 u_invPixelSize;
varying vec2 TexCoord;

float brightnessAt(float x, float y)
{
    vec3 color = texture2D(textureSampler0, TexCoord + vec2(x, y) * u_invPixelSize).rgb;
    return dot(color, vec3(0.2126, 0.7152, 0.0722));
}

// Red: an edge on the left of the pixel; green: one below it. An edge beside one of more than twice
// the contrast doesn't count.
void main()
{
    float here = brightnessAt(0.0, 0.0);
    vec2 before = vec2(brightnessAt(-1.0, 0.0), brightnessAt(0.0, -1.0));
    vec2 contrast = abs(here - before);
    vec2 edges = step(0.05, contrast);
    if (edges.x + edges.y == 0.0)
        discard;
    vec2 after = vec2(brightnessAt(1.0, 0.0), brightnessAt(0.0, 1.0));
    vec2 further = vec2(brightnessAt(-2.0, 0.0), brightnessAt(0.0, -2.0));
    vec2 strongest = max(contrast, max(abs(here - after), abs(before - further)));
    gl_FragColor = vec4(edges * step(max(strongest.x, strongest.y), 2.0 * contrast), 0.0, 0.0);
}
