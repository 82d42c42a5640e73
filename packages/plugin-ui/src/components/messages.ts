import { css, html, nothing } from 'lit'
import type * as Api from '../../ui/1/index.js'
import { baseStyles, BrivaltoElement, spinner } from './element.ts'

const toneStyles = css`
  :host {
    color: var(--color-text-secondary);
  }
  :host([tone='success']) {
    color: var(--color-success);
  }
  :host([tone='warning']) {
    color: var(--color-warning);
  }
  :host([tone='danger']) {
    color: var(--color-danger);
  }
`

/**
 * A line that tells what is happening, also to screen readers.
 * @slot - The text.
 */
export class Status extends BrivaltoElement implements Api.BrvStatus {
  static override properties = { tone: { reflect: true }, busy: { type: Boolean, reflect: true } }
  declare tone?: Api.Tone
  declare busy?: boolean

  static override styles = [
    baseStyles,
    toneStyles,
    css`
      /* Leaves no gap in a column, yet stays a live region. */
      :host(:empty:not([busy])) {
        position: absolute;
      }
      p {
        display: flex;
        align-items: center;
        gap: var(--space-2);
      }
    `,
  ]

  override render() {
    return html`<p role="status">
      ${this.busy ? spinner : nothing}<span><slot></slot></span>
    </p>`
  }
}

/**
 * A short state or count.
 * @slot - The text.
 */
export class Badge extends BrivaltoElement implements Api.BrvBadge {
  static override properties = { tone: { reflect: true } }
  declare tone?: Api.Tone

  static override styles = [
    baseStyles,
    toneStyles,
    css`
      :host {
        display: inline-block;
        width: fit-content;
        padding: 1px var(--space-2);
        border-radius: var(--radius-pill);
        background: color-mix(in srgb, currentColor 10%, transparent);
        font-size: var(--text-xs);
        font-weight: var(--weight-medium);
      }
    `,
  ]

  override render() {
    return html`<slot></slot>`
  }
}

customElements.define('brv-status', Status)
customElements.define('brv-badge', Badge)
