/*
 * Describes the network settings and their test, and reads and writes them and the onboarding
 * state through `apiRequest`. Bodies are turned into JSON here, and the answers are typed by the
 * declared return types, without a check at run time.
 */
import type { OnboardingState } from '#shared/core/onboarding.ts'
import { apiRequest } from './api-request.ts'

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

/**
 * Reading, saving and detecting all answer with this view, so a caller can replace the one it
 * holds without reading again.
 */
export interface NetworkView {
  settings: NetworkSettings
  active: NetworkRoute
  detected: NetworkRoute
  requiresRestart: boolean
  systemProxyAvailable: boolean
  problem?: string
}

/**
 * An unreachable target is described by a resolved result, with `reachable` false and room for an
 * `error`; `statusCode` may be absent.
 */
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
  return apiRequest('/settings/network', { method: 'PUT', body: JSON.stringify(settings) })
}

/** Looks up the system's proxy again. */
export function detectNetworkSettings(): Promise<NetworkView> {
  return apiRequest('/settings/network/detect', { method: 'POST' })
}

export function testNetworkSettings(settings: NetworkSettings): Promise<NetworkTestResult> {
  return apiRequest('/settings/network/test', { method: 'POST', body: JSON.stringify(settings) })
}

export function getOnboarding(): Promise<OnboardingState> {
  return apiRequest('/settings/onboarding')
}

/**
 * A caller passes only the fields that change. The type leaves out `version`, though the answer
 * includes it.
 */
export function saveOnboarding(change: Partial<Omit<OnboardingState, 'version'>>): Promise<OnboardingState> {
  return apiRequest('/settings/onboarding', { method: 'PUT', body: JSON.stringify(change) })
}
