import { useEffect, useRef, useState } from 'react'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { suggestGameIdea } from '../../../client/requests/projects.ts'
import { ideaProjectType, pickLocalGameIdea } from './game-ideas.ts'

interface IdeaOptions {
  type: string
  /** Without a model, ideas come from our built-in list. */
  model: ModelRef | undefined
  readText: () => string
  onIdea: (idea: string) => void
}

/** Suggests a game idea. It is dropped when the person has typed something else by the time it arrives. */
export function useRandomIdea({ type, model, readText, onIdea }: IdeaOptions) {
  const [busyWith, setBusyWith] = useState<string>()
  const request = useRef<object>(undefined)
  if (busyWith !== undefined && busyWith !== type) setBusyWith(undefined)
  useEffect(
    () => () => {
      request.current = undefined // an idea for another type is of no use
    },
    [type],
  )

  const think = async () => {
    const own = {}
    request.current = own
    const before = readText()
    const ideaType = ideaProjectType(type)
    setBusyWith(type)
    const avoid = before.trim() || undefined
    // Any failure falls back to a built-in idea.
    const idea = model && (await suggestGameIdea({ type: ideaType, model, avoid }).catch(() => undefined))
    if (request.current !== own) return
    setBusyWith(undefined)
    if (readText() === before) onIdea(idea ?? pickLocalGameIdea(ideaType, before))
  }
  return { thinking: busyWith === type, think }
}
