/*
 * Shows the permissions still in force, each with a button to revoke it, and below them a short
 * log of family events. Both lists are read from the game's state, and Refresh asks the game to
 * fetch them anew.
 */
import { Button, Empty, List, Row, ring, Section } from '../blocks.tsx'
import type { Hud } from '../hud-model.ts'

const SHOWN_GRANTS = 8
const SHOWN_EVENTS = 6
/**
 * Looked up directly by a grant's scope, so a new scope needs its label here or its row has no
 * detail.
 */
const scopeLabels = { standing_host: 'Host', standing_world: 'World', one_time_world: 'Once' }

/** What parents have allowed their children. */
export const FamilySection = ({ hud }: { hud: Hud }) => {
  const { familyGrants, familyAudit } = hud.game
  // Revoked grants are dropped before the list is cut to SHOWN_GRANTS, so they can't take a place
  // from one that still holds. The empty notice also counts only what is left.
  const active = familyGrants.filter(({ revokedAtMs }) => revokedAtMs === undefined)
  return (
    <Section title="Family">
      <Row label="">
        <Button
          label="Refresh"
          hint="Refresh family permissions"
          onPress={() => hud.act(({ game }) => game.refreshFamilyPermissions())}
        />
      </Row>
      {active.length === 0 && <Empty text="No permissions" />}
      <List>
        {active.slice(0, SHOWN_GRANTS).map(({ grantId, childActorId, scope }) => (
          <Row key={grantId} ring={ring.ok('Active')} label={childActorId} detail={scopeLabels[scope]}>
            <Button
              label="Revoke"
              hint="Revoke access immediately"
              onPress={() => hud.act(({ game }) => game.revokeParentGrant(grantId))}
            />
          </Row>
        ))}
      </List>
      <List>
        {familyAudit.slice(0, SHOWN_EVENTS).map(({ eventId, childName, action, worldName }) => (
          <Row
            key={eventId}
            ring={action === 'revoked' || action === 'denied' ? ring.warn(action) : ring.ok(action)}
            label={`${childName} · ${action}`}
            detail={worldName}
          />
        ))}
      </List>
    </Section>
  )
}
