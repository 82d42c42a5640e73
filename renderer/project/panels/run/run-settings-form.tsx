/*
 * Edits how a project's preview starts, how it is shown and when it stops, and saves all of it in
 * one request. The stored record is copied into editable fields once, and the inputs write back to
 * them through one merge function. On submit the fields are turned into settings again, the
 * answered record goes to the parent, and then the form closes. Meanwhile a delayed read asks what
 * the preview would run with the current startup fields and shows the answer as a hint. The stop
 * and reinstall buttons go by the stored project, not by unsaved edits.
 */
import { useEffect, useEffectEvent, useState, type FormEvent } from 'react'
import {
  isBuiltinPreviewViewport,
  PREVIEW_VIEWPORTS,
  PROJECT_PACKAGE_MANAGERS,
  type BuiltinPreviewViewport,
} from '#shared/core/contracts.ts'
import type { PreviewConfiguration } from '#shared/preview/api.ts'
import { PREVIEW_MODES } from '#shared/preview/preview-settings.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { buildsWebPreview } from '#shared/projects/project-runtime.ts'
import { inspectPreview } from '../../../client/requests/preview.ts'
import { saveRunSettings } from '../../../client/requests/projects.ts'
import { useAction } from '../../../client/use-action.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { SettingsGroup, SettingsRow } from '../../../settings/parts/settings-layout.tsx'
import { SpinnerIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { Switch } from '../../../ui/kit/choices.tsx'
import { Field, TextInput } from '../../../ui/kit/fields.tsx'
import { Fieldset } from '../../../ui/kit/fieldset.tsx'
import { Collapsible } from '../../../ui/kit/folding.tsx'
import { Select } from '../../../ui/kit/select.tsx'
import { viewportLabel, type PreviewDevice } from '../game/preview-devices.ts'
import '../texts.ts'
import './run-settings-form.css'
import {
  runSettingsFields,
  runSettingsFromForm,
  savedRunSettings,
  type RunSettingsFields,
} from './run-settings.ts'
import { startText } from './start-text.ts'

/**
 * A longer delay makes the hint lag behind the fields, a shorter one sends more requests while a
 * path or a command is being typed.
 */
const INSPECTION_DELAY = 300
/**
 * Minutes. 0 comes last because it is offered as "keep running" and not as a length of time. A
 * stored number that isn't in this list is added when the options are built.
 */
const STOP_AFTER_CHOICES = [1, 3, 5, 10, 30, 60, 0]
/**
 * The Record type demands a key for each built-in viewport, so adding a viewport fails the type
 * check until it has a label here.
 */
const DEVICE_LABEL_KEYS: Record<BuiltinPreviewViewport, string> = {
  fit: 'projectSettings.device.fit',
  tablet: 'projectSettings.device.tablet',
  mobile: 'projectSettings.device.mobile',
  'mobile-landscape': 'projectSettings.device.mobileLandscape',
}

/**
 * The form spreads this object into PreviewActionButtons, whose props extend it, so a callback
 * added here reaches the buttons without further wiring.
 */
interface PreviewActions {
  onReinstall: () => void
  onStop: () => void
}

interface RunSettingsFormProps {
  project: ProjectRecord
  /**
   * Offered after the built-in viewports, each by its id.
   */
  previewDevices: readonly PreviewDevice[]
  /**
   * Without it the section with the stop and reinstall buttons isn't drawn.
   */
  previewActions?: PreviewActions
  onClose: () => void
  /**
   * Called with true while a save runs and with false once it ends or the form unmounts.
   */
  onBusyChange: (busy: boolean) => void
  /**
   * Gets the record that the save request answers with, before onClose is called.
   */
  onSaved: (project: ProjectRecord) => void
}

/** How the project's game starts, and how it is shown. */
export function RunSettingsForm({
  project,
  previewDevices,
  previewActions,
  onClose,
  onBusyChange,
  onSaved,
}: RunSettingsFormProps) {
  // The initializer runs on mount only, so a newer project record doesn't overwrite what the
  // person has typed. A form for another project needs a fresh mount.
  const [fields, setFields] = useState(() => runSettingsFields(project))
  const { run, busy: isBusy, error } = useAction()
  // The effect event calls the latest onBusyChange without making it a dependency. A parent that
  // passes a new function on each render therefore doesn't set off the effects again.
  const tellBusy = useEffectEvent(onBusyChange)
  useEffect(() => tellBusy(isBusy), [isBusy])
  // A successful save closes the form from inside the action, and the form may be gone before the
  // busy flag falls. This cleanup still reports false, so the parent doesn't stay locked.
  useEffect(() => () => tellBusy(false), [])

  const { webPreview } = fields
  // Merges into the fields of the current render, so one event must pass all its changes in a
  // single call. A second call would start from the same old fields and undo the first.
  const change = (changed: Partial<RunSettingsFields>) => setFields({ ...fields, ...changed })
  // For such a project the startup fields are disabled and no inspection is requested, while the
  // playtest defaults remain editable.
  const isBuilt = buildsWebPreview(project)
  const inspection = useInspection(project, fields, webPreview && !isBuilt)

  const save = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and load a new page.
    event.preventDefault()
    await run(async () => {
      // The settings are built inside the action, so script arguments that aren't valid JSON end
      // up where a failed request does, before anything is sent. Either failure skips onSaved and
      // onClose, which leaves the form open with the edits intact.
      onSaved(await saveRunSettings(project.id, savedRunSettings(project, fields)))
      onClose()
    })
  }
  // Turning the web preview off disables the startup and playtest fields, because their edits
  // wouldn't be saved then. Their values stay in the form and return when it is turned on again.
  // In the stop-after list a Set adds the current number: a stored 15 gives 1, 3, 5, 10, 30, 60,
  // 0, 15, while a stored 5 adds nothing. Select works with strings, so the number is converted on
  // the way in and out.
  return (
    <form className="run-settings" onSubmit={save}>
      <SettingsGroup label={t('projectSettings.previewAccess')}>
        {project.type === 'general' && (
          <SettingsRow title={t('projectSettings.webPreview')} className="is-compact">
            <Switch
              label={t('projectSettings.webPreview')}
              checked={webPreview}
              disabled={isBusy || project.pluginType?.preview === 'native'}
              onChange={(on) => change({ webPreview: on })}
            />
          </SettingsRow>
        )}
        <SettingsRow title={t('projectSettings.automaticPreview')} className="is-compact">
          <Switch
            label={t('projectSettings.automaticPreview')}
            checked={fields.automatic}
            disabled={isBusy || !webPreview}
            onChange={(on) => change({ automatic: on })}
          />
        </SettingsRow>
      </SettingsGroup>

      <Fieldset disabled={isBusy || !webPreview || isBuilt}>
        <legend>{t('projectSettings.startup')}</legend>
        <StartupFields fields={fields} change={change} />
        {(inspection?.manager || inspection?.error) && (
          <p className="preview-config-hint" role="status">
            {[
              inspection.manager &&
                [inspection.manager, startText(inspection.source)].filter(Boolean).join(' · '),
              inspection.error,
            ]
              .filter(Boolean)
              .join('. ')}
          </p>
        )}
      </Fieldset>

      <Fieldset disabled={isBusy || !webPreview}>
        <legend>{t('projectSettings.playtestDefaults')}</legend>
        <div className="run-settings-pair">
          <Field label={t('projectSettings.defaultRoute')}>
            {(control) => (
              <TextInput
                {...control}
                value={fields.route}
                onChange={({ target }) => change({ route: target.value })}
              />
            )}
          </Field>
          <Field label={t('projectSettings.deviceField')}>
            {({ id }) => (
              <Select
                id={id}
                label={t('projectSettings.deviceField')}
                value={fields.viewport}
                options={deviceOptions(fields.viewport, previewDevices)}
                onChange={(viewport) => change({ viewport })}
              />
            )}
          </Field>
        </div>
        <Collapsible title={t('projectSettings.cleanup')}>
          <Field label={t('projectSettings.stopAfter')}>
            {({ id }) => (
              <Select
                id={id}
                label={t('projectSettings.stopAfter')}
                value={String(fields.idleMinutes)}
                options={[...new Set([...STOP_AFTER_CHOICES, fields.idleMinutes])].map((count) => ({
                  value: String(count),
                  label: count ? t('projectSettings.minutes', { count }) : t('projectSettings.keepRunning'),
                }))}
                onChange={(minutes) => change({ idleMinutes: Number(minutes) })}
              />
            )}
          </Field>
        </Collapsible>
      </Fieldset>

      {previewActions && (
        <Fieldset disabled={isBusy}>
          <Collapsible title={t('projectSettings.previewActions')}>
            <PreviewActionButtons project={project} {...previewActions} />
          </Collapsible>
        </Fieldset>
      )}
      {error && (
        <p className="project-settings-error" role="alert">
          {error}
        </p>
      )}
      <footer className="run-settings-footer">
        <Button disabled={isBusy} onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button type="submit" variant="primary" disabled={isBusy} icon={isBusy && <SpinnerIcon size="sm" />}>
          {t('common.save')}
        </Button>
      </footer>
    </form>
  )
}

