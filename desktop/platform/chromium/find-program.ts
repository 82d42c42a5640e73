import { accessSync, constants } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'

type Environment = Record<string, string | undefined>

const MAC_NAMES = ['Google Chrome', 'Microsoft Edge', 'Chromium', 'Brave Browser']
const WINDOWS_PATHS = [
  'Google/Chrome/Application/chrome.exe',
  'Microsoft/Edge/Application/msedge.exe',
  'Chromium/Application/chrome.exe',
  'BraveSoftware/Brave-Browser/Application/brave.exe',
]
const LINUX_NAMES = [
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'chromium',
  'chromium-browser',
  'brave-browser',
]

/** `CHROMIUM_PATH`, else Chrome, Edge, Chromium or Brave in their usual places. */
export function findBrowser(environment: Environment): string | undefined {
  return environment.CHROMIUM_PATH || usualPlaces(environment).find(isExecutable)
}

export function findOnPath(name: string, environment: Environment): string | undefined {
  return onPath(name, environment).find(isExecutable)
}

function usualPlaces(environment: Environment) {
  if (process.platform === 'darwin') {
    const folders = ['/Applications', join(homedir(), 'Applications')]
    return MAC_NAMES.flatMap((name) =>
      folders.map((folder) => join(folder, `${name}.app/Contents/MacOS/${name}`)),
    )
  }
  if (process.platform === 'win32') {
    const folders = ['LOCALAPPDATA', 'PROGRAMFILES', 'PROGRAMFILES(X86)'].flatMap(
      (name) => environment[name] ?? [],
    )
    return WINDOWS_PATHS.flatMap((path) => folders.map((folder) => join(folder, path)))
  }
  return LINUX_NAMES.flatMap((name) => onPath(name, environment))
}

function onPath(name: string, { PATH = '' }: Environment) {
  return PATH.split(delimiter)
    .filter(Boolean)
    .map((folder) => join(folder, name))
}

function isExecutable(path: string) {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}
