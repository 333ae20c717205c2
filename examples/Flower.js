// A flower of 300 balls opens within two seconds.
const make = (type, members) => Object.assign(new type(), members);

class Ball extends VORNode {
    constructor(number) {
        super();
        const far = 0.15 * Math.sqrt(number), angle = 2.4 * number;
        this.goal = new VORVector3(far * Math.cos(angle), far * Math.sin(angle), Math.cos(far));
        this.geometry = make(VORSphere, {radius: 0.05 + number * 0.0003, segmentCount: 24});
        this.geometry.firstMaterial.diffuse.contents = new VORColor(1, 1 - number / 300, 0.2);
    }
}

const scene = new VORScene();
const balls = Array.from({length: 300}, (_, number) => new Ball(number));
const eye = make(VORNode, {camera: new VORCamera(), position: new VORVector3(0, 0, 5)});
const lamp = make(VORLight, {type: "omni"});
const sun = make(VORNode, {light: lamp, position: new VORVector3(-5, 5, 9)});
for (const node of [...balls, eye, sun])
    scene.rootNode.addChildNode(node);

VORTransaction.begin();
VORTransaction.animationDuration = 2;
for (const ball of balls)
    ball.position = ball.goal;
VORTransaction.commit();
scene;
