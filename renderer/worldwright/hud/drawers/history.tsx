/*
 * Shows what was done in the world or to one piece, lets managers ban whoever did it, and lists
 * the backups to go back to. The choice of target is kept in the game's state, not here: pressing
 * a filter asks for other entries, which arrive with the next state. The manager check is made
 * once in the drawer and handed on to the backups.
 */
import type { WorldBackup } from '../../files/backups.ts'
import { Button, Drawer, Empty, Fields, List, Row, ring, Section } from '../blocks.tsx'
import { formatRelativeAge, inWords } from '../formats.ts'
import type { Hud } from '../hud-model.ts'
import { isManager } from '../who-plays.ts'
import { BanTile } from './ban-tile.tsx'

const SHOWN_ENTRIES = 25
const SHOWN_BACKUPS = 10

/** What has happened here, and how to go back. */
export const HistoryDrawer = ({ hud }: { hud: Hud }) => {
  // Without an inspectedTargetId the entries are for the whole world. The targeted piece can
  // differ from the inspected one: with 'p1' inspected and 'p2' targeted, neither button looks
  // pressed.
  const { inspectEntries, inspectedTargetId, targetedPieceId, world } = hud.game
  const manages = isManager(hud.game)
  // A ban is offered to managers on entries not yet undone, and never on those of the world's
  // owner or of an actor whose id starts with 'stream:'.
  return (
    <Drawer hud={hud} title="History">
      <Fields>
        <Button
          label="Whole world"
          pressed={!inspectedTargetId}
          onPress={() => hud.act(({ game }) => game.inspectTarget(''))}
        />
        {targetedPieceId && (
          <Button
            label="This piece"
            pressed={inspectedTargetId === targetedPieceId}
            onPress={() => hud.act(({ game }) => game.inspectTarget(targetedPieceId))}
          />
        )}
      </Fields>
      {inspectEntries.length === 0 && <Empty text="No history" />}
      <List>
        {inspectEntries.slice(0, SHOWN_ENTRIES).map(({ seq, undone, summary, actorId, actorName }) => (
          <Row key={seq} ring={undone ? ring.warn('Undone') : ring.settled('Done')} label={inWords(summary)} wraps>
            {manages && !undone && actorId !== world.manifest.ownerActorId && !actorId.startsWith('stream:') && (
              <BanTile hud={hud} actorId={actorId} actorName={actorName} label={`Ban ${actorName} and undo`} />
            )}
          </Row>
        ))}
      </List>
      <BackupsSection hud={hud} manages={manages} />
    </Drawer>
  )
}

/**
 * Typed as a full Record, so a reason added to WorldBackup won't compile until it has a label. The
 * ring goes by the prefix instead: 'pre_migration' reads 'Migration' beside a 'Safety' ring, while
 * 'daily' gets the plain 'Backup' one.
 */
const reasonLabels: Record<WorldBackup['reason'], string> = {
  auto: 'Auto',
  hourly: 'Hourly',
  daily: 'Daily',
  pre_migration: 'Migration',
  pre_restore: 'Safety',
  manual: 'Manual',
  offline_sync: 'Sync',
}

const BackupsSection = ({ hud, manages }: { hud: Hud; manages: boolean }) => {
  // Saving is open to anyone outside online mode, but Restore and Clone need a manager in every
  // mode. Those two share one call and differ only in its last argument, true for a clone. A
  // manual backup of revision 12 made 90 minutes ago reads 'Manual · 1h ago' with 'r12', as ages
  // are rounded down.
  const { worldBackups, storagePersisted, mode } = hud.game
  return (
    <Section title="Backups">
      <Row
        ring={storagePersisted ? ring.ok('Protected') : ring.idle('Standard')}
        label={storagePersisted ? 'Protected storage' : 'Local storage'}
      >
        {(manages || mode !== 'online') && (
          <Button label="Save backup" onPress={() => hud.act(({ game }) => game.createManualBackup())} />
        )}
      </Row>
      {worldBackups.length === 0 && <Empty text="No backups" />}
      <List>
        {worldBackups.slice(0, SHOWN_BACKUPS).map(({ backupId, reason, createdAtMs, worldRev, pieceCount }) => (
          <Row
            key={backupId}
            ring={reason.startsWith('pre_') ? ring.warn('Safety') : ring.settled('Backup')}
            label={`${reasonLabels[reason]} · ${formatRelativeAge(createdAtMs, hud.nowMs)}`}
            detail={`r${worldRev}`}
            hint={`Rev ${worldRev}, ${pieceCount} pieces`}
          >
            {manages && (
              <>
                <Button label="Restore" onPress={() => hud.act(({ game }) => game.restoreBackup(backupId, false))} />
                <Button label="Clone" onPress={() => hud.act(({ game }) => game.restoreBackup(backupId, true))} />
              </>
            )}
          </Row>
        ))}
      </List>
    </Section>
  )
}
