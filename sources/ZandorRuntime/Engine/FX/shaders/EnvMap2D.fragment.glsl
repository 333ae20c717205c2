uniform sampler2D textureSampler0;
varying vec2 v_texcoord;

void main()
{
    gl_FragColor = texture2D(textureSampler0, v_texcoord);
}
