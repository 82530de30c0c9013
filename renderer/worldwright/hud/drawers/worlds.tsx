/*
 * Offers every way into a world: a new one, one from a starter template, an invite, a LAN world or
 * a saved one. Names, seed and invite are typed into the hud's texts and read when a button or
 * Enter is pressed. All routes end in a call on the game, apart from the import, which goes
 * through the desk because the player must choose a file first.
 */
import { AdvancedFields, Button, Drawer, Empty, Field, Fields, List, Row, Section, Tile } from '../blocks.tsx'
import { dayOf } from '../formats.ts'
import type { Hud } from '../hud-model.ts'

const SHOWN_OF_LAN = 6

/** Worlds to begin, to go on with and to join. */
export const WorldsDrawer = ({ hud }: { hud: Hud }) => {
  // LAN worlds are cut to the first SHOWN_OF_LAN in the order the game gives them. Joining one
  // passes the whole entry, whereas a saved world is opened by its id.
  const { contentPack, lanWorlds, localWorlds } = hud.game
  const { worldName, seed, invite } = hud.texts
  // Shared by Enter in the name field, the New world button and the notice for an empty saved
  // list, so all three use the typed name and seed. Starters don't: they pass their own name and
  // seed along with the template's id.
  const create = () => hud.act(({ game }) => game.createOfflineWorld(worldName, seed))
  // Blank input stops at the &&, so neither Enter nor the button asks the game for anything.
  // Otherwise the spaces around it are dropped: ' abc ' joins 'abc'.
  const join = () => invite.trim() && hud.act(({ game }) => game.joinLanOrInvite(invite.trim()))
  return (
    <Drawer hud={hud} title="Worlds">
      <Fields>
        <Field hud={hud} field="worldName" label="World name" onEnter={create} />
        <Button label="New world" onPress={create} />
      </Fields>
      <AdvancedFields hud={hud}>
        <Field
          hud={hud}
          field="seed"
          label="Seed"
          placeholder={contentPack.defaultSeed}
          hint="The same seed makes the same terrain"
        />
        <Tile
          label="Download world"
          icon="download"
          onPress={() => hud.act(({ game }) => game.downloadCurrentWorldZip())}
        />
        <Tile label="Import world" icon="upload" onPress={() => hud.act(({ importWorld }) => importWorld())} />
      </AdvancedFields>
      <Section title="Starters">
        <List>
          {contentPack.starterTemplates.map(({ id, name, description, seed }) => (
            <Row key={id} label={name} hint={description}>
              <Tile
                label={`Use ${name}`}
                icon="plus"
                onPress={() => hud.act(({ game }) => game.createOfflineWorld(name, seed, id))}
              />
            </Row>
          ))}
        </List>
      </Section>
      <Section title="Join">
        <Fields>
          <Field hud={hud} field="invite" label="Invite or LAN IP" onEnter={join} />
          <Button label="Join" onPress={join} />
        </Fields>
      </Section>
      <Section title="LAN">
        <Fields>
          <Tile label="Refresh" icon="refresh" onPress={() => hud.act(({ game }) => game.refreshLanWorlds())} />
        </Fields>
        {lanWorlds.length === 0 && <Empty text="No LAN worlds" />}
        <List>
          {lanWorlds.slice(0, SHOWN_OF_LAN).map((world) => (
            <Row key={world.worldId} label={world.worldName} detail={String(world.playerCount)}>
              <Button label="Join" onPress={() => hud.act(({ game }) => game.joinLanWorld(world))} />
            </Row>
          ))}
        </List>
      </Section>
      <Section title="Saved">
        {localWorlds.length === 0 && <Empty text="No worlds" add={{ label: 'New world', onPress: create }} />}
        <List>
          {newestFirst(localWorlds).map(({ worldId, updatedAtMs, snapshot }) => (
            <Row key={worldId} label={snapshot.manifest.name} detail={dayOf(updatedAtMs)}>
              <Button label="Open" onPress={() => hud.act(({ game }) => game.openLocalWorld(worldId))} />
            </Row>
          ))}
        </List>
      </Section>
    </Drawer>
  )
}

/**
 * The list belongs to the game's state, so it is sorted as a copy; sorting in place would reorder
 * it for every other reader. Worlds updated at 100, 300 and 200 come out as 300, 200, 100.
 */
const newestFirst = (worlds: Hud['game']['localWorlds']) => worlds.toSorted((a, b) => b.updatedAtMs - a.updatedAtMs)
