/*
 * Shows visitors without an account what the network offers, with a button to log in. It relies on
 * the overview alone, which is the one thing the page loads without an account. As long as that is
 * missing, a plain invitation stands in its place; afterwards come the figures and the list of
 * models.
 */
import { countOf } from '../../base/format.ts'
import { Row } from '../../ui/controls/rows/row.tsx'
import { SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { meshModeLabel } from '../labels.ts'
import { Msg } from '../page-shape.ts'
import { Figures, type Shown } from './pieces.tsx'

const explanation = 'The mesh of computers that lend each other their power.'

/** What everybody may know of the network. Programs of the desktop ask nothing without an account, so they know nothing. */
export const SignedOut = ({ model: { overview }, send }: Shown) => {
  // Made once and used in both layouts, so logging in is possible whether or not the overview has
  // arrived.
  const logIn = (
    <Button size="sm" testId="mesh-login-cta" onClick={() => send(Msg.WantedSignIn())}>
      Log in
    </Button>
  )
  // Covers waiting and failure alike: neither a loading state nor a reason is shown here. Both
  // layouts carry the same test id, so a test that finds it doesn't yet know which one it sees.
  if (!overview) {
    return (
      <div class="vx-mesh-invitation" data-testid="mesh-unauthenticated-overview">
        <h2>Zadiz Urur</h2>
        <p>{explanation} Try their models, train your own, and earn with yours.</p>
        {logIn}
      </div>
    )
  }
  // The context window is divided by 1024 and rounded, so 131072 reads as '128k context window'.
  // An empty list of models gets a row that says so instead of an empty section.
  const { onlineNodes, seededModels, supportedModels } = overview
  return (
    <div class="vx-mesh-column" data-testid="mesh-unauthenticated-overview">
      <div class="vx-mesh-head">
        <h2>Zadiz Urur</h2>
        <p>
          {explanation} {countOf(onlineNodes, 'node')} online.
        </p>
        {logIn}
      </div>
      <Figures
        testId="mesh-public-kpi-strip"
        figures={[
          { name: 'Nodes', value: `${onlineNodes}`, detail: 'Online now' },
          { name: 'Swarm', value: countOf(seededModels, 'model'), detail: 'Verified weights' },
          { name: 'Catalog', value: countOf(supportedModels.length, 'model'), detail: 'Private inference' },
        ]}
      />
      <SettingsSection
        title="Available models"
        rows={
          supportedModels.length > 0 ? (
            supportedModels.map(({ id, contextWindow, label, minTier }) => (
              <Row
                key={id}
                size="settings"
                ring={{ state: 'semantic' }}
                title={label}
                subtitle={`${meshModeLabel[minTier]} · ${Math.round(contextWindow / 1024)}k context window`}
              />
            ))
          ) : (
            <Row size="settings" ring={{}} title="No models listed" testId="mesh-overview-models-empty" />
          )
        }
      />
    </div>
  )
}
