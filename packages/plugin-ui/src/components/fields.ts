import { css, html, nothing } from 'lit'
import { live } from 'lit/directives/live.js'
import type * as Api from '../../ui/1/index.js'
import { baseStyles, BrivaltoElement } from './element.ts'

interface FieldTexts {
  label?: string | null
  description?: string
  invalid?: boolean
}

/** A control that a field can name. ARIA references don't cross shadow roots, so the field hands over its texts. */
class Control extends BrivaltoElement {
  static override shadowRootOptions: ShadowRootInit = { mode: 'open', delegatesFocus: true }
  static override properties = { label: {}, disabled: { type: Boolean, reflect: true } }
  declare label?: string
  declare disabled?: boolean
  #field: FieldTexts = {}

  /** @internal */
  describe(field: FieldTexts) {
    this.#field = field
    this.requestUpdate()
  }

  protected override updated() {
    const control = this.renderRoot.querySelector<HTMLInputElement>('[part=control]')!
    control.disabled = this.disabled ?? false
    describeNative(control, { ...this.#field, label: this.label ?? this.#field.label })
  }

  /** Unlike "input", "change" doesn't leave a shadow root by itself. */
  protected passChange() {
    this.dispatchEvent(new Event('change', { bubbles: true, composed: true }))
  }
}

function describeNative(control: Element, { label, description, invalid }: FieldTexts) {
  control.ariaLabel = label || null
  control.ariaDescription = description || null
  control.ariaInvalid = invalid ? 'true' : null
}

/**
 * Puts a label above one control, and a hint or an error below it.
 * @slot - The control.
 */
export class Field extends BrivaltoElement implements Api.BrvField {
  static override properties = { label: {}, hint: {}, error: {} }
  declare label?: string
  declare hint?: string
  declare error?: string

  static override styles = [
    baseStyles,
    css`
      :host {
        display: flex;
        flex-direction: column;
        gap: 6px;
      }
      .label {
        width: fit-content;
        font-weight: var(--weight-medium);
      }
      p {
        font-size: var(--text-sm);
      }
      [role='alert'] {
        color: var(--color-danger);
      }
    `,
  ]

  override render() {
    const focus = () => (this.firstElementChild as HTMLElement | null)?.focus()
    return html`${this.label && html`<span class="label" @click=${focus}>${this.label}</span>`}
      <slot @slotchange=${() => this.requestUpdate()}></slot>
      ${this.error ? html`<p role="alert">${this.error}</p>` : this.hint && html`<p class="secondary">${this.hint}</p>`}`
  }

  protected override updated() {
    const control = this.firstElementChild
    const texts = { label: this.label, description: this.error || this.hint, invalid: Boolean(this.error) }
    if (control instanceof Control) control.describe(texts)
    else if (control?.matches('input, select, textarea'))
      describeNative(control, { ...texts, label: this.label || control.ariaLabel })
  }
}

const boxStyles = css`
  :host {
    min-width: 72px; /* a table's columns would shrink until the value can't be read */
  }
  [part='control'] {
    display: block;
    width: 100%;
    min-height: 32px;
    padding: 5px 10px;
    border: 1px solid var(--color-border-strong);
    border-radius: var(--radius-md);
    outline-offset: -1px;
    background: var(--color-surface-raised);
  }
  [aria-invalid][part] {
    border-color: var(--color-danger);
  }
  :disabled {
    opacity: 0.5;
  }
  ::placeholder {
    color: var(--color-text-tertiary);
  }
`

class TextControl extends Control {
  static override properties = {
    ...super.properties,
    value: { noAccessor: true },
    placeholder: {},
    readonly: { type: Boolean },
  }
  declare placeholder?: string
  declare readonly?: boolean
  static override styles = [baseStyles, boxStyles]
  #value = ''

  get value(): string {
    return this.#value
  }

  set value(value: string | number | null | undefined) {
    this.#value = String(value ?? '') // always text, as in a native input
    this.requestUpdate()
  }

  protected read({ target }: Event) {
    this.value = (target as HTMLInputElement).value
  }

  /** Pages have no forms. Enter also confirms a word of an input method, which isn't a submit. */
  protected submitOnEnter(event: KeyboardEvent) {
    if (event.key !== 'Enter' || event.isComposing || event.keyCode === 229) return // the last is Safari's
    event.preventDefault()
    this.emit('brv-submit', this.value)
  }
}

/**
 * One line of text, or a number.
 * @csspart control - The input.
 * @fires input - With each edit.
 * @fires change - When an edit is finished.
 * @fires brv-submit - Enter was pressed; `detail` is the value.
 */
export class Input extends TextControl implements Api.BrvInput {
  static override properties = { ...super.properties, type: {}, min: {}, max: {}, step: {} }
  declare type?: Api.BrvInput['type']
  declare min?: string
  declare max?: string
  declare step?: string

  override render() {
    return html`<input
      part="control"
      type=${this.type ?? 'text'}
      min=${this.min ?? nothing}
      max=${this.max ?? nothing}
      step=${this.step ?? nothing}
      placeholder=${this.placeholder ?? nothing}
      ?readonly=${this.readonly}
      .value=${live(this.value)}
      @input=${(event: Event) => this.read(event)}
      @change=${() => this.passChange()}
      @keydown=${(event: KeyboardEvent) => this.submitOnEnter(event)}
    />`
  }
}

/**
 * Several lines of text.
 * @csspart control - The text area.
 * @fires input - With each edit.
 * @fires change - When an edit is finished.
 * @fires brv-submit - Ctrl+Enter or Command+Enter was pressed; `detail` is the value.
 */
export class Textarea extends TextControl implements Api.BrvTextarea {
  static override properties = { ...super.properties, rows: { type: Number } }
  declare rows?: number

  override render() {
    return html`<textarea
      part="control"
      style="resize: vertical"
      rows=${this.rows ?? 3}
      placeholder=${this.placeholder ?? nothing}
      ?readonly=${this.readonly}
      .value=${live(this.value)}
      @input=${(event: Event) => this.read(event)}
      @change=${() => this.passChange()}
      @keydown=${(event: KeyboardEvent) => (event.ctrlKey || event.metaKey) && this.submitOnEnter(event)}
    ></textarea>`
  }
}

/**
 * A choice among its `<option>` children.
 * @attr {string} value - The chosen option's value.
 * @csspart control - The select.
 * @fires change - The person chose another option.
 */
export class Select extends Control implements Api.BrvSelect {
  static override properties = { ...super.properties, value: { noAccessor: true } }
  static override styles = [
    baseStyles,
    boxStyles,
    css`
      [part='control'] {
        height: 32px;
        padding-inline: 6px;
        text-overflow: ellipsis;
      }
    `,
  ]
  /** May be set before its option exists. */
  #wanted?: string

  constructor() {
    super()
    const changes = { childList: true, subtree: true, characterData: true, attributes: true }
    new MutationObserver(() => this.requestUpdate()).observe(this, changes)
  }

  get value(): string {
    const options = this.#options()
    const chosen =
      options.find(({ value }) => value === this.#wanted) ??
      options.find(({ selected }) => selected) ??
      options[0]
    return chosen?.value ?? this.#wanted ?? ''
  }

  set value(value: string | number) {
    this.#wanted = String(value) // as a native select does
    this.requestUpdate()
  }

  #options() {
    return [...this.querySelectorAll('option')]
  }

  override render() {
    const read = ({ target }: Event) => void (this.value = (target as HTMLSelectElement).value)
    const chosen = this.value
    return html`<select part="control" @input=${read} @change=${() => this.passChange()}>
      ${this.#options().map(
        ({ value, label, disabled }) =>
          html`<option value=${value} ?disabled=${disabled} .selected=${live(value === chosen)}>
            ${label}
          </option>`,
      )}
    </select>`
  }
}

/**
 * @slot - The label.
 * @csspart control - The box.
 * @fires change - The person toggled it.
 */
export class Checkbox extends Control implements Api.BrvCheckbox {
  static override properties = { ...super.properties, checked: { type: Boolean, reflect: true } }
  declare checked: boolean

  static override styles = [
    baseStyles,
    css`
      :host {
        width: fit-content;
      }
      label {
        display: flex;
        align-items: center;
        gap: var(--space-2);
        min-height: 24px;
      }
      input {
        flex: none;
        width: 16px;
        height: 16px;
        accent-color: var(--brv-accent);
      }
      :host([disabled]) label {
        opacity: 0.5;
      }
    `,
  ]

  constructor() {
    super()
    this.checked = false
  }

  override render() {
    const read = ({ target }: Event) => void (this.checked = (target as HTMLInputElement).checked)
    return html`<label>
      <input
        part="control"
        type="checkbox"
        .checked=${live(this.checked)}
        @input=${read}
        @change=${() => this.passChange()}
      />
      <span><slot></slot></span>
    </label>`
  }
}

customElements.define('brv-input', Input)
customElements.define('brv-textarea', Textarea)
customElements.define('brv-select', Select)
customElements.define('brv-checkbox', Checkbox)
// Last: a field looks for a control that is already upgraded.
customElements.define('brv-field', Field)
