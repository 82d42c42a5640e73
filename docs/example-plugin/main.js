/** Runs in an extension host, with the person's full access. It can register only what the manifest declares. */
export function activate(context) {
  context.registerTool('make_room', ({ width, height }, { configuration }) => {
    const { wall } = configuration
    const edge = wall.repeat(width)
    const inside = wall + '.'.repeat(width - 2) + wall
    return [edge, ...Array(height - 2).fill(inside), edge].join('\n')
  })

  // Hears of every tool call of the agent before it runs.
  context.registerHook('tool.beforeCall', ({ tool, args }) => {
    const path = tool === 'write' || tool === 'edit' ? String(args.path) : ''
    if (path.includes('levels/final/')) return { decision: 'deny', reason: 'This level is finished.' }
    if (path.includes('levels/')) return { decision: 'ask', reason: 'This changes a level.' }
    return { decision: 'allow' }
  })
}