interface StartupFieldsProps {
  fields: RunSettingsFields
  /**
   * Takes just the changed fields; the form merges them into the rest.
   */
  change: (changed: Partial<RunSettingsFields>) => void
}

/**
 * The mode decides which inputs appear: a command for "command", script, package manager and
 * arguments for "auto" and "script", and a port for every mode but "static". A hidden input keeps
 * its text in the form's state, so switching the mode back and forth loses nothing, but
 * runSettingsFromForm leaves that text out of the settings.
 */
function StartupFields({ fields, change }: StartupFieldsProps) {
  const { mode } = fields
  // Must match the same test in runSettingsFromForm. If the two differed, an input could be shown
  // whose value is never saved.
  const usesScript = mode === 'auto' || mode === 'script'
  return (
    <>
      <div className="run-settings-pair">
        <Field label={t('projectSettings.startupDirectory')}>
          {(control) => (
            <TextInput
              {...control}
              value={fields.directory}
              placeholder="."
              onChange={({ target }) => change({ directory: target.value })}
            />
          )}
        </Field>
        <Field label={t('projectSettings.previewModeField')}>
          {({ id }) => (
            <Select
              id={id}
              label={t('projectSettings.previewModeField')}
              value={mode}
              options={PREVIEW_MODES.map((value) => ({ value, label: t(`projectSettings.mode.${value}`) }))}
              onChange={(next) => change({ mode: next })}
            />
          )}
        </Field>
      </div>
      {mode === 'command' && (
        <Field label={t('projectSettings.startupCommand')} hint={t('projectSettings.portHint')}>
          {(control) => (
            <TextInput
              {...control}
              value={fields.command}
              placeholder="python3 -m http.server {port} --bind {host}"
              onChange={({ target }) => change({ command: target.value })}
            />
          )}
        </Field>
      )}
      {usesScript && (
        <div className="run-settings-pair">
          <Field label={t('projectSettings.startupScript')}>
            {(control) => (
              <TextInput
                {...control}
                value={fields.script}
                onChange={({ target }) => change({ script: target.value })}
              />
            )}
          </Field>
          <Field label={t('projectSettings.packageManager')}>
            {({ id }) => (
              <Select
                id={id}
                label={t('projectSettings.packageManager')}
                value={fields.packageManager}
                options={(['auto', ...PROJECT_PACKAGE_MANAGERS] as const).map((value) => ({
                  value,
                  label: value === 'auto' ? t('projectSettings.mode.auto') : value,
                }))}
                onChange={(packageManager) => change({ packageManager })}
              />
            )}
          </Field>
        </div>
      )}
      {mode !== 'static' && (
        <Collapsible title={t(`projectSettings.${usesScript ? 'portArguments' : 'serverPort'}`)}>
          <div className="run-settings-fold">
            <Field label={t('projectSettings.serverPort')}>
              {(control) => (
                <TextInput
                  {...control}
                  type="number"
                  min={1024}
                  max={65_535}
                  value={fields.port}
                  placeholder={t('projectSettings.automatic')}
                  onChange={({ target }) => change({ port: target.value })}
                />
              )}
            </Field>
            {usesScript && (
              <Field label={t('projectSettings.scriptArguments')} hint={t('projectSettings.argumentsHint')}>
                {(control) => (
                  <TextInput
                    {...control}
                    value={fields.arguments}
                    placeholder={t('projectSettings.argumentsPlaceholder')}
                    onChange={({ target }) => change({ arguments: target.value })}
                  />
                )}
              </Field>
            )}
          </div>
        </Collapsible>
      )}
    </>
  )
}

