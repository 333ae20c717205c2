uniform sampler2D textureSampler0;
uniform vec2 u_invPixelSize;
varying vec2 TexCoord;

void main()
{
    vec4 sum = vec4(0.0);
    float total = 0.0;
    for (int k = -8; k <= 8; k++) {
        float weight = exp(-float(k * k) / 32.0);
        vec2 place = TexCoord;
        place.y += float(k) * u_invPixelSize.y;
        sum += weight * texture2D(textureSampler0, place);
        total += weight;
    }
    gl_FragColor = sum / total;
}
