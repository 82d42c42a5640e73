import { css, html, LitElement } from 'lit'
import { connect } from '../../index.js'
import { TEXTS } from './texts.ts'

let texts = TEXTS.en
const connected = connect().then(({ locale }) => void (texts = TEXTS[locale]))

/** What all components share. */
export class BrivaltoElement extends LitElement {
  /** In the application's language, once the page is connected. */
  protected get texts() {
    return texts
  }

  override connectedCallback() {
    super.connectedCallback()
    void connected.then(() => this.requestUpdate())
  }

  /** Lit renders later, so a control that was just added or enabled would have nothing to focus. */
  override focus(options?: FocusOptions) {
    if (this.isConnected) this.performUpdate()
    super.focus(options)
  }

  protected emit(name: string, detail?: unknown) {
    // Not inline: the analyzer would list an event called "name" in every component's contract.
    const event = new CustomEvent(name, { detail, bubbles: true, composed: true })
    this.dispatchEvent(event)
  }
}

/** Gives each child element a slot of its own, so that it can be wrapped in a list item without being changed. */
export class RowsElement extends BrivaltoElement {
  static override shadowRootOptions: ShadowRootInit = { mode: 'open', slotAssignment: 'manual' }

  constructor() {
    super()
    new MutationObserver(() => this.requestUpdate()).observe(this, {
      childList: true,
      subtree: true,
      attributeFilter: ['hidden'],
    })
  }

  protected get rows() {
    return [...this.children].filter((child) => !child.hasAttribute('hidden'))
  }

  protected override updated() {
    const { rows } = this
    for (const [index, slot] of this.renderRoot.querySelectorAll('slot').entries()) slot.assign(rows[index]!)
  }
}

export const spinner = html`<span class="spinner" aria-hidden="true"></span>`

export const baseStyles = css`
  :host {
    display: block;
    min-width: 0;
  }
  :host([hidden]) {
    display: none !important;
  }
  * {
    box-sizing: border-box;
  }
  h1,
  h2,
  p {
    margin: 0;
  }
  button,
  input,
  select,
  textarea {
    margin: 0;
    color: inherit;
    font: inherit;
  }
  :focus-visible {
    outline: 2px solid var(--color-focus);
    outline-offset: 1px;
  }
  .secondary {
    color: var(--color-text-secondary);
  }
  .unseen {
    position: absolute;
    width: 1px;
    height: 1px;
    overflow: hidden;
    clip-path: inset(50%);
    white-space: nowrap;
  }
  .spinner {
    flex: none;
    width: 12px;
    height: 12px;
    border: 1.5px solid currentColor;
    border-right-color: transparent;
    border-radius: 50%;
    animation: turn 0.8s linear infinite;
  }
  @keyframes turn {
    to {
      rotate: 1turn;
    }
  }
  @media (prefers-reduced-motion: reduce) {
    .spinner {
      animation-duration: 3s;
    }
  }
`
