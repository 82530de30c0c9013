import type { EngineEvent, ShellInfo } from '#platform/engine/index.ts'
import type { HarnessPluginContext } from '../context.ts'
import { noteCheck } from '../core/checking-commands.ts'
import { type HarnessSessionState, resetTurnStepState } from '../core/harness-session.ts'
import { isIncompleteStreamError } from '../stream/stream-failure.ts'
import { turnMemory } from './turn-memory.ts'

/** The program ends a request this way when the person says something meanwhile. */
const steered = 'steer_preempted_idle_sample'

/** Counts every turn anew, also those that begin by themselves. One that was steered goes on. */
export function followTurns(harness: HarnessPluginContext, { data, type }: EngineEvent): void {
  if (type === 'session.execution.failed') {
    const { error, sessionID } = data
    turnMemory.of(sessionID).isSteered = error.message.includes(steered)
    if (isIncompleteStreamError(error)) harness.sessionState(sessionID).checkStoredTruncationNextContext = true
  }
  if (type === 'session.reverted') {
    if (data.files) forgetFiles(harness.sessionState(data.sessionID))
    if (!data.keepsWords) forgetWords(harness, data.sessionID)
  }
  if (type === 'experimental.job.updated') {
    const { id, sessionID, status } = data.info
    const { jobs } = turnMemory.of(sessionID)
    if (status !== 'running') jobs.delete(id)
    else if (!jobs.has(id)) jobs.set(id, harness.sessionState(sessionID).editEpoch)
  }
  if (type === 'shell.exited') noteBackgroundCheck(harness, data.info)
  if (type !== 'session.execution.started') return
  const { sessionID } = data
  const memory = turnMemory.of(sessionID)
  const goesOn = memory.isSteered
  memory.isSteered = false
  if (goesOn) return
  memory.isUnderWay = false
  memory.answers = 0
  // A prompt that begins it is heard of next.
  memory.ownTurns += 1
  memory.isToldOfSubgoals = false
  const state = harness.sessionState(sessionID)
  resetTurnStepState(state)
  Object.assign(state, {
    turnAcknowledgedQuietly: false,
    faithRetries: 0,
    sidecarSemanticFaithRetries: 0,
    pmBacktracks: 0,
  } satisfies Partial<typeof state>)
  harness.setRepeatBumpLevel(sessionID, 0)
}

/** Those that the agent waits for are noted at the end of their call. */
function noteBackgroundCheck(
  { sessionState }: HarnessPluginContext,
  { command, exit = 1, id, pipe, sessionID, status }: ShellInfo,
): void {
  const editEpoch = turnMemory.of(sessionID).jobs.get(id)
  if (editEpoch === undefined || status !== 'exited') return
  noteCheck(sessionState(sessionID), command, { exit, ...(pipe && { pipe }) }, editEpoch)
}

/** As after a restart: the next request teaches what still holds of what the person has said. */
function forgetWords({ sessionState }: HarnessPluginContext, sessionID: string): void {
  turnMemory.of(sessionID).learned.clear()
  Object.assign(sessionState(sessionID), {
    originalUserGoal: '',
    latestUserTurnText: '',
    userSecurityConstraints: [],
    isGoalModeTurn: false,
    goalModeStatus: 'inactive',
  } satisfies Partial<HarnessSessionState>)
}

/** They are again as they were before a prompt, so what was read, changed and checked since says nothing of them. */
function forgetFiles(state: HarnessSessionState): void {
  state.editEpoch++
  state.trackedFiles.clear()
  state.lastKnownAt = null
  state.trackedCmds = []
  state.editedAbsPaths.clear()
  state.viewedAbsPaths.clear()
  state.lastEditedPath = ''
}
