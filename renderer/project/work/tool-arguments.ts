/*
 * Reads single values out of a tool call's arguments, whose shape isn't known, so each reader
 * checks the type first and falls back to undefined or an empty list.
 */
import { isRecord } from '#shared/core/record.ts'
import type { ToolCall } from '../timeline/turn-display.ts'

/** A text that a tool was called with; nothing where it is missing or blank. */
export function argumentText({ arguments: args }: ToolCall, name: string): string | undefined {
  const value = isRecord(args) ? args[name] : undefined
  return typeof value === 'string' && value.trim() ? value : undefined
}

/**
 * A blank path counts as missing, so file_path still gets its turn.
 */
export function argumentPath(item: ToolCall): string | undefined {
  return argumentText(item, 'path') ?? argumentText(item, 'file_path')
}

export function argumentQuery(item: ToolCall): string | undefined {
  return argumentText(item, 'pattern') ?? argumentText(item, 'query')
}

export function argumentList({ arguments: args }: ToolCall, name: string): unknown[] {
  // Arguments that are no record, such as a plain string, give an empty list, so callers can take
  // its length unchecked.
  const value = isRecord(args) ? args[name] : undefined
  return Array.isArray(value) ? value : []
}
