/*
 * Turns one topology node into the props of the graph's inspector: a short card and a longer list
 * of details. It keeps no state, so whether the details are open comes from the caller, and both
 * callbacks go back there.
 */
import { countOf } from '../../base/format.ts'
import { SplineGraphInspector } from '../../ui/graph/graph-inspector.tsx'
import type { StatusRingProps } from '../../ui/primitives/status-ring.tsx'
import { meshModeLabel } from '../labels.ts'
import type { MeshTopologyNode } from '../records.ts'

interface NodeCardProps {
  readonly node: MeshTopologyNode
  readonly detailsOpen: boolean
  readonly onDetails: (open: boolean) => void
  readonly onTry: () => void
}

/** What there is to know of a computer or a place of the network. */
export const NodeCard = ({ node, detailsOpen, onDetails, onTry }: NodeCardProps) => {
  const { hardware, label, online, privacyTier, region, role, seededCount = 0, stateLabel } = node
  const state = online ? 'Online' : 'Offline'
  const tier = privacyTier && meshModeLabel[privacyTier]
  const bullets = [hardware, tier, region, seededCount > 0 && `${countOf(seededCount, 'model')} seeded`]
  // `flatMap` drops what is undefined, false or empty, because `[]` adds nothing. A node with only
  // a region and a `seededCount` of 0 gets one bullet, the region; with nothing left, the card
  // shows the online state instead.
  const told = bullets.flatMap((bullet) => bullet || [])
  return (
    <SplineGraphInspector
      testId="mesh-node"
      card={{
        name: label,
        ring: ringOf(node),
        bullets: told.length > 0 ? told : [state],
        summary: stateLabel ?? (online ? 'Connected mesh node.' : 'Offline node.'),
        action: role === 'hosted_stoba' ? { label: 'Test in Playground', onPress: onTry } : undefined,
      }}
      details={[
        { label: 'Role', value: role.replaceAll('_', ' ') },
        { label: 'Status', value: state },
        ...detail('Hardware', hardware),
        ...detail('Region', region),
        ...detail('Privacy', tier),
      ]}
      detailsOpen={detailsOpen}
      onDetailsOpen={onDetails}
    />
  )
}

/**
 * Gives a list of one row or none, so that spreading it leaves no empty row.
 */
const detail = (label: string, value: string | undefined) => (value ? [{ label, value }] : [])

function ringOf({ online, role }: MeshTopologyNode): StatusRingProps {
  // The hub is tested first, so its ring is the same online or offline.
  if (role === 'hub') return { state: 'person', label: 'Centre' }
  return online ? { state: 'semantic', tone: 'ok', label: 'Online' } : { state: 'idle', label: 'Offline' }
}
