attribute vec3 a_position;
uniform mat4 u_mvp;
varying vec3 v_direction;

// On the far plane, behind everything.
void main()
{
    v_direction = a_position;
    gl_Position = (u_mvp * vec4(10.0 * a_position, 1.0)).xyww;
}
