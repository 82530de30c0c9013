/*
 * Decides whether an agent's click or keystroke may go ahead, from a snapshot of the screen and
 * without side effects. The general checks run first, and the first that fails ends the matter
 * with a refusal. What passes goes to evaluateKeys, which looks at the front window, or to
 * evaluatePointer, which looks at what lies under the point. Both depend on the visible windows
 * having been sorted front to back.
 */
import type { ComputerUseProposal, ComputerUseSnapshot } from '../../host/ipc/payload-checks.ts'

export interface ComputerUseRequest {
  readonly proposal: ComputerUseProposal
  /** How the screen looks now. */
  readonly snapshot: ComputerUseSnapshot
  /** Processes that the person has allowed agents to use. */
  readonly grantedPids: ReadonlySet<number>
  /** The person can see that an agent is at work. */
  readonly sessionHaloActive: boolean
  /**
   * In milliseconds; 800 when left out, and values below 100 count as 100.
   */
  readonly minHumanIdleWindowMs?: number
}

export type ComputerUseDecision =
  | { readonly allowed: true; readonly targetPid: number; readonly hitWindowId: number }
  | { readonly allowed: false; readonly code: ComputerUseRefusal; readonly detail: string }

/**
 * Coarser than the details: an inactive halo shares ungranted_target_pid with a missing grant, and
 * a pointer without coordinates gets off_space_containment_unverifiable. The detail tells such
 * cases apart.
 */
export type ComputerUseRefusal =
  | 'secure_input_active'
  | 'user_actively_typing'
  | 'ungranted_target_pid'
  | 'off_space_containment_unverifiable'
  | 'hit_test_foreign_pid'

type ScreenWindow = ComputerUseSnapshot['windowsFrontToBack'][number]

const usualIdleWindow = 800
const shortestIdleWindow = 100

/** Whether an agent may do this on the screen now: only in a window that it was allowed, and never in a person's way. */
export function evaluateComputerUseAction(request: ComputerUseRequest): ComputerUseDecision {
  const { proposal, snapshot, grantedPids, sessionHaloActive } = request
  const { action, sessionId, targetPid } = proposal

  if (isSecretTyped(snapshot)) {
    return refuse('secure_input_active', 'macOS Secure Event Input or password prompt active.')
  }
  // A given 0 becomes 100, not 800, since ?? replaces only null and undefined. An age equal to the
  // window passes.
  const idleWindow = Math.max(shortestIdleWindow, request.minHumanIdleWindowMs ?? usualIdleWindow)
  if (snapshot.lastHumanHidAgeMs < idleWindow) {
    const age = Math.round(snapshot.lastHumanHidAgeMs)
    return refuse('user_actively_typing', `human HID input ${age} ms ago (< ${idleWindow} ms window).`)
  }
  if (!grantedPids.has(targetPid)) {
    return refuse('ungranted_target_pid', `PID ${targetPid} lacks Computer Use consent for "${sessionId}".`)
  }
  if (!sessionHaloActive) {
    return refuse('ungranted_target_pid', `sessionHalo indicator inactive for "${sessionId}".`)
  }

  const own = snapshot.windowsFrontToBack.filter(({ ownerPid }) => ownerPid === targetPid)
  if (own.length === 0) {
    return refuse('off_space_containment_unverifiable', `PID ${targetPid} has no visible window bounds.`)
  }
  if (!own.some(isVisible)) {
    return refuse('off_space_containment_unverifiable', `PID ${targetPid} windows are off-screen or on another Space.`)
  }
  // A lower zOrder is nearer the front, whatever the order in the snapshot. The check above leaves
  // at least one visible window, so visible[0] exists.
  const visible = snapshot.windowsFrontToBack.filter(isVisible).toSorted((a, b) => a.zOrder - b.zOrder)
  return action === 'key' || action === 'type'
    ? evaluateKeys(targetPid, visible[0]!)
    : evaluatePointer(proposal, visible, grantedPids)
}

/**
 * One sign is enough. The role is compared without regard to case or outer blanks, and a
 * secureInputPid of 0 counts as none.
 */
function isSecretTyped({ focusedElementRole, secureEventInputEnabled, secureInputPid }: ComputerUseSnapshot): boolean {
  const isPasswordField = focusedElementRole?.trim().toLowerCase() === 'axsecuretextfield'
  return secureEventInputEnabled || isPasswordField || (secureInputPid ?? 0) > 0
}

/** Keys go to the window in front. */
function evaluateKeys(targetPid: number, front: ScreenWindow): ComputerUseDecision {
  if (front.ownerPid === targetPid) return { allowed: true, targetPid, hitWindowId: front.windowId }
  const inFront = `frontmost is PID ${front.ownerPid} ("${front.ownerName}")`
  return refuse('hit_test_foreign_pid', `keyboard targets PID ${targetPid}; ${inFront}.`)
}

function evaluatePointer(
  { targetPid, x, y }: ComputerUseProposal,
  visible: readonly ScreenWindow[],
  grantedPids: ReadonlySet<number>,
): ComputerUseDecision {
  if (x === undefined || y === undefined) {
    return refuse('off_space_containment_unverifiable', 'pointer action requires finite (x, y) screen coordinates.')
  }
  // The filter keeps the order, so hit is the topmost window at the point. With a chat 50 wide in
  // front of an editor 100 wide, both from x 0, x 49 gives the chat with the editor behind it, and
  // x 50 the editor alone.
  const [hit, ...behind] = visible.filter(({ bounds }) => contains(bounds, x, y))
  if (!hit) return refuse('hit_test_foreign_pid', `(${x}, ${y}) is outside granted windows for PID ${targetPid}.`)
  if (hit.ownerPid === targetPid && grantedPids.has(hit.ownerPid)) {
    return { allowed: true, targetPid, hitWindowId: hit.windowId }
  }
  const owner = `"${hit.ownerName}" (PID ${hit.ownerPid})`
  if (behind.some(({ ownerPid }) => ownerPid === targetPid)) {
    // Built without refuse, which puts its colon right after "Refused"; here a tag stands between
    // them.
    const detail = `Refused (foreign_overlay_above_granted): PID ${targetPid} occluded by ${owner}.`
    return { allowed: false, code: 'hit_test_foreign_pid', detail }
  }
  return refuse('hit_test_foreign_pid', `(${x}, ${y}) hit ${owner}, not ${targetPid}.`)
}

/**
 * A window without area could not be hit by a pointer, yet it might count as the front one and
 * take or block keys.
 */
const isVisible = ({ bounds, onActiveSpace }: ScreenWindow) => onActiveSpace && bounds.width > 0 && bounds.height > 0

/** The right and the lower edge belong to the neighbour. */
const contains = (bounds: ScreenWindow['bounds'], x: number, y: number) =>
  x >= bounds.x && x < bounds.x + bounds.width && y >= bounds.y && y < bounds.y + bounds.height

const refuse = (code: ComputerUseRefusal, why: string): ComputerUseDecision => ({
  allowed: false,
  code,
  detail: `Refused: ${why}`,
})
