#if __VERSION__ >= 150
#define textureCube texture
#endif
uniform samplerCube textureSampler0;
varying vec3 v_direction;

void main()
{
    gl_FragColor = textureCube(textureSampler0, v_direction);
}
