/*
 * Brings together the world's mod pack, its custom content, the audio switches and the link to a
 * stream's chat. The sections keep no state of their own: they read the game's state and the typed
 * texts, and send each press through hud.act. Trigger buttons and the test message go out by the
 * same path, as chat from one made-up viewer, so triggers can be tried without a live stream.
 */
import { resolveModPack } from '../../world/content-pack.ts'
import { StreamTrigger } from '../../world/model.ts'
import { AdvancedFields, Button, Drawer, Empty, Field, Fields, Row, Section, Tile } from '../blocks.tsx'
import type { Hud } from '../hud-model.ts'
import { CustomContentSection } from './custom-content.tsx'

const SHOWN_MESSAGES = 12
const TEST_VIEWER = 'MarsViewer99'

/** How the world plays, sounds, and listens to a stream's viewers. */
export const ModsDrawer = ({ hud }: { hud: Hud }) => {
  const { contentPack, world } = hud.game
  const { modPackId, customModPacks } = world.manifest
  // The manifest holds just an id. Its name and description are looked up with both the content
  // pack and the world's own packs at hand, since the id may be of a custom pack.
  const { name, description } = resolveModPack(modPackId, contentPack, customModPacks)
  return (
    <Drawer hud={hud} title="Mods">
      <Row label={name} hint={description}>
        <Button label="Switch mod" onPress={() => hud.act(({ game }) => game.toggleModPack())} />
      </Row>
      <CustomContentSection hud={hud} />
      <AudioSection hud={hud} />
      <StreamSection hud={hud} />
    </Drawer>
  )
}

const AudioSection = ({ hud }: { hud: Hud }) => {
  // Labels and icons follow these two values, not the press. A tile changes only when the game's
  // next state says that the music or the safe mode has changed.
  const { musicPlaying, streamerSafeMode } = hud.game
  return (
    <Section title="Audio">
      <Fields>
        <Tile
          label={musicPlaying ? 'Stop music' : 'Play music'}
          icon={musicPlaying ? 'stop' : 'play'}
          onPress={() => hud.act(({ game }) => game.toggleMusic())}
        />
        <Tile
          label="Safe audio"
          icon="shield"
          hint="Blocks unverified mod audio"
          toggle
          active={streamerSafeMode}
          onPress={() => hud.act(({ game }) => game.toggleStreamerSafeMode())}
        />
      </Fields>
    </Section>
  )
}

const StreamSection = ({ hud }: { hud: Hud }) => {
  // Messages are cut from the end of the list, so the latest ones stay in view in their own order:
  // of 15 messages, the 4th to the 15th are shown.
  const { streamChat, manifest } = hud.game.world
  const { twitchChannel, chat } = hud.texts
  // Sends the text as chat from TEST_VIEWER. The trigger buttons pass their own literal as the
  // text, and there is one for each literal in StreamTrigger, so a trigger added there gets its
  // button without a change here.
  const say = (text: string) => hud.act(({ game }) => game.sendDemoStreamChat(TEST_VIEWER, text))
  return (
    <>
      <Section title="Stream">
        <Fields>
          <Field hud={hud} field="twitchChannel" label="Twitch channel" />
          <Button label="Link" onPress={() => hud.act(({ game }) => game.connectTwitch(twitchChannel))} />
        </Fields>
        <Fields>
          {StreamTrigger.literals.map((trigger) => (
            <Button key={trigger} label={trigger} onPress={() => say(trigger)} />
          ))}
          <Tile
            label={manifest.triggersPaused ? 'Resume triggers' : 'Pause triggers'}
            icon={manifest.triggersPaused ? 'play' : 'stop'}
            toggle
            active={manifest.triggersPaused}
            onPress={() => hud.act(({ game }) => game.toggleTriggersPaused())}
          />
        </Fields>
        {streamChat.length === 0 ? (
          <Empty text="No chat" />
        ) : (
          <div class="ww-feed">
            {streamChat.slice(-SHOWN_MESSAGES).map(({ id, sender, text }) => (
              <div key={id} class="ww-text">
                <span class="ww-muted">{sender}</span> {text}
              </div>
            ))}
          </div>
        )}
      </Section>
      <AdvancedFields hud={hud}>
        <Field hud={hud} field="chat" label="Test chat message" placeholder="!drop" />
        <Tile
          label="Send test message"
          icon="send"
          onPress={() => {
            say(chat)
            // Empties the field for the next message. chat holds the value of this render, so
            // clearing the field leaves the text already passed to say as it was.
            hud.type('chat', '')
          }}
        />
        <Button label="Test mod audio" onPress={() => hud.act(({ game }) => game.testUnverifiedModAudio())} />
      </AdvancedFields>
    </>
  )
}
