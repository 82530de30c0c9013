/*
 * Gathers all that decides who gets into the world: the invite or the ways to start sharing, the
 * members and their roles, the gate, the lock, the hours and family permissions. Whether the
 * player manages the world is worked out once and handed down. The gate and the protection tools
 * are left out for others, while the hours section decides for itself what they see. Presses go to
 * the game, and the drawer redraws from the state that comes back.
 */
import {
  AdvancedFields,
  Button,
  Drawer,
  Field,
  Fields,
  List,
  ReadOnlyField,
  Row,
  ring,
  Section,
  Tile,
} from '../blocks.tsx'
import { shareLink } from '../copy-text.ts'
import type { Hud } from '../hud-model.ts'
import { isManager } from '../who-plays.ts'
import { AccessGateSection } from './access-gate.tsx'
import { BanTile } from './ban-tile.tsx'
import { FamilySection } from './family.tsx'
import { OpenHoursSection } from './open-hours.tsx'

/** Who may come in, and what they may do. */
export const ShareDrawer = ({ hud }: { hud: Hud }) => {
  // Here game is the state to be shown. Inside the act handlers the same name means the
  // controller, which shadows it and has the calls to make.
  const { game } = hud
  // Only 'locked' turns the button into Unlock; an open world and one with hours both offer Lock.
  const { accessState } = game.world.manifest
  const manages = isManager(game)
  return (
    <Drawer hud={hud} title="Share">
      {game.mode === 'online' ? (
        <Invite hud={hud} />
      ) : (
        <Fields>
          <Button
            label="Share world"
            hint="Friends join with one link"
            onPress={() => hud.act(({ game }) => game.shareWorldToCloud())}
          />
          <Button label="Host LAN" onPress={() => hud.act(({ game }) => game.hostWorldOnLan())} />
        </Fields>
      )}
      <Members hud={hud} manages={manages} />
      {manages && <AccessGateSection hud={hud} />}
      {manages && (
        <Section title="Protect">
          <Fields>
            <Field hud={hud} field="claimLabel" label="Zone name" />
            <Button
              label="Protect zone"
              hint="Protects nearby area"
              onPress={() => hud.act(({ game }) => game.createProtectedClaimAroundMe(hud.texts.claimLabel))}
            />
            <Button
              label={accessState === 'locked' ? 'Unlock world' : 'Lock world'}
              hint={accessState === 'locked' ? 'Allows guests' : 'Owners only'}
              onPress={() => hud.act(({ game }) => game.toggleWorldLock())}
            />
          </Fields>
        </Section>
      )}
      <OpenHoursSection hud={hud} manages={manages} />
      <FamilySection hud={hud} />
    </Drawer>
  )
}

const Invite = ({ hud }: { hud: Hud }) => {
  // The link may not be there yet, and the default keeps the field and the copy button supplied
  // with a string. Moving to the cloud is offered only in a LAN session.
  const { inviteUrl = '', inviteQrSvg, isLanSession } = hud.game
  // The QR code arrives as SVG markup and is shown through a data URL. It has to be encoded,
  // because a raw '#', as in a colour, would cut the URL short.
  return (
    <>
      <Fields>
        {inviteQrSvg && (
          <div class="ww-qr">
            <img
              alt="Invite QR code"
              width="168"
              height="168"
              src={`data:image/svg+xml;utf8,${encodeURIComponent(inviteQrSvg)}`}
            />
          </div>
        )}
        <ReadOnlyField label="Invite link" value={inviteUrl} />
        <Tile label="Copy link" icon="copy" onPress={() => hud.act(({ game }) => shareLink(game, inviteUrl))} />
      </Fields>
      <AdvancedFields hud={hud}>
        {isLanSession && (
          <Button label="Move to cloud" onPress={() => hud.act(({ game }) => game.promoteLanToCloud())} />
        )}
        <Tile
          label="Download world"
          icon="download"
          onPress={() => hud.act(({ game }) => game.downloadCurrentWorldZip())}
        />
        <Button label="Test reconnect" onPress={() => hud.act(({ game }) => game.simulateDropAndRejoin())} />
      </AdvancedFields>
    </>
  )
}

const Members = ({ hud, manages }: { hud: Hud; manages: boolean }) => {
  // Members and players are two maps with the same actor ids as keys. The list runs over the
  // members, so somebody who is away still has a row and can be promoted or banned.
  const { members, players, manifest } = hud.game.world
  return (
    <Section title="Members">
      <List>
        {[...members.values()].map(({ actorId, displayName, role }) => {
          const player = players.get(actorId)
          // Connected is asked first, then the reconnect hold. A member without a player fails
          // both and falls through to 'Offline'.
          const presence = player?.connected
            ? ring.ok('Online')
            : player?.inReconnectHold
              ? ring.working('Reconnecting')
              : ring.idle('Offline')
          // Nobody can change the owner from here. A co-owner can still be banned by a manager but
          // has no promote tile, having that role already.
          const canChange = manages && actorId !== manifest.ownerActorId
          return (
            <Row key={actorId} ring={presence} label={displayName} detail={role.replaceAll('_', ' ')}>
              {canChange && role !== 'co_owner' && (
                <Tile
                  label="Make co-owner"
                  icon="user-plus"
                  onPress={() => hud.act(({ game }) => game.setMemberRole(actorId, 'co_owner'))}
                />
              )}
              {canChange && <BanTile hud={hud} actorId={actorId} actorName={displayName} label="Ban and undo" />}
            </Row>
          )
        })}
      </List>
    </Section>
  )
}
