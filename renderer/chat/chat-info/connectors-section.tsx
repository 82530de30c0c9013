/*
 * Lists the connectors of a chat with an icon and a status mark, or offers a button to connect
 * tools when there are none. The owner holds the folded state: `open` comes in, and `onToggle`
 * reports a click on the heading. Icons are chosen by matching the provider's name against a short
 * table of patterns.
 */
import { Row, RowList } from '../../ui/controls/rows/row.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import type { IconName } from '../../ui/icons/icon-paths.ts'
import { Button } from '../../ui/primitives/button.tsx'
import { StatusRing, type StatusRingProps } from '../../ui/primitives/status-ring.tsx'

/** An outside service that agents can use. */
export interface ChatInfoConnector {
  /**
   * Serves as the key of the row and as part of its test id, so it must be unique within the list.
   */
  readonly id: string
  readonly name: string
  /** Such as `github`, `slack` or `custom_mcp`. */
  readonly provider: string
  /**
   * Read only where `standing` is absent. True gives an ok ring, while false or undefined gives no
   * mark.
   */
  readonly connected?: boolean
  /** Tells more than `connected`. */
  readonly standing?: { readonly ring: StatusRingProps; readonly text: string }
}

export interface ConnectorsSectionProps {
  readonly connectors: readonly (ChatInfoConnector & { readonly onSelect?: () => void })[]
  readonly open?: boolean
  /** Makes the heading a button that folds the list. */
  readonly onToggle?: () => void
  readonly onConnectTools?: () => void
}

/**
 * `open` defaults to true because without `onToggle` the heading is plain text, and the user would
 * have no way to unfold the list.
 */
export const ConnectorsSection = ({ connectors, open = true, onToggle, onConnectTools }: ConnectorsSectionProps) => {
  // An empty list is still worth a section if tools can be connected from here. When that section
  // is folded, just its heading remains.
  if (connectors.length === 0 && !onConnectTools) return null
  return (
    <section class="vx-info-section" aria-label="Connectors" data-testid="right-sidebar-connectors">
      <h2 class="vx-info-heading">
        {onToggle ? (
          <button
            type="button"
            aria-expanded={open}
            data-testid="right-sidebar-connectors-toggle"
            onClick={() => onToggle()}
          >
            Connectors
            <Icon name={open ? 'chevron-down' : 'chevron-right'} size={14} />
          </button>
        ) : (
          'Connectors'
        )}
      </h2>
      {open && connectors.length > 0 && (
        <RowList label="Connectors" dividers={false}>
          {connectors.map(({ id, name, provider, connected, standing, onSelect }) => (
            <Row
              key={`info-conn-${id}`}
              icon={providerIcon(provider)}
              title={name}
              attrs={{ title: standing?.text }}
              control={
                standing ? (
                  <StatusRing {...standing.ring} label={standing.text} />
                ) : (
                  connected && <StatusRing state="semantic" tone="ok" />
                )
              }
              mainTestId={`right-sidebar-connector-${id}`}
              onSelect={onSelect}
            />
          ))}
        </RowList>
      )}
      {open && connectors.length === 0 && (
        <Button
          color="secondary"
          variant="ghost"
          size="xs"
          testId="right-sidebar-connect-tools-btn"
          onClick={onConnectTools}
        >
          <Icon name="plus" />
          Connect tools
        </Button>
      )}
    </section>
  )
}

/**
 * The first match wins, so order matters once a name fits two patterns. They match anywhere in the
 * name and ignore case: `github` gets `git-branch`. None has the `g` flag, so `test` keeps no
 * position between calls and the patterns can be reused.
 */
const providerIcons: readonly (readonly [RegExp, IconName])[] = [
  [/drive|dropbox/i, 'folder'],
  [/git/i, 'git-branch'],
  [/slack/i, 'message-square'],
]

/**
 * `find` gives undefined for an unknown provider such as `custom_mcp`, which then gets `plug`.
 */
const providerIcon = (provider: string): IconName =>
  providerIcons.find(([names]) => names.test(provider))?.[1] ?? 'plug'
