/*
 * Gives the sidecars a short list of files the session has tracked, together with its goal, and
 * records how much of their digest held up as an observation. The digest's findings go no further:
 * only counts, dropped paths and the token estimate are stored.
 */
import type { HarnessPluginContext } from '../context.ts'

const observedFiles = 8

interface Occasion {
  /** Opens the summary of what they found. */
  readonly label: string
  readonly stepOrTurn: number
  /** To be kept with it. */
  readonly facts?: Readonly<Record<string, string | number>>
}

/** Lets the small models try what they would keep of the work. Nothing depends on it yet. */
export async function observeFindings(
  { diag, neighbours, sessionState }: HarnessPluginContext,
  sessionId: string,
  { facts, label, stepOrTurn }: Occasion,
): Promise<void> {
  const { sidecars } = neighbours
  if (!sidecars || sidecars.getMode() === 'off') return
  const state = sessionState(sessionId)
  // Counted before the digest is built, so an attempt that throws still counts, while absent or
  // switched-off sidecars do not.
  diag.sidecarShadowEvaluations += 1
  // Takes the first eight in the collection's own order, so later files do not reach the digest.
  const verifiedFindings = [...state.trackedFiles.values()]
    .slice(0, observedFiles)
    .map(({ relPath, edited }) => ({ path: relPath, note: edited ? 'edited' : 'viewed' }))
  const digest = await sidecars.buildGroundedFindingsDigest({
    cwd: state.cwd,
    immutableUserGoal: state.latestUserTurnText || state.originalUserGoal,
    draft: { verifiedFindings, discardedPaths: [], nextConcreteEdit: null },
  })
  const [verifiedCount, droppedPaths] = [digest.verifiedFindings.length, digest.droppedHallucinatedPaths]
  const role = 'working_set_compactor'
  sidecars.recordObservation({
    sessionId,
    role,
    stepOrTurn,
    mode: sidecars.getRoleEffectiveMode(role),
    summary: `${label}validated=${verifiedCount}, dropped=${droppedPaths.length}`,
    prediction: { ...facts, verifiedCount, droppedPaths, estimatedTokens: digest.estimatedTokens },
  })
}
