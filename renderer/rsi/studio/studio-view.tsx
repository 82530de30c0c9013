import { Port } from '#platform/page/index.ts'
import { surgeryFamilies, surgeryFamilyOf } from '#shared/surgery/families.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { canShowQwen4Viz } from '../../app/model/shown-viz.ts'
import { PanelHeader } from '../../ui/controls/rows/panel-header.tsx'
import { SelectControl } from '../../ui/controls/select-control.tsx'
import { StyledTabs } from '../../ui/controls/styled-tabs.tsx'
import { ActionsMenu, placeActions } from '../viz/pane/actions-menu.tsx'
import { AttachSurgeryScene } from '../viz/pane/attach-scene.ts'
import { SidePane } from '../viz/pane/side-pane.tsx'
import { type SurgeryMode, surgeryModes } from '../viz/surgery/modes.ts'
import { CommissionForm } from './commission-form.tsx'
import { Marketplace } from './marketplace.tsx'
import { surgeryModeTexts } from './mode-texts.ts'
import { type StudioHere, studioRing } from './studio-here.ts'
import { StudioInspector } from './studio-inspector.tsx'
import { Msg, type StudioSubpanel } from './studio-shape.ts'
import './studio.css'

const families = Object.entries(surgeryFamilies).map(([value, { displayName: label }]) => ({ value, label }))
const isMode = (value: string): value is SurgeryMode => surgeryModes.some((mode) => mode === value)

export const SurgeryStudioView = (here: StudioHere) => {
  const { model, props, send, snapshot } = here
  const { accent, isFrozen, mode, selectedLayer, showsLabels, subpanel } = model
  const { isPopout = false } = props
  const ring = studioRing(here)
  const Subpanel = subpanels[subpanel]
  return (
    <SidePane {...props} mode="surgery_studio" label="Ridedoradi Didazud 3U Veveri">
      <section
        class="vx-viz-pane"
        aria-label="Surgery"
        data-mode={mode}
        data-family={snapshot.modelFamily}
        data-arm={snapshot.selectedArmId}
        data-admitted={ring.label === 'Admitted' ? 'true' : 'false'}
        data-expanded={isPopout || props.model.rightPaneExpanded ? 'true' : 'false'}
        data-testid="app-surgery-studio-pane"
      >
        <div class="vx-viz-top">
          <PanelHeader
            title="Surgery"
            ring={ring}
            testId="app-surgery-header"
            onClose={isPopout ? undefined : () => props.onMessage(AppMsg.ClosedViz({ pane: 'surgery_studio' }))}
          >
            <span class="vx-viz-status" data-testid="app-surgery-status">
              {ring.label}
            </span>
            <SelectControl
              variant="ghost"
              size="sm"
              ariaLabel="Model family"
              value={snapshot.modelFamily}
              items={families}
              testId="app-surgery-family-select"
              onPicked={({ value }) => send(Msg.SurgeryStudioSelectedFamily({ family: surgeryFamilyOf(value) }))}
            />
            <StudioMenu {...here} />
          </PanelHeader>
        </div>
        <StyledTabs
          className="vx-viz-tabs"
          value={mode}
          tabs={surgeryModes.map((value) => ({
            value,
            label: surgeryModeTexts[value].word,
            panel: () => <Subpanel {...here} />,
          }))}
          testId="app-surgery-mode-rail"
          onSelect={(value) => send(Msg.SurgeryStudioSelectedMode({ mode: isMode(value) ? value : 'surface' }))}
        />
        <Port
          of={AttachSurgeryScene}
          args={{ data: snapshot, focus: mode, selectedLayer, accent, isFrozen, showsLabels }}
          on={(event) => {
            if (event.kind === 'toggled_accent') return send(Msg.SurgeryStudioToggledAccent())
            if (event.kind === 'toggled_freeze') return send(Msg.SurgeryStudioToggledFreeze())
            send(Msg.SurgeryStudioSelectedMode({ mode: event.focus, layerIndex: event.layerIndex }))
            if (event.armId) send(Msg.SurgeryStudioSelectedArm({ armId: event.armId }))
          }}
        >
          <div class="vx-viz-canvas" data-testid="app-surgery-viz-canvas-host" />
        </Port>
      </section>
    </SidePane>
  )
}

const subpanels = { inspector: StudioInspector, marketplace: Marketplace, commission: CommissionForm }

const subpanelLabels: ReadonlyArray<readonly [StudioSubpanel, string]> = [
  ['inspector', 'Inspector'],
  ['marketplace', 'Marketplace'],
  ['commission', 'Commission run'],
]

const StudioMenu = ({ model, props, send }: StudioHere) => (
  <ActionsMenu
    label="Surgery options"
    testId="app-surgery-menu"
    actions={[
      ...subpanelLabels.map(([subpanel, label]) => ({
        value: `sub:${subpanel}`,
        label,
        checked: model.subpanel === subpanel,
        run: () => send(Msg.SurgeryStudioSwitchedSubpanel({ subpanel })),
      })),
      {
        value: 'protect',
        label: `Protected merge: ${model.protectsEdited ? 'On' : 'Off'}`,
        separatorBefore: true,
        run: () => send(Msg.SurgeryStudioToggledProtectEdited()),
      },
      {
        value: 'labels',
        label: model.showsLabels ? 'Hide 3D labels' : 'Show 3D labels',
        run: () => send(Msg.SurgeryStudioToggledLabels()),
      },
      {
        value: 'freeze',
        label: model.isFrozen ? 'Resume' : 'Freeze',
        run: () => send(Msg.SurgeryStudioToggledFreeze()),
      },
      { value: 'accent', label: 'Switch palette', run: () => send(Msg.SurgeryStudioToggledAccent()) },
      ...placeActions(
        props,
        () => send(Msg.SurgeryStudioRequestedPopout()),
        canShowQwen4Viz(props.model) && {
          value: 'inference',
          label: 'Inference 3D',
          run: () => props.onMessage(AppMsg.OpenedViz({ pane: 'qwen4_inference' })),
        },
      ),
    ]}
  />
)
