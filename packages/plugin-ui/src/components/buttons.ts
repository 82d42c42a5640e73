/*
 * Draws the plugin's buttons and sends presses on to the page or to a command. Button and
 * CommandButton share one gate, a capture listener on the host that swallows clicks while the
 * element is busy or disabled. CommandButton sets busy itself when a run begins, so the inherited
 * gate also blocks a second run, and it turns progress and failure into a message below the
 * button. Tile shares only the styles and leaves clicks to the page.
 */
import { css, html, nothing } from 'lit'
import { errorMessage } from '#shared/core/error-message.ts'
import { connect } from '../../index.js'
import type * as Api from '../../ui/1/index.js'
import { baseStyles, BrivaltoElement, spinner } from './element.ts'

/**
 * The hover and press tint is a gradient layer over the background color, mixed from the text
 * color. A variant must therefore change background-color alone; the background shorthand would
 * remove the tint.
 */
export const buttonStyles = css`
  button {
    --wash: transparent;
    display: inline-flex;
    align-items: center;
    justify-content: center;
    gap: 6px;
    min-height: 32px;
    padding: 0 var(--space-3);
    border: 1px solid var(--color-border-strong);
    border-radius: var(--radius-md);
    background: linear-gradient(var(--wash), var(--wash)) var(--color-surface-raised);
    font-weight: var(--weight-medium);
  }
  button:hover:enabled {
    --wash: color-mix(in srgb, currentColor 8%, transparent);
  }
  button:active:enabled {
    --wash: color-mix(in srgb, currentColor 16%, transparent);
  }
  button:disabled {
    opacity: 0.42;
  }
`

/**
 * Listen for "click".
 * @slot - The label.
 * @csspart button - The button.
 */
export class Button extends BrivaltoElement implements Api.BrvButton {
  /**
   * With delegatesFocus, calling focus() on the host moves the focus to the inner button.
   */
  static override shadowRootOptions: ShadowRootInit = { mode: 'open', delegatesFocus: true }
  static override properties = {
    variant: { reflect: true },
    size: { reflect: true },
    label: {},
    disabled: { type: Boolean, reflect: true },
    busy: { type: Boolean, reflect: true },
  }
  /**
   * These use declare because a real class field would be created on the instance and hide the
   * accessor Lit puts on the prototype, so a change would no longer render.
   */
  declare variant?: Api.BrvButton['variant']
  declare size?: Api.BrvButton['size']
  declare label?: string
  declare disabled?: boolean
  declare busy?: boolean

  static override styles = [
    baseStyles,
    buttonStyles,
    css`
      :host {
        display: inline-flex;
        flex-wrap: wrap;
        align-items: center;
        gap: var(--space-1) var(--space-2);
        width: fit-content;
      }
      button {
        flex: auto;
      }
      :host([size='sm']) button {
        min-height: 26px;
        padding-inline: 10px;
        border-radius: var(--radius-sm);
        font-size: var(--text-sm);
      }
      :host(:is([variant='primary'], [variant='danger'])) button {
        border-color: transparent;
        background-color: var(--color-ink);
        color: var(--color-on-ink);
      }
      :host([variant='danger']) button {
        background-color: var(--color-danger);
      }
      :host([variant='ghost']) button {
        border-color: transparent;
        background-color: transparent;
        color: var(--color-text-secondary);
      }
    `,
  ]

  constructor() {
    super()
    // A busy button stays enabled, to keep the focus.
    const refuse = (event: Event) => (this.disabled || this.busy) && event.stopImmediatePropagation()
    // Added in the constructor and for capture, so it runs before the listeners that a subclass or
    // the page adds to this element, and stopImmediatePropagation keeps the click from them.
    this.addEventListener('click', refuse, { capture: true })
  }

  override render() {
    return html`<button
      part="button"
      aria-label=${this.label || nothing}
      aria-disabled=${this.busy ? 'true' : nothing}
      ?disabled=${this.disabled}
    >
      ${this.busy ? spinner : nothing}<slot></slot>
    </button>`
  }
}

/**
 * Runs one of the plugin's commands, and shows its progress and its failure.
 * @slot - The label.
 * @csspart button - The button.
 * @csspart message - The progress or the failure.
 * @fires brv-result - The command succeeded; `detail` is its result.
 * @fires brv-error - The command failed; `detail` is the error.
 */
