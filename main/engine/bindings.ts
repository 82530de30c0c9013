import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { EngineHostContext } from './context.ts'
import { conversationOf, sessionOf } from './sessions.ts'
import type { ContainerBinding, RemoteExecutionBinding } from './work-places.ts'

/** Where the tools of a conversation run, when that isn't simply this computer. Its subagents work in the same place. */

/** Null ends the binding, and the conversation goes back to its folder. "" is the conversation of prompts that have none. */
export function bindConversationContainer(
  ctx: EngineHostContext,
  conversationId: string,
  container: ContainerBinding | null,
): void {
  const conversation = conversationOf(ctx, conversationId.trim())
  const session = conversation.sessionId ? sessionOf(ctx, conversation.sessionId) : undefined
  if (container && !conversation.container) conversation.cwd ||= session?.cwd || ctx.cwd
  if (session && (container || conversation.container)) session.cwd = container?.hostMirrorDir ?? conversation.cwd
  conversation.container = container
}

export const conversationContainer = (ctx: EngineHostContext, conversationId: string): ContainerBinding | null =>
  ctx.conversations.get(conversationId)?.container ?? null

/** The binding of a conversation that was brought back here, so that it doesn't follow "" elsewhere. */
const thisComputer: RemoteExecutionBinding = {
  hostId: 'local',
  hostLabel: 'This Computer',
  cwd: '',
  bundle: { client: { stepZeroProbe: async () => null } },
}

/** A conversation without a binding of its own has that of "". */
export function conversationRemoteExecution(
  ctx: EngineHostContext,
  conversationId: string,
): RemoteExecutionBinding | null {
  const { conversations } = ctx
  const binding = conversations.get(conversationId)?.remoteExecution ?? conversations.get('')?.remoteExecution ?? null
  return binding === thisComputer ? null : binding
}

export interface SwitchOptions {
  /** Look at the other computer first; the model is told what was found. */
  readonly probeOnSwitch?: boolean
  /** Tell the model at all. */
  readonly emitContextDelta?: boolean
}

/** Null brings the tools back to this computer. Gives what the look at the other one told. */
export async function bindConversationRemoteExecution(
  ctx: EngineHostContext,
  conversationId: string,
  binding: RemoteExecutionBinding | null,
  { probeOnSwitch = true, emitContextDelta = true }: SwitchOptions = {},
): Promise<unknown> {
  const id = conversationId.trim() || ctx.activeConversationId
  const conversation = conversationOf(ctx, id)
  const here = { ...thisComputer, cwd: ctx.cwd }
  const from = conversationRemoteExecution(ctx, id) ?? here
  const to = binding ?? here
  conversation.remoteExecution = binding ?? thisComputer
  if (from.hostId === to.hostId && from.cwd === to.cwd) return null

  if (conversation.sessionId) ctx.options.forgetWorkspaceFiles?.(conversation.sessionId)
  const probe = binding && probeOnSwitch ? await lookAt(binding) : null
  const note = ctx.options.describeExecutionHostChange?.({
    fromLabel: from.hostLabel,
    toLabel: to.hostLabel,
    hostId: to.hostId,
    cwd: to.cwd,
    probe,
  })
  if (note && emitContextDelta) conversation.notes.push(note)
  return probe
}

async function lookAt({ bundle, cwd }: RemoteExecutionBinding): Promise<unknown> {
  try {
    return await bundle.client.stepZeroProbe(cwd)
  } catch (error) {
    logNonFatalError('engine', error, 'probe-execution-host')
    return null
  }
}
