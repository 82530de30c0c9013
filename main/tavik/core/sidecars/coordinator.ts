/*
 * Records what the side judgements observed and which roles have been promoted. An observation
 * goes into a bounded list in memory and, when there is a database path, into a store as well; the
 * outcome of a session is joined to both later. The store is opened at the first need, and its
 * failures are logged without reaching the caller. Promotions are held in memory only, so a new
 * coordinator starts without them.
 */
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { evaluateSemanticFaithCheck } from './faith-check.ts'
import { buildGroundedFindingsDigest } from './findings-digest.ts'
import { goalMentionsTarget } from './goal-words.ts'
import { ObservationStore, type SidecarMode, type SidecarObservation } from './observation-store.ts'
import {
  evaluateSidecarPromotionGates,
  type PromotionCandidate,
  type PromotionResult,
  type SidecarRole,
} from './promotion.ts'
import { buildFrontierRescueBrief } from './rescue-brief.ts'
import { routeSidecarTier } from './routing.ts'
import { superviseTrajectory } from './trajectory.ts'

export interface SidecarOptions {
  readonly initialMode?: SidecarMode
  readonly maxObservations?: number
  /** Without a file the observations end with the program. */
  readonly databasePath?: () => string | undefined
}

/** Small judgements beside the main model. A role acts on its own only after it was promoted. */
export class SidecarCoordinator {
  readonly #mode: SidecarMode
  readonly #mostObservations: number
  readonly #databasePath: () => string | undefined
  readonly #promotions = new Map<SidecarRole, PromotionResult>()
  #observations: SidecarObservation[] = []
  #store: ObservationStore | undefined

  readonly routeSidecarTier = routeSidecarTier
  readonly goalMentionsTarget = goalMentionsTarget
  readonly superviseTrajectory = superviseTrajectory
  readonly buildFrontierRescueBrief = buildFrontierRescueBrief
  readonly buildGroundedFindingsDigest = buildGroundedFindingsDigest
  readonly evaluateSemanticFaithCheck = evaluateSemanticFaithCheck

  constructor({ databasePath = () => undefined, initialMode = 'shadow', maxObservations = 500 }: SidecarOptions = {}) {
    this.#mode = initialMode
    // The limit is at least 32, even if a caller asks for 10. It also caps how many observations
    // are listed from the store.
    this.#mostObservations = Math.max(32, maxObservations)
    this.#databasePath = databasePath
  }

  /**
   * Not final: the next call that needs the store opens it again.
   */
  close(): void {
    this.#store?.close()
    this.#store = undefined
  }

  getMode(): SidecarMode {
    return this.#mode
  }

  getRoleEffectiveMode(role: SidecarRole): SidecarMode {
    if (this.#mode === 'off') return 'off'
    // An initial mode of 'active' is not enough by itself: a role that wasn't promoted still gets
    // 'shadow'.
    return this.#promotions.has(role) ? 'active' : 'shadow'
  }

  getPromotedRoles(): readonly SidecarRole[] {
    return [...this.#promotions.keys()]
  }

  tryPromoteRoleToActive(candidate: PromotionCandidate): PromotionResult {
    const result = evaluateSidecarPromotionGates(candidate)
    // A candidate that fails leaves an earlier promotion of its role in place.
    if (result.promoted) this.#promotions.set(result.role, result)
    return result
  }

  recordObservation(observation: Omit<SidecarObservation, 'recordedAtMs'>): void {
    if (this.#mode === 'off') return
    const recorded = { ...observation, recordedAtMs: Date.now() }
    // The list in memory is updated before the store, so a failing store doesn't lose the
    // observation. With a limit of 500, the 501st pushes out the oldest.
    this.#observations = [...this.#observations, recorded].slice(-this.#mostObservations)
    this.#inStore((store) => store.add(recorded))
  }

  /** Gives how many observations there are of the session. */
  joinSessionOutcome(sessionId: string, outcome: string): number {
    const isOfSession = (observation: SidecarObservation) => observation.sessionId === sessionId
    this.#observations = this.#observations.map((one) => (isOfSession(one) ? { ...one, joinedOutcome: outcome } : one))
    const stored = this.#inStore((store) => store.joinOutcome(sessionId, outcome))
    // With `||`, a count of 0 in memory falls back to the store's count, as after a restart. If
    // memory holds 3 of the session and the store 10, the answer is 3.
    return this.#observations.filter(isOfSession).length || (stored ?? 0)
  }

  /** Those of this run of the program. */
  listObservations(sessionId?: string): readonly SidecarObservation[] {
    return this.#observations.filter((observation) => sessionId === undefined || observation.sessionId === sessionId)
  }

  listPersistedObservations(sessionId?: string): readonly SidecarObservation[] {
    // An empty list from the store is an answer and stands; only undefined, for no file or a
    // failure, leads to the list in memory.
    return this.#inStore((store) => store.list(this.#mostObservations, sessionId)) ?? this.listObservations(sessionId)
  }

  /** Nothing when there is no file, or when it doesn't take part: nobody depends on these. */
  #inStore<Result>(work: (store: ObservationStore) => Result): Result | undefined {
    // The path is asked for at each call, but a store that is already open is kept even if the
    // path has changed since.
    const file = this.#databasePath()?.trim()
    if (!file || file === ':memory:') return
    try {
      this.#store ??= new ObservationStore(file)
      return work(this.#store)
    } catch (error) {
      logNonFatalError('tavik', error, 'sidecar-observations')
    }
  }
}