interface PreviewActionButtonsProps extends PreviewActions {
  project: ProjectRecord
}

/**
 * Reads the stored project, so choosing another mode in the form doesn't change these buttons
 * until it is saved.
 */
function PreviewActionButtons({ project, onReinstall, onStop }: PreviewActionButtonsProps) {
  const { preview, previewMode } = project
  const { status } = preview
  // A project in automatic mode can still turn out to be served as static files, and then there is
  // nothing to reinstall. That case is told by the service's untranslated wording, so the
  // comparison must use this exact text and not the result of startText.
  const hasPackages =
    previewMode !== 'static' && previewMode !== 'command' && preview.command !== 'Serve static files'
  // One button both stops a ready preview and cancels one that is starting, with its label
  // following the status. Reinstalling is held back while the preview is starting or waiting.
  return (
    <div className="run-settings-actions">
      <Button disabled={status !== 'ready' && status !== 'starting'} onClick={onStop}>
        {t(`projectSettings.${status === 'starting' ? 'cancelStartup' : 'stopPreview'}`)}
      </Button>
      {hasPackages && (
        <Button disabled={status === 'starting' || status === 'waiting'} onClick={onReinstall}>
          {t('projectSettings.reinstall')}
        </Button>
      )}
    </div>
  )
}

/**
 * Lists the built-in viewports, then the given devices, and keeps a choice that neither contains.
 * If the stored viewport is a device id that no longer exists, it becomes a last option labelled
 * as missing, so the select can still show it and saving other fields leaves it unchanged.
 */
