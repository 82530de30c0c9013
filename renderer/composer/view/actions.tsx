import { isEmptyDraft } from '../../session/drafts.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { Msg } from '../model.ts'
import { canSubmit } from '../update/submit.ts'
import type { ComposerParts } from './parts.ts'

/** Stop and send. While a turn runs and nothing is written, there is only stop. */
export const ComposerActions = ({ model, props, send }: ComposerParts) => {
  const { running = false, dispatchMode = 'queue' } = props
  /** What is written can go out beside the running turn. */
  const besideTurn = running && !model.editing && !isEmptyDraft(model)
  const [delivery, otherWay] = dispatchMode === 'queue' ? ['Queue', 'steer'] : ['Steer', 'queue']
  return (
    <>
      {running && (
        <Button
          variant={besideTurn ? 'ghost' : 'soft'}
          color="secondary"
          uniform
          pill
          testId={props.stopTestId ?? 'vx-stop-btn'}
          attrs={{
            'aria-label': props.stopAriaLabel ?? 'Stop run',
            title: 'Stop (Esc)',
            'data-quiet': besideTurn ? 'true' : undefined,
            onMouseDown: keepFocus,
          }}
          onClick={() => send(Msg.RequestedStop())}
        >
          <Icon name="stop" />
        </Button>
      )}
      {(!running || besideTurn) && (
        <Button
          uniform
          pill
          disabled={!canSubmit(model, props)}
          testId={besideTurn ? 'composer-send-running' : (props.sendTestId ?? 'vx-send-btn')}
          attrs={{
            'aria-label': besideTurn ? delivery : (props.sendAriaLabel ?? 'Send message'),
            title: model.editing
              ? 'Save edit'
              : besideTurn
                ? `${delivery} (Enter), or ${otherWay} (Ctrl+Enter)`
                : 'Send',
            onMouseDown: keepFocus,
          }}
          onClick={() => send(Msg.RequestedSubmit())}
        >
          <Icon name="arrow-up" />
        </Button>
      )}
    </>
  )
}

/** These buttons go or are switched off when they are pressed, and the person writes on. */
const keepFocus = (event: MouseEvent) => event.preventDefault()
