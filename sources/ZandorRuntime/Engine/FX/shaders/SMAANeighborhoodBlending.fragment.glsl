uniform sampler2D textureSampler0;
uniform sampler2D textureSampler1; // the weights
uniform vec2 u_invPixelSize;
varying vec2 TexCoord;

// Each pixel mixes with two neighbours: read so far towards them, the smooth sampler does it.
void main()
{
    vec2 right = vec2(u_invPixelSize.x, 0.0), above = vec2(0.0, u_invPixelSize.y);
    vec4 here = texture2D(textureSampler1, TexCoord);
    vec2 sideways = vec2(texture2D(textureSampler1, TexCoord + right).a, here.b);
    vec2 upright = vec2(texture2D(textureSampler1, TexCoord + above).g, here.r);
    bool isSideways = max(sideways.x, sideways.y) > max(upright.x, upright.y);
    vec2 shares = isSideways ? sideways : upright;
    vec2 direction = isSideways ? right : above;
    if (sideways.x + sideways.y + upright.x + upright.y < 1e-5) {
        gl_FragColor = texture2D(textureSampler0, TexCoord);
        return;
    }
    gl_FragColor = (shares.x * texture2D(textureSampler0, TexCoord + shares.x * direction)
                       + shares.y * texture2D(textureSampler0, TexCoord - shares.y * direction))
        / (shares.x + shares.y);
}
