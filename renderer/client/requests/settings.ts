import type { OnboardingState } from '#shared/core/onboarding.ts'
import type { UsageStats } from '#shared/models/usage-stats.ts'
import { apiRequest } from '../api-request.ts'
import { json } from '../route.ts'

export interface AgentInstructions {
  custom: string
  /** Why the saved instructions can't be used. */
  problem?: string
  builtIn: { type: string; text: string }[]
}

export function getAgentInstructions(): Promise<AgentInstructions> {
  return apiRequest('/settings/agent-instructions')
}

export function saveAgentInstructions(custom: string): Promise<AgentInstructions> {
  return apiRequest('/settings/agent-instructions', json('PUT', { custom }))
}

export function getBrowserSettings(): Promise<unknown> {
  return apiRequest('/settings/browser')
}

export function saveBrowserSettings(settings: object): Promise<unknown> {
  return apiRequest('/settings/browser', json('PUT', settings))
}

export function getWebSearchSettings(): Promise<unknown> {
  return apiRequest('/settings/web-search')
}

export function saveWebSearchSettings(settings: object): Promise<unknown> {
  return apiRequest('/settings/web-search', json('PUT', settings))
}

export interface ProjectLocation {
  /** Where new projects go; absent while that is the application's own folder. */
  location?: string
  storage: string
}

export function getProjectLocation(): Promise<ProjectLocation> {
  return apiRequest('/settings/project-location')
}

export function saveProjectLocation(location?: string): Promise<ProjectLocation> {
  return apiRequest('/settings/project-location', json('PUT', { location: location ?? null }))
}

/** Other agents on this computer that use the application's tools. */
export interface ExternalAgentSettings {
  enabled: boolean
  launcher?: string
  skillDirectory: string
  recent: { name: string; lastUsedAt: unknown; calls: number; [field: string]: unknown }[]
}

export function getExternalAgentSettings(): Promise<ExternalAgentSettings> {
  return apiRequest('/settings/external-agents')
}

export function saveExternalAgentSettings(settings: { enabled: boolean }): Promise<ExternalAgentSettings> {
  return apiRequest('/settings/external-agents', json('PUT', settings))
}

export interface QuestionSettings {
  /** After this time the agent takes the recommended answers itself; 0 lets it wait. */
  delaySeconds: number
  problem?: string
}

export function getQuestionSettings(): Promise<QuestionSettings> {
  return apiRequest('/settings/questions')
}

export function saveQuestionSettings(delaySeconds: number): Promise<QuestionSettings> {
  return apiRequest('/settings/questions', json('PUT', { delaySeconds }))
}

export interface NetworkSettings {
  mode: 'auto' | 'manual' | 'direct'
  /** Kept as a draft in the other modes. */
  proxyUrl: string
  noProxy: string
}

export interface NetworkRoute {
  source: 'direct' | 'manual' | 'system' | 'environment'
  httpProxy?: string
  httpsProxy?: string
  noProxy?: string
}

export interface NetworkView {
  settings: NetworkSettings
  active: NetworkRoute
  detected: NetworkRoute
  requiresRestart: boolean
  systemProxyAvailable: boolean
  problem?: string
}

export interface NetworkTestResult {
  reachable: boolean
  target: string
  route: NetworkRoute
  statusCode?: number
  elapsedMs: number
  error?: string
}

export function getNetworkSettings(): Promise<NetworkView> {
  return apiRequest('/settings/network')
}

export function setNetworkSettings(settings: NetworkSettings): Promise<NetworkView> {
  return apiRequest('/settings/network', json('PUT', settings))
}

/** Looks up the system's proxy again. */
export function detectNetworkSettings(): Promise<NetworkView> {
  return apiRequest('/settings/network/detect', { method: 'POST' })
}

export function testNetworkSettings(settings: NetworkSettings): Promise<NetworkTestResult> {
  return apiRequest('/settings/network/test', json('POST', settings))
}

export function getOnboarding(): Promise<OnboardingState> {
  return apiRequest('/settings/onboarding')
}

export function saveOnboarding(change: Partial<Omit<OnboardingState, 'version'>>): Promise<OnboardingState> {
  return apiRequest('/settings/onboarding', json('PUT', change))
}

export function getUsage(): Promise<UsageStats> {
  return apiRequest('/usage')
}
