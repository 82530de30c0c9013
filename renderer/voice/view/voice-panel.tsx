/*
 * Draws the part of a call that can be read: the latest lines, a few actions, and either the mute
 * button or, when the microphone can't be used, a field to write in. It keeps no state: the draft
 * and the mute come in as props, and changes go out through the callbacks to the owner, who passes
 * new props back.
 */
import { memo } from '#platform/page/index.ts'
import type { VoiceAction, VoiceTranscriptEntry } from '#shared/contracts/voice.ts'
import { Input } from '../../ui/controls/input.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import './voice-panel.css'

export interface VoicePanelProps {
  /**
   * Oldest first, since the lines shown are taken from the end: of six, the third to the sixth
   * appear.
   */
  readonly transcripts: readonly VoiceTranscriptEntry[]
  readonly actions: readonly VoiceAction[]
  /**
   * Null while the microphone works. Otherwise it is the text to show, and it also swaps the mute
   * button for the writing field.
   */
  readonly micNotice: string | null
  readonly draft: string
  readonly muted: boolean
  /** How long the last answer took to begin. */
  readonly ttfaMs: number | null
  readonly onMute: () => void
  readonly onInput: (value: string) => void
  /**
   * Carries no text, because the owner already has the draft from onInput.
   */
  readonly onSubmit: () => void
}

/** What fits without covering the chat. */
const SHOWN_LINES = 4
/**
 * Counted from the front of the list, unlike the lines, so the order of the actions decides which
 * are seen.
 */
const SHOWN_ACTIONS = 2

/** What was just said in a call, with its controls. Loudness isn't shown here: it changes too often. */
export const VoicePanel = memo((props: VoicePanelProps) => {
  const { actions, draft, micNotice, muted, transcripts, ttfaMs } = props
  return (
    <section class="vx-voice-panel" aria-label="Voice" data-testid="app-voice-panel">
      <div class="vx-voice-lines" role="log" data-testid="app-voice-transcript">
        {transcripts.slice(-SHOWN_LINES).map(({ final, id, role, text }) => (
          <p key={id} data-role={role} data-final={final ? 'true' : 'false'}>
            {text}
          </p>
        ))}
      </div>
      {actions.slice(0, SHOWN_ACTIONS).map(({ id, status, summary, title }) => (
        <p key={id} class="vx-voice-action" data-status={status}>
          {title}
          {summary && ` · ${summary}`}
        </p>
      ))}
      {micNotice && (
        <form
          onSubmit={(event) => {
            // Enter submits the form, and without this the browser would navigate and take the
            // call with it.
            event.preventDefault()
            props.onSubmit()
          }}
        >
          <p class="vx-voice-notice">{micNotice}</p>
          <Input
            value={draft}
            size="sm"
            placeholder="Say it in writing"
            ariaLabel="Say it in writing"
            testId="app-voice-prompt-input"
            onInput={props.onInput}
          />
        </form>
      )}
      <div class="vx-voice-controls">
        {ttfaMs !== null && (
          <span data-testid="app-voice-ttfa-badge" title="From your last word to the first sound of the answer">
            {(ttfaMs / 1000).toFixed(1)} s
          </span>
        )}
        {!micNotice && (
          <Button
            color="secondary"
            variant="ghost"
            size="2xs"
            attrs={{
              'aria-label': muted ? 'Unmute microphone' : 'Mute microphone',
              'aria-pressed': muted ? 'true' : 'false',
            }}
            testId="app-voice-mute-btn"
            onClick={props.onMute}
          >
            <Icon name={muted ? 'mic-off' : 'mic'} />
            {muted ? 'Unmute' : 'Mute'}
          </Button>
        )}
      </div>
    </section>
  )
})
