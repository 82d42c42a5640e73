import { useId, useState, type ReactNode } from 'react'
import type { CanvasMediaOptions } from '#shared/canvas/api.ts'
import { t } from '../../i18n/translate.ts'
import { ImageIcon } from '../../ui/icons/icon-set.tsx'
import { useProjectFileImage } from '../../ui/images/use-project-file.ts'
import { Button } from '../../ui/kit/button.tsx'
import { SegmentedControl } from '../../ui/kit/choices.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { Field } from '../../ui/kit/fields.tsx'
import { Fieldset } from '../../ui/kit/fieldset.tsx'
import { Alert } from '../../ui/kit/messages.tsx'
import { Select } from '../../ui/kit/select.tsx'
import { Spinner } from '../../ui/kit/waiting.tsx'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import { AssetImage } from './asset-image.tsx'
import { FPS_LIMITS, LoadNotice, MoveButtons, NumberField, numberOf } from './compose-fields.tsx'
import { FramePicker } from './frame-picker.tsx'
import { ImageLayerEditor, MAX_CANVAS_SIDE, type Layer } from './layer-editor.tsx'
import './texts.ts'

export type ComposeOperation = 'compose-gif' | 'compose-video' | 'compose-image-layers' | 'video-frame-strip'

interface ComposeProps {
  operation: ComposeOperation
  assetIds: string[]
  busy: boolean
  error: string | undefined
  onClose: () => void
  onSubmit: (options: CanvasMediaOptions, assetIds: string[]) => void
}

export function MediaComposeDialog(props: ComposeProps) {
  if (props.operation === 'video-frame-strip') return <FrameStripDialog {...props} />
  if (props.operation === 'compose-image-layers') return <LayersDialog {...props} />
  return <AnimationDialog {...props} />
}

function AnimationDialog(props: ComposeProps) {
  const isVideo = props.operation === 'compose-video'
  const [fps, setFps] = useState(isVideo ? '12' : '8')
  // One asset may be selected twice, so its id is no key.
  const [frames, setFrames] = useState(props.assetIds.map((assetId, key) => ({ assetId, key })))
  const submit = () =>
    props.onSubmit(
      { fps: numberOf(fps), format: isVideo ? 'mp4' : undefined },
      frames.map(({ assetId }) => assetId),
    )
  return (
    <ComposeForm {...props} onRun={submit}>
      <SectionHead
        title={t('assetCanvas.mediaTools.frameOrder')}
        hint={t('assetCanvas.mediaTools.inputCount', { count: frames.length })}
      />
      <ol className="canvas-frame-order">
        {frames.map(({ assetId, key }, at) => (
          <FrameOrderItem key={key} assetId={assetId} position={at + 1}>
            <MoveButtons items={frames} at={at} onChange={setFrames} />
          </FrameOrderItem>
        ))}
      </ol>
      <div className="canvas-compose-fields">
        <NumberField label={t('assetCanvas.mediaTools.fps')} {...FPS_LIMITS} value={fps} onChange={setFps} />
        {isVideo && <FormatField value="mp4" formats={['mp4']} onChange={() => {}} />}
      </div>
    </ComposeForm>
  )
}

function FrameOrderItem({
  assetId,
  position,
  children,
}: {
  assetId: string
  position: number
  children: ReactNode
}) {
  return (
    <li>
      <span className="canvas-compose-thumbnail">
        <ImageIcon />
        <AssetImage assetId={assetId} />
      </span>
      <span>{String(position).padStart(2, '0')}</span>
      {children}
    </li>
  )
}

function FrameStripDialog(props: ComposeProps) {
  const video = useProjectFileImage(undefined, '', { assetId: props.assetIds[0], shared: true })
  const [fps, setFps] = useState('8')
  const [format, setFormat] = useState<'png' | 'jpg'>('png')
  const [range, setRange] = useState<'All' | 'Custom'>('All')
  const [start, setStart] = useState('0')
  const [duration, setDuration] = useState('')
  const [frameMode, setFrameMode] = useState<'All' | 'Selected'>('All')
  const [selected, setSelected] = useState<number[]>([])
  const [isUnplayable, setUnplayable] = useState(false)

  const span =
    range === 'Custom' ? { startTime: numberOf(start), duration: numberOf(duration) } : { startTime: 0 }
  const picksFrames = frameMode === 'Selected' && !isUnplayable
  const submit = () =>
    props.onSubmit(
      { fps: numberOf(fps), ...span, format, selectedFrames: picksFrames ? selected : undefined },
      props.assetIds,
    )
  return (
    <ComposeForm {...props} wide blocked={picksFrames && selected.length === 0} onRun={submit}>
      <LoadNotice file={video} />
      <FramePicker
        url={video.url}
        fps={Number(fps)}
        startTime={span.startTime ?? 0}
        duration={span.duration}
        selected={selected}
        showsSelection={picksFrames}
        onSelected={setSelected}
        onPreviewUnavailable={setUnplayable}
      >
        <div className="canvas-compose-fields">
          <NumberField
            label={t('assetCanvas.mediaTools.fps')}
            required
            {...FPS_LIMITS}
            value={fps}
            onChange={setFps}
          />
          <FormatField value={format} formats={['png', 'jpg']} onChange={setFormat} />
        </div>
        <ModeChoice title="range" texts="range" modes={['All', 'Custom']} value={range} onChange={setRange} />
        {range === 'Custom' && (
          <div className="canvas-compose-fields">
            <NumberField
              label={t('assetCanvas.mediaTools.start')}
              min={0}
              step={0.1}
              value={start}
              onChange={setStart}
            />
            {/* Steps count from `min`, so a step of 0.1 would refuse every whole second. */}
            <NumberField
              label={t('assetCanvas.mediaTools.duration')}
              required
              min={0.01}
              max={300}
              step="any"
              value={duration}
              onChange={setDuration}
            />
          </div>
        )}
        <ModeChoice
          title="frameSelection"
          texts="frameMode"
          modes={['All', 'Selected']}
          value={frameMode}
          onChange={setFrameMode}
        />
        {isUnplayable && <Alert>{t('assetCanvas.mediaTools.videoPreviewUnavailable')}</Alert>}
      </FramePicker>
    </ComposeForm>
  )
}

