/*
 * Edits the 3D settings of a model: its protocol, the defaults of a generation and the
 * capabilities behind them. Changes other than the protocol pass through one function that merges
 * the patch and then fits the material defaults to the merged capabilities. A new protocol instead
 * starts from fresh settings, since ranges and operations differ between protocols. The limits
 * table bounds the capability fields, and the lock options narrow the form for models whose
 * capabilities are fixed.
 */
import { protocolOperations } from '#shared/media/model3d/model3d-operations.ts'
import { defaultModel3DSettings, type Model3DUsageSettings } from '#shared/models/custom-models/index.ts'
import { t } from '../../../i18n/translate.ts'
import { Fieldset } from '../../../ui/kit/fieldset.tsx'
import { optionsOf, SelectField } from '../form-parts.tsx'
import {
  GenerationDefaultFields,
  PolycountRangeFields,
  supportedDefaults,
  SupportedMaterials,
} from './model3d-fields.tsx'
import {
  BaseUrlOverrideField,
  CheckboxGroupField,
  FoldedFields,
  NumberField,
  type Controlled,
} from './setting-fields.tsx'
import './texts.ts'
import '../../../widgets/media/texts.ts'

/**
 * The keys are the protocol values that the select offers.
 */
const PROTOCOL_LABELS = { meshy: 'Meshy', tripo: 'Tripo V3', hyper3d: 'Hyper3D Rodin' }
/**
 * The face counts bound the polycount range a person may enter, and views is the highest number of
 * reference images when the operation is not image-to-3d.
 */
const PROTOCOL_LIMITS = {
  meshy: { minFaces: 100, maxFaces: 300_000, views: 4 },
  tripo: { minFaces: 48, maxFaces: 1_500_000, views: 4 },
  hyper3d: { minFaces: 500, maxFaces: 2_000_000, views: 5 },
}

interface Model3DSettingsFieldsProps extends Controlled<Model3DUsageSettings> {
  /** For an official model, of which only the defaults can be changed. */
  lockCapabilities?: boolean
  /**
   * Leaves out the protocol select, and with it the way to replace the whole settings.
   */
  lockProtocol?: boolean
  /**
   * Set to false, this hides the base URL override; a stored one stays in the value.
   */
  showEndpoint?: boolean
}

export function Model3DSettingsFields({
  value,
  onChange,
  lockCapabilities = false,
  lockProtocol = false,
  showEndpoint = true,
}: Model3DSettingsFieldsProps) {
  const supported = supportedMaterials(value)
  // Callers may send a partial change without thinking of the defaults. Dropping texture support
  // while both defaults are on leaves texture and PBR off in the defaults too.
  const change = (fields: Partial<Model3DUsageSettings>) => {
    // The merge comes first so that the defaults are checked against the new capabilities and not
    // the old ones.
    const next = { ...value, ...fields }
    onChange({ ...next, defaults: supportedDefaults(supportedMaterials(next), next.defaults) })
  }
  // A protocol change keeps the base URL and nothing else from the old settings. The defaults are
  // also fitted to the capabilities for display, so a stored default that is not supported shows
  // as off before the first edit. The operations list leaves out image and is hidden entirely when
  // capabilities are locked.
  return (
    <>
      {!lockProtocol && (
        <SelectField
          label={t('modelUsage.model3dProtocol')}
          value={value.protocol}
          options={optionsOf(PROTOCOL_LABELS)}
          onChange={(protocol) =>
            onChange({ ...defaultModel3DSettings('standard', protocol), baseUrl: value.baseUrl })
          }
        />
      )}
      <GenerationDefaultFields
        polycount={value.polycount}
        supported={supported}
        defaults={supportedDefaults(supported, value.defaults)}
        onChange={change}
      />
      <FoldedFields summary={t('modelUsage.capabilities')}>
        <p className="settings-muted">
          {t(lockCapabilities ? 'modelUsage.officialFixed' : 'modelUsage.matchDocs')}
        </p>
        {showEndpoint && (
          <BaseUrlOverrideField value={value.baseUrl} onChange={(baseUrl) => change({ baseUrl })} />
        )}
        <Fieldset className="provider-fields" disabled={lockCapabilities}>
          <CapabilityFields value={value} change={change} />
          {!lockCapabilities && (
            <CheckboxGroupField
              label={t('modelUsage.operations')}
              options={protocolOperations(value.protocol).filter((operation) => operation !== 'image')}
              caption={(operation) => t(`assetCanvas.op.${operation}`)}
              value={value.operations ?? []}
              onChange={(operations) => change({ operations })}
            />
          )}
        </Fieldset>
      </FoldedFields>
    </>
  )
}

