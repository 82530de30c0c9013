/*
 * Builds the state that one engine host works with and delivers the host's events. Fields that
 * outlive one host come in through `inheritance`, and `beginning` supplies them when nothing is
 * handed over; the rest start empty. An event given to `ctx.emit` first updates the open requests
 * of its session and then goes to `onEvent`, followed by the listeners.
 */
import { Semaphore } from 'effect'
import { wasCutOff } from '#platform/engine/index.ts'
import { noUsage } from '#shared/contracts/turn-stats.ts'
import { defaultCloudModelId } from '#shared/models/cloud-models.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { workingFolder } from '../base/files/resolve-directory.ts'
import { makeHarnessDiagnostics } from '../harness/harness-diagnostics.ts'
import type { EngineHostEvent } from '../host/ipc/host-event.ts'
import type { EngineHostContext, Inheritance } from './context.ts'
import type { VantrelEngineOptions } from './options.ts'
import { resolveEnginePaths } from './paths.ts'
import { sessionOf } from './sessions.ts'

export function createEngineHostContext(
  options: VantrelEngineOptions,
  routeEvent: EngineHostContext['routeEvent'],
  inheritance = beginning(options),
): EngineHostContext {
  // Taken once: a later change of `ctx.selectedModel` leaves `lastRequestedModel` and
  // `usage.model` at this value.
  const model = inheritance.selectedModel
  let cutOff: boolean | undefined
  const ctx: EngineHostContext = {
    ...inheritance,
    options,
    paths: resolveEnginePaths(options),
    emit: (event) => emit(ctx, event),
    routeEvent,
    closing: new AbortController(),
    engine: null,
    engineScope: null,
    boot: null,
    // Worked out at the first call and then kept. A `false` is kept too, since `??=` replaces
    // nothing but null and undefined.
    wasCutOff: () => (cutOff ??= wasCutOff(ctx.paths.database)),
    allListed: Promise.resolve(),
    isRefilling: false,
    background: new Set(),
    sessionLock: Semaphore.makeUnsafe(1),
    prewarms: { lastAt: new Map(), running: new Map(), local: null },
    lastRequestedModel: model,
    requireAuth: options.requireAuth ?? true,
    authHeader: options.initialAuthHeader?.trim() || null,
    pinnedContext: '',
    activeConversationId: '',
    activeSessionId: null,
    conversations: new Map(),
    sessions: new Map(),
    subagents: new Map(),
    jobs: new Map(),
    shells: new Map(),
    usage: { sessionId: '', model, ...noUsage },
    recentTools: [],
    nextTicket: 1,
    harnessDiagnostics: makeHarnessDiagnostics(),
    localTelemetry: null,
  }
  // A host that inherits `isOver` starts with its signal already aborted.
  if (ctx.isOver) ctx.closing.abort()
  return ctx
}

const beginning = (options: VantrelEngineOptions): Inheritance => ({
  listeners: new Set(),
  externalSubagentAdapters: [...(options.externalSubagentAdapters ?? [])],
  cwd: workingFolder(options.cwd),
  selectedModel: options.enforceAgentTavikOnly ? AGENT_TAVIK_MODEL_OPTION_ID : defaultCloudModelId,
  timezone: '',
  filesAreFree: Promise.resolve(),
  whyLeft: 'Interrupted by a restart.',
  isOver: false,
})

/** One failing listener doesn't keep the others from hearing. */
function emit(ctx: EngineHostContext, event: EngineHostEvent): void {
  // Comes before the listeners, so one that reacts at once already finds the request open, or
  // closed.
  noteRequest(ctx, event)
  // The spread makes a copy, so a listener added during the call first hears the next event, and
  // one may remove itself.
  for (const listener of [ctx.options.onEvent, ...ctx.listeners]) {
    try {
      listener?.(event)
    } catch (error) {
      logNonFatalError('engine', error, event.kind)
    }
  }
}

/** Whatever asks the person is closed by an event of its own, also when its turn is interrupted. */
function noteRequest(ctx: EngineHostContext, event: EngineHostEvent): void {
  switch (event.kind) {
    case 'permission_asked':
    case 'question_asked':
      sessionOf(ctx, event.sessionId).openRequests.add(event.id)
      break
    case 'permission_replied':
    case 'question_resolved':
      sessionOf(ctx, event.sessionId).openRequests.delete(event.id)
  }
}
