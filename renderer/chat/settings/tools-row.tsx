/*
 * Shows one tool server as a row: describeServer works out its state from the record, the snapshot
 * and the connection, and the row adds where the server lies and which variables it gets. The row
 * changes nothing itself; the button, the menu and the switch call the parent's callbacks. There
 * are two levels of on and off: the switch counts for all projects, the menu entry for this one.
 */
import type { McpServerRecord, McpStateSnapshot } from '#shared/contracts/mcp-connector.ts'
import type { ToolServer } from '#shared/ipc/calls/sessions.ts'
import { overflowMenu } from '../../ui/controls/dropdown-menu.tsx'
import { Row } from '../../ui/controls/rows/row.tsx'
import { SwitchControl } from '../../ui/controls/switch-control.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { describeServer } from './describe-server.ts'

export interface ToolsRowProps {
  readonly server: McpServerRecord
  readonly state: McpStateSnapshot
  readonly connection?: ToolServer
  readonly busy: boolean
  /**
   * For all projects. Gets the new state from the switch.
   */
  readonly onSwitch: (enabled: boolean) => void
  /**
   * For this project alone. Gets the new state, not the present one.
   */
  readonly onSwitchHere: (enabled: boolean) => void
  readonly onSignIn: () => void
  readonly onRemove: () => void
}

/** A server: how it stands, and all that can be done with it. */
export const ToolsRow = ({ server, state, connection, busy, ...on }: ToolsRowProps) => {
  const { displayName, enabled, name, transport } = server
  // isOffHere concerns this project and is apart from `enabled`, so a server can be on in general
  // and off here.
  const { ring, text, isOffHere, wantsSignIn } = describeServer(server, state, connection)
  // The button for signing in shows only if the server is enabled and wants it, while the menu
  // offers it for every server that isn't stdio. "Use in this project" can't be picked while the
  // server is off everywhere.
  return (
    <Row
      size="settings"
      title={displayName}
      ring={ring}
      subtitle={[text, placeOf(server), ...variablesOf(server)].join(' · ')}
      testId={`app-tool-server-${name}`}
      control={
        <>
          {enabled && wantsSignIn && (
            <Button
              color="secondary"
              variant="outline"
              size="sm"
              disabled={busy}
              testId="app-tool-sign-in"
              attrs={{ 'aria-label': `Sign in to ${displayName}` }}
              onClick={on.onSignIn}
            >
              Sign in
            </Button>
          )}
          {overflowMenu({
            key: 'more',
            label: `More for ${displayName}`,
            align: 'end',
            disabled: busy,
            testId: 'app-tool-more',
            items: [
              {
                value: 'here',
                label: 'Use in this project',
                checked: !isOffHere,
                disabled: !enabled,
                testId: 'app-tool-here',
              },
              ...(transport === 'stdio' ? [] : [{ value: 'sign-in', label: 'Sign in' }]),
              { value: 'remove', label: 'Remove', danger: true, separatorBefore: true, testId: 'app-tool-remove' },
            ],
            onPick(value) {
              // isOffHere is the new state as it stands: if the server is off here, true switches
              // it on, and if it is on, false switches it off.
              if (value === 'here') on.onSwitchHere(isOffHere)
              if (value === 'sign-in') on.onSignIn()
              if (value === 'remove') on.onRemove()
            },
          })}
          <SwitchControl
            checked={enabled}
            disabled={busy}
            ariaLabel={`${displayName}, in all projects`}
            onCheckedChange={on.onSwitch}
          />
        </>
      }
    />
  )
}

/** Whoever switches a program on should see all that it will run. */
export const placeOf = ({ command, args = [], url = '' }: Pick<McpServerRecord, 'command' | 'args' | 'url'>) =>
  command ? [command, ...args.map(quoted)].join(' ') : (URL.parse(url)?.host ?? url)

/** A server from a strange folder could ask for any. */
function variablesOf({ env = {}, headers = {} }: McpServerRecord): string[] {
  // Looks in the values, not in their keys. "Bearer ${env:DOCS_TOKEN}" and "${DOCS_TOKEN}" both
  // give DOCS_TOKEN; a value without a reference gives an empty list, which flatMap drops.
  const names = [...Object.values(env), ...Object.values(headers)].flatMap(
    (value) => /\$\{(?:env:)?(\w+)\}/.exec(value)?.[1] ?? [],
  )
  // The Set names a variable once even if several values use it. With no names the list is empty,
  // so the subtitle gets no stray dot at its end.
  return names.length > 0 ? [`Gets ${[...new Set(names)].join(', ')}`] : []
}

/**
 * Shows where an argument begins and ends: `-y` stays bare, `my file` gets quotes, and an empty
 * argument appears as "" instead of vanishing.
 */
const quoted = (text: string) => (/^[^\s"']+$/.test(text) ? text : JSON.stringify(text))
