import { useRef, useState, type PointerEvent, type ReactNode } from 'react'
import type { CanvasMediaOptions } from '#shared/canvas/api.ts'
import { t } from '../../i18n/translate.ts'
import { Checkbox } from '../../ui/kit/choices.tsx'
import { clamp, type Size } from '../model/board-layout.ts'
import { AssetImage } from './asset-image.tsx'
import { MoveButtons, NumberField } from './compose-fields.tsx'
import './texts.ts'

export const MAX_CANVAS_SIDE = 16_384
const MAX_STAGE = { width: 600, height: 360 }

export type Layer = NonNullable<CanvasMediaOptions['layers']>[number] & { key: number; assetId: string }

interface ImageLayerEditorProps {
  /** The bottom one first. */
  layers: Layer[]
  /** A side that isn't entered is 0. */
  canvas: Size
  disabled: boolean
  onChange: (layers: Layer[]) => void
  onFirstSize: (size: Size) => void
  /** Stands above the list of layers. */
  children: ReactNode
}

export function ImageLayerEditor({
  layers,
  canvas,
  disabled,
  onChange,
  onFirstSize,
  children,
}: ImageLayerEditorProps) {
  const [naturalWidths, setNaturalWidths] = useState<ReadonlyMap<string, number>>(new Map())
  const drag = useRef<{ layer: Layer; x: number; y: number }>(undefined)
  const [width, height] = [Math.max(canvas.width, 1), Math.max(canvas.height, 1)]

  const change = ({ key }: Layer, patch: Partial<Layer>) =>
    onChange(layers.map((layer) => (layer.key === key ? { ...layer, ...patch } : layer)))
  const noteSize = (assetId: string, size: Size) => {
    setNaturalWidths((known) => new Map(known).set(assetId, size.width))
    if (assetId === layers[0]!.assetId) onFirstSize(size)
  }
  const startDrag = (event: PointerEvent, layer: Layer) => {
    if (disabled || event.button !== 0) return
    event.currentTarget.setPointerCapture(event.pointerId)
    drag.current = { layer, x: event.clientX, y: event.clientY }
  }
  const moveLayer = ({ clientX, clientY, currentTarget }: PointerEvent) => {
    const box = currentTarget.getBoundingClientRect()
    if (!drag.current || !box.width || !box.height) return
    const { layer, x, y } = drag.current
    change(layer, {
      x: coordinate(layer.x + ((clientX - x) * width) / box.width),
      y: coordinate(layer.y + ((clientY - y) * height) / box.height),
    })
  }
  return (
    <div className="canvas-compose-columns">
      <div className="canvas-compose-preview">
        <div
          className="canvas-layer-stage"
          role="img"
          aria-label={t('assetCanvas.mediaTools.layerPreview')}
          style={{
            aspectRatio: width / height,
            maxWidth: Math.min(MAX_STAGE.width, (MAX_STAGE.height * width) / height),
          }}
          onPointerMove={moveLayer}
          onLostPointerCapture={() => (drag.current = undefined)}
        >
          {layers.map((layer) => (
            <AssetImage
              key={layer.key}
              assetId={layer.assetId}
              hidden={!layer.visible || !naturalWidths.has(layer.assetId)}
              style={{
                left: percent(layer.x / width),
                top: percent(layer.y / height),
                width: percent(((naturalWidths.get(layer.assetId) ?? 0) * layer.scale) / width),
                opacity: layer.opacity,
              }}
              onSize={(size) => noteSize(layer.assetId, size)}
              onPointerDown={(event) => startDrag(event, layer)}
            />
          ))}
        </div>
      </div>
      <div className="canvas-compose-settings">
        {children}
        <ol className="canvas-layers">
          {layers.map((layer, at) => (
            <LayerEntry
              key={layer.key}
              layer={layer}
              position={at + 1}
              onChange={(patch) => change(layer, patch)}
            >
              <MoveButtons items={layers} at={at} onChange={onChange} />
            </LayerEntry>
          ))}
        </ol>
      </div>
    </div>
  )
}

interface LayerEntryProps {
  layer: Layer
  position: number
  onChange: (patch: Partial<Layer>) => void
  children: ReactNode
}

function LayerEntry({ layer, position, onChange, children }: LayerEntryProps) {
  const range = { min: -MAX_CANVAS_SIDE, max: MAX_CANVAS_SIDE }
  return (
    <li>
      <header>
        <span className="canvas-compose-thumbnail">
          <AssetImage assetId={layer.assetId} />
        </span>
        <strong>{t('assetCanvas.mediaTools.layerNumber', { count: position })}</strong>
        <Checkbox
          label={t('assetCanvas.mediaTools.visible')}
          checked={layer.visible}
          onChange={(visible) => onChange({ visible })}
        />
        {children}
      </header>
      <div className="canvas-compose-fields">
        <LayerNumber label="X" {...range} value={layer.x} onChange={(x) => onChange({ x })} />
        <LayerNumber label="Y" {...range} value={layer.y} onChange={(y) => onChange({ y })} />
        <LayerNumber
          label={t('assetCanvas.mediaTools.scale')}
          min={5}
          max={800}
          value={Math.round(layer.scale * 100)}
          onChange={(value) => onChange({ scale: value / 100 })}
        />
        <LayerNumber
          label={t('assetCanvas.mediaTools.opacity')}
          min={0}
          max={100}
          value={Math.round(layer.opacity * 100)}
          onChange={(value) => onChange({ opacity: value / 100 })}
        />
      </div>
    </li>
  )
}

interface LayerNumberProps {
  label: string
  min: number
  max: number
  value: number
  onChange: (value: number) => void
}

/** Keeps the text while it isn't a number yet, such as a lone minus sign. */
function LayerNumber({ value, onChange, ...field }: LayerNumberProps) {
  const [isBlank, setBlank] = useState(false)
  return (
    <NumberField
      {...field}
      size="sm"
      value={isBlank ? '' : value}
      onChange={(text) => {
        setBlank(text === '')
        if (text !== '') onChange(Number(text))
      }}
      onBlur={() => setBlank(false)}
    />
  )
}

function coordinate(value: number) {
  return clamp(Math.round(value), -MAX_CANVAS_SIDE, MAX_CANVAS_SIDE)
}

function percent(share: number) {
  return `${share * 100}%`
}
