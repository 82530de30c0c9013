/*
 * Draws the wallet's folded advanced block: the state of custody with a button to export the exit,
 * and a field to check a sweep address. Both buttons only send messages; their outcomes come back
 * in the model as `exported` and `checked`, and each adds a row below its own line. While the
 * wallet is busy with anything, both buttons are disabled.
 */
import { Row } from '../../ui/controls/rows/row.tsx'
import { AdvancedSettingsBlock } from '../../ui/controls/rows/settings-section.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { firstWords } from '../labels.ts'
import { FieldRow } from './field-row.tsx'
import { rings } from './rings.ts'
import { Msg, type Shown, type WalletTabModel } from './tab-shape.ts'
import { custodyName } from './wallet-texts.ts'

/**
 * The one block in this area, so its id is either the whole list of open ids or absent from it.
 * That is why `onToggle` can ignore the id it is given.
 */
const ID = 'wallet'

/** Who holds the seed, and the ways out when the service is gone. */
export const AdvancedArea = (here: Shown) => {
  const { id, model, send } = here
  // `busy` names the single task under way: its own button shows the loading state, and any value
  // but null disables both. `exported` and `checked` leave no row while they are empty. With an
  // export that went well, the row gives the size in bytes and the first 16 characters of the
  // hash; a failed one gives at most the first words of its error, or 'Unavailable' when that is
  // blank.
  const { advancedOpen, backup, busy, checked, exported } = model
  return (
    <AdvancedSettingsBlock
      id={ID}
      openIds={advancedOpen ? [ID] : []}
      testId="mesh-wallet-advanced"
      onToggle={(_, open) => send(Msg.ToggledWalletAdvanced({ open }))}
      rows={[
        <Row
          key="custody"
          size="settings"
          ring={custodyRing(backup)}
          label="Custody"
          subtitle={`${backup ? custodyName(backup.custodyKind) : 'Unchecked'} · ${backup?.hasExitBackup ? 'Exit synced' : 'No backup'}`}
          hint={{ id: id('custody'), icon: 'shield', sentence: 'Seed custody and unilateral exit state.' }}
          testId="mesh-wallet-backup-row"
          control={
            <Button
              color="secondary"
              variant="ghost"
              size="sm"
              loading={busy === 'export-exit'}
              disabled={busy !== null}
              testId="mesh-wallet-export-exit"
              onClick={() => send(Msg.ClickedWalletExportExit())}
            >
              Export exit
            </Button>
          }
        />,
        exported && (
          <Row
            key="export"
            size="settings"
            ring={exported.ok ? rings.ok : rings.alert}
            title={exported.ok ? `${exported.byteLength} B` : 'Export failed'}
            subtitle={exported.ok ? exported.sha256Hex.slice(0, 16) : firstWords(exported.error || 'Unavailable', 5)}
            testId="mesh-wallet-exit-export-row"
          />
        ),
        <FieldRow
          key="sweep"
          {...here}
          draft="sweepTo"
          icon="sliders"
          label="P2MR sweep"
          explanation="Dry-run emergency sweep to a BIP-360 bc1z address."
          name="BIP-360 P2MR sweep address"
          placeholder="bc1z..."
          rowTestId="mesh-wallet-p2mr-row"
          testId="mesh-wallet-p2mr-dest"
        >
          <Button
            color="secondary"
            variant="outline"
            size="sm"
            loading={busy === 'p2mr'}
            disabled={busy !== null}
            testId="mesh-wallet-p2mr-check"
            onClick={() => send(Msg.ClickedWalletVerifyP2mr())}
          >
            Verify
          </Button>
        </FieldRow>,
        checked && (
          <Row
            key="checked"
            size="settings"
            ring={checked.admitted ? rings.ok : rings.alert}
            label={checked.admitted ? 'Sweep admitted' : 'Sweep refused'}
            subtitle={firstWords(checked.message || checked.verdict, 6)}
            testId="mesh-wallet-p2mr-result"
          />
        ),
      ]}
    />
  )
}

/**
 * Warns only where there is something to lose: no answer yet or no seed gives idle, a seed without
 * an exit backup gives warn, and a seed with one gives ok. The seed has to be asked about first,
 * or a wallet without any would be warned about too.
 */
function custodyRing(backup: WalletTabModel['backup']) {
  if (!backup?.hasSeed) return rings.idle
  return backup.hasExitBackup ? rings.ok : rings.warn
}
