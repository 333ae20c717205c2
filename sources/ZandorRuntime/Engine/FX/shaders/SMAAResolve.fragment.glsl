uniform sampler2D textureSampler0;
uniform sampler2D textureSampler1;
varying vec2 TexCoord;

void main()
{
    gl_FragColor =
        0.5 * (texture2D(textureSampler0, TexCoord) + texture2D(textureSampler1, TexCoord));
}
