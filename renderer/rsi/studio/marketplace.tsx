import { corvaneAdapterId } from '#shared/surgery/arms.ts'
import type { SurgeryMarketplaceEntry } from '#shared/surgery/snapshot.ts'
import { Button } from '../../ui/primitives/button.tsx'
import { OutcomeNote } from './outcome-note.tsx'
import type { StudioHere } from './studio-here.ts'
import { Msg } from './studio-shape.ts'
import { SubpanelHead } from './subpanel-head.tsx'

/** Adapters of other people. None is published yet, so these are examples. */
export const Marketplace = (here: StudioHere) => {
  const { model, snapshot } = here
  return (
    <div class="vx-studio-subpanel" data-testid="app-surgery-marketplace">
      <SubpanelHead {...here} title="Marketplace" note={`Pinned to ${snapshot.baseModelName}`} />
      <p class="vx-studio-quiet">No adapter is published yet. These are examples.</p>
      <OutcomeNote outcome={model.outcome} />
      {snapshot.marketplace.map((entry) => (
        <Offer key={entry.adapterId} {...here} entry={entry} />
      ))}
    </div>
  )
}

const Offer = ({ entry, model, send }: StudioHere & { entry: SurgeryMarketplaceEntry }) => {
  const { adapterId, admitted, klNats, reasonSummary, title, usdCents, verdict } = entry
  const armId = adapterId === corvaneAdapterId ? 'arm2_corvane' : 'arm3_quorlix'
  return (
    <article class="vx-studio-offer" data-testid={`app-surgery-mkt-${adapterId}`}>
      <h4>{title}</h4>
      <span>{usdCents <= 0 ? 'Local $0' : `$${(usdCents / 100).toFixed(2)}`}</span>
      <p>
        {verdict.toUpperCase()} · KL {klNats.toFixed(3)} · {reasonSummary}
      </p>
      <div class="vx-studio-line">
        <Button
          color="secondary"
          variant="ghost"
          size="xs"
          onClick={() => {
            send(Msg.SurgeryStudioSelectedArm({ armId }))
            send(Msg.SurgeryStudioSelectedMode({ mode: 'gates' }))
            send(Msg.SurgeryStudioSwitchedSubpanel({ subpanel: 'inspector' }))
          }}
        >
          Preview 3D
        </Button>
        <Button
          size="xs"
          variant={admitted ? 'soft' : 'outline'}
          color={admitted ? 'primary' : 'danger'}
          disabled={!admitted || model.isSwapping}
          onClick={() => send(Msg.SurgeryStudioRequestedHotSwap({ armId }))}
        >
          {admitted ? 'Hot-swap' : 'Blocked'}
        </Button>
      </div>
    </article>
  )
}
