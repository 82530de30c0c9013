/*
 * Takes a player from an invite code to a place in the world behind it. The pending invite in the
 * session's state ties the steps together: a code that is found sets it, joining reads it, and
 * leaving or a finished join clears it. A join that the server answers ends in one of three ways:
 * the page waits for a parent, shows a refusal, or stores its ticket and connects.
 */
import { recordOf, textOf } from '#shared/json/fields.ts'
import { loadOrCreateGuestIdentity } from '../files/guest-identity.ts'
import { askServer, worldPath } from '../net/http.ts'
import { inviteLink } from '../net/lan-worlds.ts'
import { connectCloudWorld, ticketKey } from './connection.ts'
import { forgetInviteAddress, joinRequestOf, listenForParentApproval } from './family.ts'
import { inviteFields } from './qr-code.ts'
import type { WorldwrightSession } from './session.ts'

/** Asks which world a code leads to. The player then says who they are. */
export async function loadInviteCode(session: WorldwrightSession, code: string): Promise<void> {
  try {
    const { ok, body } = await askServer(`/api/invites/${encodeURIComponent(code)}`, { timeoutMs: 6000 })
    const world = ok ? recordOf(body?.world) : undefined
    const worldId = textOf(world?.worldId)
    // A refusal and an answer without a world id end alike, and an invite that was pending before
    // stays as it was.
    if (!world || !worldId) return session.notify('Invite not found', 'error')
    const [name, ownerName] = [textOf(world.name) ?? '', textOf(world.ownerName) ?? '']
    session.patch({ pendingInvite: { code, worldId, name, ownerName }, kickedReason: undefined })
  } catch {
    session.notify("Can't reach the server. You're still offline.", 'warn')
  }
}

/** Back to the player's own world. A parent who says yes later changes nothing here. */
export function leaveInvite(session: WorldwrightSession): void {
  session.approvals?.close()
  session.patch({ pendingInvite: undefined, waitingParentRequest: undefined })
  forgetInviteAddress()
}

/** Accepts the invite. A child may have to wait for a parent. */
export async function submitGuestJoin(
  session: WorldwrightSession,
  typedName: string,
  childMode: boolean,
  typedContact = '',
  typedClassCode = '',
): Promise<void> {
  const { pendingInvite: invite } = session.state
  if (!invite) return
  const identity = await loadOrCreateGuestIdentity(typedName.trim() || 'Guest')
  session.patch({ identity, childAccountMode: childMode })
  const { actorId, displayName, pubKey } = identity
  const [parentContact, classCode] = [typedContact.trim(), typedClassCode.trim()]
  // Spreading an empty string adds no keys, so a contact of "  " is trimmed to "" and the body has
  // no parentContact at all.
  const json = {
    actorId,
    displayName,
    pubKey,
    childMode,
    inviteCode: invite.code,
    ...(parentContact && { parentContact }),
    ...(classCode && { classCode }),
  }
  try {
    const { ok, status, body } = await askServer(worldPath(invite.worldId, '/join'), { json, timeoutMs: 8000 })
    const request = joinRequestOf(body?.request)
    const parentApprovalUrl = webAddress(textOf(body?.parentApprovalUrl))
    // This branch returns before the invite is cleared, so pendingInvite stays set while the
    // parent decides. It needs a request to listen for and an address to pass on.
    if (status === 202 && body?.requiresParentApproval === true && request && parentApprovalUrl) {
      session.patch({ waitingParentRequest: { request, parentApprovalUrl } })
      return listenForParentApproval(session, request)
    }
    if (!ok) return session.notify(textOf(body?.error) ?? 'Unable to join world', 'error')

    const seatTicket = textOf(body?.seatTicket)
    // Has to come before connecting, so that the ticket is there when the page greets the server.
    if (seatTicket) session.seatTickets.set(ticketKey('', invite.worldId), seatTicket)
    session.patch({ pendingInvite: undefined, waitingParentRequest: undefined })
    forgetInviteAddress()
    connectCloudWorld(session, invite.worldId)
    session.patch(inviteFields(inviteLink(invite.code)))
    session.playCue('unlock_chime')
    session.notify(`Joined ${invite.name}`)
  } catch {
    session.notify("Can't reach the server. Try again.", 'error')
  }
}

/** The player passes the link on, so it must be one that a browser opens as a page. */
const webAddress = (told = '') => (URL.canParse(told) && /^https?:$/.test(new URL(told).protocol) ? told : undefined)
