/*
 * Draws one tool call as a row of the activity list, which can open to show the call, its file
 * diffs and its output. The row keeps only two flags of its own; all the rest comes anew from
 * describeActivityItem on each draw, and those facts are handed down to the line, the tags and the
 * output box. A click sends a message, the update flips a flag, and the view decides from flags
 * and facts what to show. While the tool runs, its output goes to LiveOutput; afterwards it stands
 * in a box that folds when it is long.
 */
import { component, set, tagged } from '#platform/page/index.ts'
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import { CommandText } from '../../ui/code/command-text.tsx'
import { CopyButton } from '../../ui/primitives/copy-button.tsx'
import { ActivityRow } from './activity-row.tsx'
import { type ActivityRowFacts, describeActivityItem } from './describe-item.ts'
import { readFileDiffs } from './file-diffs.ts'
import { FoldButton } from './fold-button.tsx'
import { LiveOutput } from './live-output.tsx'
import { ScrollingDiff } from './scrolling-diff.tsx'

/**
 * Both the limit for folding and the size of the part that stays: 10 lines stand in full, while 11
 * get a fold button and show 10.
 */
const OUTPUT_LINES_SHOWN = 10

interface ActivityToolRowShape {
  props: { item: ActivityItem; hasBelow: boolean; defaultOpen?: boolean }
  /**
   * The two flags are independent. Closing the row leaves outputExpanded as it was, so a reopened
   * row shows its output the way it was left.
   */
  model: { open: boolean; outputExpanded: boolean }
  messages: { ToggledRow: {}; ToggledOutput: {} }
  events: {}
}
const Msg = tagged<ActivityToolRowShape['messages']>()

/** A call of a tool and, opened, what came of it. */
export const ActivityToolRow = component<ActivityToolRowShape>('ActivityToolRow', {
  // Only this line reads defaultOpen; from then on the model's own flag decides.
  init: ({ defaultOpen = false }) => ({ open: defaultOpen, outputExpanded: false }),
  update: {
    ToggledRow: (model) => set(model, { open: !model.open }),
    ToggledOutput: (model) => set(model, { outputExpanded: !model.outputExpanded }),
  },
  view: ({ model, props: { item, hasBelow }, send }) => {
    const facts = describeActivityItem(item)
    const { call, category, diff, failed, icon, output, running } = facts
    // A failed call counts as having details even with no call text, diff or output, so it can
    // still be opened and then says "(no output)". Without details the line is a plain div, not a
    // button that would open nothing.
    const hasDetails = Boolean(call || diff || output || failed)
    // A command on one line stands there as a whole once the row is open.
    const isWhole = model.open && category === 'exec' && call !== '' && !call.includes('\n')
    // The whole command replaces the target in the line, and the detail box below then leaves the
    // call out, so it isn't shown twice. A command of several lines keeps its target here and gets
    // the box.
    const line = <ToolLine {...facts} target={isWhole ? call : facts.target} />
    return (
      <ActivityRow
        category={category}
        icon={icon}
        hasBelow={hasBelow}
        running={running}
        failed={failed}
        tone={failed ? 'danger' : 'muted'}
        testId={`act-tool-${item.id}`}
      >
        <div data-slot="act-tool-body">
          {hasDetails ? (
            <button
              type="button"
              data-slot="act-row-trigger"
              aria-expanded={model.open}
              data-testid={`act-tool-trigger-${item.id}`}
              onClick={() => send(Msg.ToggledRow())}
            >
              {line}
            </button>
          ) : (
            <div data-slot="act-row-line">{line}</div>
          )}
          {hasDetails && model.open && (
            <div data-slot="act-detail" data-testid={`act-tool-detail-${item.id}`}>
              {call && !isWhole && (
                <div data-slot="act-detail-box">
                  <pre data-slot="act-detail-pre">{drawn(facts, call)}</pre>
                </div>
              )}
              {diff &&
                readFileDiffs(diff).map((file, index) => (
                  <ScrollingDiff
                    key={index}
                    file={{ ...file, path: facts.path || file.path || facts.target }}
                    testId={`act-tool-diff-${item.id}`}
                  />
                ))}
              {(output || failed) && (
                <ToolOutput
                  id={item.id}
                  facts={facts}
                  expanded={model.outputExpanded}
                  onToggle={() => send(Msg.ToggledOutput())}
                />
              )}
            </div>
          )}
        </div>
      </ActivityRow>
    )
  },
})

