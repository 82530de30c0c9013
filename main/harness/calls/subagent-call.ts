import { Effect } from 'effect'
import type { ToolCallEvent, ToolHooks } from '#platform/engine/index.ts'
import { EXTERNAL_AGENTS } from '#shared/contracts/external-agents.ts'
import { numberOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { HarnessPluginContext } from '../context.ts'
import { appendToolResultText } from '../core/tool-results.ts'
import { bindSubagent, subagentBinding } from '../session/subagents.ts'
import { prepareIsolatedWorkerWorktree, type Worktree } from '../session/worktrees.ts'
import type { CallFacts } from './call-facts.ts'
import type { CallScene } from './call-scene.ts'

/** Undefined for a subagent that begins without its parent's conversation. */
function forkWish({ fork, forkTurns }: ToolCallEvent['input']): { readonly forkTurns?: number } | undefined {
  const turns = numberOf(forkTurns) ?? 0
  if (turns > 0) return { forkTurns: Math.max(1, Math.floor(turns)) }
  return fork === true ? {} : undefined
}

/** A subagent that knows its parent's conversation must not hand it on again. */
export function forkRefusal({ harness, state }: CallScene, event: ToolCallEvent): string | undefined {
  if (event.tool !== 'subagent' || !state.isForkChild || !forkWish(event.input)) return
  harness.diag.recursiveForkBlocks += 1
  return 'Refused: recursive context fork from an already-forked child subagent is prohibited (<fork_child_lineage/> guard).'
}

/** Other agents and copies of a project are on this computer, where their work would change what is open here. */
export function handOnRefusal({ isRemote }: CallScene, { input, tool }: ToolCallEvent): string | undefined {
  if (!isRemote) return
  if (tool === 'delegate_agent' || tool.startsWith(`${EXTERNAL_AGENTS}_`)) {
    return "Other coding agents can't reach the computer where this session works. Do it yourself, or with `subagent`."
  }
  if (tool === 'subagent' && wantsWorktree(input)) {
    return 'Refused: there are no worktrees on the computer where this session works. Leave out `worktree`, and let one subagent at a time change files.'
  }
}

/** A subagent that goes on works where it has worked so far. */
const wantsWorktree = ({ agent, sessionID, worktree }: ToolCallEvent['input']) =>
  textOf(agent)?.trim().toLowerCase() === 'worker' &&
  trimmedTextOf(sessionID) === undefined &&
  (worktree === true || trimmedTextOf(worktree) !== undefined)

/** Takes out of the call what the engine's own tool doesn't know, and keeps it for the end of the call. */
export const prepareSubagent = Effect.fnUntraced(function* (
  { facts, harness, sessionId, state }: CallScene,
  event: ToolCallEvent,
) {
  const { fork, forkTurns, inheritParentModel, worktree: wish, ...input } = event.input
  const wanted = forkWish(event.input)
  const explicitModelOverride = inheritParentModel === true || trimmedTextOf(input.model) !== undefined
  const agent = (textOf(input.agent) ?? '').trim().toLowerCase()
  if (wanted) harness.diag.forkSubagentSpawns += 1

  const known = trimmedTextOf(input.sessionID)
  if (known) {
    if (explicitModelOverride) subagentBinding.of(known).explicitModel = true
    event.input = input
    return
  }

  const worktree = wantsWorktree(event.input)
    ? yield* prepareIsolatedWorkerWorktree(harness, sessionId, wish)
    : undefined
  if (worktree) harness.diag.worktreeWorkerSpawns += 1
  event.input = worktree ? { ...input, prompt: `${worktreeNotice(worktree)}\n\n${textOf(input.prompt) ?? ''}` } : input
  const parentForkSnapshot = wanted ? (state.lastSentParentForkSnapshot ?? undefined) : undefined
  facts.spawn = {
    parentSessionID: sessionId,
    agent,
    explicitModelOverride,
    worktree,
    parentForkSnapshot,
    forkRequested: wanted !== undefined,
    ...wanted,
  }
})

const worktreeNotice = ({ parentCwd, worktreeCwd }: Worktree) => `<worktree_notice>
Isolated worker worktree root: ${worktreeCwd}
Parent workspace root: ${parentCwd}
Translate any parent absolute path "${parentCwd}/<rel>" to "${worktreeCwd}/<rel>" and execute all reads, edits, writes, and shell commands strictly inside "${worktreeCwd}".
</worktree_notice>`

/** At the end of the call the new subagent has not begun yet, and can still be sent to its worktree. */
export const startSubagent = Effect.fnUntraced(function* (
  harness: HarnessPluginContext,
  event: ToolHooks['execute.after'],
  { spawn }: CallFacts,
) {
  const childID = trimmedTextOf(event.result?.metadata?.sessionID)
  if (!spawn || !event.result || !childID) return
  bindSubagent(harness, childID, spawn)
  if (!spawn.worktree) return
  const { worktreeCwd } = spawn.worktree
  yield* harness.engine.session.move({ sessionID: childID, location: { directory: worktreeCwd } })
  const note = `It works in a worktree of its own: ${worktreeCwd}. What it changes there isn't in this folder: when it is done, look at its changes and take them over.`
  event.result = appendToolResultText(event.result, note)
})
