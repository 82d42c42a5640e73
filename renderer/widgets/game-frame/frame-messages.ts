/** Whether the page in a frame posted a message, or one in a frame of its own, from whatever address. */
export function isFromFrame(frame: HTMLIFrameElement | null | undefined, { source }: MessageEvent): boolean {
  const page = frame?.contentWindow
  if (!page) return false
  let sender = source as Window | null // those of a page that is gone have none
  while (sender && sender !== page) sender = sender.parent === sender ? null : sender.parent
  return sender === page
}
