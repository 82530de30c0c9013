import { isElsewhere } from '../calls/call-scene.ts'
import type { HarnessPluginContext } from '../context.ts'
import { claimsIn } from './claims.ts'
import { findLocalWork } from './local-work.ts'
import { checkReceiptGrounding } from './receipt-grounding.ts'

/** More names would be too long for a command. */
const mostFiles = 200

/**
 * Holds the last words of a turn against what is so. One that has done nothing may speak of earlier work, unless somebody
 * waits to hear how it went.
 */
export async function findFalseClaim(
  harness: HarnessPluginContext,
  sessionID: string,
  reply: string,
): Promise<string | undefined> {
  const state = harness.sessionState(sessionID)
  const { committedSeq, cwd, editEpoch, lastCheck, receipts, trackedFiles, turnStepCount } = state
  const editedSince = (seq: number) => [...trackedFiles.values()].filter(({ editedSeq }) => editedSeq > seq)
  const isAsked = state.isAutonomousWakeupTurn || asksToRun(state.latestUserTurnText)
  const hasChanged = Boolean(receipts.gitCommit || receipts.gitPush) || editedSince(receipts.seq).length > 0
  const { committed, pushed, testsPass } = claimsIn(reply)
  const claims = {
    // Who has neither changed nor checked anything explains somebody else's tests.
    testsPass: testsPass && (isAsked || (turnStepCount > 0 && (editEpoch > 0 || lastCheck !== null))),
    committed: committed && (isAsked || hasChanged),
    pushed: pushed && (isAsked || hasChanged),
  }
  const cloudSandbox = process.env.VX_CLOUD_SANDBOX === '1'
  const isAboutGit = claims.committed || claims.pushed || (cloudSandbox && receipts.gitCommit === 'passed')
  const isHere = !isElsewhere(harness, sessionID) && !harness.host.getSessionContainer(sessionID)
  // What a commit has left out of earlier turns was left out on purpose, but a file of its own turn may be forgotten.
  const mine = editedSince(receipts.gitCommit === 'passed' ? receipts.seq : committedSeq)
  const paths = mine.slice(-mostFiles).map(({ relPath }) => relPath)
  const local = isAboutGit && isHere ? await findLocalWork(cwd, paths) : undefined
  return checkReceiptGrounding(reply, { claims, receipts, lastCheck, editEpoch, local, cloudSandbox })
}

/** A longer prompt says what it wants at its beginning. */
const readOfPrompt = 2000
const question = /^(?:what|why|who|where|which|when|how|was|were|is|are|am|did|do|does|has|have|had)\b/
const running =
  /(?<!\b(?:the|a|an|this|that|your|my|our|each|last) )\b(?:re-?run|run|test|check|verify|build|commit|push|publish)\b/

/** Whether the person wants something done whose outcome the agent then has to know. */
export const asksToRun = (prompt: string): boolean =>
  prompt
    .slice(0, readOfPrompt)
    .toLowerCase()
    .split(/(?<=[.!?;])\s+|\n+/)
    .some((sentence) => !question.test(sentence.trim()) && running.test(sentence))
