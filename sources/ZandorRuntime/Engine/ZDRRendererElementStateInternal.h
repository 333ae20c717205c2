#pragma once

#include "ZandorRuntime/Engine/ZDRRendererElementState.h"

// All that the element is drawn with but its mesh, and another program in place of its own. False
// when the element can't be seen, or when GL refuses the program: the state has none then.
bool ZDRRendererElementStateBindProgram(
    ZDRRendererElementState* state, ZDRRendererElement* element, ZDRFXProgram* program);

// By its place, or by the joints that bend it: on the screen, its triangles turn the other way.
bool ZDRRendererElementIsMirrored(const ZDRRendererElement* element);
// Has GL leave out the faces that don't show.
void ZDRRendererElementStateSetSides(
    ZDRRendererElementState* state, const ZDRRendererElementStates& states, bool isMirrored);

// Of normals: a mirror image, and what is flat, has them turned round. -1 then.
float ZDRRendererElementGetOrientation(const ZDRRendererElement* element);

void ZDRRendererElementAddTangentsIfNeeded(
    ZDRRendererElement* element, const ZDRRendererElementProgramHashCode* hashCode);
