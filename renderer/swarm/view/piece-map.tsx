/*
 * Draws one transfer's pieces as a strip of cells with a legend. PieceMap counts the verified
 * pieces one by one, while pieceCells folds them into a limited number of cells and picks one
 * state for each. Both read the same hex bitfield through hasPiece and cut the piece count to a
 * whole number, so a negative count gives no cells. cellTitle then words the range, state and
 * block counts of a cell for its tooltip.
 */
import type { SwarmTransfer } from '#shared/contracts/swarm.ts'

type CellState = 'verified' | 'swarm' | 'hf' | 'missing'

export interface PieceCell {
  /**
   * Piece numbers start at 0, and both ends belong to the cell.
   */
  readonly first: number
  readonly last: number
  readonly state: CellState
  /** What is being fetched from peers. */
  readonly blocks?: { readonly received: number; readonly total: number }
}

type Pieces = Pick<SwarmTransfer, 'activePieces' | 'bitfieldHex' | 'pieceCount'>

const MOST_CELLS = 192

/** Which parts of a file are here, and which are on their way. */
export const PieceMap = (pieces: Pieces) => {
  const count = Math.max(0, Math.trunc(pieces.pieceCount))
  // A hex digit holds four pieces: piece 5 is bit 2 of the digit at index 1. Digits beyond the end
  // of the string count as 0, so a short bitfield means missing pieces.
  const here = Array.from({ length: count }, (_, index) => hasPiece(pieces.bitfieldHex, index)).filter(Boolean).length
  return (
    <div
      class="vx-swarm-pieces"
      data-testid="swarm-inspector-piece-map"
      data-total-pieces={count}
      data-verified-pieces={here}
    >
      {count === 0 ? (
        <p>No pieces yet</p>
      ) : (
        <div class="vx-swarm-piece-cells" role="img" aria-label={`${here} of ${count} pieces`}>
          {pieceCells(pieces).map((cell) => (
            <i key={cell.first} data-piece-state={cell.state} title={cellTitle(cell)} />
          ))}
        </div>
      )}
      <p class="vx-swarm-legend">
        <span data-piece-state="verified">
          Verified {here}/{count}
        </span>
        <span data-piece-state="swarm">Peers</span>
        <span data-piece-state="hf">Mirror</span>
        <span data-piece-state="missing">Missing</span>
      </p>
    </div>
  )
}

/** A large file has more pieces than anybody could see: then each cell stands for several. */
export function pieceCells({ activePieces, bitfieldHex, pieceCount }: Pieces, most = MOST_CELLS): PieceCell[] {
  const count = Math.max(0, Math.trunc(pieceCount))
  const cells = Math.min(count, most)
  return Array.from({ length: cells }, (_, index) => {
    // Neighbouring ranges meet without gap or overlap: 10 pieces in 4 cells give 0–1, 2–4, 5–6 and
    // 7–9.
    const first = Math.floor((index * count) / cells)
    const last = Math.max(first, Math.floor(((index + 1) * count) / cells) - 1)
    const active = activePieces.filter((piece) => piece.index >= first && piece.index <= last)
    // Peers win over the mirror within a cell, and the last such piece lends its block counts.
    const fromPeers = active.findLast(({ source }) => source === 'swarm')
    if (fromPeers) {
      const blocks = { received: fromPeers.receivedBlocks, total: fromPeers.totalBlocks }
      return { first, last, state: 'swarm', blocks }
    }
    if (active.length > 0) return { first, last, state: 'hf' }
    // One missing piece is enough to make a cell missing, however many it stands for.
    for (let piece = first; piece <= last; piece++) {
      if (!hasPiece(bitfieldHex, piece)) return { first, last, state: 'missing' }
    }
    return { first, last, state: 'verified' }
  })
}

/** The first piece is the highest bit of the first byte. */
const hasPiece = (bitfieldHex: string, index: number) =>
  ((Number.parseInt(bitfieldHex[index >> 2] ?? '0', 16) >> (3 - (index & 3))) & 1) === 1

const stateNames = { verified: 'Verified', swarm: 'From peers', hf: 'From mirror', missing: 'Missing' } as const

function cellTitle({ blocks, first, last, state }: PieceCell): string {
  const pieces = first === last ? `Piece #${first}` : `Pieces #${first}–${last}`
  return `${pieces} · ${stateNames[state]}${blocks ? ` (${blocks.received}/${blocks.total} blocks)` : ''}`
}
