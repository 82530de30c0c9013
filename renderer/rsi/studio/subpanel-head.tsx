import { Button } from '../../ui/primitives/button.tsx'
import type { StudioHere } from './studio-here.ts'
import { Msg } from './studio-shape.ts'

/** What a part of the studio is, and the way back to the inspector. */
export const SubpanelHead = ({ title, note, send }: StudioHere & { title: string; note: string }) => (
  <header class="vx-studio-line">
    <h3>{title}</h3>
    <span class="vx-studio-quiet vx-studio-space">{note}</span>
    <Button
      color="secondary"
      variant="ghost"
      size="xs"
      onClick={() => send(Msg.SurgeryStudioSwitchedSubpanel({ subpanel: 'inspector' }))}
    >
      Back
    </Button>
  </header>
)
