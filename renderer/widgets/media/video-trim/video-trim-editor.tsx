import { t } from '../../../i18n/translate.ts'
import { ScissorsIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { ProgressBar } from '../../../ui/kit/waiting.tsx'
import { trimSummary, type Trim } from './trim.ts'
import { useVideoTrim } from './use-video-trim.ts'
import { VideoTrimmer } from './video-trimmer.tsx'
import './texts.ts'

interface VideoTrimEditorProps {
  url: string
  label: string
  loadSource: () => Promise<Blob>
  /** Stores the new video. */
  onSave: (trimmed: Blob, trim: Trim) => Promise<void>
}

/** Chooses a part of a video and saves it as a new one. */
export function VideoTrimEditor({ url, label, loadSource, onSave }: VideoTrimEditorProps) {
  const { file, trim, setTrim, saving, error, save } = useVideoTrim(loadSource, onSave)
  return (
    <div className="video-trim-editor">
      <VideoTrimmer
        url={url}
        label={label}
        loadSource={file}
        trim={trim}
        onTrimChange={setTrim}
        disabled={saving !== undefined}
        renderFooter={({ trim: kept, changed, reset }) => (
          <div className="video-trim-footer">
            <div>
              {kept && <p aria-live="polite">{trimSummary(kept, changed)}</p>}
              {error && (
                <p className="video-trim-error" role="alert">
                  {error}
                </p>
              )}
            </div>
            {saving ? (
              <>
                <TrimProgress progress={saving.progress} />
                <Button disabled={saving.uploading} onClick={saving.cancel}>
                  {t('common.cancel')}
                </Button>
              </>
            ) : (
              <>
                {changed && (
                  <Button variant="ghost" onClick={reset}>
                    {t('videoTrim.reset')}
                  </Button>
                )}
                <Button
                  variant="primary"
                  icon={<ScissorsIcon size="sm" />}
                  title={t('videoTrim.saveTitle')}
                  disabled={!changed}
                  onClick={() => void save(kept!)}
                >
                  {t('videoTrim.save')}
                </Button>
              </>
            )}
          </div>
        )}
      />
    </div>
  )
}

export function TrimProgress({ progress }: { progress: number }) {
  return (
    <span className="video-trim-progress">
      {t('videoTrim.savingPercent', { percent: Math.round(progress * 100) })}
      <ProgressBar label={t('videoTrim.saving')} value={progress} />
    </span>
  )
}
