/*
 * Shows the voice settings: the key, the voice, the thinking level and a button to talk. On start
 * it asks where a key comes from and draws nothing until that is answered. Saving and clearing go
 * through the same question and the same answer, so one message settles each of them. A choice is
 * kept in the model, stored, and announced to a call that may be going on.
 */
import { Effect } from 'effect'
import { command, component, once, set, tagged } from '#platform/page/index.ts'
import { voiceOptions } from '#shared/contracts/voice.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { beginVoice, SteerVoice } from '../../app/model/begin-voice.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { Row } from '../../ui/controls/rows/row.tsx'
import { SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { SecretForm } from '../../ui/controls/secret-form.tsx'
import { SelectControl } from '../../ui/controls/select-control.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { AskKey, type KeyAnswer } from '../live/ask-key.ts'
import { readVoiceChoice, saveVoiceChoice, thinkingLevels, type VoiceChoice } from '../live/voice-choice.ts'

interface VoiceSectionShape {
  props: { readonly model: AppModel; readonly onMessage: (message: AppMsg) => void }
  model: {
    /**
     * Null until the first answer. 'none' is an answer too: it means that there is no key, and it
     * hides the button to talk.
     */
    readonly source: KeyAnswer['source']
    readonly choice: VoiceChoice
    /**
     * The draft in the field, not the stored key, which is never put back here.
     */
    readonly key: string
    readonly busy: boolean
    readonly error: string | null
  }
  messages: {
    Began: {}
    ToldKey: KeyAnswer
    TypedKey: { value: string }
    /** An empty one is forgotten. */
    SavedKey: { apiKey: string }
    /**
     * Just the part that changed: { voiceName: 'Kore' } leaves the thinking level as it was.
     */
    Chose: { choice: Partial<VoiceChoice> }
  }
  events: {}
}
const Msg = tagged<VoiceSectionShape['messages']>()

const SaveChoice = command<VoiceChoice>('voice/SaveChoice', (choice) => Effect.sync(() => saveVoiceChoice(choice)))

/** The assistant that one talks with: its key, its voice, and how long it thinks. */
export const VoiceSection = component<VoiceSectionShape>('VoiceSection', {
  init: () => ({ source: null, choice: readVoiceChoice(), key: '', busy: false, error: null }),
  subscriptions: () => [once('voice/FirstKey', Msg.Began())],
  update: {
    // Asked without a key, so nothing is saved: the answer only tells the source.
    Began: (model) => [model, AskKey().as(Msg.ToldKey)],
    // After an error the typed key stays in the field to be corrected, and an answer without a
    // source leaves the last known one, so the section doesn't vanish. After a success the field
    // is emptied.
    ToldKey: (model, { error, source }) =>
      set(model, { busy: false, error, source: source ?? model.source, key: error ? model.key : '' }),
    TypedKey: (model, { value }) => set(model, { key: value }),
    // Clearing comes this way as well, with an empty key. Busy lasts until ToldKey, whether that
    // brings a source or an error.
    SavedKey: (model, { apiKey }) => [set(model, { busy: true }), AskKey({ apiKey }).as(Msg.ToldKey)],
    Chose: (model, { choice }) => {
      const next = set(model.choice, choice)
      // The call takes its voice from the stored choice, not from this message, so the choice is
      // saved before the wish to change is sent. Without a call the wish has no effect and the
      // choice waits for the next one.
      return [set(model, { choice: next }), SaveChoice(next), SteerVoice({ wish: 'change' })]
    },
  },
  view: ({ model: { busy, choice, error, key, source }, props, send }) => {
    // Without a source there is no text for the state of the key, and showing it as missing would
    // be a guess.
    if (source === null) return null
    return (
      <SettingsSection
        title="Voice"
        testId="app-settings-voice"
        rows={[
          <Row
            key="key"
            size="settings"
            title="Gemini API key"
            subtitle={error ?? keyStates[source]}
            subtitleTone={error ? 'alert' : 'muted'}
            control={
              <SecretForm
                label="Gemini API key"
                size="sm"
                testId="voice-key"
                draft={key}
                isSaved={source === 'desktop_secret' || source === 'page'}
                busy={busy}
                onInput={(value) => send(Msg.TypedKey({ value }))}
                onSave={() => send(Msg.SavedKey({ apiKey: key }))}
                onClear={() => send(Msg.SavedKey({ apiKey: '' }))}
              />
            }
          />,
          <Row
            key="voice"
            size="settings"
            title="Voice"
            control={
              <SelectControl
                value={choice.voiceName}
                items={voiceOptions.map(({ name, tone, voiceName }) => ({
                  value: voiceName,
                  label: `${name} · ${tone}`,
                }))}
                ariaLabel="Voice"
                onPicked={({ value }) => send(Msg.Chose({ choice: { voiceName: value } }))}
              />
            }
          />,
          <Row
            key="thinking"
            size="settings"
            title="Thinking"
            control={
              <SelectControl
                value={choice.thinkingLevel}
                items={thinkingLevels.map((value) => ({ value, label: thinkingNames[value] }))}
                ariaLabel="Thinking"
                onPicked={({ value }) =>
                  send(Msg.Chose({ choice: { thinkingLevel: thinkingLevels.find((level) => level === value) } }))
                }
              />
            }
          />,
          source !== 'none' && (
            <Row
              key="talk"
              size="settings"
              title="Conversation"
              control={
                <Button
                  color="secondary"
                  variant="outline"
                  size="sm"
                  testId="voice-begin"
                  onClick={() => {
                    // The settings are closed first, then the wish to begin goes out. The call
                    // itself belongs to the voice component, so it doesn't depend on this section
                    // staying open.
                    props.onMessage(AppMsg.ClosedSettings())
                    beginVoice()
                  }}
                >
                  Talk
                </Button>
              }
            />
          ),
        ]}
      />
    )
  },
})

/**
 * The names shown for the thinking levels. The stored value is the key, so a label can be reworded
 * without touching saved choices.
 */
const thinkingNames = { MINIMAL: 'Least', LOW: 'Little', MEDIUM: 'Medium', HIGH: 'Much' } as const

/**
 * Typed over every source but null, so a source added to the answer without a text here fails to
 * compile. Two of them share a text, since to the person both come from the account.
 */
const keyStates: Readonly<Record<NonNullable<KeyAnswer['source']>, string>> = {
  desktop_secret: 'Saved',
  page: 'Kept until this page is closed',
  env: 'From the environment',
  engine_auth: "The engine's own",
  hosted_broker: 'From the account',
  ai_gateway: 'From the account',
  none: 'Missing',
}
