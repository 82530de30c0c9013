import type { Location } from './common.ts'
import type { JobInfo, PermissionReply, QuestionField, ResultPart, ShellInfo, Tokens } from './records.ts'

interface InSession {
  readonly sessionID: string
}
interface InMessage extends InSession {
  readonly messageID: string
}
interface OfCall extends InMessage {
  /** The call id, unique in the engine. */
  readonly id: string
  readonly name: string
}
export interface EngineEventData {
  /** First event of every subscription. */
  'server.connected': {}
  'session.created': InSession & {
    parentID?: string
    title: string
    agent: string
    directory: string
    location: Location
  }
  'session.renamed': InSession & { title: string }
  'session.moved': InSession & { directory: string }
  /**
   * The message and all later ones are gone; with `keepsWords` only what they did to files. Those in `skippedFiles` were
   * left as the agent had changed them. With `putBack` the turns are there again.
   */
  'session.reverted': InMessage & {
    files: boolean
    keepsWords?: true
    skippedFiles: readonly string[]
    /** They stay until `revert.unclear` takes them back, too. */
    unclearFiles: readonly string[]
    putBack?: true
  }
  /** Idle to running. */
  'session.execution.started': InSession
  /** Running to idle: exactly one of succeeded, interrupted and failed. */
  'session.execution.succeeded': InSession
  'session.execution.interrupted': InSession
  'session.execution.failed': InSession & { error: { message: string; status?: number } }
  /** A prompt has joined the transcript. What the model says from now on, it says knowing it. */
  'session.prompt.taken': InMessage
  /** The model is asked. `again`: its last attempt failed, and what it said then is superseded. */
  'session.answer.started': InMessage & { again: boolean }
  'session.text.delta': InMessage & { delta: string }
  'session.reasoning.delta': InMessage & { delta: string }
  /** The answer ends before the model was done: it has reached its token limit, or the provider has stepped in. */
  'session.answer.cut': InMessage & { reason: 'length' | 'content_filter' }
  /** The model began a call. */
  'session.tool.input.started': OfCall
  /** A piece of its arguments. */
  'session.tool.input.delta': OfCall & { delta: string }
  /** Arguments complete, before any hook. */
  'session.tool.called': OfCall & { input: Readonly<Record<string, unknown>> }
  /** From `subagent`: the child's `sessionID`. From `shell`: `output`, the last lines of what it has printed so far. */
  'session.tool.progress': OfCall & { progress: Readonly<Record<string, unknown>> }
  'session.tool.success': OfCall & { content: readonly ResultPart[]; metadata: Readonly<Record<string, unknown>> }
  'session.tool.failed': OfCall & {
    error: { message: string }
    content: readonly ResultPart[]
    metadata: Readonly<Record<string, unknown>>
  }
  /** US dollars. */
  'session.usage.recorded': InMessage & { tokens: Tokens; cost: number }
  'permission.asked': InSession & {
    id: string
    action: string
    resources: readonly string[]
    message: string
    /** Why the user is asked, in sentences. */
    reasons: readonly string[]
    /** What "always" would allow. Nothing: it would be no more than "once", and the user is asked each time. */
    always: readonly string[]
    /** The call's arguments, when action and resources don't tell what it would do. */
    input?: Readonly<Record<string, unknown>>
    /** What would change in files. */
    diff?: string
    /** The model's call that waits for the answer. */
    callID?: string
  }
  /** Also "reject" when the call was interrupted. */
  'permission.replied': InSession & { requestID: string; reply: PermissionReply }
  'form.created': { form: { id: string; sessionID: string; title: string; fields: readonly QuestionField[] } }
  'form.replied': InSession & { id: string }
  /** Also when the call was interrupted. */
  'form.cancelled': InSession & { id: string }
  'shell.created': { info: ShellInfo }
  'shell.exited': { info: ShellInfo }
  /** Record and output file are gone. */
  'shell.deleted': { id: string }
  'experimental.job.updated': { info: JobInfo }
}
export type EngineEvent = {
  readonly [T in keyof EngineEventData]: { readonly type: T; readonly data: EngineEventData[T] }
}[keyof EngineEventData]
