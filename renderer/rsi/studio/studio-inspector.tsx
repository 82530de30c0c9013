import { surgeryFamilies } from '#shared/surgery/families.ts'
import type { SurgeryGateCard } from '#shared/surgery/gate-cards.ts'
import type { SurgeryLayer } from '#shared/surgery/layer-map.ts'
import { InspectorCard } from '../../ui/graph/inspector-card.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { ViewDetails } from '../viz/pane/view-details.tsx'
import { surgeryModeTexts } from './mode-texts.ts'
import { OutcomeNote } from './outcome-note.tsx'
import { type StudioHere, selectedArm, studioRing } from './studio-here.ts'
import { Msg } from './studio-shape.ts'

/** Which adapter is compared, what was measured of it, and what it changes. */
export const StudioInspector = (here: StudioHere) => {
  const { model, send, snapshot } = here
  const text = surgeryModeTexts[model.mode]
  const arm = selectedArm(snapshot)
  return (
    <>
      <div class="vx-studio-line">
        {snapshot.arms.map(({ armId, gate6Verdict, shortLabel }) => (
          <Button
            key={armId}
            size="xs"
            variant={armId === arm.armId ? 'solid' : 'outline'}
            color={gate6Verdict === 'fail' ? 'danger' : armId === arm.armId ? 'primary' : 'secondary'}
            selected={armId === arm.armId}
            attrs={{ 'aria-pressed': armId === arm.armId ? 'true' : 'false' }}
            testId={`app-surgery-arm-${armId}`}
            onClick={() => send(Msg.SurgeryStudioSelectedArm({ armId }))}
          >
            {shortLabel}
          </Button>
        ))}
        <span class="vx-studio-space" />
        <HotSwapButton {...here} />
      </div>
      <OutcomeNote outcome={model.outcome} />
      <InspectorCard
        name={text.word}
        ring={studioRing(here)}
        bullets={[
          `${snapshot.editedTensorCount} edited / ${snapshot.frozenTensorCount} frozen`,
          `Canary ${arm.canaryPassed}/${arm.canaryTotal} · ${percent(arm.voiceRefusalRate, 1)} refusals`,
          `Drop ${arm.reasonAccDrop.toFixed(3)} · depth ${arm.reasonDepthRatio.toFixed(2)} · KL ${arm.klNats.toFixed(3)}`,
          `${arm.decodeTokPerSec.toFixed(1)} tok/s · MTP ${percent(arm.mtpAcceptRate, 1)}`,
        ]}
        summary={text.summary}
        action={{ label: model.isFrozen ? 'Resume' : 'Freeze', onPress: () => send(Msg.SurgeryStudioToggledFreeze()) }}
        testId="app-surgery-inspector-card"
      />
      {!snapshot.activeScorecard && (
        <p class="vx-studio-quiet">
          Surgery is a small change to a model that leaves most of it as it was. These figures were recorded elsewhere,
          as an example.
        </p>
      )}
      <Gates gates={snapshot.gates} />
      <div class="vx-studio-line">
        <SubpanelButton {...here} subpanel="marketplace" label="Marketplace" />
        <SubpanelButton {...here} subpanel="commission" label="Commission" />
      </div>
      <Details {...here} />
    </>
  )
}

const HotSwapButton = ({ model: { isSwapping }, send, snapshot }: StudioHere) => {
  const { activeOnServer, armId } = selectedArm(snapshot)
  const isBase = armId === 'arm1_base'
  const isBlocked = !isBase && !snapshot.admissionPassed
  const isActive = !isBase && !isBlocked && activeOnServer
  const label = isBase ? 'Revert to base' : isBlocked ? 'Blocked by Gate 6' : isActive ? 'Active on server' : 'Hot-swap'
  return (
    <Button
      size="xs"
      variant={isBlocked ? 'outline' : 'soft'}
      color={isBlocked ? 'danger' : 'primary'}
      loading={isSwapping}
      disabled={isBlocked || isActive}
      testId="app-surgery-hotswap-btn"
      onClick={() => send(Msg.SurgeryStudioRequestedHotSwap({ armId }))}
    >
      {label}
    </Button>
  )
}

const SubpanelButton = ({
  subpanel,
  label,
  send,
}: StudioHere & { subpanel: 'marketplace' | 'commission'; label: string }) => (
  <Button
    color="secondary"
    variant="ghost"
    size="xs"
    testId={`app-surgery-open-${subpanel}-btn`}
    onClick={() => send(Msg.SurgeryStudioSwitchedSubpanel({ subpanel }))}
  >
    {label}
  </Button>
)

const Gates = ({ gates }: { gates: readonly SurgeryGateCard[] }) => (
  <ul class="vx-studio-gates" data-testid="app-surgery-live-gates">
    {gates.map(({ gateNumber, label, observedText, status }) => (
      <li key={gateNumber} data-gate-status={status}>
        <strong>{label}</strong>
        <em>{status.toUpperCase()}</em>
        <span>{observedText}</span>
      </li>
    ))}
  </ul>
)

const choosableLayers = [0, 3, 7, 11, 15, 19, 23, 27, 31, 35, 39, 40]

const Details = ({ model, send, snapshot }: StudioHere) => {
  const { detailsOpen, mode, selectedLayer } = model
  const text = surgeryModeTexts[mode]
  const layer = snapshot.layers.find(({ layerIndex }) => layerIndex === selectedLayer) ?? snapshot.layers[0]
  return (
    <ViewDetails
      text={text}
      prefix="app-surgery"
      equationTestId="app-surgery-math-eq"
      open={detailsOpen}
      layer={selectedLayer}
      layers={snapshot.layers.filter(({ layerIndex }) => choosableLayers.includes(layerIndex)).map(layerItem)}
      layerLabel="Inspect surgical layer"
      onOpen={(open) => send(Msg.SurgeryStudioToggledDetails({ open }))}
      onLayer={(layerIndex) => send(Msg.SurgeryStudioSelectedLayer({ layerIndex }))}
    >
      {layer && <p>{describeLayer(layer)}</p>}
      <p>
        Base SHA-256 {snapshot.baseModelSha256.slice(0, 16)} · Frozen:{' '}
        {surgeryFamilies[snapshot.modelFamily].frozenSurfaceLabel}
      </p>
      <p>{text.whyUnique}</p>
    </ViewDetails>
  )
}

const percent = (share: number, digits = 2) => `${(share * 100).toFixed(digits)}%`

const layerItem = ({ layerIndex, layerKind, meanRelDelta }: SurgeryLayer) => ({
  value: String(layerIndex),
  label:
    layerKind === 'mtp'
      ? `${layerIndex} · MTP (frozen)`
      : `${layerIndex} · ${layerKind.toUpperCase()} (${percent(meanRelDelta)})`,
})

function describeLayer({ edited, layerIndex, layerKind, maxRelDelta, modules }: SurgeryLayer): string {
  const layer = `Layer ${layerIndex} (${layerKind.toUpperCase()})`
  return edited
    ? `${layer}: ${modules.length} edited attention modules · gate_proj frozen · max Δ ${percent(maxRelDelta)}`
    : `${layer}: byte-identical (ΔW = 0.0000%)`
}
