/*
 * Starts PostHog and wraps it in the `AnalyticsClient` methods that the consent logic drives.
 * Captured events go through `before_send`, where `prepare` can change or drop them.
 */
import { posthog } from 'posthog-js'
import packageInfo from '../../../package.json' with { type: 'json' }
import type { AnalyticsClient, PrepareEvent } from './analytics.ts'

// Loaded only with the person's consent. It fetches no code of its own.

export function configureAnalytics(key: string, endpoint: string, prepare: PrepareEvent): AnalyticsClient {
  posthog.init(key, {
    api_host: endpoint,
    autocapture: true,
    capture_pageview: 'history_change',
    capture_pageleave: true,
    disable_session_recording: true,
    person_profiles: 'identified_only',
    capture_exceptions: false,
    disable_external_dependency_loading: true,
    disable_surveys: true,
    advanced_disable_flags: true,
    // Null drops the event. `prepare` edits it in place and answers only yes or no, so the same
    // object is returned, with the version added after the editing.
    before_send(event) {
      if (!event || !prepare(event)) return null
      event.properties.app_version = packageInfo.version
      return event
    },
  })
  return {
    isOptedOut: () => posthog.has_opted_out_capturing(),
    optIn: () => posthog.opt_in_capturing({ captureEventName: false }),
    optOut: () => posthog.opt_out_capturing(),
    distinctId: () => posthog.get_distinct_id(),
    // Asks PostHog's own state, so no second flag here can drift from it.
    isIdentified: () => posthog.get_property('$user_state') === 'identified',
    identify: (userId) => posthog.identify(userId),
    reset: () => posthog.reset(),
  }
}
