/*
 * Draws the voice button of the composer and the bar that tells how voice is doing, with a meter,
 * a status and buttons of its own. Everything is worked out from the props, with no state kept
 * here, and clicks leave as messages. A missing voiceState counts as "off" in the button, the bar
 * and the meter alike. showsVoiceBar tells whether there is something for the bar to say.
 */
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { type ComposerProps, Msg, type VoiceState } from '../model.ts'
import type { ComposerParts } from './parts.ts'

/** Starts and ends dictation, or ends a conversation by voice. */
export const ComposerVoiceButton = ({ props, send }: Omit<ComposerParts, 'model'>) => {
  const { voiceDictates, voiceState = 'off', voiceDuplexActive } = props
  // A duplex conversation counts as active even while the state is "off" or "error".
  const active = voiceDuplexActive || !['off', 'error'].includes(voiceState)
  // The order matters: dictation is active too and would otherwise be called voice. When inactive,
  // also after an error, the label names what a click would start.
  const label =
    voiceState === 'dictating' ? 'Stop dictation' : active ? 'Stop voice' : voiceDictates ? 'Dictate' : 'Voice'
  return (
    <Button
      color="secondary"
      variant={active ? 'soft' : 'ghost'}
      uniform
      pill
      testId="vx-composer-voice"
      attrs={{
        'aria-label': label,
        'aria-pressed': active ? 'true' : 'false',
        title: label,
        'data-state': active ? voiceState : undefined,
      }}
      onClick={() => send(Msg.ClickedVoice())}
    >
      <Icon name={voiceDictates ? 'mic' : 'audio-lines'} />
    </Button>
  )
}

/**
 * An error text is enough to show the bar, even when the state is already "off".
 */
export const showsVoiceBar = ({ voiceState = 'off', voiceError }: ComposerProps): boolean =>
  voiceState !== 'off' || Boolean(voiceError)

/** What the program hears, or why it can't. */
export const VoiceBar = ({ props, send }: Omit<ComposerParts, 'model'>) => {
  // An error goes before a note, and a note before the label of the state; empty strings fall
  // through to the next. The partial text has its own aria-live "off", so that screen readers
  // don't read it again with each word. While voice is busy there are no buttons.
  const { voiceState = 'off', voiceDuplexActive = false, voiceError, voiceNote, voicePartial = '' } = props
  return (
    <div
      class="vx-composer-row"
      role="status"
      aria-live="polite"
      data-testid="composer-voice-bar"
      data-voice-state={voiceState}
    >
      {voiceState === 'error' ? <Icon name="alert-circle" size={14} /> : <VoiceMeter props={props} />}
      <span data-testid="composer-voice-status">
        {voiceError || voiceNote || voiceStatusLabel(voiceState, voiceDuplexActive)}
      </span>
      {voicePartial.trim() && (
        <span class="vx-composer-partial" aria-live="off" data-testid="composer-voice-partial">
          “{voicePartial.trim()}”
        </span>
      )}
      {!props.voiceBusy && <VoiceControls props={props} send={send} />}
    </div>
  )
}

/**
 * After an error there is nothing to stop, so the buttons dismiss it or, if a key is needed, lead
 * to the settings. In the other states there is a stop button, joined by Cancel during dictation.
 */
const VoiceControls = ({ props: { voiceNeedsKey, voiceState }, send }: Omit<ComposerParts, 'model'>) => {
  // Stopping, interrupting and dismissing an error all send this same message.
  const stop = () => send(Msg.ClickedStopVoice())
  if (voiceState === 'error') {
    return (
      <>
        {voiceNeedsKey && (
          <Button
            color="secondary"
            variant="ghost"
            size="2xs"
            testId="app-voice-settings-btn"
            onClick={() => send(Msg.ClickedVoiceSettings())}
          >
            Settings
          </Button>
        )}
        <Button
          color="secondary"
          variant="ghost"
          size="3xs"
          uniform
          testId="composer-voice-dismiss-btn"
          attrs={{ 'aria-label': 'Dismiss voice error' }}
          onClick={stop}
        >
          <Icon name="x" />
        </Button>
      </>
    )
  }
  // Changes the words and the icon only, not what is sent.
  const interrupts = voiceState === 'speaking'
  return (
    <>
      {voiceState === 'dictating' && (
        <Button
          color="secondary"
          variant="ghost"
          size="2xs"
          testId="composer-dictation-cancel-btn"
          attrs={{ 'aria-label': 'Cancel dictation' }}
          onClick={() => send(Msg.ClickedCancelDictation())}
        >
          Cancel
        </Button>
      )}
      <Button
        color="secondary"
        variant="ghost"
        size="2xs"
        testId="composer-voice-stop-btn"
        attrs={{ 'aria-label': interrupts ? 'Interrupt voice' : 'Stop voice' }}
        onClick={stop}
      >
        <Icon name={interrupts ? 'volume-x' : 'stop'} />
        {interrupts ? 'Interrupt' : 'Stop'}
      </Button>
    </>
  )
}

/**
 * "listening" gives "Live Voice · Listening…" in duplex and plain "Listening…" without. Dictation
 * has no live flag and keeps its label in both cases.
 */
export function voiceStatusLabel(state: VoiceState, duplex: boolean): string {
  const [label, isLive] = statusLabels[state]
  return isLive && duplex ? `Live Voice · ${label}` : label
}

/**
 * The Record type requires an entry for each VoiceState, so a new state without a label doesn't
 * compile.
 */
const statusLabels: Readonly<Record<VoiceState, readonly [label: string, isLive?: boolean]>> = {
  dictating: ['Dictating…'],
  listening: ['Listening…', true],
  thinking: ['Thinking…', true],
  speaking: ['Speaking…', true],
  error: ['Voice unavailable'],
  off: ['Voice off'],
}

/**
 * Hidden from screen readers, as the status text beside it says the same in words. The index will
 * do as key because the bars never change their order.
 */
const VoiceMeter = ({ props }: Pick<ComposerParts, 'props'>) => (
  <span class="vx-voice-meter" aria-hidden="true">
    {voiceBarHeights(props).map((height, index) => (
      <i key={index} style={`height:${height}px`} />
    ))}
  </span>
)

/** In pixels. The bars move with what is heard or said, and stay low while nothing is. */
export function voiceBarHeights({ voiceState = 'off', voiceLevel = 0 }: ComposerProps): readonly number[] {
  const hasSound = ['dictating', 'listening', 'speaking'].includes(voiceState)
  // With sound the level is held between 0.25 and 1, so a silent microphone still gives 4, 5, 5
  // and 6 pixels. Without sound it is fixed at 0.2, which gives 4, 5, 4 and 5.
  const level = hasSound ? Math.min(1, Math.max(0.25, voiceLevel)) : 0.2
  // The shares make the bars uneven. At full level the first is 3 + 0.45 × 10 = 7.5, rounded to 8,
  // and the last is 13, the highest there is.
  return [0.45, 0.9, 0.65, 1].map((share) => Math.round(3 + level * share * 10))
}
