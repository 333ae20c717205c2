attribute vec4 a_position;
uniform mat4 u_modelViewProjectionTransform;

void main()
{
    gl_Position = u_modelViewProjectionTransform * a_position;
}
