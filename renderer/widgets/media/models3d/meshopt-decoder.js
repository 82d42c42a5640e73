// The 3D viewer has this decoder in itself, and uses it once a script has come from the decoder's address.
void 0
