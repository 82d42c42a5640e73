import { NodeToolbar, Position, useReactFlow } from '@xyflow/react'
import {
  useEffect,
  useEffectEvent,
  useRef,
  useState,
  type KeyboardEvent,
  type PointerEvent,
  type SyntheticEvent,
} from 'react'
import { createPortal } from 'react-dom'
import type { CanvasAsset } from '#shared/canvas/api.ts'
import { sameJson } from '#shared/core/same-json.ts'
import { t } from '../../i18n/translate.ts'
import { Button } from '../../ui/kit/button.tsx'
import { Select } from '../../ui/kit/select.tsx'
import { Spinner } from '../../ui/kit/waiting.tsx'
import { panIntoView } from '../flow/pan-into-view.ts'
import { clamp, type Size } from '../model/board-layout.ts'
import {
  centredCrop,
  CROP_HANDLES,
  draggedCrop,
  handlePoint,
  wholePixels,
  type CropDrag,
  type CropHandle,
  type CropRectangle,
} from './crop-geometry.ts'
import { useNodeMeasure, zoomOf } from './node-element.ts'
import './texts.ts'

const STAGE = '.canvas-media-stage'
const RATIOS = { '1:1': 1, '4:3': 4 / 3, '3:4': 3 / 4, '16:9': 16 / 9, '9:16': 9 / 16 }
type Aspect = 'free' | 'original' | keyof typeof RATIOS

/** Where a node draws its picture. */
interface Picture {
  image: Size
  /** Within the stage, in board units. */
  place: CropRectangle
}

interface ImageCropOverlayProps {
  nodeId: string
  /** Its size holds over the shown picture's, which may be a thumbnail. */
  asset: CanvasAsset | undefined
  busy: boolean
  error: string | undefined
  onClose: () => void
  onSubmit: (rectangle: CropRectangle) => void
}

export function ImageCropOverlay({ nodeId, asset, busy, error, onClose, onSubmit }: ImageCropOverlayProps) {
  const [stage, setStage] = useState<HTMLElement | null>(null)
  const [picture, setPicture] = useState<Picture>()
  const [chosen, setChosen] = useState<CropRectangle>()
  const [aspect, setAspect] = useState<Aspect>('free')
  useNodeMeasure(
    nodeId,
    (node) => {
      const found = node.querySelector<HTMLElement>(STAGE)
      const next = found && findPicture(found, asset)
      setStage(found)
      if (!next || sameJson(next, picture)) return
      if (!sameJson(next.image, picture?.image)) setChosen(undefined)
      setPicture(next)
    },
    STAGE,
  )
  const closeOnEscape = useEffectEvent((event: globalThis.KeyboardEvent) => {
    const isListOpen = (event.target as Element).matches('[role="combobox"][aria-expanded="true"]')
    if (event.key !== 'Escape' || isListOpen) return
    event.stopPropagation()
    if (!busy) onClose()
  })
  useEffect(() => {
    const listener = (event: globalThis.KeyboardEvent) => closeOnEscape(event)
    addEventListener('keydown', listener, true)
    return () => removeEventListener('keydown', listener, true)
  }, [])

  const flow = useReactFlow()
  const controls = useRef<HTMLDivElement>(null)
  useEffect(() => panIntoView(flow, controls.current!), [flow])

  const rectangle = picture && (chosen ?? { left: 0, top: 0, ...picture.image })
  const submitted = rectangle && wholePixels(rectangle, picture.image)
  const chooseAspect = (next: Aspect) => {
    const ratio = ratioOf(next, picture!.image)
    setAspect(next)
    if (ratio) setChosen(centredCrop(picture!.image, ratio))
  }
  return (
    <>
      {stage &&
        rectangle &&
        createPortal(
          <CropDrawing
            picture={picture}
            rectangle={rectangle}
            ratio={ratioOf(aspect, picture.image)}
            busy={busy}
            onChange={setChosen}
          />,
          stage,
        )}
      <NodeToolbar
        isVisible
        nodeId={nodeId}
        position={Position.Bottom}
        offset={12}
        className="canvas-crop-panel nodrag nopan nokey nowheel"
        onPointerDown={stop}
        onKeyDown={stop}
      >
        <div
          ref={controls}
          className="canvas-toolbar"
          role="group"
          aria-label={t('assetCanvas.mediaTools.crop-image')}
        >
          <Select<Aspect>
            size="sm"
            label={t('assetCanvas.mediaTools.cropAspect')}
            value={aspect}
            options={[
              { value: 'free', label: t('assetCanvas.mediaTools.cropFree') },
              { value: 'original', label: t('assetCanvas.mediaTools.cropOriginal') },
              ...Object.keys(RATIOS).map((label) => ({ value: label as Aspect, label })),
            ]}
            disabled={busy || !picture}
            onChange={chooseAspect}
          />
          <output>{submitted && `${submitted.width} × ${submitted.height}`}</output>
          <Button size="sm" variant="ghost" disabled={busy} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button
            size="sm"
            variant="primary"
            icon={busy && <Spinner size="xs" />}
            disabled={busy || !submitted || submitted.width < 1 || submitted.height < 1}
            onClick={() => onSubmit(submitted!)}
          >
            {t('assetCanvas.mediaTools.cropConfirm')}
          </Button>
        </div>
        {error && <p role="alert">{error}</p>}
      </NodeToolbar>
    </>
  )
}

