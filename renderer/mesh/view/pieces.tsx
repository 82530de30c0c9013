import type { Here } from '#platform/page/index.ts'
import { Row } from '../../ui/controls/rows/row.tsx'
import { SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { CopyButton } from '../../ui/primitives/copy-button.tsx'
import { type LoadName, type MeshPageShape, Msg } from '../page-shape.ts'

/** What the tabs have in common. */

export type Shown = Here<MeshPageShape>

/**
 * `name` is also the key in the list, so it must differ within one strip. `value` comes as
 * finished text; numbers are formatted by the caller.
 */
interface Figure {
  readonly name: string
  readonly value: string
  readonly detail: string
}

export const Figures = ({ figures, testId }: { figures: readonly Figure[]; testId: string }) => (
  <dl class="vx-mesh-figures" data-testid={testId}>
    {figures.map(({ name, value, detail }) => (
      <div key={name}>
        <dt>{name}</dt>
        <dd>{value}</dd>
        <dd>{detail}</dd>
      </div>
    ))}
  </dl>
)

/** Stands where there is nothing to see before the cloud has told. */
export const Awaited = ({ model, send, name }: Shown & { name: LoadName }) => {
  // Decides between two states. While the name is in `loading`, the row shows a working ring and
  // no button, so the same load can't be started twice from here. Otherwise it shows the reason
  // kept in `failures`, or 'Not loaded' if there is none, and a button that sends `LoadedAgain`
  // for this name.
  const isLoading = model.loading.includes(name)
  return (
    <div class="vx-mesh-column">
      <SettingsSection
        title="Loading"
        hideTitle
        attrs={{ 'data-waits': isLoading ? 'true' : undefined }}
        testId={`mesh-${name}-awaited`}
        rows={
          <Row
            size="settings"
            ring={isLoading ? { state: 'working' } : { state: 'semantic', tone: 'alert' }}
            title={isLoading ? 'Loading' : (model.failures[name] ?? 'Not loaded')}
            control={
              !isLoading && (
                <Button
                  color="secondary"
                  variant="outline"
                  size="sm"
                  testId={`mesh-${name}-again`}
                  onClick={() => send(Msg.LoadedAgain({ name }))}
                >
                  Try again
                </Button>
              )
            }
          />
        }
      />
    </div>
  )
}

/**
 * `code` is both shown and copied unchanged. `testId` is the stem for the ids of the parts, so 'x'
 * gives 'x-copy', 'x-dismiss' and 'x-value'. Dismissing is left to the caller, since the box
 * itself can't remove what it was given.
 */
interface CodeToCopyProps {
  readonly title: string
  readonly detail: string
  readonly code: string
  readonly testId: string
  readonly onDismiss: () => void
}

/** Something that the person needs elsewhere, and won't see again. */
export const CodeToCopy = ({ title, detail, code, testId, onDismiss }: CodeToCopyProps) => (
  <section class="vx-mesh-code-to-copy" aria-label={title} data-testid={testId}>
    <div class="vx-mesh-head">
      <h2>{title}</h2>
      <p>{detail}</p>
      <CopyButton copyValue={code} label="Copy" variant="outline" testId={`${testId}-copy`} />
      <Button color="secondary" variant="ghost" size="sm" testId={`${testId}-dismiss`} onClick={onDismiss}>
        Dismiss
      </Button>
    </div>
    <code data-testid={`${testId}-value`}>{code}</code>
  </section>
)
