import { spawn, spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync, readFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { exitOf } from './child.mjs'

/** The packages that the window makes use of, each with a check whether the system has it, or what stands in for it. */
const FOR_WINDOW = {
  // The names that `find-program.ts` of the shell looks for, which the machine's own Node may be too old to import.
  chromium: () =>
    process.env.CHROMIUM_PATH ||
    [
      'google-chrome',
      'google-chrome-stable',
      'microsoft-edge',
      'chromium',
      'chromium-browser',
      'brave-browser',
    ].some(isOnPath),
  // Chinese is four boxes without one.
  'fonts-noto-cjk': () => spawnSync('fc-list', [':lang=zh']).stdout?.length > 0,
  // The video tools prefer it to the old build that comes with the packages.
  ffmpeg: () => ['ffmpeg', 'ffprobe'].every(isOnPath),
}

/** The shell's tests open real windows: a display, a window manager, and a hand to close them. */
const FOR_TESTS = {
  chromium: FOR_WINDOW.chromium,
  xvfb: () => isOnPath('Xvfb'),
  openbox: () => isOnPath('openbox'),
  xdotool: () => isOnPath('xdotool'),
  curl: () => isOnPath('curl'),
  unzip: () => isOnPath('unzip'),
}

/** Tests of pages run faster with it. Not every system has this package. */
const FOR_FAST_TESTS = { 'chromium-headless-shell': () => isOnPath('chromium-headless-shell') }

export async function installForWindow() {
  const missing = await install(FOR_WINDOW)
  if (missing.length > 0)
    console.error(`Brivalto makes use of programs and fonts that this system lacks: ${howToInstall(missing)}`)
}

/** Resolves to what the person must still do before the tests can run. */
export async function installForTests() {
  const missing = await install({ ...FOR_WINDOW, ...FOR_TESTS, ...FOR_FAST_TESTS })
  const needed = missing.filter((name) => name in FOR_TESTS)
  if (needed.length > 0) return `The tests need programs that this system lacks: ${howToInstall(needed)}`
}

/** Installs what is missing, as far as this account may. Resolves to the packages that are still missing. */
async function install(checks) {
  if (process.platform !== 'linux') return [] // what needs a program there says so itself
  const missing = () => Object.keys(checks).filter((name) => !checks[name]())
  const names = missing()
  if (names.length === 0 || process.getuid() !== 0 || !isOnPath('apt-get')) return names
  console.error(`Installing ${names.join(', ')}…`)
  await aptGet('update')
  // One at a time: a package that this system lacks must not keep the others out.
  for (const name of names) await aptGet('install', '-y', '--no-install-recommends', name)
  return missing()
}

function aptGet(...parameters) {
  // An interrupted start before this one may have left another one at work.
  const options = ['-qq', '-o', 'DPkg::Lock::Timeout=120']
  return exitOf(
    spawn('apt-get', [...options, ...parameters], {
      stdio: ['ignore', 'ignore', 2],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    }),
  )
}

const INSTALLERS = {
  debian: 'sudo apt-get install',
  ubuntu: 'sudo apt-get install',
  fedora: 'sudo dnf install',
  arch: 'sudo pacman -S',
}
/** Where a system's package isn't called as on Debian. */
const OTHER_NAMES = {
  ubuntu: { chromium: 'chromium-browser' },
  fedora: {
    'fonts-noto-cjk': 'google-noto-sans-cjk-fonts',
    ffmpeg: 'ffmpeg-free',
    xvfb: 'xorg-x11-server-Xvfb',
  },
  arch: { 'fonts-noto-cjk': 'noto-fonts-cjk', xvfb: 'xorg-server-xvfb' },
}

/** Names what is missing, and the command where it is known. */
function howToInstall(names) {
  const release = existsSync('/etc/os-release') ? readFileSync('/etc/os-release', 'utf8') : ''
  const systems = ['ID', 'ID_LIKE'].flatMap(
    (key) => new RegExp(`^${key}="?([^"\n]*)`, 'm').exec(release)?.[1]?.split(' ') ?? [],
  )
  const system = systems.find((name) => name in INSTALLERS)
  const list = `${names.join(', ')}.`
  if (!system) return list
  return `${list}\nTo install them: ${INSTALLERS[system]} ${names.map((name) => OTHER_NAMES[system]?.[name] ?? name).join(' ')}`
}

function isOnPath(program) {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, program), constants.X_OK)
      return true
    } catch {
      return false
    }
  })
}
