import { component, set, tagged } from '#platform/page/index.ts'
import { MarkdownMessage } from '../transcript/markdown/markdown-message.tsx'
import { ActivityRow } from './activity-row.tsx'
import { FoldButton } from './fold-button.tsx'

/** A longer thought is folded once it has ended. */
const LINES_SHOWN = 6
/** About as many characters as a line has room for. */
const LINE_LENGTH = 78

interface ActivityThoughtRowShape {
  props: {
    id: string
    text: string
    /** The agent said it between two pieces of work. */
    said: boolean
    /** The person said it to the agent. */
    isPerson?: boolean
    running: boolean
    hasBelow: boolean
  }
  model: { expanded: boolean }
  messages: { Toggled: {} }
  events: {}
}
const Msg = tagged<ActivityThoughtRowShape['messages']>()

export const ActivityThoughtRow = component<ActivityThoughtRowShape>('ActivityThoughtRow', {
  init: () => ({ expanded: false }),
  update: { Toggled: (model) => set(model, { expanded: !model.expanded }) },
  view: ({ model: { expanded }, props: { id, text, said, isPerson, running, hasBelow }, send }) => {
    const lineCount = estimateLines(text)
    const isLong = lineCount > LINES_SHOWN && !running
    const kind = said ? 'said' : 'thought'
    return (
      <ActivityRow
        category={kind}
        icon={isPerson ? 'user' : said ? 'message-square' : 'brain'}
        tone={said ? 'primary' : 'muted'}
        hasBelow={hasBelow}
        running={running}
        testId={`act-${kind}-${id}`}
      >
        <div data-slot="act-thought-body">
          {isPerson && <span class="vx-sr-only">You:</span>}
          <div
            data-slot="act-thought-prose"
            data-said={said ? 'true' : undefined}
            data-folded={isLong && !expanded ? 'true' : undefined}
          >
            <MarkdownMessage content={text} className={`vx-act-${kind}-prose`} streaming={running} />
          </div>
          {isLong && (
            <FoldButton
              lineCount={lineCount}
              expanded={expanded}
              testId={`act-thought-fold-${id}`}
              onToggle={() => send(Msg.Toggled())}
            />
          )}
        </div>
      </ActivityRow>
    )
  },
})

/** About how many lines a text takes up. An empty one between two paragraphs counts half. */
export function estimateLines(text: string): number {
  const trimmed = text.replaceAll('\r\n', '\n').trim()
  if (!trimmed) return 0
  const lines = trimmed.split('\n').map((line) => line.trim())
  const heights = lines.map((line) => (line ? Math.ceil(line.length / LINE_LENGTH) : 0.5))
  return Math.max(lines.length, Math.round(heights.reduce((sum, height) => sum + height, 0)))
}
