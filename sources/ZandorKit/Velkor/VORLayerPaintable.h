#pragma once

#include "ZandorKit/context/VORLayer.h"

typedef struct _GdkPaintable GdkPaintable;

// The layer as a picture for GtkPicture, buttons, rows of lists, and whatever draws with GTK:
//
//   auto layer = VORLayer::layer();
//   layer->setBounds({0, 0, 64, 64});
//   layer->setScene(scene);
//   GdkPaintable* paintable = VORLayerCreatePaintable(layer);
//   GtkWidget* picture = gtk_picture_new_for_paintable(paintable);
//   g_object_unref(paintable);
//
// It keeps the layer, whose frames are drawn on a thread of its own, and the caller owns it. As
// long as it is there, the layer has no other one. Its properties "path" and "url" name a file with
// the scene. Only for the main thread.
//
// Each layer costs about 5 MB and a thread, whatever its size. For many still pictures, such as
// those of a long list, VORRenderer::copySnapshotWithSize is better.
GdkPaintable* VORLayerCreatePaintable(const HBRef<VORLayer>& layer);
