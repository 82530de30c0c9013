import { Effect } from 'effect'
import { sessionState } from '../../base/session-state.ts'
import type { HarnessPluginContext } from '../context.ts'
import type { ForkSnapshot } from '../core/harness-session.ts'
import type { Worktree } from './worktrees.ts'

/** What the call that starts a subagent asks for, beyond what the engine itself knows. */
export interface SubagentSpawn {
  readonly parentSessionID: string
  /** In lower case. */
  readonly agent: string
  /** The call named a model, or asked for that of the parent. */
  readonly explicitModelOverride: boolean
  readonly forkRequested: boolean
  /** How many turns of the parent it knows; all without it. */
  readonly forkTurns?: number
  readonly parentForkSnapshot?: ForkSnapshot
  readonly worktree?: Worktree
}

export interface SubagentBinding {
  /** Absent for sessions that a person began. */
  spawn?: SubagentSpawn
  /** The model that the call named stays, whatever faster one there is. */
  explicitModel: boolean
  /** Where subagents of this session work on their own. */
  readonly childWorktrees: string[]
}

export const subagentBinding = sessionState((): SubagentBinding => ({ explicitModel: false, childWorktrees: [] }))

/**
 * Tells a new subagent's session what its call asked for. Done at the end of that call, when the subagent has not begun:
 * the caller moves the session into the worktree then.
 */
export function bindSubagent(harness: HarnessPluginContext, childSessionID: string, spawn: SubagentSpawn): void {
  const child = subagentBinding.of(childSessionID)
  if (child.spawn) return
  child.spawn = spawn
  child.explicitModel ||= spawn.explicitModelOverride
  if (spawn.worktree) subagentBinding.of(spawn.parentSessionID).childWorktrees.push(spawn.worktree.worktreeCwd)
  if (spawn.forkRequested) harness.sessionState(childSessionID).isForkChild = true
}

/** A subagent belongs to the chat that has started it. */
export async function rootOf(engine: HarnessPluginContext['engine'], sessionID: string): Promise<string> {
  const { parentID } = await Effect.runPromise(engine.session.get({ sessionID }))
  return parentID ? rootOf(engine, parentID) : sessionID
}