const KEY_STEPS = 50
const ARROWS: Record<string, { x: number; y: number }> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
}

interface CropDrawingProps {
  picture: Picture
  rectangle: CropRectangle
  ratio: number | undefined
  busy: boolean
  onChange: (rectangle: CropRectangle) => void
}

function CropDrawing({ picture: { image, place }, rectangle, ratio, busy, onChange }: CropDrawingProps) {
  const drag = useRef<CropDrag>(undefined)
  const imagePoint = ({ clientX, clientY, currentTarget }: PointerEvent) => {
    const box = currentTarget.getBoundingClientRect()
    return {
      x: clamp((clientX - box.left) / box.width, 0, 1) * image.width,
      y: clamp((clientY - box.top) / box.height, 0, 1) * image.height,
    }
  }
  const start = (event: PointerEvent) => {
    event.stopPropagation()
    if (event.button !== 0 || busy) return
    event.currentTarget.setPointerCapture(event.pointerId)
    const handle = ((event.target as SVGElement).dataset.handle ?? 'draw') as CropHandle
    drag.current = { handle, start: imagePoint(event), rectangle }
  }
  const move = (event: PointerEvent) => {
    const next = drag.current && !busy && draggedCrop(drag.current, imagePoint(event), image, ratio)
    if (next) onChange(next)
  }

  /** The arrows move the part, and with Shift its lower right corner. */
  const moveByKey = (event: KeyboardEvent) => {
    const direction = ARROWS[event.key]
    if (!direction || busy) return
    event.preventDefault()
    event.stopPropagation()
    const step = Math.max(1, Math.max(image.width, image.height) / KEY_STEPS)
    const start = handlePoint('se', rectangle)
    if (!event.shiftKey) {
      const end = { x: start.x + direction.x * step, y: start.y + direction.y * step }
      return onChange(draggedCrop({ handle: 'move', start, rectangle }, end, image)!)
    }
    // With a ratio both sides change, whichever arrow it is.
    const across = ratio ? direction.x + direction.y : direction.x
    const down = ratio ? across / ratio : direction.y
    const end = {
      x: clamp(start.x + across * step, rectangle.left + 1, image.width),
      y: clamp(start.y + down * step, rectangle.top + 1, image.height),
    }
    const next = draggedCrop({ handle: 'se', start, rectangle }, end, image, ratio)
    if (next) onChange(next)
  }

  const { left, top, width, height } = rectangle
  const outline = `M${left} ${top}h${width}v${height}h${-width}z`
  const guides = [1 / 3, 2 / 3].map(
    (share) => `M${left + width * share} ${top}v${height}M${left} ${top + height * share}h${width}`,
  )
  const handleSide = Math.max(image.width, image.height) / 40
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- an application takes its own keys
    <svg
      className="canvas-crop nodrag nopan nokey"
      role="application"
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the arrow keys choose the part
      tabIndex={0}
      aria-label={t('assetCanvas.mediaTools.cropKeys')}
      style={place}
      viewBox={`0 0 ${image.width} ${image.height}`}
      preserveAspectRatio="none"
      onPointerDown={start}
      onPointerMove={move}
      onLostPointerCapture={() => (drag.current = undefined)}
      onClick={stop}
      onDoubleClick={stop}
      onKeyDown={moveByKey}
    >
      <rect width={image.width} height={image.height} fill="transparent" />
      <path className="canvas-crop-shade" d={`M0 0H${image.width}V${image.height}H0z${outline}`} />
      <path className="canvas-crop-guides" d={guides.join('')} />
      <path className="canvas-crop-outline" d={outline} />
      <path data-handle="move" d={outline} />
      {CROP_HANDLES.map((handle) => {
        const { x, y } = handlePoint(handle, rectangle)
        const half = handleSide / 2
        return (
          <rect
            key={handle}
            data-handle={handle}
            x={x - half}
            y={y - half}
            width={handleSide}
            height={handleSide}
          />
        )
      })}
    </svg>
  )
}

function findPicture(stage: HTMLElement, asset: CanvasAsset | undefined): Picture | undefined {
  const element = stage.querySelector('img')
  if (!element?.naturalWidth) return undefined
  const image = {
    width: asset?.width ?? element.naturalWidth,
    height: asset?.height ?? element.naturalHeight,
  }
  const zoom = zoomOf(stage)
  const [around, box] = [stage.getBoundingClientRect(), element.getBoundingClientRect()]
  const room = {
    width: box.width / zoom || stage.clientWidth,
    height: box.height / zoom || stage.clientHeight,
  }
  const { left, top, width, height } = centredCrop(room, image.width / image.height)
  const place = {
    left: (box.left - around.left) / zoom - stage.clientLeft + left,
    top: (box.top - around.top) / zoom - stage.clientTop + top,
    width,
    height,
  }
  return { image, place }
}

function ratioOf(aspect: Aspect, image: Size) {
  if (aspect === 'free') return undefined
  return aspect === 'original' ? image.width / image.height : RATIOS[aspect]
}

function stop(event: SyntheticEvent) {
  event.stopPropagation()
}
