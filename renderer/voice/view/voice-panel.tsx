import { memo } from '#platform/page/index.ts'
import type { VoiceAction, VoiceTranscriptEntry } from '#shared/contracts/voice.ts'
import { Input } from '../../ui/controls/input.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import './voice-panel.css'

export interface VoicePanelProps {
  readonly lines: readonly VoiceTranscriptEntry[]
  readonly actions: readonly VoiceAction[]
  readonly micNotice: string | null
  readonly draft: string
  readonly muted: boolean
  readonly needsKey: boolean
  readonly onMute: () => void
  readonly onInput: (value: string) => void
  readonly onSubmit: () => void
  readonly onSettings: () => void
}

/** What fits without covering the chat. */
const SHOWN_LINES = 4
const SHOWN_ACTIONS = 2

/** What was just said in a call, with its controls. Loudness isn't shown here: it changes too often. */
export const VoicePanel = memo((props: VoicePanelProps) => {
  const { actions, draft, lines, micNotice, muted, needsKey } = props
  if (needsKey) {
    return (
      <section class="vx-voice-panel" aria-label="Voice" data-testid="voice-panel">
        <div class="vx-voice-controls">
          <Button color="secondary" variant="outline" size="sm" testId="voice-settings" onClick={props.onSettings}>
            Settings
          </Button>
        </div>
      </section>
    )
  }
  return (
    <section class="vx-voice-panel" aria-label="Voice" data-testid="voice-panel">
      <div class="vx-voice-lines" role="log">
        {lines.slice(-SHOWN_LINES).map(({ id, role, text }) => (
          <p key={id} data-role={role}>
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
            event.preventDefault()
            props.onSubmit()
          }}
        >
          <p class="vx-voice-action">{micNotice}</p>
          <Input
            value={draft}
            size="sm"
            placeholder="Say it in writing"
            ariaLabel="Say it in writing"
            testId="voice-text"
            onInput={props.onInput}
          />
        </form>
      )}
      {!micNotice && (
        <div class="vx-voice-controls">
          <Button
            color="secondary"
            variant="ghost"
            size="2xs"
            attrs={{ 'aria-pressed': muted ? 'true' : 'false' }}
            testId="voice-mute"
            onClick={props.onMute}
          >
            <Icon name={muted ? 'mic-off' : 'mic'} />
            {muted ? 'Unmute' : 'Mute'}
          </Button>
        </div>
      )}
    </section>
  )
})
