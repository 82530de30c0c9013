import type { ComponentChildren } from 'preact'
import type { SwarmPeer, SwarmSeedingStatus, SwarmTracker, SwarmTransfer } from '#shared/contracts/swarm.ts'
import { countOf, formatBytes, formatBytesPerSec } from '../../base/format.ts'
import { CopyButton } from '../../ui/primitives/copy-button.tsx'
import { StatusRing, type StatusRingProps } from '../../ui/primitives/status-ring.tsx'
import { joined } from '../transfer-texts.ts'
import { PieceMap } from './piece-map.tsx'
import { SourceBar } from './source-bar.tsx'

interface TransferDetailsProps {
  readonly transfer: SwarmTransfer
  readonly status: SwarmSeedingStatus
}

const editions = { hybrid: 'BitTorrent v1 and v2', v2: 'BitTorrent v2', v1: 'BitTorrent v1' } as const

const headerChecks = {
  admitted: 'The file begins as a model file does.',
  pending: 'The beginning of the file is not here yet.',
  rejected: 'This does not begin as a model file does.',
  raw: null,
} as const

/** For those who want to know why a transfer is slow, or whether a file is the right one. */
export const TransferDetails = ({ transfer, status }: TransferDetailsProps) => {
  const { id, edition, files, headerGate, pieceCount, pieceLength } = transfer
  const peers = (status.peers ?? []).filter(({ torrentId }) => !torrentId || torrentId === id)
  const trackers = status.trackers ?? []
  const isTorrent = Boolean(transfer.btih || transfer.btmh || transfer.magnet)
  const hashes = [
    { name: 'pieces_root', value: transfer.piecesRoot },
    { name: 'btmh', value: transfer.btmh },
    { name: 'btih', value: transfer.btih },
    { name: 'Magnet', value: transfer.magnet },
  ].filter(({ value }) => value.trim())
  return (
    <div class="vx-swarm-details">
      <Part title="Pieces" testId="swarm-inspector-general">
        {(isTorrent || pieceCount > 0) && <PieceMap {...transfer} />}
        {headerChecks[headerGate] && <p data-testid="swarm-header-gate-badge">{headerChecks[headerGate]}</p>}
        <p>
          {pieceLength > 0 && `${countOf(pieceCount, 'piece')} of ${formatBytes(pieceLength)} · `}
          {isTorrent ? editions[edition] : 'Comes from a web address as a whole.'}
        </p>
      </Part>
      <Part title="Sources">
        <SourceBar {...transfer} />
      </Part>
      {hashes.length > 0 && (
        <Part title="Hashes">
          {hashes.map(({ name, value }) => (
            <div key={name} class="vx-swarm-hash" data-testid={`swarm-copy-${name.toLowerCase()}`}>
              <span>{name}</span>
              <code title={value}>{value}</code>
              <CopyButton copyValue={value} size="xs" ariaLabel={`Copy ${name}`} />
            </div>
          ))}
        </Part>
      )}
      <Part title="Peers" testId="swarm-inspector-peers">
        {peers.length === 0 && <p>Nobody is connected.</p>}
        {peers.map((peer) => (
          <Entry
            key={peer.id}
            title={peer.client}
            note={peer.isLan ? 'Local network' : undefined}
            lines={[peer.endpoint, peerTraffic(peer)]}
          />
        ))}
      </Part>
      {trackers.length > 0 && (
        <Part title="Trackers" testId="swarm-inspector-trackers">
          {trackers.map((tracker) => (
            <Entry
              key={tracker.url}
              ring={trackerRings[tracker.status]}
              title={tracker.url}
              lines={[trackerNews(tracker, Date.now())]}
            />
          ))}
        </Part>
      )}
      <Part title="Files" testId="swarm-inspector-files">
        {files.map(({ bytes, path, relativePath, sha256, verified }) => (
          <Entry
            key={path}
            ring={
              verified ? { state: 'semantic', tone: 'ok', label: 'Verified' } : { state: 'idle', label: 'Not verified' }
            }
            title={relativePath || path}
            lines={[formatBytes(bytes), sha256 && `SHA-256 ${sha256}`]}
          />
        ))}
      </Part>
    </div>
  )
}

const Part = ({ title, testId, children }: { title: string; testId?: string; children: ComponentChildren }) => (
  <section data-testid={testId}>
    <h3>{title}</h3>
    {children}
  </section>
)

interface EntryProps {
  readonly ring?: StatusRingProps
  readonly title: string
  readonly note?: string
  readonly lines: readonly string[]
}

const Entry = ({ ring, title, note, lines }: EntryProps) => (
  <div class="vx-swarm-entry">
    <p>
      {ring && <StatusRing {...ring} />}
      <span class="vx-swarm-entry-title" title={title}>
        {title}
      </span>
      {note && <span class="vx-swarm-entry-note">{note}</span>}
    </p>
    {lines.map(
      (line) =>
        line && (
          <p key={line} title={line}>
            {line}
          </p>
        ),
    )}
  </div>
)

const trackerRings: Readonly<Record<SwarmTracker['status'], StatusRingProps>> = {
  ok: { state: 'semantic', tone: 'ok' },
  announcing: { state: 'working', label: 'Announcing' },
  error: { state: 'semantic', tone: 'alert' },
  idle: { state: 'idle' },
  disabled: { state: 'idle', label: 'Off' },
}

/** Why nothing comes or goes, when that is so. */
function peerTraffic(peer: SwarmPeer): string {
  const rates = `↓ ${formatBytesPerSec(peer.downloadBytesPerSec)}  ↑ ${formatBytesPerSec(peer.uploadBytesPerSec)}`
  const isWaiting = peer.amInterested && peer.peerChoking
  return joined(peer.protocol, rates, isWaiting && 'waits for its turn')
}

function trackerNews({ lastAnnounceMs, nextAnnounceMs, seeders, leechers }: SwarmTracker, now: number): string {
  return joined(
    countOf(seeders, 'seeder'),
    countOf(leechers, 'leecher'),
    lastAnnounceMs > 0 && `asked ${spanText(now - lastAnnounceMs)} ago`,
    nextAnnounceMs > now && `again in ${spanText(nextAnnounceMs - now)}`,
  )
}

function spanText(ms: number): string {
  const seconds = Math.max(0, Math.round(ms / 1000))
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${seconds % 60}s`
}
