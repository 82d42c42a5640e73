/*
 * Provides the polycount and material fields of the 3D settings, along with the rule that PBR
 * needs a texture. One group edits what a generation asks for by default, the other what the model
 * supports. The components hold no state and send changed copies upward, while supportedDefaults
 * cuts the wanted materials down to the supported ones.
 */
import { t } from '../../../i18n/translate.ts'
import { Checkbox } from '../../../ui/kit/choices.tsx'
import { CheckboxRow, NumberField, NumberListField } from './setting-fields.tsx'
import './texts.ts'

/**
 * The components take a type that extends this one and spread the whole object on a change, so
 * further fields of the caller's type survive.
 */
interface Polycount {
  min: number
  max: number
  default: number
  presets?: number[]
}

/** Whether a model makes textures and PBR materials, or whether a generation asks for them. */
interface Materials {
  texture: boolean
  pbr: boolean
}

/** What a generation asks for unless told otherwise, within what the model supports. PBR needs a texture. */
export function supportedDefaults(supported: Materials, defaults: Partial<Materials> = {}): Materials {
  // A missing texture choice counts as on and a missing PBR choice as off. With both supported, no
  // defaults give texture without PBR, while texture off with PBR on gives neither.
  const texture = supported.texture && (defaults.texture ?? true)
  return { texture, pbr: texture && supported.pbr && (defaults.pbr ?? false) }
}

/**
 * A change carries either the polycount or the materials, so the receiver can merge it as a patch.
 */
interface GenerationDefaultFieldsProps<Range> {
  polycount: Range
  supported: Materials
  defaults: Materials
  onChange: (fields: { polycount: Range } | { defaults: Materials }) => void
}

/**
 * Switching the texture off sends pbr unchanged. Clearing it is left to the receiver, which
 * Model3DSettingsFields does by running supportedDefaults on the result.
 */
export function GenerationDefaultFields<Range extends Polycount>({
  polycount,
  supported,
  defaults: { texture, pbr },
  onChange,
}: GenerationDefaultFieldsProps<Range>) {
  // Without presets the list shows the default count, but that list is not stored until someone
  // edits it.
  return (
    <>
      <div className="provider-field-pair">
        <NumberField
          label={t('modelUsage.defaultPolycount')}
          min={polycount.min}
          max={polycount.max}
          value={polycount.default}
          onChange={(faces) => onChange({ polycount: { ...polycount, default: faces } })}
        />
        <NumberListField
          label={t('modelUsage.polycountPresets')}
          value={polycount.presets ?? [polycount.default]}
          onChange={(presets) => onChange({ polycount: { ...polycount, presets } })}
        />
      </div>
      <CheckboxRow label={t('modelUsage.generationDefaults')}>
        <Checkbox
          label={t('modelUsage.texture')}
          checked={texture}
          disabled={!supported.texture}
          onChange={(on) => onChange({ defaults: { texture: on, pbr } })}
        />
        <Checkbox
          label="PBR"
          checked={pbr}
          disabled={!texture || !supported.pbr}
          onChange={(on) => onChange({ defaults: { texture, pbr: on } })}
        />
      </CheckboxRow>
    </>
  )
}

interface PolycountRangeFieldsProps<Range> {
  polycount: Range
  minFaces: number
  maxFaces: number
  onChange: (polycount: Range) => void
}

/**
 * The fixed face limits bound both fields, except that the lower bound of the maximum is the
 * minimum now set.
 */
export function PolycountRangeFields<Range extends Polycount>({
  polycount,
  minFaces,
  maxFaces,
  onChange,
}: PolycountRangeFieldsProps<Range>) {
  return (
    <div className="provider-field-pair">
      <NumberField
        label={t('modelUsage.minPolycount')}
        min={minFaces}
        max={maxFaces}
        value={polycount.min}
        onChange={(min) => onChange({ ...polycount, min })}
      />
      <NumberField
        label={t('modelUsage.maxPolycount')}
        min={polycount.min}
        max={maxFaces}
        value={polycount.max}
        onChange={(max) => onChange({ ...polycount, max })}
      />
    </div>
  )
}

interface SupportedMaterialsProps {
  supported: Materials
  onChange: (supported: Materials) => void
}

/**
 * Dropping texture support drops PBR support in the same change. Adding texture support leaves PBR
 * as it was, so it must be ticked separately.
 */
export function SupportedMaterials({ supported: { texture, pbr }, onChange }: SupportedMaterialsProps) {
  return (
    <div className="model-settings-checks">
      <Checkbox
        label={t('modelUsage.textureSupport')}
        checked={texture}
        onChange={(on) => onChange({ texture: on, pbr: on && pbr })}
      />
      <Checkbox
        label={t('modelUsage.pbrSupport')}
        checked={pbr}
        disabled={!texture}
        onChange={(on) => onChange({ texture, pbr: on })}
      />
    </div>
  )
}
