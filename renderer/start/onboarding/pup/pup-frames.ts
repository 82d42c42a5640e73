/** The pup faces right. Each letter is a colour; a dot is transparent. */
export const PUP_FRAMES = {
  sit: `
    .........bbb....
    ........ebbbb...
    ........ebkbb...
    ........ebbwwn..
    ........bbwww...
    .......bbbww....
    ......bbbbww....
    .....bbbbbww....
    ....bbbbbbbw....
    .t..bbbbbbbb....
    .tttbbbwwbbww...`,
  stand: `
    ...........bb...
    ..........ebbbb.
    .t........ebkbb.
    .tt.......ebbwwn
    ..tbbbbbbbbbwww.
    ..bbbbbbbbbbww..
    ..bbbbbbbbbbb...
    ..bbwwwwwwbbb...
    ..bb.bb..bb.bb..
    ..bb.bb..bb.bb..
    ..ww.ww..ww.ww..`,
  standWag: `
    ...........bb...
    ..tt......ebbbb.
    ..tt......ebkbb.
    ..t.......ebbwwn
    ..tbbbbbbbbbwww.
    ..bbbbbbbbbbww..
    ..bbbbbbbbbbb...
    ..bbwwwwwwbbb...
    ..bb.bb..bb.bb..
    ..bb.bb..bb.bb..
    ..ww.ww..ww.ww..`,
  sleep: `
    ................
    ................
    ................
    ................
    ................
    ...........ee...
    ....bbbbb.ebbb..
    ..bbbbbbbbebbcb.
    .tbbbbbbbbebbbwn
    .ttbbbbbbbbbwww.
    ..tttwwbbbwwwww.`,
}

export const PUP_COLOURS: Record<string, string> = {
  b: '#e9a867',
  t: '#e9a867',
  w: '#fff4e6',
  e: '#c9783c',
  c: '#c9783c',
  k: '#2b2420',
  n: '#2b2420',
}

/** One shape for each colour of a frame. */
export function pupShapes(
  frame: keyof typeof PUP_FRAMES,
  blinking: boolean,
): { color: string; path: string }[] {
  const shapes = new Map<string, string>()
  for (const [y, row] of PUP_FRAMES[frame].trim().split(/\s+/).entries()) {
    for (const [x, letter] of row.split('').entries()) {
      const color = PUP_COLOURS[blinking && letter === 'k' ? 'c' : letter]
      if (color) shapes.set(color, `${shapes.get(color) ?? ''}M${x} ${y}h1v1h-1z`)
    }
  }
  return [...shapes].map(([color, path]) => ({ color, path }))
}
