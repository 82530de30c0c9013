/*
 * Renders what is known of one transfer in sections, from its pieces and sources down to its
 * files. Peers are narrowed to this transfer, while the trackers and the lines on discovery are
 * those of the whole status. `Part` frames a section, and `Entry` gives peers, trackers and files
 * the same form. The component keeps no state; a press on "Open folder" leaves through `onReveal`.
 */
import type { ComponentChildren } from 'preact'
import type { SwarmSeedingStatus, SwarmTracker, SwarmTransfer } from '#shared/contracts/swarm.ts'
import { countOf, formatBytes } from '../../base/format.ts'
import { Button } from '../../ui/primitives/button.tsx'
import { CopyButton } from '../../ui/primitives/copy-button.tsx'
import { StatusRing, type StatusRingProps } from '../../ui/primitives/status-ring.tsx'
import {
  discoverySummary,
  peerFlagMeaning,
  peerFlagString,
  peerTraffic,
  shortenMiddle,
  trackerNews,
} from './connection-texts.ts'
import { PieceMap } from './piece-map.tsx'
import { SourceBar } from './source-bar.tsx'

interface TransferDetailsProps {
  readonly transfer: SwarmTransfer
  /**
   * Covers more than this transfer, which is why its peers have to be filtered by `torrentId`.
   */
  readonly status: SwarmSeedingStatus
  /**
   * Gets the path of the pressed entry in `files`, which needn't be the path of the transfer
   * itself.
   */
  readonly onReveal: (filePath: string) => void
}

/**
 * Read only for a torrent. Other transfers get the sentence about the web address, whatever their
 * `edition` says.
 */
const editions = { hybrid: 'BitTorrent v1 and v2', v2: 'BitTorrent v2', v1: 'BitTorrent v1' } as const

/**
 * `null` means that there is nothing to say, and then no paragraph is drawn at all.
 */
const headerChecks = {
  admitted: 'The file begins as a model file does.',
  pending: 'The beginning of the file is not here yet.',
  rejected: 'This does not begin as a model file does.',
  raw: null,
} as const

/** For those who want to know why a transfer is slow, or whether a file is the right one. */
export const TransferDetails = ({ transfer, status, onReveal }: TransferDetailsProps) => {
  const { id, edition, files, headerGate, pieceCount, pieceLength } = transfer
  // A peer that names no torrent can't be ruled out, so it is listed under each transfer. For the
  // id "a", peers with "a" or with no id stay and those with "b" go.
  const peers = (status.peers ?? []).filter(({ torrentId }) => !torrentId || torrentId === id)
  const trackers = status.trackers ?? []
  // One of the three is enough, and an empty string counts as absent. `piecesRoot` doesn't count,
  // so a transfer can show that hash and still be described as coming from a web address.
  const isTorrent = Boolean(transfer.btih || transfer.btmh || transfer.magnet)
  // Blank values fall out here, so that no row offers an empty text to copy; if none are left, the
  // whole section goes. The name is also the key and, in lower case, the end of the test id:
  // "Magnet" becomes `swarm-copy-magnet`.
  const hashes = [
    { name: 'pieces_root', value: transfer.piecesRoot },
    { name: 'btmh', value: transfer.btmh },
    { name: 'btih', value: transfer.btih },
    { name: 'Magnet', value: transfer.magnet },
  ].filter(({ value }) => value.trim())
  // A torrent gets its piece map even while its piece count is 0; anything else needs at least one
  // piece. The size of the pieces is left out while it is 0. `trackerNews` is given the time of
  // this render, so a text that depends on it gets no newer until the next one. A file without a
  // relative path is titled with its full path.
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
        {peers.length === 0 && <p data-testid="swarm-inspector-peers-empty">Nobody is connected.</p>}
        {peers.map((peer) => (
          <Entry
            key={peer.id}
            testId="swarm-peer-row"
            title={peer.client}
            note={peer.isLan ? 'Local network' : undefined}
            lines={[peer.endpoint, peerTraffic(peer)]}
          >
            <code title={peerFlagMeaning(peer)}>{peerFlagString(peer)}</code>
          </Entry>
        ))}
      </Part>
      <Part title="Trackers" testId="swarm-inspector-trackers">
        <div data-testid="swarm-inspector-discovery-sources">
          {discoverySummary(status).map((line) => (
            <p key={line}>{line}</p>
          ))}
        </div>
        {trackers.map((tracker) => (
          <Entry
            key={tracker.url}
            testId="swarm-tracker-row"
            ring={trackerRings[tracker.status]}
            title={tracker.url}
            note={`Tier ${tracker.tier}`}
            lines={[trackerNews(tracker, Date.now())]}
          />
        ))}
      </Part>
      <Part title="Files" testId="swarm-inspector-files">
        {files.map(({ bytes, path, piecesRoot, relativePath, sha256, verified }) => (
          <Entry
            key={path}
            testId="swarm-file-row"
            ring={
              verified ? { state: 'semantic', tone: 'ok', label: 'Verified' } : { state: 'idle', label: 'Not verified' }
            }
            title={relativePath || path}
            lines={[
              formatBytes(bytes),
              sha256 && `SHA-256 ${sha256}`,
              `pieces_root ${shortenMiddle(piecesRoot, 10, 8)}`,
            ]}
          >
            <Button
              color="secondary"
              variant="ghost"
              size="xs"
              testId="swarm-file-reveal-btn"
              onClick={() => onReveal(path)}
            >
              Open folder
            </Button>
          </Entry>
        ))}
      </Part>
    </div>
  )
}

/**
 * Sections without a `testId` simply have no such attribute, as undefined attributes aren't
 * written.
 */
const Part = ({ title, testId, children }: { title: string; testId?: string; children: ComponentChildren }) => (
  <section data-testid={testId}>
    <h3>{title}</h3>
    {children}
  </section>
)

interface EntryProps {
  /**
   * Left out for peers, which then have no ring at all.
   */
  readonly ring?: StatusRingProps
  readonly title: string
  readonly note?: string
  /**
   * An empty string is skipped, which lets a caller write `sha256 && ...` for a hash that may be
   * missing. The text is also the key, so lines within one entry should differ.
   */
  readonly lines: readonly string[]
  readonly testId: string
  /** At the end of the first line. */
  readonly children?: ComponentChildren
}

/**
 * The first line is a `p`, and HTML allows only inline content there. A `div` among the children
 * would not be valid.
 */
const Entry = ({ ring, title, note, lines, testId, children }: EntryProps) => (
  <div class="vx-swarm-entry" data-testid={testId}>
    <p>
      {ring && <StatusRing {...ring} />}
      <span class="vx-swarm-entry-title" title={title}>
        {title}
      </span>
      {note && <span class="vx-swarm-entry-note">{note}</span>}
      {children}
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

/**
 * The record covers the whole union, so a new tracker status doesn't compile until it has a ring
 * here. `idle` and `disabled` share a state, and only the label "Off" sets them apart.
 */
const trackerRings: Readonly<Record<SwarmTracker['status'], StatusRingProps>> = {
  ok: { state: 'semantic', tone: 'ok' },
  announcing: { state: 'working', label: 'Announcing' },
  error: { state: 'semantic', tone: 'alert' },
  idle: { state: 'idle' },
  disabled: { state: 'idle', label: 'Off' },
}
