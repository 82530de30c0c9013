/*
 * Draws the form for who may enter the world and hands the changes to the game. The gate is read
 * from the manifest, and the modes table decides which fields go with it. A mode or provider is
 * sent at its press, while typed texts wait in the hud until Save gate. Class codes have their own
 * buttons, which call the game directly.
 */
import type { AccessGate } from '../../world/model.ts'
import { gateFromTexts, gateOf, gateWithMode } from '../access-gate-form.ts'
import { Button, Field, Fields, Row, ring, Section, Tile } from '../blocks.tsx'
import { copyText } from '../copy-text.ts'
import type { Hud } from '../hud-model.ts'

/**
 * asksProvider brings up the providers and the channel field, hasHandles the list of handles, and
 * either one the save button. Classroom has both; open and invite_only have neither, so one press
 * completes them.
 */
const modes: readonly { mode: AccessGate['mode']; label: string; asksProvider?: true; hasHandles?: true }[] = [
  { mode: 'open', label: 'Open' },
  { mode: 'invite_only', label: 'Invite' },
  { mode: 'allowlist', label: 'Allowlist', hasHandles: true },
  { mode: 'community_role', label: 'Community', asksProvider: true },
  { mode: 'classroom_roster', label: 'Classroom', asksProvider: true, hasHandles: true },
]
/**
 * The const assertion keeps each provider a literal type; widened to string, it would no longer
 * fit AccessGate.
 */
const providers = [
  { provider: 'twitch', label: 'Twitch' },
  { provider: 'youtube', label: 'YouTube' },
  { provider: 'patreon', label: 'Patreon' },
  { provider: 'google_classroom', label: 'Classroom' },
] as const

/** Which people the world takes in. */
export const AccessGateSection = ({ hud }: { hud: Hud }) => {
  const gate = gateOf(hud.game.world.manifest)
  // A mode that the table lacks gives neither flag, so only the mode buttons remain.
  const { asksProvider, hasHandles } = modes.find(({ mode }) => mode === gate.mode) ?? {}
  // The gate may have changed since this was drawn.
  const change = (next: (gate: AccessGate) => AccessGate) =>
    hud.act(({ game }) => game.setAccessGate(next(gateOf(game.state.world.manifest))))
  // The fields show the gate's own values through instead, while hud.texts stays as it is. Saving
  // with empty texts therefore keeps those values, as gateFromTexts falls back on the gate.
  return (
    <Section title="Access gate">
      <Fields>
        {modes.map(({ mode, label }) => (
          <Button
            key={mode}
            label={label}
            pressed={mode === gate.mode}
            onPress={() => change((gate) => gateWithMode(gate, mode))}
          />
        ))}
      </Fields>
      {asksProvider && (
        <>
          <Fields>
            {providers.map(({ provider, label }) => (
              <Button
                key={provider}
                label={label}
                pressed={provider === gate.provider}
                onPress={() => change((gate) => ({ ...gate, provider }))}
              />
            ))}
          </Fields>
          <Fields>
            <Field hud={hud} field="gateTarget" label="Channel or course" instead={gate.channelOrCourseId} />
            {gate.mode === 'community_role' && (
              <Field hud={hud} field="gateTier" label="Required tier" placeholder="Tier" instead={gate.requiredTier} />
            )}
          </Fields>
        </>
      )}
      {hasHandles && (
        <Field
          hud={hud}
          field="gateHandles"
          label="Allowed handles"
          placeholder="Handles"
          instead={gate.allowedHandles.join(', ')}
        />
      )}
      {(asksProvider || hasHandles) && (
        <Button label="Save gate" onPress={() => change((gate) => gateFromTexts(gate, hud.texts))} />
      )}
      {gate.mode === 'classroom_roster' && <ClassCode hud={hud} code={gate.classCode} />}
    </Section>
  )
}

/**
 * Without a code there is only the button for a new one; with a code, the row to copy it and the
 * button to end the class come as well.
 */
const ClassCode = ({ hud, code }: { hud: Hud; code?: string }) => (
  <Fields>
    {code && (
      <Row ring={ring.ok('Active')} label={code}>
        <Tile label="Copy code" icon="copy" onPress={() => hud.act(({ game }) => copyText(game, code, 'code'))} />
      </Row>
    )}
    <Button label="New code" onPress={() => hud.act(({ game }) => game.rotateClassJoinCode())} />
    {code && <Button label="End class" onPress={() => hud.act(({ game }) => game.endClassroomSession())} />}
  </Fields>
)
