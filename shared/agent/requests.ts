// What the agent asks the person during a turn: questions and approvals.

/** How coding agents mark the option that they recommend, in its label. */
export const RECOMMENDED_MARK = /\((?:recommended|推荐)\)|（推荐）/i

export interface QuestionOption {
  value: string
  label: string
  description?: string
  recommended?: boolean
}

export interface Question {
  id: string
  prompt: string
  options: QuestionOption[]
  allowOther: boolean
  multiSelect?: boolean
}

export interface QuestionnaireRequest {
  /** `allowOther` holds unless it is set false. */
  questions: (Omit<Question, 'allowOther'> & { allowOther?: boolean })[]
  /** False when the agent continues without waiting for the answer. */
  blocking?: boolean
}

export interface QuestionnaireAnswer {
  questionId: string
  value: string
  label: string
  custom: boolean
  /** Multi-select questions only. */
  values?: string[]
}

export interface QuestionnaireReply {
  cancelled: boolean
  answers: QuestionnaireAnswer[]
  autoAnswered?: boolean
}

export interface ApprovalRequest {
  kind: 'command' | 'file' | 'tool' | 'other'
  tool: string
  title?: string
  reason?: string
  command?: string
  path?: string
  paths?: { path: string; access: 'read' | 'write' }[]
  input?: string
  network?: boolean
  pluginAccess?: { plugin: string; label: string }
  /** An item of an asset library that would come into the project. */
  libraryAdd?: { name: string; source: string; author?: string; license?: string; url?: string }
  /** Present when the request can be allowed for good. */
  always?: { scope: 'saved' | 'session'; rules: string[] }
}

export type ApprovalDecision = 'allow' | 'allow-always' | 'deny'
