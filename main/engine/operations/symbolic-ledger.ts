import { Effect } from 'effect'
import { resolveSessionsRoot } from '../../memory/terminal-mirrors.ts'
import { readSymbolicLedger, symbolicLedgerPath, type TavikSymbolicStateLedger } from '../../tavik/core/ledger.ts'
import { renderSymbolicStateLedger } from '../../tavik/core/render-ledger.ts'
import type { EngineHostContext } from '../context.ts'
import { findConversationSession, isSomebodyElses, resolveConversationForSession } from '../sessions.ts'
import { startEngine } from '../start.ts'

/** What Agent Tavik knows of a conversation's task. All is null without a session. */
export type TavikLedgerSnapshot = {
  readonly sessionId: string | null
  readonly conversationId: string | null
  readonly ledgerPath: string | null
  readonly ledger: TavikSymbolicStateLedger | null
  /** As the model reads it. */
  readonly epochLedgerXml: string | null
}

/** By the id of a conversation or of its session; by default of what the window shows. */
export const readLedgerOf = Effect.fnUntraced(function* (ctx: EngineHostContext, id = '') {
  const name = id.trim()
  const sessionId = name ? yield* findSession(ctx, name) : ctx.activeSessionId
  if (!sessionId) {
    const unknown = { sessionId: null, ledgerPath: null, ledger: null, epochLedgerXml: null }
    return { ...unknown, conversationId: name || null } satisfies TavikLedgerSnapshot
  }
  const ledgerPath = symbolicLedgerPath(resolveSessionsRoot(ctx.paths.sessions), sessionId)
  const ledger = yield* Effect.promise(() => readSymbolicLedger(ledgerPath))
  return {
    sessionId,
    ledgerPath,
    ledger,
    conversationId: resolveConversationForSession(ctx, sessionId) || name || null,
    epochLedgerXml: ledger && renderSymbolicStateLedger(ledger),
  } satisfies TavikLedgerSnapshot
})

/** Also one from an earlier run of the program. */
const findSession = Effect.fnUntraced(function* (ctx: EngineHostContext, name: string) {
  if (ctx.sessions.get(name)?.managed) return name
  const engine = yield* startEngine(ctx)
  return (yield* isSomebodyElses(ctx, engine, name)) ? null : yield* findConversationSession(ctx, engine, name)
})
