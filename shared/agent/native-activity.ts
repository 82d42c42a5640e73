import type { ApprovalRequest } from './requests.ts'

/** What an outside agent does beside the conversation's turns. */
export interface NativeActivity {
  approvals: NativeApproval[]
  tasks: NativeTask[]
}

export interface NativeApproval {
  requestId: string
  taskId: string
  title: string
  request: ApprovalRequest
}

export interface NativeTask {
  id: string
  kind: 'subagent' | 'terminal'
  title?: string
  description?: string
  output?: string
  status: 'running' | 'completed' | 'failed' | 'cancelled' | 'interrupted'
  canCancel?: boolean
  /** Someone asked it to stop. */
  stopping?: boolean
}