/**
 * Turns the two stored flags into the shape that supportedDefaults and the material fields use.
 */
function supportedMaterials({ supportsTexture, supportsPbr }: Model3DUsageSettings) {
  return { texture: supportsTexture, pbr: supportsPbr }
}

interface PartProps {
  value: Model3DUsageSettings
  change: (fields: Partial<Model3DUsageSettings>) => void
}

/**
 * Meshy has a choice of template and topology, while the other protocols show a fixed note on
 * views in its place. A single-image operation caps the references at 1 whatever the protocol;
 * otherwise hyper3d allows 5 and the others 4.
 */
function CapabilityFields({ value, change }: PartProps) {
  const { protocol, polycount } = value
  const { minFaces, maxFaces, views } = PROTOCOL_LIMITS[protocol]
  return (
    <>
      {protocol === 'meshy' ? (
        <MeshyFields value={value} change={change} />
      ) : (
        <p className="settings-muted">
          {t(protocol === 'tripo' ? 'modelUsage.tripoViews' : 'modelUsage.rodinViews')}
        </p>
      )}
      <NumberField
        label={t('modelUsage.max3dReferences')}
        min={1}
        max={value.operation === 'image-to-3d' ? 1 : views}
        value={value.maxReferenceImages}
        onChange={(maxReferenceImages) => change({ maxReferenceImages })}
      />
      <PolycountRangeFields
        polycount={polycount}
        minFaces={minFaces}
        maxFaces={maxFaces}
        onChange={(range) => change({ polycount: range })}
      />
      <SupportedMaterials
        supported={supportedMaterials(value)}
        onChange={({ texture, pbr }) => change({ supportsTexture: texture, supportsPbr: pbr })}
      />
    </>
  )
}

/** Smart topology takes a single image, so each of these choices can change the other. */
function MeshyFields({ value, change }: PartProps) {
  // Operation and reference count are set together, because a single-image template with a higher
  // count would contradict its own limit.
  const singleImage = { operation: 'image-to-3d', maxReferenceImages: 1 } as const
  // Choosing several images raises the references to 4 and returns to standard topology. Choosing
  // smart topology sets a single image again. Going back to standard topology spreads false, which
  // adds nothing, so the operation stays. A new topology also replaces the polycount, with its
  // range and presets, by the defaults of that topology.
  return (
    <div className="provider-field-pair">
      <SelectField
        label={t('modelUsage.template')}
        value={value.operation}
        options={optionsOf({
          'image-to-3d': t('modelUsage.singleImage'),
          'multi-image-to-3d': t('modelUsage.multiImage'),
        })}
        onChange={(operation) =>
          change(
            operation === 'image-to-3d'
              ? singleImage
              : { operation, maxReferenceImages: PROTOCOL_LIMITS.meshy.views, modelType: 'standard' },
          )
        }
      />
      <SelectField
        label={t('modelUsage.topology')}
        value={value.modelType}
        options={optionsOf({
          standard: t('modelUsage.standard'),
          'smart-topology': t('modelUsage.smartTopology'),
        })}
        onChange={(modelType) =>
          change({
            modelType,
            polycount: defaultModel3DSettings(modelType).polycount,
            ...(modelType === 'smart-topology' && singleImage),
          })
        }
      />
    </div>
  )
}
