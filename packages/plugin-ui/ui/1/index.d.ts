/**
 * The page components, major version 1. Load them once; they connect to the application by themselves:
 *
 *     <link rel="stylesheet" href="/_brivalto/plugin-ui.css" />
 *     <script type="module" src="/_brivalto/ui/1/index.js"></script>
 *
 * Every property is also an attribute of the same name, unless its comment says otherwise; lists and objects are JSON
 * there. A change of a list shows once a new list is assigned. Events bubble. A page can't submit a form: listen for
 * "click" on buttons and for "brv-submit" on fields.
 *
 * They bring the application's spacing: 24 px between a page's sections, 16 px between a section's children.
 */

/** A step of the spacing scale, in units of 4 px. */
export type Gap = '0' | '1' | '2' | '3' | '4' | '6'
export type Tone = 'default' | 'success' | 'warning' | 'danger'

/**
 * `<brv-page>`: the frame of a whole page, with its padding. Use one, directly in `<body>`, and fill it with sections.
 * Children with `slot="actions"` stand beside the heading. Given a height, it is a flex column of that height.
 * Part: `base`.
 */
export interface BrvPage extends HTMLElement {
  heading?: string
  description?: string
  /** Uses the panel's whole width instead of at most 720 px. */
  wide?: boolean
}

/** `<brv-section>`: a titled column. Children with `slot="actions"` stand beside the heading. Part: `base`. */
export interface BrvSection extends HTMLElement {
  heading?: string
  description?: string
}

/** `<brv-stack>`: a column, or a row that wraps. */
export interface BrvStack extends HTMLElement {
  direction?: 'column' | 'row'
  /** "4" in a column and "2" in a row. Use "2" for a compact column. */
  gap?: Gap
  /** Across the direction. By default a column stretches its children and a row centres them. */
  align?: 'start' | 'center' | 'end'
  /** Along the direction. */
  justify?: 'start' | 'center' | 'end' | 'between'
}

/** `<brv-grid>`: as many equal columns as fit, each at least `--brv-grid-min` (160 px) wide. */
export interface BrvGrid extends HTMLElement {
  /** "4" by default. */
  gap?: Gap
}

/**
 * `<brv-list>`: a box of rows. Each child element is one row: a `<div>` or a `<brv-stack direction="row">`, not an
 * `<li>`. Parts: `base`, `row`.
 */
export interface BrvList extends HTMLElement {
  /** Its name for screen readers. */
  label?: string
  /** Shown while it has no rows. */
  empty?: string
}

/** `<brv-button>Save</brv-button>`: listen for "click". Part: `button`. */
export interface BrvButton extends HTMLElement {
  /** Give a page one primary button. */
  variant?: 'secondary' | 'primary' | 'ghost' | 'danger'
  size?: 'md' | 'sm'
  /** Its name for screen readers, when it shows only an icon. */
  label?: string
  disabled?: boolean
  /** Shows a spinner and ignores clicks. */
  busy?: boolean
}

/**
 * `<brv-command-button command="hello">Say hello</brv-command-button>`: runs one of the plugin's commands and shows its
 * progress and its failure. For the page's own code, use `<brv-button>`.
 * Events: "brv-result" (`detail` is the result), "brv-error" (`detail` is the error). Parts: `button`, `message`.
 */
export interface BrvCommandButton extends BrvButton {
  /** The command's id in the manifest. */
  command?: string
  /** For a native command. */
  input?: unknown
}

/**
 * `<brv-field label="Speed"><brv-input></brv-input></brv-field>`: labels the one control in it, a component or a
 * native `<input>`, `<select>` or `<textarea>`.
 */
export interface BrvField extends HTMLElement {
  label?: string
  hint?: string
  /** Replaces the hint and marks the control as invalid. */
  error?: string
}

/** Part: `control`. */
export interface BrvControl extends HTMLElement {
  /** Its name for screen readers, when it isn't in a `<brv-field>`. */
  label?: string
  disabled?: boolean
}

/** `<brv-input>`. Events: "input", "change", and "brv-submit" on Enter (`detail` is the value). */
export interface BrvInput extends BrvControl {
  value: string
  type?: 'text' | 'number' | 'search' | 'password' | 'url' | 'email'
  placeholder?: string
  readonly?: boolean
  min?: string
  max?: string
  step?: string
}

