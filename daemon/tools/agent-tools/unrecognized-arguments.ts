/*
 * Compares a tool call's argument names with the tool's schema and wraps tools so that names
 * without a match are reported in the result or in the error.
 */
import { isRecord } from '#shared/core/record.ts'
import type { ToolDefinition, ToolResult } from '../tool-definition.ts'

/** Arguments that a tool doesn't have, as far as its schema tells. */
export function unrecognizedArguments(parameters: object, input: unknown): string[] {
  const { type, properties, additionalProperties } = parameters as Record<string, unknown>
  // A schema that allows further properties can't tell a misspelling, so nothing is reported.
  // Otherwise, with `query` as the only property, an input of `query` and `limit` gives ['limit'].
  const isOpen = additionalProperties !== undefined && additionalProperties !== false
  if (type !== 'object' || !isRecord(properties) || isOpen || !isRecord(input)) return []
  return Object.keys(input).filter((name) => !Object.hasOwn(properties, name))
}

/** Lets a misspelled argument pass, and tells the agent of it in the result. */
export function reportUnrecognizedArguments(tools: ToolDefinition[]): ToolDefinition[] {
  return tools.map((tool) => ({
    ...tool,
    async execute(...call) {
      const names = unrecognizedArguments(tool.parameters, call[1])
      if (names.length === 0) return tool.execute(...call)
      const note = `Unrecognized arguments had no effect: ${names.join(', ')}. Check this tool's parameter names.`
      try {
        return withNote(await tool.execute(...call), note, names)
      } catch (error) {
        // An abort keeps its identity, so callers can still recognize it by name.
        if (!(error instanceof Error) || error.name === 'AbortError') throw error
        throw new Error(`${error.message}\n${note}`, { cause: error }) // a `DOMException`'s message is read-only
      }
    },
  }))
}

function withNote(result: ToolResult, note: string, unknownFields: string[]): ToolResult {
  const { content, details } = result
  // Missing details become `{ unknownFields }`. Details that aren't a record stay untouched, and
  // then only the text note tells.
  const canTell = details === undefined || details === null || isRecord(details)
  return {
    ...result,
    content: [...content, { type: 'text', text: note }],
    details: canTell ? { ...details, unknownFields } : details,
  }
}
