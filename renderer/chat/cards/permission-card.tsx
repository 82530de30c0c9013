/*
 * Draws the card that asks the person to let an agent do something, and hands their reply to
 * `onAnswer` as 'reject', 'always' or 'once'. The texts of the request pass through `showHidden`
 * before they are compared, parsed or drawn, so what is on the card is their visible form. The
 * card holds no state in code: whether it is unfolded lives in its `details` element, which starts
 * from `behind` and which `openOnly` keeps from closing by a click. The port `SuggestFirst` wraps
 * the buttons and may focus the first of them, so their order in the markup matters.
 */
import { Port, port } from '#platform/page/index.ts'
import type { PendingPermission, PermissionReply } from '#shared/contracts/questions.ts'
import { showHidden } from '../../base/hidden-characters.ts'
import { CommandText } from '../../ui/code/command-text.tsx'
import { compactDisplayPath } from '../../ui/code/display-path.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { Card } from '../../ui/primitives/card.tsx'
import { StatusRing } from '../../ui/primitives/status-ring.tsx'
import { SteadyGroup } from '../../ui/primitives/steady-group.tsx'
import { readFileDiffs } from '../activity/file-diffs.ts'
import { ScrollingDiff } from '../activity/scrolling-diff.tsx'
import type { WantedCall } from './wanted-call.ts'
import './cards.css'

export interface PermissionCardProps {
  readonly permission: PendingPermission
  readonly wanted: WantedCall
  /** Others are asked about first: until then it is one line, so that its answers don't come up where one has just clicked. */
  readonly behind?: boolean
  /** The answer is on its way. */
  readonly submitting: boolean
  readonly onAnswer: (decision: PermissionReply) => void
}

const DIFF_HEIGHT_PX = 240

/** What an agent may only do with the person's word. */
export const PermissionCard = ({ permission, wanted, behind = false, submitting, onAnswer }: PermissionCardProps) => {
  // `always` falls back to the resources of this request when it is undefined; an empty list stays
  // empty. It feeds the tooltip of the button for 'always', not its label.
  const { action, id, always = permission.resources, defaultToNo, diff, suppressAlwaysAllowRule } = permission
  const title = showHidden(wanted.title)
  const targets = wanted.targets.map(showHidden)
  // Hidden characters are made visible before the diff is split, so file names and lines both come
  // out treated. Without a diff there are no changes and the block for them is left out.
  const changes = diff ? readFileDiffs(showHidden(diff)) : []
  // With no targets this is an empty string, but `path` is false then, as it asks for exactly one
  // target.
  const [target = ''] = targets
  // The head of a single change names its file, where it needn't shorten the path.
  const path = changes.length === 1 && targets.length === 1 && compactDisplayPath(target) === target && target
  // Commands are drawn by `CommandText`, other targets as plain text. The brief line of a waiting
  // card joins its targets with spaces first, so several commands are drawn there as one text.
  const drawn = (target: string) => (isCommand(action) ? <CommandText text={target} /> : target)
  // Files have their whole paths.
  const scope = action === 'edit' || action === 'write' ? '' : 'In every project:\n'
  // When `path` is set, the head of the diff names the target and the list of targets is dropped,
  // so the same path isn't shown twice. Deny must stay the first button inside the port, for that
  // is the one `SuggestFirst` focuses. Without the button for 'always', "Allow once" takes over
  // its secondary, outlined look.
  return (
    <Card className="vx-request" testId={`app-permission-card-${id}`} attrs={{ 'aria-label': title }}>
      <details class="vx-request-fold" open={!behind}>
        {/* biome-ignore lint/a11y/noStaticElementInteractions: a summary is a button */}
        <summary class="vx-request-header" onClick={openOnly}>
          <StatusRing state="semantic" tone="warn" size={12} label="Waiting on you" />
          <span class="vx-request-title">{title}</span>
          {behind && (
            <span class="vx-request-brief">
              <code>{drawn(targets.join(' '))}</code>
              <Icon name="chevron-down" size={14} />
            </span>
          )}
        </summary>
        {wanted.reasons.length > 0 && (
          <p class="vx-permission-reasons" data-testid="permission-reasons">
            {showHidden(wanted.reasons.join(' '))}
          </p>
        )}
        {targets.length > 0 && !path && (
          <ul class="vx-permission-resources">
            {targets.map((target) => (
              <li key={target}>{drawn(target)}</li>
            ))}
          </ul>
        )}
        {changes.length > 0 && (
          <div class="vx-permission-changes">
            {changes.map((file, index) => (
              <ScrollingDiff
                key={index}
                file={{ ...file, path: path || file.path }}
                height={DIFF_HEIGHT_PX}
                testId={`permission-diff-${index}`}
              />
            ))}
          </div>
        )}
        <Port of={SuggestFirst} args={{ suggest: defaultToNo === true && !behind }}>
          <div class="vx-request-actions">
            <Button
              color="secondary"
              variant="ghost"
              size="sm"
              disabled={submitting}
              testId="permission-deny"
              onClick={() => onAnswer('reject')}
            >
              Deny
            </Button>
            <SteadyGroup>
              {!suppressAlwaysAllowRule && (
                <Button
                  color="secondary"
                  variant="outline"
                  size="sm"
                  disabled={submitting}
                  testId="permission-always"
                  attrs={{ title: scope + showHidden(always.join('\n')) }}
                  onClick={() => onAnswer('always')}
                >
                  {showHidden(wanted.always)}
                </Button>
              )}
              <Button
                {...(suppressAlwaysAllowRule && { color: 'secondary', variant: 'outline' })}
                size="sm"
                disabled={submitting}
                testId="permission-once"
                onClick={() => onAnswer('once')}
              >
                Allow once
              </Button>
            </SteadyGroup>
          </div>
        </Port>
      </details>
    </Card>
  )
}

const isCommand = (action: string) => action === 'shell' || action === 'bash'

/** A card that is open stays so. */
const openOnly = (event: MouseEvent) => {
  // `currentTarget` is the summary even when the click lands on the title or icon inside it, so
  // its parent is the `details`. Cancelling the click stops the browser from folding it; on a
  // closed card the click goes through and opens it.
  if ((event.currentTarget as HTMLElement).parentElement?.hasAttribute('open')) event.preventDefault()
}

/** Focuses the first button, unless the person is in the middle of writing something. */
const SuggestFirst = port<never, { suggest: boolean }>('chat/SuggestFirst', (actions, args) => {
  // Serves both the first arguments and later ones, so a card that was behind can still get the
  // focus once it comes first and `suggest` turns true.
  const change = ({ suggest }: typeof args) => {
    const { activeElement } = document
    // A field that has the focus but is empty doesn't count as writing, so the focus may leave it.
    // Spaces do count, since the text isn't trimmed.
    const isWriting = activeElement?.matches('input, textarea, [contenteditable]') && textOf(activeElement) !== ''
    if (suggest && !isWriting) actions.querySelector('button')?.focus()
  }
  change(args)
  return { change }
})

/**
 * Inputs and text areas keep their text in `value`; an editable element has it as its content.
 */
const textOf = (field: Element) => ('value' in field ? field.value : field.textContent)