function LayersDialog(props: ComposeProps) {
  const first = useProjectFileImage(undefined, '', { assetId: props.assetIds[0], shared: true })
  const [width, setWidth] = useState('')
  const [height, setHeight] = useState('')
  const [layers, setLayers] = useState(
    props.assetIds.map((assetId, key): Layer => ({
      key,
      assetId,
      x: 0,
      y: 0,
      scale: 1,
      opacity: 1,
      visible: true,
    })),
  )
  const canvas = { width: Number(width), height: Number(height) }
  const submit = () =>
    props.onSubmit(
      { ...canvas, layers: layers.map(({ key: _key, assetId: _assetId, ...placement }) => placement) },
      layers.map(({ assetId }) => assetId),
    )
  const side = { required: true, min: 1, max: MAX_CANVAS_SIDE }
  return (
    <ComposeForm
      {...props}
      wide
      blocked={!width || !height || !layers.some(({ visible }) => visible)}
      onRun={submit}
    >
      <LoadNotice file={first} />
      <ImageLayerEditor
        layers={layers}
        canvas={canvas}
        disabled={props.busy}
        onChange={setLayers}
        onFirstSize={(size) => {
          setWidth((typed) => typed || String(size.width))
          setHeight((typed) => typed || String(size.height))
        }}
      >
        <div className="canvas-compose-fields">
          <NumberField
            label={t('assetCanvas.mediaTools.width')}
            {...side}
            value={width}
            onChange={setWidth}
          />
          <NumberField
            label={t('assetCanvas.mediaTools.height')}
            {...side}
            value={height}
            onChange={setHeight}
          />
        </div>
        <SectionHead
          title={t('assetCanvas.mediaTools.layers')}
          hint={t('assetCanvas.mediaTools.inputCount', { count: layers.length })}
        />
      </ImageLayerEditor>
    </ComposeForm>
  )
}

interface ComposeFormProps extends ComposeProps {
  wide?: boolean
  /** The fields are valid, but there is nothing to make of them. */
  blocked?: boolean
  onRun: () => void
  children: ReactNode
}

function ComposeForm({ operation, busy, error, wide, blocked, onClose, onRun, children }: ComposeFormProps) {
  const formId = useId()
  const footer = (
    <>
      <Button disabled={busy} onClick={onClose}>
        {t('common.cancel')}
      </Button>
      <Button
        type="submit"
        form={formId}
        variant="primary"
        icon={busy && <Spinner />}
        disabled={busy || blocked}
      >
        {t(busy ? 'assetCanvas.mediaTools.running' : 'assetCanvas.mediaTools.run')}
      </Button>
    </>
  )
  return (
    <Dialog
      open
      title={t(`assetCanvas.mediaTools.${operation}`)}
      className={classes('canvas-compose nokey', wide && 'is-wide')}
      footer={footer}
      onClose={() => busy || onClose()}
    >
      <form
        id={formId}
        onSubmit={(event) => {
          event.preventDefault()
          onRun()
        }}
      >
        <Fieldset disabled={busy}>{children}</Fieldset>
      </form>
      {error && <Alert tone="danger">{error}</Alert>}
    </Dialog>
  )
}

function SectionHead({ title, hint, children }: { title: string; hint: string; children?: ReactNode }) {
  return (
    <header className="canvas-compose-head">
      <h3>{title}</h3>
      <p>{hint}</p>
      {children}
    </header>
  )
}

interface ModeChoiceProps<Mode extends string> {
  title: string
  /** Each mode's label is this key followed by the mode, and its hint that followed by "Hint". */
  texts: string
  modes: Mode[]
  value: Mode
  onChange: (mode: Mode) => void
}

function ModeChoice<Mode extends string>({ title, texts, modes, value, onChange }: ModeChoiceProps<Mode>) {
  const label = t(`assetCanvas.mediaTools.${title}`)
  const options = modes.map((mode) => ({ value: mode, label: t(`assetCanvas.mediaTools.${texts}${mode}`) }))
  return (
    <SectionHead title={label} hint={t(`assetCanvas.mediaTools.${texts}${value}Hint`)}>
      <SegmentedControl size="sm" label={label} value={value} options={options} onChange={onChange} />
    </SectionHead>
  )
}

const FORMAT_NAMES = { mp4: 'MP4', png: 'PNG', jpg: 'JPEG' }

interface FormatFieldProps<Format> {
  value: Format
  formats: Format[]
  onChange: (format: Format) => void
}

function FormatField<Format extends keyof typeof FORMAT_NAMES>({
  value,
  formats,
  onChange,
}: FormatFieldProps<Format>) {
  const label = t('assetCanvas.mediaTools.format')
  const options = formats.map((format) => ({ value: format, label: FORMAT_NAMES[format] }))
  return (
    <Field label={label}>
      {({ id }) => <Select id={id} label={label} value={value} options={options} onChange={onChange} />}
    </Field>
  )
}
