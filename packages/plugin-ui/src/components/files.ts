import { css, html, nothing, type PropertyValues } from 'lit'
import type * as Api from '../../ui/1/index.js'
import { buttonStyles } from './buttons.ts'
import { baseStyles, BrivaltoElement } from './element.ts'

/**
 * A picture on a chequered ground, which shows its transparency.
 * @csspart base - The ground.
 * @csspart image - The picture.
 * @cssprop [--brv-preview-height=200px] - Its height.
 */
export class ImagePreview extends BrivaltoElement implements Api.BrvImagePreview {
  static override properties = {
    src: {},
    file: { attribute: false },
    alt: {},
    empty: {},
    pixelated: { type: Boolean, reflect: true },
  }
  declare src?: string
  declare file?: Blob
  declare alt?: string
  declare empty?: string
  declare pixelated?: boolean
  #fileUrl?: string
  #broken?: string

  static override styles = [
    baseStyles,
    css`
      [part='base'] {
        display: grid;
        place-items: center;
        height: var(--brv-preview-height, 200px);
        overflow: hidden;
        border: 1px solid var(--color-border);
        border-radius: var(--radius-md);
      }
      [part='base']:has(img) {
        display: block;
        background: repeating-conic-gradient(var(--color-hover) 0 25%, transparent 0 50%) 0 0 / 16px 16px;
      }
      img {
        display: block;
        width: 100%;
        height: 100%;
        object-fit: scale-down;
      }
      :host([pixelated]) img {
        object-fit: contain;
        image-rendering: pixelated;
      }
    `,
  ]

  override disconnectedCallback() {
    super.disconnectedCallback()
    this.#releaseFile()
  }

  protected override willUpdate(changed: PropertyValues) {
    if (changed.has('file')) this.#releaseFile()
    // oxlint-disable-next-line no-restricted-properties -- the page's origin is opaque, and an image runs no script
    if (this.file && this.isConnected) this.#fileUrl ??= URL.createObjectURL(this.file)
  }

  #releaseFile() {
    if (this.#fileUrl) URL.revokeObjectURL(this.#fileUrl)
    this.#fileUrl = undefined
  }

  override render() {
    const url = this.#fileUrl ?? this.src
    const fail = () => {
      this.#broken = url
      this.requestUpdate()
    }
    const notice = url ? this.texts.brokenImage : (this.empty ?? this.texts.noImage)
    return html`<div part="base">
      ${
        url && url !== this.#broken
          ? html`<img part="image" src=${url} alt=${this.alt ?? ''} @error=${fail} />`
          : html`<span class="secondary">${notice}</span>`
      }
    </div>`
  }
}

/**
 * Takes files from this computer, by a dialog or by dropping.
 * @csspart base - The drop area.
 * @csspart button - The button.
 * @fires brv-files - Files were chosen; `detail` is their list.
 */
export class FilePicker extends BrivaltoElement implements Api.BrvFilePicker {
  static override shadowRootOptions: ShadowRootInit = { mode: 'open', delegatesFocus: true }
  static override properties = {
    label: {},
    accept: {},
    multiple: { type: Boolean },
    disabled: { type: Boolean, reflect: true },
  }
  declare label?: string
  declare accept?: string
  declare multiple?: boolean
  declare disabled?: boolean
  #state: 'idle' | 'over' | 'refused' = 'idle'

  static override styles = [
    baseStyles,
    buttonStyles,
    css`
      [part='base'] {
        display: flex;
        flex-wrap: wrap;
        align-items: center;
        justify-content: center;
        gap: var(--space-2);
        padding: var(--space-4);
        border: 1px dashed var(--color-border-strong);
        border-radius: var(--radius-lg);
      }
      [part='base'].is-over {
        border-color: var(--brv-accent);
        background: var(--color-hover);
      }
      .is-refused [role='status'] {
        color: var(--color-danger);
      }
    `,
  ]

  override render() {
    const { texts, multiple } = this
    const hint = multiple ? texts.orDropSeveral : texts.orDrop
    return html`<div
      part="base"
      class="is-${this.#state}"
      @dragover=${this.#dragOver}
      @dragleave=${() => this.#become('idle')}
      @drop=${this.#drop}
    >
      <button
        part="button"
        ?disabled=${this.disabled}
        @click=${() => this.renderRoot.querySelector('input')!.click()}
      >
        ${this.label ?? (multiple ? texts.chooseFiles : texts.chooseFile)}
      </button>
      <span role="status" class="secondary">${this.#state === 'refused' ? texts.wrongFile : hint}</span>
      <input
        hidden
        type="file"
        accept=${this.accept ?? nothing}
        ?multiple=${multiple}
        @change=${this.#chosen}
      />
    </div>`
  }

  #dragOver = (event: DragEvent) => {
    if (this.disabled || !event.dataTransfer?.types.includes('Files')) return
    event.preventDefault()
    this.#become('over')
  }

  #drop = (event: DragEvent) => {
    event.preventDefault()
    this.#take([...(event.dataTransfer?.files ?? [])])
  }

  #chosen = ({ target }: Event) => {
    const input = target as HTMLInputElement
    this.#take([...(input.files ?? [])])
    input.value = '' // so that the same file can be chosen again
  }

  #take(offered: File[]) {
    const files = offered.filter((file) => isAccepted(file, this.accept))
    this.#become(files.length < offered.length ? 'refused' : 'idle')
    if (files.length > 0) this.emit('brv-files', this.multiple ? files : files.slice(0, 1))
  }

  #become(state: 'idle' | 'over' | 'refused') {
    this.#state = state
    this.requestUpdate()
  }
}

/** The browser applies `accept` to its dialog only, and even there as a hint. */
function isAccepted({ name, type }: File, accept = '') {
  const kinds = accept.toLowerCase().match(/[^\s,]+/g)
  const own = [type, type.replace(/\/.*/, '/*'), '*/*']
  return (
    !kinds ||
    kinds.some((kind) => (kind.startsWith('.') ? name.toLowerCase().endsWith(kind) : own.includes(kind)))
  )
}

customElements.define('brv-image-preview', ImagePreview)
customElements.define('brv-file-picker', FilePicker)
