attribute vec4 a_position;
uniform mat4 u_m;
varying vec2 v_texcoord;

void main()
{
    gl_Position = u_m * a_position;
    v_texcoord = (gl_Position.xy + 1.0) * 0.5;
}
