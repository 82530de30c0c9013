import type { Here } from '#platform/page/index.ts'
import type { SurgeryArm } from '#shared/surgery/arms.ts'
import type { SurgeryStudioSnapshot } from '#shared/surgery/snapshot.ts'
import type { StatusRingProps } from '../../ui/primitives/status-ring.tsx'
import type { StudioShape } from './studio-shape.ts'

/** What every part of the studio gets. */
export interface StudioHere extends Here<StudioShape> {
  readonly snapshot: SurgeryStudioSnapshot
}

export const selectedArm = ({ arms, selectedArmId }: SurgeryStudioSnapshot): SurgeryArm =>
  arms.find(({ armId }) => armId === selectedArmId) ?? arms[2]!

/** What is shown of an adapter that nobody has is an example, and no other is admitted before the host has checked it. */
export function studioRing({ model: { isSwapping }, snapshot }: StudioHere): StatusRingProps {
  const { activeOnServer, adapterPath } = selectedArm(snapshot)
  if (isSwapping) return { state: 'working', label: 'Applying' }
  if (!adapterPath) return { state: 'idle', label: 'Example' }
  if (!snapshot.admissionPassed) return { state: 'semantic', tone: 'alert', label: 'Blocked' }
  if (activeOnServer && snapshot.activeScorecard) return { state: 'semantic', tone: 'ok', label: 'Admitted' }
  return { state: 'idle', label: 'Unverified' }
}
