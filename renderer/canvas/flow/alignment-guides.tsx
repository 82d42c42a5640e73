import { useReactFlow, useReactFlowStoreApi, useViewportStore, ViewportPortal } from '@xyflow/react'
import { useEffect, useState } from 'react'
import type { Box } from '../model/board-layout.ts'
import { computeAlignmentGuides, measureAlignmentFrames, type Guides } from './alignment.ts'

/** Shows what the dragged node lines up with. The guides never move it: its position follows the grid. */
export function AlignmentGuides() {
  const flow = useReactFlow()
  const { nodesStore, optionsStore } = useReactFlowStoreApi()
  const [guides, setGuides] = useState<Guides>()

  useEffect(() => {
    let frames: Map<string, Box> | undefined
    const follow = () => {
      const canvas = optionsStore.getState().domNode!
      const dragged = [...canvas.querySelectorAll<HTMLElement>('.react-flow__node.dragging')]
      const moving = new Set(flow.getNodes().flatMap(({ id, dragging }) => (dragging ? [id] : [])))
      if (moving.size === 0) {
        frames = undefined
        return setGuides(undefined)
      }
      // The node under the pointer leads; while Alt drags copies, that one stays behind.
      const grabbed =
        dragged.map(({ dataset }) => dataset.id!).find((id) => moving.has(id)) ?? [...moving][0]!
      frames ??= measureAlignmentFrames(canvas, flow.getZoom())

      const placed = [...frames].flatMap(([id, frame]) => {
        const origin = flow.getInternalNode(id)?.internals.positionAbsolute
        return origin ? [{ ...frame, id, x: frame.x + origin.x, y: frame.y + origin.y }] : []
      })
      const lead = placed.find(({ id }) => id === grabbed)
      const still = placed.filter(({ id }) => !moving.has(id))
      setGuides(lead && computeAlignmentGuides(lead, still))
    }
    return nodesStore.subscribe(({ nodes }, before) => {
      if (nodes !== before.nodes && (frames || nodes.some(({ dragging }) => dragging))) follow()
    })
  }, [flow, nodesStore, optionsStore])

  return guides && <GuideLines {...guides} />
}

function GuideLines({ vertical, horizontal }: Guides) {
  const pixel = useViewportStore(({ transform }) => 1 / transform[2])
  return (
    <ViewportPortal>
      {vertical.map(({ at, from, to }) => (
        <div
          key={at}
          className="canvas-alignment-guide is-vertical"
          data-axis="vertical"
          style={{ left: at - pixel / 2, top: from, width: pixel, height: to - from }}
        />
      ))}
      {horizontal.map(({ at, from, to }) => (
        <div
          key={at}
          className="canvas-alignment-guide is-horizontal"
          data-axis="horizontal"
          style={{ left: from, top: at - pixel / 2, width: to - from, height: pixel }}
        />
      ))}
    </ViewportPortal>
  )
}
