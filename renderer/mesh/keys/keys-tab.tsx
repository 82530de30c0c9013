/*
 * Shows the gateway address, the keys that still work and a code sample for calling the network.
 * `KeysTab` takes the usable keys from the model and gives each a `Key` row with its tier and a
 * menu to rotate or revoke it. Two tiers are in play: `model.keyTier` applies to keys yet to be
 * made, while each key has a `minTier` of its own. A fresh secret is shown for as long as
 * `model.newKey` is set.
 */
import { CodeBlock } from '../../ui/code/code-block.tsx'
import { DropdownMenu } from '../../ui/controls/dropdown-menu.tsx'
import { Row } from '../../ui/controls/rows/row.tsx'
import { SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { SelectControl } from '../../ui/controls/select-control.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { CopyButton } from '../../ui/primitives/copy-button.tsx'
import { apiAddress } from '../cloud-address.ts'
import { formatRelativeAge, tierItems, tierOf } from '../labels.ts'
import { Msg } from '../page-shape.ts'
import { clientSample } from '../playground/code-samples.ts'
import type { MeshApiKey } from '../records.ts'
import { Awaited, CodeToCopy, type Shown } from '../view/pieces.tsx'
import { usableKeys } from './keys.ts'

/** Keys with which a person's own programs ask the network. */
export const KeysTab = (here: Shown) => {
  const { model, send } = here
  // Checked on the model, because `usableKeys` gives an empty list both for keys not yet loaded
  // and for an account without any.
  if (!model.keys) return <Awaited {...here} name="keys" />
  // Revoked keys are left out, so an account that has no others sees "Create key" and the empty
  // row.
  const keys = usableKeys(model)
  // Taken once, so the address shown, the one copied and the one in the sample agree.
  const address = apiAddress()
  // The sample at the end uses the playground's model and the tier for new keys, so choosing
  // another minimum tier above changes the code as well. A new key with an empty label falls back
  // to a general title, and dismissing the secret sends a message that clears it from the model.
  return (
    <div class="vx-mesh-column" data-testid="mesh-tab-api">
      <div class="vx-mesh-head">
        <h2>API Gateway</h2>
        <p>OpenAI-compatible</p>
        <Button
          size="sm"
          loading={model.working.includes('new-key')}
          testId="mesh-api-create-key"
          onClick={() => send(Msg.ClickedCreateApiKey({}))}
        >
          {keys.length === 0 ? 'Create key' : 'New key'}
        </Button>
      </div>
      {model.newKey && (
        <CodeToCopy
          title={model.newKey.label || 'Secret key created'}
          detail="Shown once"
          code={model.newKey.secret}
          testId="mesh-api-new-secret"
          onDismiss={() => send(Msg.DismissedNewlyMintedKey())}
        />
      )}
      <SettingsSection
        title="Credentials"
        rows={[
          <Row
            key="address"
            size="settings"
            title="Base URL"
            subtitle={address}
            control={<CopyButton copyValue={address} ariaLabel="Copy base URL" testId="mesh-api-copy-base-url" />}
          />,
          <Row
            key="tier"
            size="settings"
            title="Minimum tier"
            subtitle="For new keys"
            control={
              <SelectControl
                value={model.keyTier}
                items={tierItems}
                ariaLabel="Minimum tier"
                testId="mesh-api-default-tier"
                onPicked={({ value }) => send(Msg.ChangedApiDefaultMinTier({ tier: tierOf(value) }))}
              />
            }
          />,
        ]}
      />
      <SettingsSection
        title="API keys"
        rows={
          keys.length > 0 ? (
            keys.map((key) => <Key key={key.keyId} {...here} known={key} />)
          ) : (
            <Row
              size="settings"
              ring={{}}
              title="No API keys"
              subtitle="Create a key for SDK calls."
              testId="mesh-api-keys-empty"
            />
          )
        }
      />
      <CodeBlock
        language="typescript"
        keyPrefix="api-sdk"
        code={clientSample(address, model.playground.model, model.keyTier)}
      />
    </div>
  )
}

/**
 * Any menu choice other than `revoke` counts as rotation, which is the create message with the old
 * key attached. The same message without `old`, sent by the button at the top, asks for an
 * additional key.
 */
const Key = ({ known, model: { now, working }, send }: Shown & { known: MeshApiKey }) => {
  const { keyId, label, lastUsedAtMs, minTier, prefix } = known
  // Changing the tier, rotating and revoking share this one name. While one of them is under way,
  // both controls of this row are locked, and the rows of other keys are not.
  const isBusy = working.includes(`key:${keyId}`)
  // The null check has to come before the age is formatted, because `formatRelativeAge` answers
  // "just now" for a time that is not above 0, and a key never used would seem to be in use.
  return (
    <Row
      size="settings"
      ring={isBusy ? { state: 'working' } : { state: 'semantic' }}
      title={label}
      subtitle={`${prefix}•••• · ${lastUsedAtMs === null ? 'Never used' : `Last used ${formatRelativeAge(lastUsedAtMs, now)}`}`}
      control={
        <>
          <SelectControl
            value={minTier}
            items={tierItems}
            disabled={isBusy}
            ariaLabel={`${label} minimum tier`}
            testId={`mesh-api-key-tier-${keyId}`}
            onPicked={({ value }) => send(Msg.ChangedApiKeyMinTier({ keyId, tier: tierOf(value) }))}
          />
          <DropdownMenu
            triggerLabel={`More for ${label}`}
            triggerVariant="ghost"
            iconOnly
            align="end"
            disabled={isBusy}
            testId={`mesh-api-more-${keyId}`}
            items={[
              { value: 'rotate', label: 'Rotate', testId: `mesh-api-rotate-${keyId}` },
              { value: 'revoke', label: 'Revoke', danger: true, testId: `mesh-api-revoke-${keyId}` },
            ]}
            onPicked={({ value }) =>
              send(value === 'revoke' ? Msg.ClickedRevokeApiKey({ keyId }) : Msg.ClickedCreateApiKey({ old: known }))
            }
          />
        </>
      }
    />
  )
}
