/*
 * Lists the assets, mod packs and scripts named in the world's manifest, and offers the forms to
 * add more. What shows depends on two facts worked out once per render: whether the world is
 * online and whether the player manages it. Uploads needs both; the typed values it sends live in
 * hud.texts, so they survive a redraw of the section.
 */
import { Button, Empty, Field, Fields, List, Row, ring, Section } from '../blocks.tsx'
import { formatByteSize } from '../formats.ts'
import type { Hud } from '../hud-model.ts'
import { isManager } from '../who-plays.ts'

/** Models, packs and scripts that people have brought into this world. */
export const CustomContentSection = ({ hud }: { hud: Hud }) => {
  const { mode, world } = hud.game
  // The three lists may be absent from a manifest; the defaults let the maps below run over
  // nothing instead of failing.
  const { customAssets = [], customModPacks = [], modScripts = [], modPackId } = world.manifest
  // Running a script takes an online world and an enabled script, but no manager. Choosing a pack
  // takes a manager, but no online world.
  const isOnline = mode === 'online'
  const manages = isManager(hud.game)
  return (
    <Section title="Custom">
      <List>
        {customAssets.map(({ sha256, name, triangleCount, sizeBytes }) => (
          <Row
            key={sha256}
            ring={ring.settled('Asset')}
            label={name}
            detail={triangleCount === undefined ? formatByteSize(sizeBytes) : `${triangleCount} tri`}
          />
        ))}
        {customModPacks.map(({ id, name }) => {
          const isActive = id === modPackId
          // The detail gives way to the button. With pack 'a' active, a manager sees 'Active' on
          // 'a' and a Use button without detail on 'b'; others see 'Pack' on 'b'.
          const canUse = manages && !isActive
          return (
            <Row
              key={id}
              ring={isActive ? ring.ok('Active') : ring.idle('Pack')}
              label={name}
              detail={canUse ? undefined : isActive ? 'Active' : 'Pack'}
            >
              {canUse && <Button label="Use" onPress={() => hud.act(({ game }) => game.selectModPack(id))} />}
            </Row>
          )
        })}
        {modScripts.map(({ modId, name, apiVersion, enabled }) => (
          <Row
            key={modId}
            ring={enabled ? ring.ok('Enabled') : ring.idle('Paused')}
            label={name}
            detail={`v${apiVersion}`}
          >
            {isOnline && enabled && (
              <Button label="Run" onPress={() => hud.act(({ game }) => game.runModChatTrigger(modId))} />
            )}
          </Row>
        ))}
      </List>
      {!isOnline && <Empty text="Share world for mods" />}
      {isOnline && manages && <Uploads hud={hud} />}
    </Section>
  )
}

const Uploads = ({ hud }: { hud: Hud }) => {
  // Each typed text is a string, so the gravity has to go through Number before it is sent: '-8'
  // becomes -8, and an empty field becomes 0. The script source has a textarea of its own, which
  // must report its input through hud.type itself to keep what is typed.
  const { packName, packGravity, scriptName, scriptSource } = hud.texts
  return (
    <>
      <Button label="Upload asset" onPress={() => hud.act(({ pickModel }) => pickModel())} />
      <Fields>
        <Field hud={hud} field="packName" label="Custom pack name" placeholder="Pack name" />
        <Field hud={hud} field="packGravity" label="Gravity" placeholder="-9" kind="number" />
        <Button
          label="Add pack"
          onPress={() => hud.act(({ game }) => game.uploadCustomModPack(packName, Number(packGravity)))}
        />
      </Fields>
      <Fields>
        <Field hud={hud} field="scriptName" label="Mod script name" placeholder="Script name" />
        <Button
          label="Add script"
          onPress={() => hud.act(({ game }) => game.uploadModScript(scriptName, scriptSource))}
        />
      </Fields>
      <textarea
        class="ww-input"
        rows={4}
        spellcheck={false}
        aria-label="Mod script source"
        value={scriptSource}
        onInput={(event) => hud.type('scriptSource', event.currentTarget.value)}
      />
    </>
  )
}
