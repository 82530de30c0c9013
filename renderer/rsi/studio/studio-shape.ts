import { tagged } from '#platform/page/index.ts'
import type { SurgeryArmId } from '#shared/surgery/arms.ts'
import type { SurgeryModelFamily } from '#shared/surgery/families.ts'
import type { SurgeryStudioSnapshot } from '#shared/surgery/snapshot.ts'
import type { Outcome } from '../viz/commands.ts'
import type { VizPaneProps } from '../viz/pane/side-pane.tsx'
import type { SurgeryMode } from '../viz/surgery/modes.ts'

export interface StudioShape {
  props: VizPaneProps
  model: {
    mode: SurgeryMode
    family: SurgeryModelFamily
    armId: SurgeryArmId
    selectedLayer: number
    accent: 'cyan' | 'monochrome'
    isFrozen: boolean
    showsLabels: boolean
    /** What is changed keeps more precision when it is merged into the model. */
    protectsEdited: boolean
    detailsOpen: boolean
    subpanel: StudioSubpanel
    /** What the host told last, perhaps of another choice. */
    snapshot: SurgeryStudioSnapshot | null
    /** Grows when the host has something new to tell. */
    changes: number
    /** How the last thing went that was asked for. */
    outcome: Outcome | null
    isSwapping: boolean
  }
  messages: StudioMessages
  events: {}
}

export type StudioSubpanel = 'inspector' | 'marketplace' | 'commission'

interface StudioMessages {
  SurgeryStudioSelectedMode: { mode: SurgeryMode; layerIndex?: number }
  SurgeryStudioSelectedFamily: { family: SurgeryModelFamily }
  SurgeryStudioSelectedArm: { armId: SurgeryArmId }
  SurgeryStudioSelectedLayer: { layerIndex: number }
  SurgeryStudioToggledProtectEdited: {}
  SurgeryStudioToggledLabels: {}
  SurgeryStudioToggledFreeze: {}
  SurgeryStudioToggledAccent: {}
  SurgeryStudioToggledDetails: { open: boolean }
  SurgeryStudioSwitchedSubpanel: { subpanel: StudioSubpanel }
  SurgeryStudioRequestedPopout: {}
  NeedsSnapshot: {}
  SurgeryStudioSnapshotSynced: { snapshot: SurgeryStudioSnapshot | null }
  SurgeryStudioRequestedHotSwap: { armId: SurgeryArmId }
  SurgeryStudioHotSwapSettled: { outcome: Outcome }
  SurgeryStudioSubmittedCommission: { objectiveProfile: string; maxKlNats: number; usdCapCents: number }
  SurgeryStudioJobCommissioned: { outcome: Outcome }
}
export const Msg = tagged<StudioMessages>()
