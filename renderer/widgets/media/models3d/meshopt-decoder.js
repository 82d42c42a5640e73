// model-viewer bundles the Meshopt decoder, but enables it only after loading a script from the decoder's URL. This
// empty script satisfies that.
void 0
