/*
 * Reads and saves the application's settings, one small function per route, all through `request`,
 * which takes its types from the shared API. Saving sends a PUT with the new values as the body;
 * detecting and testing the network are POSTs. Nothing is cached here, so a caller gets the
 * service's answer each time. `getUsage` is the exception in shape, since it joins two answers
 * into one.
 */
import type { WebSearchSettingsUpdate } from '#shared/agent/api.ts'
import type { QuestionSettingsUpdate } from '#shared/core/api.ts'
import type { NetworkSettings } from '#shared/core/network-settings.ts'
import type { BrowserSettings } from '#shared/game/api.ts'
import type { OnboardingUpdate } from '#shared/models/api.ts'
import { request } from '../request.ts'
import { listProjects } from './projects.ts'

export function getAgentInstructions() {
  return request('GET /settings/agent-instructions')
}

export function saveAgentInstructions(custom: string) {
  return request('PUT /settings/agent-instructions', { body: { custom } })
}

export function getBrowserSettings() {
  return request('GET /settings/browser')
}

export function saveBrowserSettings(settings: BrowserSettings) {
  return request('PUT /settings/browser', { body: settings })
}

export function getWebSearchSettings() {
  return request('GET /settings/web-search')
}

export function saveWebSearchSettings(settings: WebSearchSettingsUpdate) {
  return request('PUT /settings/web-search', { body: settings })
}

export function getProjectLocation() {
  return request('GET /settings/project-location')
}

export function saveProjectLocation(location?: string) {
  // JSON drops a property that is `undefined`, so a missing location is sent as an explicit `null`
  // and the field stays in the body.
  return request('PUT /settings/project-location', { body: { location: location ?? null } })
}

/** Other agents on this computer that use the application's tools. */
export function getExternalAgentSettings() {
  return request('GET /settings/external-agents')
}

export function saveExternalAgentSettings(enabled: boolean) {
  return request('PUT /settings/external-agents', { body: { enabled } })
}

export function getQuestionSettings() {
  return request('GET /settings/questions')
}

/**
 * Borrows the field's type from the shared update, so a change to the permitted delays shows up
 * here as a type error.
 */
export function saveQuestionSettings(delaySeconds: QuestionSettingsUpdate['delaySeconds']) {
  return request('PUT /settings/questions', { body: { delaySeconds } })
}

export function getNetworkSettings() {
  return request('GET /settings/network')
}

export function setNetworkSettings(settings: NetworkSettings) {
  return request('PUT /settings/network', { body: settings })
}

/** Looks up the system's proxy again. */
export function detectNetworkSettings() {
  return request('POST /settings/network/detect')
}

/**
 * Sends the settings it is given, so a caller can try values without calling `setNetworkSettings`
 * first.
 */
export function testNetworkSettings(settings: NetworkSettings) {
  return request('POST /settings/network/test', { body: settings })
}

export function getOnboarding() {
  return request('GET /settings/onboarding')
}

export function saveOnboarding(change: OnboardingUpdate) {
  return request('PUT /settings/onboarding', { body: change })
}

export async function getUsage() {
  // Both requests run at once, and if either fails the whole call rejects.
  const [usage, projects] = await Promise.all([request('GET /usage'), listProjects()])
  // Written after the spread, so this list replaces a `projects` field in the usage answer.
  return { ...usage, projects } // with names in the person's language
}