function deviceOptions(chosen: string, devices: readonly PreviewDevice[]) {
  // The cast widens the built-in names to string, so that device ids and an unknown choice fit
  // into the same list.
  const offered = [
    ...PREVIEW_VIEWPORTS.map((value) => ({ value: value as string, label: t(DEVICE_LABEL_KEYS[value]) })),
    ...devices.map((device) => ({ value: device.id, label: viewportLabel({ id: device.id, device }) })),
  ]
  const isMissing = !isBuiltinPreviewViewport(chosen) && !devices.some(({ id }) => id === chosen)
  return isMissing ? [...offered, { value: chosen, label: t('projectSettings.device.missing') }] : offered
}

/** What the preview would run. Requested again when the person stops typing. */
function useInspection(project: ProjectRecord, fields: RunSettingsFields, isWanted: boolean) {
  // Renamed because strict mode, which modules always use, doesn't allow a variable called
  // "arguments".
  const { directory, mode, command, script, packageManager, port, arguments: list } = fields
  // The key holds the startup fields, so editing one of them asks again, while the route, the
  // device and the idle time don't. The settings are built inside an async function, which turns
  // the exception for invalid script arguments into a rejected read, shown as the hint's error.
  const { data, error } = useRead(
    ['preview-inspection', project.id, directory, mode, command, script, packageManager, port, list],
    async () => inspectPreview(project.id, runSettingsFromForm(project, fields)),
    { enabled: isWanted, delay: INSPECTION_DELAY },
  )
  // An error replaces the data altogether, so the hint can't pair a new error with the package
  // manager of an earlier answer.
  const inspection: PreviewConfiguration | undefined = error === undefined ? data : { error }
  // Hides whatever the read still holds once the inspection isn't wanted, for example after the
  // web preview is switched off.
  return isWanted ? inspection : undefined
}
