attribute vec2 a_position;
uniform mat4 u_textureMatrix;
varying vec2 v_texcoord;

void main()
{
    v_texcoord = (u_textureMatrix * vec4(a_position, 0.0, 1.0)).xy * 0.5 + 0.5;
    v_texcoord.y = 1.0 - v_texcoord.y;
    gl_Position = vec4(a_position, 0.0, 1.0);
}
