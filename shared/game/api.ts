import type { BrowserVisit, SearchEngine } from './browser.ts'

export interface BrowserShortcut {
  title: string
  url: string
}

export interface BrowserSettings {
  shortcuts: BrowserShortcut[]
  /** Each is a plugin's id, a space and the shortcut's address. */
  hiddenPluginShortcuts: string[]
  searchEngine: SearchEngine
}

export interface SavedTab {
  id: string
  /** Empty for a blank tab. */
  url: string
  title: string
}

export interface BrowserRecord {
  tabs: SavedTab[]
  active?: string
  /** Most recent first, one for each address. */
  visits: BrowserVisit[]
}

/** `problem` tells why the file can't be read; the rest then holds the defaults. */
export type WithProblem<Value> = Value & { problem?: string }

export interface BrowserApi {
  'GET /settings/browser': { answer: WithProblem<BrowserSettings> }
  'PUT /settings/browser': { body: BrowserSettings; answer: BrowserSettings }
  'GET /projects/:projectId/browser': { answer: WithProblem<BrowserRecord> }
  'PUT /projects/:projectId/browser/tabs': { body: Omit<BrowserRecord, 'visits'>; answer: BrowserRecord }
  'POST /projects/:projectId/browser/visits': { body: { url: string; title?: string } }
  'DELETE /projects/:projectId/browser/visits': { body: { url: string } }
  'DELETE /projects/:projectId/browser/visits/all': object
}
