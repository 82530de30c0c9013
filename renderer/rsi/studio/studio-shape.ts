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
  SelectedMode: { mode: SurgeryMode; layerIndex?: number }
  SelectedFamily: { family: SurgeryModelFamily }
  SelectedArm: { armId: SurgeryArmId }
  SelectedLayer: { layerIndex: number }
  ToggledProtection: {}
  ToggledLabels: {}
  ToggledFreeze: {}
  ToggledAccent: {}
  ToggledDetails: { open: boolean }
  SwitchedSubpanel: { subpanel: StudioSubpanel }
  RequestedPopout: {}
  NeedsSnapshot: {}
  GotSnapshot: { snapshot: SurgeryStudioSnapshot | null }
  RequestedHotSwap: { armId: SurgeryArmId }
  HotSwapSettled: { outcome: Outcome }
  SubmittedCommission: { objectiveProfile: string; maxKlNats: number; usdCapCents: number }
  JobCommissioned: { outcome: Outcome }
}
export const Msg = tagged<StudioMessages>()
