/*
 * Shows repeated content as a list, as numbered steps or as a table. List and Steps keep the
 * page's own child elements: render makes one slot for each visible child, and the inherited
 * updated hook then assigns the children to the slots by position. Table takes no children and
 * builds its cells from the columns and rows properties. A list or table without rows shows a line
 * of text in place of the box.
 */
import { css, html, nothing } from 'lit'
import type * as Api from '../../ui/1/index.js'
import { baseStyles, BrivaltoElement, RowsElement } from './element.ts'

/**
 * The same part name serves the filled box and the empty text, so the paragraph rule undoes the
 * background for the latter.
 */
const boxStyles = css`
  [part='base'] {
    margin: 0;
    padding: 0;
    border: 1px solid var(--color-border);
    border-radius: var(--radius-lg);
    background: var(--color-surface-raised);
  }
  p[part='base'] {
    padding: var(--space-4);
    background: none;
    text-align: center;
  }
`

/**
 * Rows with lines between them. Each child element is one row.
 * @slot - The rows.
 * @csspart base - The box.
 * @csspart row - Each row.
 */
export class List extends RowsElement implements Api.BrvList {
  static override properties = { label: {}, empty: {} }
  declare label?: string
  declare empty?: string

  static override styles = [
    baseStyles,
    boxStyles,
    css`
      li {
        display: block;
        padding: var(--space-2) var(--space-3);
      }
      li + li {
        border-top: 1px solid var(--color-border);
      }
    `,
  ]

  override render() {
    const { rows } = this
    // Hidden children aren't counted, so a list whose children are all hidden is empty too. An
    // empty string in the property replaces the default text; only null or undefined falls back to
    // it.
    if (rows.length === 0)
      return html`<p part="base" class="secondary">${this.empty ?? this.texts.nothingYet}</p>`
    // The slots have no names and are matched by order alone. With three children of which the
    // second is hidden, there are two slots, and they get the first and third child. Another slot
    // in this template would shift the rows.
    return html`<ul part="base" aria-label=${this.label ?? nothing}>
      ${rows.map(() => html`<li part="row"><slot></slot></li>`)}
    </ul>`
  }
}

/**
 * The numbered steps of a task. Each child element is one step.
 * @slot - The steps.
 * @csspart row - Each step.
 */
export class Steps extends RowsElement implements Api.BrvSteps {
  static override properties = { label: {}, current: { type: Number } }
  declare label?: string
  declare current?: number

  /**
   * A grid item isn't a list-item box, so the browser draws no number of its own and the mark
   * supplies it.
   */
  static override styles = [
    baseStyles,
    css`
      ol {
        display: grid;
        gap: var(--space-3);
        margin: 0;
        padding: 0;
      }
      li {
        display: grid;
        grid-template-columns: 20px minmax(0, 1fr);
        gap: var(--space-2);
      }
      .mark {
        display: grid;
        place-items: center;
        height: 20px;
        border-radius: 50%;
        background: var(--color-selected);
        font-size: var(--text-xs);
        font-weight: var(--weight-semibold);
      }
      [aria-current] .mark {
        background: var(--color-ink);
        color: var(--color-on-ink);
      }
      svg {
        width: 12px;
        fill: none;
        stroke: var(--color-success);
        stroke-width: 1.75;
        stroke-linecap: round;
        stroke-linejoin: round;
      }
    `,
  ]

  override render() {
    // Steps count from 1, so the default 0 marks none as current and none as done.
    const { current = 0 } = this
    const done = html`<svg viewBox="0 0 12 12" role="img" aria-label=${this.texts.done}>
      <path d="m2.5 6.5 2.5 2.5 4.5-5.5" />
    </svg>`
    // With current at 2 and three steps, the first shows the tick, the second its number and
    // aria-current, the third just its number. A current of 4 ticks all three.
    const step = (number: number) =>
      html`<li part="row" aria-current=${number === current ? 'step' : nothing}>
        <span class="mark">${number < current ? done : number}</span>
        <div><slot></slot></div>
      </li>`
    // The number comes from the position among visible children, so hiding a step renumbers those
    // after it and shifts what current refers to.
    return html`<ol aria-label=${this.label ?? nothing}>
      ${this.rows.map((_, index) => step(index + 1))}
    </ol>`
  }
}

/**
 * Data in columns. It scrolls sideways in a narrow panel.
 * @csspart base - The box.
 */
export class Table extends BrivaltoElement implements Api.BrvTable {
  /**
   * Lit compares arrays by identity, so pushing to rows doesn't render again; assign a new array.
   * As attributes, both are parsed as JSON.
   */
  static override properties = { label: {}, empty: {}, columns: { type: Array }, rows: { type: Array } }
  declare label?: string
  declare empty?: string
  declare columns?: Api.TableColumn[]
  declare rows?: Api.BrvTable['rows']

  static override styles = [
    baseStyles,
    boxStyles,
    css`
      div {
        overflow: auto;
      }
      table {
        width: 100%;
        border-collapse: collapse;
        font-variant-numeric: tabular-nums;
      }
      th,
      td {
        padding: var(--space-2) var(--space-3);
        text-align: start;
      }
      th {
        font-size: var(--text-sm);
        font-weight: var(--weight-medium);
        white-space: nowrap;
      }
      td {
        border-top: 1px solid var(--color-border);
      }
      .end {
        text-align: end;
      }
    `,
  ]

  override render() {
    // Null comes from an attribute that isn't JSON, and from a storage key that isn't set.
    const columns = this.columns ?? []
    const rows = this.rows ?? []
    // Checked before the columns matter, so an empty table shows no header either.
    if (rows.length === 0)
      return html`<p part="base" class="secondary">${this.empty ?? this.texts.nothingYet}</p>`
    // The columns decide which values appear and in what order. With columns "name" and "size", a
    // row's "id" is left out, and a row without "size" gets an empty cell. The align value doubles
    // as the class name, and the styles define "end".
    const cells = (row: (typeof rows)[number]) =>
      columns.map(({ key, align }) => html`<td class=${align ?? nothing}>${row[key]}</td>`)
    // Focusable, so that the keyboard can scroll it.
    return html`<div part="base" role="group" tabindex="0" aria-label=${this.label ?? nothing}>
      <table>
        <thead>
          <tr>
            ${columns.map(({ label, align }) => html`<th scope="col" class="secondary ${align}">${label}</th>`)}
          </tr>
        </thead>
        <tbody>
          ${rows.map(
            (row) =>
              html`<tr>
                ${cells(row)}
              </tr>`,
          )}
        </tbody>
      </table>
    </div>`
  }
}

customElements.define('brv-list', List)
customElements.define('brv-steps', Steps)
customElements.define('brv-table', Table)
