import { glob, readFile } from 'node:fs/promises'
import type { Page, Request } from 'playwright-core'
import { expect } from 'vitest'

/** A way to a control: the ids of the controls to press before it, or a key combination. */
type Path = string[]

interface TourOptions {
  /** Key combinations that open something, e.g. `Control+k`. */
  shortcuts?: string[]
  /** Names of controls that must not be pressed. */
  skip: RegExp
  /** Cut out of names, so that the same control of another project or copy counts as one. */
  varying: RegExp
  /** Controls of modal dialogs and the sidebar that earlier tours pressed: many pages have the same. This tour adds its own. */
  seenElsewhere: Set<string>
}

/**
 * A request that takes longer than this is no longer waited for. Its answer is still checked. What the page reads it is
 * about to draw, and on a busy machine that may take long.
 */
const SLOW_REQUEST = 3000
const SLOW_READ = 30_000
const LAST_ANSWERS = 10_000
/** A longer path means that a name is missing from `varying`. */
const MAX_DEPTH = 20

/**
 * Presses every control that can be reached from the page's address, and every control that a press reveals. Returns
 * what was pressed and what went wrong, each problem with the presses that led to it.
 */
export async function tour(page: Page, { shortcuts = [], skip, varying, seenElsewhere }: TourOptions) {
  let start = page.url()
  const problems = new Map<string, string>()
  const missingRoutes = new Set<string>()
  let trail: Path = []
  const report = (problem: string, path = trail) => {
    if (!problems.has(problem)) problems.set(problem, path.join(' → '))
  }
  const { settle, answered } = watchPage(page, { report, missingRoutes, trail: () => trail })
  const textKey = await textKeyPattern()

  const look = async (press?: string) => {
    const query = { press, varying: varying.source, textKey }
    // A press may reload the page, which ends the evaluation.
    return page.evaluate(inspectPage, query).catch(() => undefined)
  }
  const press = async (id: string) => {
    if (shortcuts.includes(id)) await page.keyboard.press(id)
    else {
      const found = await look(id)
      if (found?.pressed === false) return false
      // The window draws it when it has time.
      if (found?.opensDialog)
        await page
          .getByRole('dialog')
          .first()
          .waitFor({ timeout: SLOW_READ })
          .catch(() => {})
    }
    await settle()
    return true
  }
  /** Always takes the furthest step that is on the screen: earlier presses may have left things open or chosen. */
  const follow = async (path: Path): Promise<boolean> => {
    const controls = (await look())?.controls ?? []
    const step = path.findLastIndex((id) => controls.includes(id) || shortcuts.includes(id))
    if (step < 0 || !(await press(path[step]!))) return false
    return step === path.length - 1 || follow(path.slice(step + 1))
  }
  const closeOverlays = async () => {
    for (let layer = 0; layer < 4 && (await page.getByRole('dialog').count()) > 0; layer++)
      await page.keyboard.press('Escape')
  }
  const goBack = async () => {
    await closeOverlays()
    await page.evaluate((address) => location.assign(address), start).catch(() => {})
    await settle()
  }
  const restart = async () => {
    await page.evaluate((address) => [localStorage.clear(), history.replaceState(null, '', address)], start)
    await page.reload()
    await settle()
  }

  await page.addInitScript(countShortTimers)
  await restart()
  // On a busy machine the page can pause between its requests, before it has drawn anything.
  const hasControls = async () => (await look())?.controls.some((id) => !skip.test(id))
  await expect.poll(hasControls, { timeout: 30_000 }).toBe(true)
  await settle()
  start = page.url() // a project's address has gained its conversation
  const known = new Set(seenElsewhere)
  const pending: Path[] = shortcuts.map((shortcut) => [shortcut])
  const pressed: string[] = []
  for (;;) {
    let found = await look()
    for (const problem of found?.problems ?? []) report(problem)
    const isBroken = !found || found.problems.includes('error screen')
    if (isBroken || !isSamePlace(page.url(), start)) {
      await (isBroken ? restart() : goBack())
      found = await look()
      trail = []
    }
    const fresh = [...new Set(found?.controls)].filter((id) => !known.has(id) && !skip.test(id))
    for (const id of fresh) known.add(id)
    pending.push(...fresh.reverse().map((id) => [...trail, id]))

    const next = pending.pop()
    if (!next) break
    if (next.length > MAX_DEPTH) throw new Error(`Presses keep making new controls: ${next.join(' → ')}`)
    trail = next
    const reached =
      (found?.controls.includes(next.at(-1)!) && (await press(next.at(-1)!))) ||
      (await goBack().then(() => follow(next))) ||
      (await restart().then(() => follow(next)))
    if (reached) pressed.push(next.at(-1)!)
    if (reached && /^(dialog|sidebar) /.test(next.at(-1)!)) seenElsewhere.add(next.at(-1)!)
  }
  await answered()
  return {
    pressed,
    missingRoutes: [...missingRoutes],
    problems: [...problems].map(([problem, path]) => `${problem} (after ${path || 'loading'})`),
  }
}

