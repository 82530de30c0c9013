/*
 * Draws the settings row of one companion file, with its state in a badge, a menu to download or
 * delete it, and a switch. The caller hands in the finished messages, so the row needn't know
 * which file they are about.
 */
import type { CompanionStatusView, DuzezeView } from '#shared/contracts/local-model.ts'
import type { AppMsg } from '../../app/model/messages.ts'
import { formatBytes } from '../../base/format.ts'
import { Row } from '../../ui/controls/rows/row.tsx'
import { SwitchControl } from '../../ui/controls/switch-control.tsx'
import { Badge } from '../../ui/primitives/badge.tsx'
import { messageMenu } from '../cards/message-menu.tsx'

export interface CompanionRowProps {
  readonly name: string
  readonly companion: CompanionStatusView | DuzezeView
  /** The program can bring its file here. */
  readonly canFetch: boolean
  readonly busy: boolean
  readonly testId: string
  readonly download: AppMsg
  readonly remove: AppMsg
  /**
   * A function, unlike the two above, as the message depends on where the switch is put.
   */
  readonly toggle: (enabled: boolean) => AppMsg
  readonly onMessage: (message: AppMsg) => void
}

/** It stands beside the description, as it is for all files. */
const sizeInWords = / \(\+?[\d.]+ GiB\)/

/** A file that adds an ability to a model. Switched on, it is loaded if need be. */
export const CompanionRow = ({ name, companion, canFetch, busy, testId, onMessage, ...actions }: CompanionRowProps) => {
  const { active, description, enabled, error, expectedBytes, installed } = companion
  // An error takes the place of the description. Otherwise the size is cut out: 'Reads images
  // (+1.5 GiB)' becomes 'Reads images'.
  const subtitle = error ?? description.replace(sizeInWords, '')
  // Being active outranks being installed. The size shows only while the file is neither, which is
  // when it tells what a download would bring.
  const state = active ? 'Active' : installed ? 'Installed' : formatBytes(expectedBytes)
  return (
    <Row
      size="settings"
      title={name}
      subtitle={subtitle}
      subtitleTone={error ? 'alert' : undefined}
      control={
        <>
          <Badge color={active ? 'success' : 'secondary'} testId={testId} attrs={{ 'aria-label': state }}>
            {state}
          </Badge>
          {canFetch &&
            messageMenu({
              label: `More for ${name}`,
              testId: `${testId}-more`,
              disabled: busy,
              items: installed
                ? [{ label: 'Delete', danger: true, message: actions.remove }]
                : [{ label: 'Download', message: actions.download }],
              onMessage,
            })}
          <SwitchControl
            checked={enabled}
            disabled={busy || (!installed && !canFetch)}
            ariaLabel={name}
            description={subtitle}
            onCheckedChange={(on) => onMessage(actions.toggle(on))}
          />
        </>
      }
    />
  )
}
