/*
 * Draws the dialogs for a parent's decision, a guest's joining, a disconnection and a clash of
 * offline edits. They keep nothing themselves: what they ask about comes from the game's state,
 * what is typed or chosen comes from the screen's model, choices go back through hud.choose and
 * decisions through hud.act. What the game then puts into its state decides what is drawn next,
 * such as the outcome in place of the approval buttons.
 */
import { StatusRing } from '../../ui/primitives/status-ring.tsx'
import type { ParentGrantScope } from '../world/family.ts'
import { Button, Empty, Field, Fields, Modal, ReadOnlyField, ring, Tile } from './blocks.tsx'
import { shareLink } from './copy-text.ts'
import type { Hud } from './hud-model.ts'

/** Questions that have to be answered before the game goes on. */

const scopes: readonly { scope: ParentGrantScope; label: string; hint: string }[] = [
  { scope: 'one_time_world', label: 'Once', hint: 'Allow this world once' },
  { scope: 'standing_world', label: 'This world', hint: 'Always allow this world' },
  { scope: 'standing_host', label: 'This host', hint: 'Always allow this host' },
]

/** A parent's page: may the child play? */
export const ParentApprovalModal = ({ hud }: { hud: Hud }) => {
  // Once parentReviewDone has a text, it takes the place of the scopes and of both answers, so the
  // parent can't decide twice from this page. Without a request nothing is drawn.
  const { parentReviewRequest: request, parentReviewGrant: grant, parentReviewDone: done } = hud.game
  if (!request) return null
  const { childName, worldName, hostName } = request
  // The scope goes along with a refusal too, as both buttons share this call.
  const decide = (decision: 'approved' | 'denied') =>
    hud.act(({ game }) => game.submitParentDecision(decision, hud.parentScope))
  // Only a grant that hasn't been revoked can be revoked. Without any grant, as the optional chain
  // gives undefined as well, active is simply the missing grant; with a revokedAtMs of 5 it is
  // undefined. In both cases the Revoke button is left out and the ring warns.
  const active = grant?.revokedAtMs === undefined ? grant : undefined
  return (
    <Modal title={`Allow ${childName}?`}>
      <p class="ww-text">{`${childName} wants to join ${worldName}.`}</p>
      {hostName && <p class="ww-muted">{`Hosted by ${hostName}`}</p>}
      {done ? (
        <>
          <Empty text={done} ring={active ? ring.ok() : ring.warn()} />
          {active && (
            <Button
              label="Revoke"
              hint="Remove access immediately"
              onPress={() => hud.act(({ game }) => game.revokeParentGrant(active.grantId))}
            />
          )}
        </>
      ) : (
        <>
          <Fields label="Approval scope">
            {scopes.map(({ scope, label, hint }) => (
              <Button
                key={scope}
                label={label}
                hint={hint}
                pressed={scope === hud.parentScope}
                onPress={() => hud.choose({ parentScope: scope })}
              />
            ))}
          </Fields>
          <Fields>
            <Button label="Allow" primary onPress={() => decide('approved')} />
            <Button label="Decline" onPress={() => decide('denied')} />
          </Fields>
        </>
      )}
    </Modal>
  )
}

/** Somebody has come with an invite. */
export const JoinModal = ({ hud }: { hud: Hud }) => {
  const { pendingInvite: invite, waitingParentRequest: waiting } = hud.game
  if (!invite) return null
  const { guestName, parentContact, classCode } = hud.texts
  // Serves the Join button, and Enter in the name and class code fields. A parent contact that was
  // typed before the child switch went back off stays in the model, and is passed along next to
  // isChild.
  const join = () => hud.act(({ game }) => game.submitGuestJoin(guestName, hud.isChild, parentContact, classCode))
  return (
    <Modal
      title={`Join ${invite.name}`}
      ring={waiting && ring.warn('Waiting')}
      onClose={() => hud.act(({ game }) => game.leaveInvite())}
    >
      <p class="ww-muted">{invite.ownerName}</p>
      {waiting ? (
        <>
          <p class="ww-text">Ask a parent to open this link.</p>
          <Fields>
            <ReadOnlyField label="Parent link" value={waiting.parentApprovalUrl} />
            <Tile
              icon="copy"
              label="Copy link"
              onPress={() => hud.act(({ game }) => shareLink(game, waiting.parentApprovalUrl))}
            />
            {/^https?:\/\//i.test(waiting.parentApprovalUrl) && (
              <a class="ww-btn" href={waiting.parentApprovalUrl} target="_blank" rel="noopener noreferrer">
                Open link
              </a>
            )}
          </Fields>
        </>
      ) : (
        <>
          <Field hud={hud} field="guestName" label="Your name" onEnter={join} />
          <Field hud={hud} field="classCode" label="Class code" onEnter={join} />
          <button
            type="button"
            class="ww-btn"
            role="switch"
            aria-checked={hud.isChild}
            title="A parent approves first"
            onClick={() => hud.choose({ isChild: !hud.isChild })}
          >
            <StatusRing state={hud.isChild ? 'active' : 'idle'} decorative />
            Child account
          </button>
          {hud.isChild && (
            <Field hud={hud} field="parentContact" label="Parent contact" placeholder="Parent email or phone" />
          )}
          <Button label="Join" primary onPress={join} />
        </>
      )}
    </Modal>
  )
}

/** The server has shown the player out. */
export const KickedModal = ({ hud, reason }: { hud: Hud; reason: string }) => (
  <Modal title="Disconnected" ring={ring.alert()}>
    <p class="ww-text">{reason}</p>
    <Button label="Play offline" primary onPress={() => hud.act(({ game }) => game.dismissKicked())} />
  </Modal>
)

/** What was built while the server was out of reach doesn't fit what others have done there since. */
export const ConflictModal = ({ hud }: { hud: Hud }) => {
  // The empty lists let the dialog be drawn without a conflict, as 0 of 0 edits. Several edits
  // often fail for the same reason, so the list shows each reason once, in the order of first
  // appearance, and four at the most: 7 conflicts with 5 different reasons give 4 lines. As
  // reasons also serve as keys, they have to be unique by then.
  const { conflicts = [], commands = [] } = hud.game.outageConflict ?? {}
  // Both answers end here; the game, not this dialog, settles what becomes of the edits.
  const resolve = (choice: 'use_server' | 'fork_copy') => hud.act(({ game }) => game.resolveOutageConflict(choice))
  return (
    <Modal title="The world has changed" ring={ring.warn()}>
      <p class="ww-text">
        {`${conflicts.length} of ${commands.length} offline edits no longer fit what others have built.`}
      </p>
      <ul class="ww-reasons">
        {[...new Set(conflicts.map(({ reason }) => reason))].slice(0, 4).map((reason) => (
          <li key={reason}>{reason}</li>
        ))}
      </ul>
      <Fields>
        <Button
          label="Keep server"
          hint="Edits that no longer fit are dropped"
          primary
          onPress={() => resolve('use_server')}
        />
        <Button label="Fork copy" hint="A world of your own, with your edits" onPress={() => resolve('fork_copy')} />
      </Fields>
    </Modal>
  )
}
