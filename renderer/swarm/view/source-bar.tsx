/*
 * Shows a file's bytes by source, as a bar with a legend. A source without bytes gets no segment
 * but stays in the legend.
 */
import type { SwarmTransfer } from '#shared/contracts/swarm.ts'
import { formatBytes } from '../../base/format.ts'

/** Where a file's bytes have come from. */
export const SourceBar = ({
  hfBytes,
  lanBytes,
  swarmBytes,
}: Pick<SwarmTransfer, 'hfBytes' | 'lanBytes' | 'swarmBytes'>) => {
  // With 100 swarm bytes, 30 of them local, peers get 70 and the local network 30. Negative
  // results become 0, and the amounts serve directly as flex weights.
  const sources = [
    // Those of the local network are counted among the swarm's.
    { id: 'peers', label: 'Peers', bytes: Math.max(0, swarmBytes - lanBytes) },
    { id: 'lan', label: 'Local network', bytes: Math.max(0, lanBytes) },
    { id: 'mirror', label: 'Mirror', bytes: Math.max(0, hfBytes) },
  ]
  return (
    <div class="vx-swarm-sources" data-testid="swarm-inspector-source-bar">
      <div class="vx-swarm-source-track" aria-hidden="true">
        {sources.map(({ id, bytes }) => bytes > 0 && <i key={id} data-source={id} style={{ flexGrow: bytes }} />)}
      </div>
      <p class="vx-swarm-legend">
        {sources.map(({ id, label, bytes }) => (
          <span key={id} data-source={id}>
            {label} {formatBytes(bytes)}
          </span>
        ))}
      </p>
    </div>
  )
}
