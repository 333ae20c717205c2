uniform sampler2D textureSampler0;
varying vec2 TexCoord;

void main()
{
    gl_FragColor = texture2D(textureSampler0, TexCoord);
}
