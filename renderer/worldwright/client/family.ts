/*
 * Carries the question whether a child may join between the child's page, the server and the
 * parent's page. The child's side keeps a stream open in `session.approvals` and enters the world
 * when the approval comes. The parent's side first loads the request into the state, and the
 * decision is then sent for that request. Requests, grants and audit events are decoded by their
 * schemas before they reach the state.
 */
import { Schema } from 'effect'
import { listOf, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { askServer } from '../net/http.ts'
import { hasGameServer, pageOrigin } from '../net/own-server.ts'
import { ParentApprovalEvent, ParentGrant, type ParentGrantScope, ParentJoinRequest } from '../world/family.ts'
import { connectCloudWorld } from './connection.ts'
import type { WorldwrightSession } from './session.ts'

/** Children join with a parent's permission. Who has the parent's link decides. */

const decoderOf = <Shape extends Schema.ConstraintDecoder<unknown>>(shape: Shape) => {
  // The decoder is built once for each shape. What doesn't fit comes out as undefined instead of
  // an exception, so callers test for a value.
  const decode = Schema.decodeUnknownOption(shape)
  return (told: unknown) => {
    const decoded = decode(told)
    return decoded._tag === 'Some' ? decoded.value : undefined
  }
}
export const joinRequestOf = decoderOf(ParentJoinRequest)
const grantOf = decoderOf(ParentGrant)
const eventOf = decoderOf(ParentApprovalEvent)

/** Waits for the parent's answer, and joins when it is yes. */
export function listenForParentApproval(
  session: WorldwrightSession,
  { childActorId, requestId }: ParentJoinRequest,
): void {
  // One stream at a time: asking again replaces the former wait.
  session.approvals?.close()
  const query = new URLSearchParams({ actorId: childActorId, requestId })
  const approvals = new EventSource(`${pageOrigin()}/api/events?${query}`)
  session.approvals = approvals
  // Closing is needed because an EventSource connects again by itself whenever the server ends the
  // stream.
  const stop = () => {
    approvals.close()
    session.approvals = undefined
  }
  // Only events that the server names 'parent_approval' arrive here; unnamed ones would go to
  // `onmessage`.
  approvals.addEventListener('parent_approval', ({ data }: MessageEvent<unknown>) => {
    const told = parseRecord(String(data))
    const worldId = textOf(told?.worldId)
    // An approval without a world to go to is passed over, and so is any status other than these
    // two. The stream then stays open.
    if (told?.status === 'approved' && worldId) {
      stop()
      session.playCue('unlock_chime')
      session.notify('Parent approved. Joining now.')
      session.patch({ waitingParentRequest: undefined, pendingInvite: undefined })
      forgetInviteAddress()
      connectCloudWorld(session, worldId)
    } else if (told?.status === 'denied') {
      stop()
      // Unlike after an approval, `pendingInvite` and the page's address stay as they are.
      session.patch({ waitingParentRequest: undefined })
      session.notify('Parent declined', 'error')
    }
  })
}

/** The page's address doesn't lead to the invite any more, or a reload would begin with it again. */
export const forgetInviteAddress = () => history.replaceState(null, '', '/')

/** The parent's side: what a child asks for. */
export async function loadParentApprovalPage(session: WorldwrightSession, requestId: string): Promise<void> {
  try {
    const { ok, body } = await askServer(`/api/parent/requests/${encodeURIComponent(requestId)}`, { timeoutMs: 6000 })
    // A refusal by the server and a request that can't be decoded end in the same notice. The
    // `catch` is for when the asking itself fails.
    const parentReviewRequest = ok ? joinRequestOf(body?.request) : undefined
    if (parentReviewRequest) session.patch({ parentReviewRequest })
    else session.notify('Approval link expired or not found', 'error')
  } catch {
    session.notify('Unable to load parent approval request', 'error')
  }
}

export async function submitParentDecision(
  session: WorldwrightSession,
  decision: 'approved' | 'denied',
  scope: ParentGrantScope = 'one_time_world',
): Promise<void> {
  // Held from before the waiting, so the closing text names the child that the parent decided
  // about.
  const asked = session.state.parentReviewRequest
  if (!asked) return
  const unable = 'Unable to submit parent decision'
  const json = { requestId: asked.requestId, decision, scope }
  try {
    const { ok, body } = await askServer('/api/parent/approve', { json, timeoutMs: 8000 })
    const parentReviewRequest = joinRequestOf(body?.request)
    // The body's own `ok` counts before the HTTP status, which decides only if the body has none.
    // Even then, the answer must contain a readable request.
    if (!(body?.ok ?? ok) || !parentReviewRequest) return session.notify(textOf(body?.error) ?? unable, 'error')
    const { childName } = asked
    const done = { approved: `Approved. ${childName} can join now.`, denied: `Declined ${childName}'s request.` }
    // Undefined if the reply has no readable grant, and the patch then clears a grant shown
    // earlier.
    const parentReviewGrant = grantOf(body?.grant)
    session.patch({ parentReviewRequest, parentReviewGrant, parentReviewDone: done[decision] })
  } catch {
    session.notify(unable, 'error')
  }
}

export async function revokeParentGrant(session: WorldwrightSession, grantId: string): Promise<void> {
  // A failed call becomes undefined, so it takes the same way out as a refusal.
  const reply = await askServer('/api/parent/revoke', { json: { grantId }, timeoutMs: 8000 }).catch(() => undefined)
  if (!reply?.ok) return session.notify('Access could not be revoked', 'error')
  const grant = session.state.parentReviewGrant
  // The grant on the screen is changed only if it is the one revoked. Its time comes from this
  // page's clock, not from the reply.
  if (grant?.grantId === grantId) {
    session.patch({ parentReviewGrant: { ...grant, revokedAtMs: Date.now() }, parentReviewDone: 'Access revoked.' })
  }
  session.notify('Access revoked', 'warn')
  // Asks without a child's id, so a list narrowed to one child before is replaced by the
  // unfiltered one.
  await refreshFamilyPermissions(session)
}

/** What was allowed, and what came of it. The former lists stay when the server can't be asked. */
export async function refreshFamilyPermissions(session: WorldwrightSession, childActorId?: string): Promise<void> {
  if (!hasGameServer()) return
  const query = childActorId ? `?childActorId=${encodeURIComponent(childActorId)}` : ''
  const reply = await askServer(`/api/parent/audit${query}`, { timeoutMs: 4000 }).catch(() => undefined)
  const told = reply?.ok ? recordOf(reply.body) : undefined
  // Leaves without a notice.
  if (!told) return
  session.patch({ familyAudit: listOf(told.events, eventOf), familyGrants: listOf(told.grants, grantOf) })
}