/**
 * Only commands go through CommandText; what other tools were called with stays plain text.
 */
const drawn = ({ category }: ActivityRowFacts, text: string) =>
  category === 'exec' ? <CommandText text={text} /> : text

/**
 * The counts appear only if something changed, and each side only above zero: 3 added and 0
 * removed gives "+3" alone.
 */
const ToolLine = (facts: ActivityRowFacts) => (
  <>
    <span data-slot="act-verb">{facts.verb}</span>
    {facts.target && (
      <span data-slot="act-target" title={facts.fullTarget}>
        {drawn(facts, facts.target)}
      </span>
    )}
    <span data-slot="act-meta">
      {facts.diffAdded + facts.diffRemoved > 0 && (
        <span data-slot="act-diff-counts">
          {facts.diffAdded > 0 && <span data-slot="act-diff-add">+{facts.diffAdded}</span>}
          {facts.diffRemoved > 0 && <span data-slot="act-diff-del">−{facts.diffRemoved}</span>}
        </span>
      )}
      <RowTags {...facts} />
    </span>
  </>
)

/** What stands at the end of a row: how it ended, and how long it took. */
export const RowTags = ({ failed, statusTag, timedLabel, title }: ActivityRowFacts & { title?: string }) => (
  <>
    {statusTag && (
      <span data-slot="act-meta-tag" data-tone={failed ? 'danger' : 'muted'} title={title}>
        {statusTag}
      </span>
    )}
    {timedLabel && <span data-slot="act-timed">{timedLabel}</span>}
  </>
)

interface ToolOutputProps {
  readonly id: string
  readonly facts: ActivityRowFacts
  readonly expanded: boolean
  readonly onToggle: () => void
}

const ToolOutput = ({ id, facts, expanded, onToggle }: ToolOutputProps) => {
  const { category, failed, fullTarget, output, running } = facts
  const lines = outputLines(output)
  const isLong = lines.length > OUTPUT_LINES_SHOWN
  const isFolded = isLong && !expanded
  // Why a command has failed, it says at the end.
  const [shown, hidden] =
    failed && category === 'exec'
      ? [lines.slice(-OUTPUT_LINES_SHOWN), 'above']
      : [lines.slice(0, OUTPUT_LINES_SHOWN), 'below']
  if (running) return <LiveOutput text={output} />
  return (
    <div data-slot="act-output-wrap">
      <div
        data-slot="act-detail-box"
        data-failed={failed ? 'true' : undefined}
        data-folded={isFolded ? hidden : undefined}
      >
        <span data-slot="act-detail-copy">
          <CopyButton
            key={`act-copy-${id}`}
            copyValue={output || fullTarget}
            size="2xs"
            uniform
            ariaLabel="Copy tool output"
          />
        </span>
        <pre data-slot="act-detail-pre">{(isFolded ? shown.join('\n') : output) || '(no output)'}</pre>
      </div>
      {isLong && (
        <FoldButton lineCount={lines.length} expanded={expanded} testId={`act-output-fold-${id}`} onToggle={onToggle} />
      )}
    </div>
  )
}

/**
 * Splits output for counting and folding. The newline that ends the last line doesn't count as a
 * line of its own: "a\nb\n" gives two lines. Empty output gives one empty line, so the result is
 * never an empty list.
 */
function outputLines(output: string): readonly string[] {
  const lines = output.replaceAll('\r\n', '\n').split('\n')
  return lines.length > 1 && lines.at(-1) === '' ? lines.slice(0, -1) : lines
}
