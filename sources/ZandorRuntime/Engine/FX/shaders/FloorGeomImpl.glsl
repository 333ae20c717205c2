vec3 bitangent = u_floorTangent.w * normalize(cross(u_floorTangent.xyz, u_floorNormal));
vec2 place = u_floorSphere.w * _geometry.position.xy;
_geometry.position.xyz = u_floorSphere.xyz + place.x * u_floorTangent.xyz + place.y * bitangent;
_geometry.normal = u_floorNormal;
_geometry.tangent = u_floorTangent;
vec3 point = 0.01 * _geometry.position.xyz;
for (int i = 0; i < kVORTexcoordCount; i++)
    _geometry.texcoords[i] = u_floorNormal.y != 0.0 ? point.xz : u_floorNormal.z != 0.0 ? point.xy : point.yz;
