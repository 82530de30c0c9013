/*
 * Draws the contents of the chest that the game has marked as active, with buttons to take, add,
 * lock and look up its history. Nothing is changed here: each press asks the game through hud.act,
 * and the new contents come back with its next state.
 */
import { Button, Drawer, Empty, Fields, List, Row, ring, Section, Tile } from '../blocks.tsx'
import type { Hud } from '../hud-model.ts'
import { isManager } from '../who-plays.ts'

/**
 * The goods the drawer offers to put in. Both id and name go to chestPut, so the name here is also
 * what the game receives.
 */
const toAdd = [
  { itemId: 'battery_cell', name: 'Battery Cell' },
  { itemId: 'power_core', name: 'Power Core' },
  { itemId: 'solar_shard', name: 'Solar Shard' },
]

/** What the open chest holds. */
export const ChestDrawer = ({ hud }: { hud: Hud }) => {
  const { world, activeChestId = '', identity } = hud.game
  const chest = world.chests.get(activeChestId)
  // An id that matches nothing in world.chests ends here, so all that follows can count on a
  // chest.
  if (!chest) {
    return (
      <Drawer hud={hud} title="Chest">
        <Empty text="No chest" />
      </Drawer>
    )
  }
  // The lock tile sends the state it wants, not a request to flip: on a locked chest it asks for
  // false. Two quick presses before the next state arrives therefore ask for the same thing.
  const { pieceId, label, ownerActorId, ownerName, locked, items } = chest
  return (
    <Drawer hud={hud} title="Chest">
      <Row ring={locked ? ring.warn('Locked') : ring.ok('Open')} label={label} detail={locked ? ownerName : 'Open'}>
        {(ownerActorId === identity.actorId || isManager(hud.game)) && (
          <Tile
            label={locked ? 'Unlock chest' : 'Lock chest'}
            icon="lock"
            toggle
            active={locked}
            onPress={() => hud.act(({ game }) => game.chestToggleLock(pieceId, !locked))}
          />
        )}
        <Tile label="History" icon="clock" onPress={() => hud.act(({ game }) => game.inspectTarget(pieceId))} />
      </Row>
      <Section title="Items">
        {items.length === 0 && <Empty text="No items" />}
        <List>
          {items.map(({ itemId, name, qty }) => (
            <Row key={itemId} label={name} detail={String(qty)}>
              <Button label="Take" onPress={() => hud.act(({ game }) => game.chestTake(pieceId, itemId))} />
            </Row>
          ))}
        </List>
      </Section>
      <Section title="Add">
        <Fields>
          {toAdd.map(({ itemId, name }) => (
            <Button
              key={itemId}
              label={name}
              onPress={() => hud.act(({ game }) => game.chestPut(pieceId, itemId, name))}
            />
          ))}
        </Fields>
      </Section>
    </Drawer>
  )
}