export class CommandButton extends Button implements Api.BrvCommandButton {
  static override properties = { ...super.properties, command: {}, input: { type: Object } }
  declare command?: string
  declare input?: unknown
  /**
   * Not a reactive property, so a change needs the requestUpdate call in #show.
   */
  #message = { text: '', failed: false }

  /**
   * The empty message stays in the page, because a status region is announced when its text
   * changes. Taking it out of the flow keeps it from adding a gap beside the button.
   */
  static override styles = [
    ...super.styles,
    css`
      button {
        flex: none;
      }
      p {
        color: var(--color-text-secondary);
        font-size: var(--text-sm);
      }
      p:not(.is-shown) {
        position: absolute;
      }
      .is-failed {
        color: var(--color-danger);
      }
    `,
  ]

  constructor() {
    super()
    this.addEventListener('click', (event) => {
      // Outside the shadow root the event's target is the host, so only the composed path tells
      // whether the message was clicked. Clicking the message, for example to select an error's
      // text, doesn't run the command again.
      const onMessage = event.composedPath().includes(this.renderRoot.querySelector('p')!)
      if (!onMessage) void this.#run()
    })
  }

  async #run() {
    // Set before the first await, so a second click is already refused while the connection is
    // pending.
    this.busy = true
    this.#show(this.texts.running)
    // Read once, so a property changed during the run affects neither the call nor the progress
    // filter.
    const { command = '', input } = this
    const host = await connect()
    // Subscribed before the command starts, so its first progress isn't missed. Events that name
    // another command are ignored.
    const unsubscribe = host.on('progress', (event) => event.command === command && this.#show(event.message))
    try {
      const result = await host.commands.run(command, input)
      this.#show('')
      // Listeners run at once, while busy is still set; it is cleared in the finally block after
      // they return.
      this.emit('brv-result', result)
    } catch (error) {
      this.#show(errorMessage(error), true)
      this.emit('brv-error', error)
    } finally {
      // Progress that arrives after the end can't overwrite the failure or bring back a cleared
      // message.
      unsubscribe()
      this.busy = false
    }
  }

  /**
   * Replaces text and state together, so a new progress text also drops the red of an earlier
   * failure.
   */
  #show(text: string, failed = false) {
    this.#message = { text, failed }
    this.requestUpdate()
  }

  override render() {
    const { text, failed } = this.#message
    return html`${super.render()}
      <p part="message" role="status" class="${text ? 'is-shown' : ''} ${failed ? 'is-failed' : ''}">
        ${text}
      </p>`
  }
}

/**
 * A card that is pressed, as to choose one of several. Listen for "click".
 * @slot - A picture or other content above the heading.
 * @csspart button - The card.
 */
export class Tile extends BrivaltoElement implements Api.BrvTile {
  static override shadowRootOptions: ShadowRootInit = { mode: 'open', delegatesFocus: true }
  static override properties = {
    heading: {},
    description: {},
    selected: { type: Boolean, reflect: true },
    disabled: { type: Boolean, reflect: true },
  }
  declare heading?: string
  declare description?: string
  declare selected?: boolean
  declare disabled?: boolean

  static override styles = [
    baseStyles,
    buttonStyles,
    css`
      button {
        flex-direction: column;
        align-items: stretch;
        justify-content: start;
        gap: var(--space-1);
        width: 100%;
        height: 100%;
        padding: var(--space-3);
        border-color: var(--color-border);
        border-radius: var(--radius-lg);
        text-align: start;
      }
      :host([selected]) button {
        border-color: var(--brv-accent);
        box-shadow: inset 0 0 0 1px var(--brv-accent);
      }
      .secondary {
        font-size: var(--text-sm);
        font-weight: var(--weight-regular);
      }
    `,
  ]

  override render() {
    // Undefined leaves aria-pressed out, which makes a plain button. False gives "false", a toggle
    // that isn't pressed, so a tile in a group of choices needs an explicit false.
    const pressed = this.selected === undefined ? nothing : String(this.selected)
    return html`<button part="button" aria-pressed=${pressed} ?disabled=${this.disabled}>
      <slot></slot>${this.heading && html`<span>${this.heading}</span>`}
      ${this.description && html`<span class="secondary">${this.description}</span>`}
    </button>`
  }
}

customElements.define('brv-button', Button)
customElements.define('brv-command-button', CommandButton)
customElements.define('brv-tile', Tile)
