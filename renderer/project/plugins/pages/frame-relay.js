// Runs in the guard document. A message's source is the window whose script posts it, and a page takes its handshake
// from its parent only.
window.postToPage = (page, message, port) => page.postMessage(message, '*', [port])
