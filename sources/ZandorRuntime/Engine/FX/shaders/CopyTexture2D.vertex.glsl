attribute vec3 a_position;
varying vec2 TexCoord;

void main()
{
    TexCoord = (a_position.xy + 1.0) * 0.5;
    gl_Position = vec4(a_position, 1.0);
}
