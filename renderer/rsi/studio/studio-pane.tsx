import { component, derive, once, set } from '#platform/page/index.ts'
import { surgeryFamilies } from '#shared/surgery/families.ts'
import { buildReferenceSurgerySnapshot, type SurgeryStudioSnapshot } from '#shared/surgery/snapshot.ts'
import { CommissionSurgeryJob, FetchSurgeryStudioSnapshot, HotSwapSurgeryArm, PopOutViz } from '../viz/commands.ts'
import type { VizPaneProps } from '../viz/pane/side-pane.tsx'
import { Msg, type StudioShape } from './studio-shape.ts'
import { SurgeryStudioView } from './studio-view.tsx'

const deepestLayer = 61
const layerOf = (index: number) => Math.min(deepestLayer, Math.max(0, Math.round(index)))

/** Shows what an adapter changes in a model, and lets the local server answer with it. */
export const SurgeryStudioPane = component<StudioShape>('SurgeryStudio', {
  init: () => ({
    mode: 'surface',
    family: 'qwen4',
    armId: 'arm3_quorlix',
    selectedLayer: 3,
    accent: 'cyan',
    isFrozen: false,
    showsLabels: false,
    protectsEdited: true,
    detailsOpen: false,
    subpanel: 'inspector',
    snapshot: null,
    changes: 0,
    outcome: null,
    isSwapping: false,
  }),
  // Answers don't reach a pane that has been closed.
  keep: {
    as: () => '',
    restore: (model) => set(model, { mode: 'surface', subpanel: 'inspector', outcome: null, isSwapping: false }),
  },
  subscriptions: ({ family, armId, protectsEdited, changes }, props) => {
    const choice = [family, armId, protectsEdited, changes, serverOf(props)?.activeLoraPath]
    return [once(`surgery/Choice:${JSON.stringify(choice)}`, Msg.NeedsSnapshot())]
  },
  update: {
    SurgeryStudioSelectedMode: (model, { mode, layerIndex = model.selectedLayer }) =>
      set(model, { mode, selectedLayer: layerOf(layerIndex) }),
    SurgeryStudioSelectedFamily: (model, { family }) => set(model, { family, selectedLayer: 3, outcome: null }),
    SurgeryStudioSelectedArm: (model, { armId }) => set(model, { armId, outcome: null }),
    SurgeryStudioSelectedLayer: (model, { layerIndex }) =>
      set(model, { mode: 'surface', selectedLayer: layerOf(layerIndex) }),
    SurgeryStudioToggledProtectEdited: (model) => set(model, { protectsEdited: !model.protectsEdited }),
    SurgeryStudioToggledLabels: (model) => set(model, { showsLabels: !model.showsLabels }),
    SurgeryStudioToggledFreeze: (model) => set(model, { isFrozen: !model.isFrozen }),
    SurgeryStudioToggledAccent: (model) => set(model, { accent: model.accent === 'cyan' ? 'monochrome' : 'cyan' }),
    SurgeryStudioToggledDetails: (model, { open }) => set(model, { detailsOpen: open }),
    SurgeryStudioSwitchedSubpanel: (model, { subpanel }) => set(model, { subpanel, outcome: null }),
    SurgeryStudioRequestedPopout: (model) => [model, PopOutViz({ pane: 'surgery_studio' })],

    NeedsSnapshot: (model) => {
      const { family: modelFamily, armId: selectedArmId, protectsEdited: protectEditedPreview } = model
      const choice = { modelFamily, selectedArmId, protectEditedPreview }
      return [model, FetchSurgeryStudioSnapshot(choice).as((snapshot) => Msg.SurgeryStudioSnapshotSynced({ snapshot }))]
    },
    SurgeryStudioSnapshotSynced: (model, { snapshot }) => set(model, { snapshot }),

    SurgeryStudioRequestedHotSwap: (model, { armId }, props) => {
      const { arms, baseModelSha256, modelFamily } = currentSnapshot(model, props)
      const arm = arms.find((known) => known.armId === armId)
      if (!arm || model.isSwapping) return model
      return [
        set(model, { armId, isSwapping: true, outcome: null }),
        HotSwapSurgeryArm({ arm, modelFamily, baseModelSha256 }).as((outcome) =>
          Msg.SurgeryStudioHotSwapSettled({ outcome }),
        ),
      ]
    },
    SurgeryStudioHotSwapSettled: (model, { outcome }) =>
      set(model, { isSwapping: false, outcome, changes: model.changes + 1 }),

    SurgeryStudioSubmittedCommission: (model, order, props) => {
      const { baseModelSha256, modelFamily } = currentSnapshot(model, props)
      const { defaultRank: maxRank, defaultVarKeep: varKeep } = surgeryFamilies[modelFamily]
      return [
        model,
        CommissionSurgeryJob({ ...order, modelFamily, baseModelSha256, maxRank, varKeep }).as((outcome) =>
          Msg.SurgeryStudioJobCommissioned({ outcome }),
        ),
      ]
    },
    SurgeryStudioJobCommissioned: (model, { outcome }) => set(model, { outcome, changes: model.changes + 1 }),
  },
  view: (here) => <SurgeryStudioView {...here} snapshot={currentSnapshot(here.model, here.props)} />,
})

const serverOf = ({ model }: VizPaneProps) => model.localModel?.qwen4?.server

/** What the host told, if it is of the present choice. Until then recorded figures are shown. */
function currentSnapshot(studio: StudioShape['model'], props: VizPaneProps): SurgeryStudioSnapshot {
  const { family, armId, protectsEdited, snapshot } = studio
  const isOfChoice =
    snapshot?.modelFamily === family &&
    snapshot.selectedArmId === armId &&
    snapshot.protectEditedPreview === protectsEdited
  if (isOfChoice) return snapshot
  const { activeLoraPath, activeSurgicalScorecard } = serverOf(props) ?? {}
  return referenceOf(family, armId, protectsEdited, activeLoraPath, activeSurgicalScorecard)
}

type Options = NonNullable<Parameters<typeof buildReferenceSurgerySnapshot>[0]>
const referenceOf = derive(
  (
    modelFamily: Options['modelFamily'],
    selectedArmId: Options['selectedArmId'],
    protectEditedPreview: boolean,
    activeLoraPath: Options['activeLoraPath'],
    activeScorecard: Options['activeScorecard'],
  ) =>
    buildReferenceSurgerySnapshot({
      modelFamily,
      selectedArmId,
      protectEditedPreview,
      activeLoraPath,
      activeScorecard,
    }),
)
