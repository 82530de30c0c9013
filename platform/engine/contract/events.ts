import type { Location } from './common.ts'
import type { JobInfo, PermissionReply, QuestionField, ResultPart, ShellInfo, Tokens } from './records.ts'

interface InSession {
  readonly sessionID: string
}
interface InMessage extends InSession {
  readonly messageID: string
}
interface OfCall extends InMessage {
  readonly id: string
  readonly name: string
} // id: the call id, unique in the engine
export interface EngineEventData {
  'server.connected': {} // first event of every subscription
  'session.created': InSession & {
    parentID?: string
    title: string
    agent: string
    directory: string
    location: Location
  }
  'session.renamed': InSession & { title: string }
  'session.moved': InSession & { directory: string }
  'session.execution.started': InSession // idle to running
  'session.execution.succeeded': InSession // running to idle, exactly one of these three
  'session.execution.interrupted': InSession
  'session.execution.failed': InSession & { error: { message: string; status?: number } }
  'session.text.delta': InMessage & { delta: string }
  'session.reasoning.delta': InMessage & { delta: string }
  'session.tool.input.started': OfCall // the model began a call
  'session.tool.called': OfCall & { input: Readonly<Record<string, unknown>> } // arguments complete, before any hook
  'session.tool.progress': OfCall & { progress: Readonly<Record<string, unknown>> } // subagent: { sessionID } of the child
  'session.tool.success': OfCall & { content: readonly ResultPart[]; metadata: Readonly<Record<string, unknown>> }
  'session.tool.failed': OfCall & {
    error: { message: string }
    content: readonly ResultPart[]
    metadata: Readonly<Record<string, unknown>>
  }
  'session.usage.recorded': InMessage & { tokens: Tokens; cost: number } // US dollars
  'permission.asked': InSession & { id: string; action: string; resources: readonly string[]; message: string }
  'permission.replied': InSession & { requestID: string; reply: PermissionReply } // also "reject" when the call was interrupted
  'form.created': { form: { id: string; sessionID: string; title: string; fields: readonly QuestionField[] } }
  'form.replied': InSession & { id: string }
  'form.cancelled': InSession & { id: string } // also when the call was interrupted
  'shell.created': { info: ShellInfo }
  'shell.exited': { id: string; exit?: number; status: ShellInfo['status'] }
  'shell.deleted': { id: string } // record and output file are gone
  'experimental.job.updated': { info: JobInfo }
}
export type EngineEvent = {
  readonly [T in keyof EngineEventData]: { readonly type: T; readonly data: EngineEventData[T] }
}[keyof EngineEventData]