/** `<brv-textarea>`. Events: "input", "change", and "brv-submit" on Ctrl+Enter or Command+Enter. */
export interface BrvTextarea extends BrvControl {
  value: string
  placeholder?: string
  readonly?: boolean
  /** 3 by default. */
  rows?: number
}

/**
 * `<brv-select><option value="a">A</option></brv-select>`. From a script:
 * `select.replaceChildren(...items.map((item) => new Option(item.name, item.id)))`. Event: "change".
 */
export interface BrvSelect extends BrvControl {
  /** That of the first option while no option has the value that was set. */
  value: string
}

/** `<brv-checkbox>Loop</brv-checkbox>`. Event: "change". */
export interface BrvCheckbox extends BrvControl {
  checked: boolean
}

/** `<brv-status>`: a line that tells what is happening, also to screen readers. Set its `textContent`. */
export interface BrvStatus extends HTMLElement {
  tone?: Tone
  /** Shows a spinner. */
  busy?: boolean
}

/** `<brv-badge>New</brv-badge>`: a short state or count. */
export interface BrvBadge extends HTMLElement {
  tone?: Tone
}

/**
 * `<brv-image-preview>`: a picture on a chequered ground, `--brv-preview-height` (200 px) high. Parts: `base`, `image`.
 */
export interface BrvImagePreview extends HTMLElement {
  /** A file of the plugin's package, or a "data:" address. */
  src?: string
  /** As from `host.files.read` or `host.media.generate`; shown instead of `src`. A property only. */
  file?: Blob
  alt?: string
  /** Shown while it has no picture. */
  empty?: string
  /** Enlarges pixel art without blurring it. */
  pixelated?: boolean
}

/**
 * `<brv-file-picker>`: takes files from the person's computer, by a dialog or by dropping.
 * Event: "brv-files" (`detail` is a list of `File`). Parts: `base`, `button`.
 */
export interface BrvFilePicker extends HTMLElement {
  /** The button's text. */
  label?: string
  /** As for `<input type="file">`, such as "image/*,.glb". */
  accept?: string
  multiple?: boolean
  disabled?: boolean
}

/**
 * `<brv-tile>`: a card that is pressed, usually in a `<brv-grid>`. Its children, such as a picture, stand above the
 * heading and must not be controls. Listen for "click". Part: `button`.
 */
export interface BrvTile extends HTMLElement {
  heading?: string
  description?: string
  /** Set it, true or false, on every tile of a choice. */
  selected?: boolean
  disabled?: boolean
}

export interface TableColumn {
  /** The member of each row that this column shows. */
  key: string
  label: string
  /** "end" for numbers. */
  align?: 'start' | 'end'
}

/** `<brv-table>`: data in columns. It scrolls sideways in a narrow panel. Part: `base`. */
export interface BrvTable extends HTMLElement {
  /** Its name for screen readers. */
  label?: string
  /** Shown while it has no rows. */
  empty?: string
  columns?: TableColumn[]
  /** Text is never read as HTML. A cell can also be an element, such as a `<brv-badge>`. */
  rows?: Record<string, string | number | Node | null | undefined>[]
}

/** `<brv-steps>`: the numbered steps of a task. Each child element is one step. Part: `row`. */
export interface BrvSteps extends HTMLElement {
  /** Its name for screen readers. */
  label?: string
  /** The number of the step to do now, from 1. Those before it are shown as done. */
  current?: number
}

declare global {
  interface HTMLElementTagNameMap {
    'brv-page': BrvPage
    'brv-section': BrvSection
    'brv-stack': BrvStack
    'brv-grid': BrvGrid
    'brv-list': BrvList
    'brv-button': BrvButton
    'brv-command-button': BrvCommandButton
    'brv-field': BrvField
    'brv-input': BrvInput
    'brv-textarea': BrvTextarea
    'brv-select': BrvSelect
    'brv-checkbox': BrvCheckbox
    'brv-status': BrvStatus
    'brv-badge': BrvBadge
    'brv-image-preview': BrvImagePreview
    'brv-file-picker': BrvFilePicker
    'brv-tile': BrvTile
    'brv-table': BrvTable
    'brv-steps': BrvSteps
  }

  interface HTMLElementEventMap {
    'brv-submit': CustomEvent<string>
    'brv-result': CustomEvent<unknown>
    'brv-error': CustomEvent<Error>
    'brv-files': CustomEvent<File[]>
  }
}
