uniform vec4 u_floorSphere; // centre and radius of what is in view
uniform vec3 u_floorNormal;
uniform vec4 u_floorTangent;