/** Another conversation or a filter is the same place; another page or project has its own tour. */
function isSamePlace(address: string, start: string) {
  const place = (url: string) =>
    new URL(url).hash.replace(/(\/conversations\/|\?).*/, '').replace(/^#\/?/, '')
  return place(address) === place(start)
}

interface Findings {
  report: (problem: string, path?: Path) => void
  missingRoutes: Set<string>
  /** The presses so far. */
  trail: () => Path
}

/**
 * Reports errors and failed answers. `settle` waits until the page has loaded and drawn what it asked for, `answered` also
 * for slow answers.
 */
function watchPage(page: Page, { report, missingRoutes, trail }: Findings) {
  const open = new Map<Request, Promise<unknown>>()
  const checks: Promise<unknown>[] = []
  page.on('pageerror', (error) => report(`thrown: ${error.message}`))
  page.on('filechooser', () => {}) // with a listener, the system's dialog stays closed
  page.on('popup', (popup) => void popup.close().catch(() => {}))
  page.on('request', (request) => {
    if (request.serviceWorker() || request.frame() !== page.mainFrame()) return
    const patience = request.method() === 'GET' ? SLOW_READ : SLOW_REQUEST
    const slow = new Promise((resolve) => setTimeout(resolve, patience).unref())
    const checked = check(request, trail()).catch(() => {})
    checks.push(checked)
    open.set(
      request,
      Promise.race([checked, slow]).then(() => open.delete(request)),
    )
  })
  async function check(request: Request, askedAfter: Path) {
    const response = await request.response()
    if (!response || response.headers()['content-type']?.includes('event-stream')) return
    const body = response.ok() ? await response.finished().then(() => '') : await response.text()
    const path = new URL(request.url()).pathname.replace(/^\/api/, '').replace(/[0-9a-f-]{36}/g, ':id')
    if (response.status() === 500) report(`500: ${request.method()} ${path} ${body}`, askedAfter)
    if (response.status() === 404 && /Route \S+ not found/.test(body))
      missingRoutes.add(`${request.method()} ${path}`)
  }
  const settle = async () => {
    do {
      await Promise.all(open.values())
      await page.evaluate(untilIdle).catch(() => page.waitForLoadState())
    } while (open.size > 0)
  }
  const answered = async () => {
    const stop = new Promise((resolve) => setTimeout(resolve, LAST_ANSWERS).unref())
    await Promise.race([Promise.all(checks), stop]) // a request that the page keeps open has no answer
  }
  return { settle, answered }
}

/** Runs in the page. React's Suspense, debounced reads and the query cache all draw after a short timer. */
function countShortTimers() {
  const timers = new Set<unknown>()
  const [set, clear] = [window.setTimeout.bind(window), window.clearTimeout.bind(window)]
  Object.assign(window, {
    shortTimers: timers,
    setTimeout(run: (...values: unknown[]) => void, delay = 0, ...values: unknown[]) {
      const id: number = set(() => [timers.delete(id), run(...values)], delay)
      if (delay <= 300) timers.add(id)
      return id
    },
    clearTimeout: (id: number) => [timers.delete(id), clear(id)],
  })
}

/** Runs in the page. Waits for two frames in a row without a short timer; a page that polls is given up on. */
async function untilIdle() {
  const { shortTimers } = window as unknown as { shortTimers: Set<unknown> }
  for (let frames = 0, quiet = 0; quiet < 2 && frames < 60; frames++) {
    await new Promise(requestAnimationFrame)
    quiet = shortTimers.size === 0 ? quiet + 1 : 0
  }
}

/** Matches a dotted word that begins like one of the interface's text keys and is no file or host name. */
async function textKeyPattern() {
  const groups = new Set<string>()
  for await (const file of glob('renderer/**/*.{ts,tsx}')) {
    for (const [, group] of (await readFile(file, 'utf8')).matchAll(/\bt\(\s*['`](\w+)\./g))
      groups.add(group!)
  }
  return String.raw`(?<![\w./-])(${[...groups].join('|')})\.(?!(html|css|js|ts|json|md|png|zip|com)\b)[a-zA-Z][\w.]*`
}

/** The controls that something else covers, even after scrolling. */
export async function coveredControls(page: Page) {
  const { problems } = await page.evaluate(inspectPage, { varying: '$^', textKey: '$^' })
  return problems.filter((problem) => problem.startsWith('covered'))
}

/** Runs in the page. Lists the controls of the topmost layer and what is wrong on the screen, and presses one control. */
function inspectPage({ press, varying, textKey }: { press?: string; varying: string; textKey: string }) {
  const CONTROLS =
    'button, summary, a[href^="#"], input:is([type=checkbox], [type=radio]), [role=tab], [role=option]'
  const nameOf = (element: Element) => {
    const label = document.getElementById(element.getAttribute('aria-labelledby') ?? '')?.textContent
    const name =
      element.ariaLabel || label || element.textContent || element.closest('label')?.textContent || ''
    return name.replace(new RegExp(varying, 'g'), '').trim().slice(0, 60) || `.${element.classList[0]}`
  }
  const controls = new Map<string, HTMLElement>()
  const layer = [...document.querySelectorAll('[role=dialog]')].at(-1)
  const within = layer ? `${layer.ariaModal ? 'dialog' : 'popover'} ${nameOf(layer)}: ` : ''
  for (const control of (layer ?? document).querySelectorAll<HTMLElement>(CONTROLS)) {
    const isUsable = control.checkVisibility() && !control.matches(':disabled, [inert] *')
    if (!isUsable || control.matches('.is-danger, .ui-button-danger')) continue
    const place = within || (control.closest('.sidebar') ? 'sidebar ' : '')
    controls.set(`${place}${control.role ?? control.localName} "${nameOf(control)}"`, control)
  }

  /** What lies over a control's middle for good: an open list goes away, and a board's nodes can be moved. */
  const coverOf = (control: HTMLElement) => {
    // Some controls appear only under the pointer.
    const isSeen = control.checkVisibility({ opacityProperty: true, visibilityProperty: true })
    if (!isSeen || control.closest('.react-flow__viewport')) return undefined
    const { x, y, width, height } = control.getBoundingClientRect()
    const top = document.elementFromPoint(x + width / 2, y + height / 2)
    const isFree = !top || top.contains(control) || control.contains(top)
    return isFree || top.closest('label')?.control === control || top.closest('[role=menu], [role=listbox]')
      ? undefined
      : top
  }
  /** As far as a person can: only a script can scroll what hides its overflow. */
  const scrollToMiddle = (control: HTMLElement) => {
    control.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
    for (let box = control.parentElement; box; box = box.parentElement) {
      const { overflowX, overflowY } = getComputedStyle(box)
      if (overflowX === 'hidden') box.scrollLeft = 0
      if (overflowY === 'hidden') box.scrollTop = 0
    }
  }

  const target = press === undefined ? undefined : controls.get(press)
  if (target) {
    target.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, pointerId: 1 }))
    target.focus()
    target.dispatchEvent(new PointerEvent('pointerup', { bubbles: true, pointerId: 1 }))
    target.click()
  }

  const labels = [...document.querySelectorAll('[aria-label], [title], [placeholder]')].flatMap((element) =>
    ['aria-label', 'title', 'placeholder'].map((name) => element.getAttribute(name)),
  )
  const keys = [document.body.innerText, ...labels].join('\n').match(new RegExp(textKey, 'g')) ?? []
  const problems = keys.map((key) => `text key: ${key}`)
  if (document.querySelector('.pane-error-boundary')) problems.push('error screen')
  if (press === undefined && !document.fullscreenElement) {
    for (const [id, control] of controls) {
      if (!coverOf(control)) continue
      scrollToMiddle(control)
      const cover = coverOf(control)
      if (cover) problems.push(`covered: ${id} by ${cover.localName} "${nameOf(cover)}"`)
    }
  }
  const opensDialog = target?.ariaHasPopup === 'dialog' && target.ariaExpanded !== 'true'
  return { controls: [...controls.keys()], problems, pressed: target !== undefined, opensDialog }
}
