import { css, html, nothing, unsafeCSS } from 'lit'
import type * as Api from '../../ui/1/index.js'
import { baseStyles, BrivaltoElement } from './element.ts'

const headerStyles = css`
  .header {
    display: flex;
    flex-wrap: wrap;
    align-items: center;
    gap: var(--space-2) var(--space-4);
  }
  .titles {
    display: grid;
    flex: 1 1 140px;
    gap: var(--space-1);
  }
  h1,
  h2 {
    color: var(--color-ink);
    font-weight: var(--weight-semibold);
    line-height: 1.3;
  }
  slot[name='actions'] {
    display: flex;
    flex-wrap: wrap;
    gap: var(--space-2);
  }
`

/** A heading and a description beside the actions. Takes no room without a heading, unless there are actions. */
class TitledElement extends BrivaltoElement {
  static override properties = { heading: {}, description: {} }
  declare heading?: string
  declare description?: string

  protected header(title: unknown) {
    const shown = this.heading || this.description || this.querySelector(':scope > [slot=actions]')
    return html`<div class="header" style=${shown ? nothing : 'display: none'}>
      <div class="titles">
        ${this.heading && title} ${this.description && html`<p class="secondary">${this.description}</p>`}
      </div>
      <slot name="actions" @slotchange=${() => this.requestUpdate()}></slot>
    </div>`
  }
}

/**
 * The frame of a whole page.
 * @slot - The page's sections.
 * @slot actions - Buttons beside the heading.
 * @csspart base - The padded column.
 */
export class Page extends TitledElement implements Api.BrvPage {
  static override properties = { ...super.properties, wide: { type: Boolean, reflect: true } }
  declare wide?: boolean

  static override styles = [
    baseStyles,
    headerStyles,
    css`
      main {
        display: flex;
        flex-direction: column;
        gap: var(--space-6);
        max-width: 720px;
        height: 100%;
        margin-inline: auto;
        padding: var(--space-4);
      }
      :host([wide]) main {
        max-width: none;
      }
      h1 {
        font-size: var(--text-xl);
      }
      @media (min-width: 600px) {
        main {
          padding: var(--space-6);
        }
      }
    `,
  ]

  override render() {
    return html`<main part="base">${this.header(html`<h1>${this.heading}</h1>`)}<slot></slot></main>`
  }
}

/**
 * A titled group within a page.
 * @slot - Its content, as a column.
 * @slot actions - Buttons beside the heading.
 * @csspart base - The column.
 */
export class Section extends TitledElement implements Api.BrvSection {
  static override styles = [
    baseStyles,
    headerStyles,
    css`
      section {
        display: flex;
        flex-direction: column;
        gap: var(--space-4);
      }
      h2 {
        font-size: var(--text-lg);
      }
    `,
  ]

  override render() {
    return html`<section part="base">${this.header(html`<h2>${this.heading}</h2>`)}<slot></slot></section>`
  }
}

const gapStyles = unsafeCSS(
  [0, 1, 2, 3, 4, 6].map((step) => `:host([gap='${step}']){gap:var(--space-${step},0)}`).join(''),
)

/**
 * A column, or a row that wraps.
 * @slot - The items.
 */
export class Stack extends BrivaltoElement implements Api.BrvStack {
  static override properties = {
    direction: { reflect: true },
    gap: { reflect: true },
    align: { reflect: true },
    justify: { reflect: true },
  }
  declare direction?: Api.BrvStack['direction']
  declare gap?: Api.Gap
  declare align?: Api.BrvStack['align']
  declare justify?: Api.BrvStack['justify']

  static override styles = [
    baseStyles,
    css`
      :host {
        display: flex;
        flex-direction: column;
        gap: var(--space-4);
      }
      :host([direction='row']) {
        flex-flow: row wrap;
        align-items: center;
        gap: var(--space-2);
      }
      :host([align='start']) {
        align-items: start;
      }
      :host([align='center']) {
        align-items: center;
      }
      :host([align='end']) {
        align-items: end;
      }
      :host([justify='center']) {
        justify-content: center;
      }
      :host([justify='end']) {
        justify-content: end;
      }
      :host([justify='between']) {
        justify-content: space-between;
      }
    `,
    gapStyles,
  ]

  override render() {
    return html`<slot></slot>`
  }
}

/**
 * As many equal columns as fit.
 * @slot - The cells.
 * @cssprop [--brv-grid-min=160px] - The least width of a column.
 */
export class Grid extends BrivaltoElement implements Api.BrvGrid {
  static override properties = { gap: { reflect: true } }
  declare gap?: Api.Gap

  static override styles = [
    baseStyles,
    css`
      :host {
        display: grid;
        grid-template-columns: repeat(auto-fill, minmax(min(var(--brv-grid-min, 160px), 100%), 1fr));
        gap: var(--space-4);
      }
    `,
    gapStyles,
  ]

  override render() {
    return html`<slot></slot>`
  }
}

customElements.define('brv-page', Page)
customElements.define('brv-section', Section)
customElements.define('brv-stack', Stack)
customElements.define('brv-grid', Grid)
