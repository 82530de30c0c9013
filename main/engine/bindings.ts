import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { EngineHostContext } from './context.ts'
import { conversationOf, sessionOf } from './sessions.ts'

/** Where the tools of a conversation run, when that isn't simply this computer. Its subagents work in the same place. */

export interface ContainerBinding {
  readonly containerName: string
  /** The program that talks to the container service, and the service's address unless it is the usual one. */
  readonly dockerBin: string
  readonly dockerHost?: string
  /** The working folder inside; "" for `/app`. */
  readonly containerWorkdir: string
  /** The folder on this computer that mirrors it. */
  readonly hostMirrorDir: string
  /** Takes the scripts that start commands inside. */
  readonly launcherDir: string
  readonly taskSlug: string
}

/** Another computer. */
export interface RemoteExecutionBinding {
  readonly hostId: string
  readonly hostLabel: string
  readonly cwd: string
  readonly bundle: { readonly client: { readonly stepZeroProbe: (folder: string) => Promise<unknown> } }
}

/** Null ends the binding. "" is the conversation of prompts that have none. */
export function bindConversationContainer(
  ctx: EngineHostContext,
  conversationId: string,
  container: ContainerBinding | null,
): void {
  const conversation = conversationOf(ctx, conversationId.trim())
  conversation.container = container
  if (container && conversation.sessionId) sessionOf(ctx, conversation.sessionId).cwd = container.hostMirrorDir
}

export const conversationContainer = (ctx: EngineHostContext, conversationId: string): ContainerBinding | null =>
  ctx.conversations.get(conversationId)?.container ?? null

/** A conversation without a binding of its own has that of "". */
export const conversationRemoteExecution = (
  ctx: EngineHostContext,
  conversationId: string,
): RemoteExecutionBinding | null =>
  ctx.conversations.get(conversationId)?.remoteExecution ?? ctx.conversations.get('')?.remoteExecution ?? null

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
  const conversation = conversationOf(ctx, conversationId.trim() || ctx.activeConversationId)
  const here = { hostId: 'local', hostLabel: 'This Computer', cwd: ctx.cwd }
  const from = conversation.remoteExecution ?? here
  const to = binding ?? here
  conversation.remoteExecution = binding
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
