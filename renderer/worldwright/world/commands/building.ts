/*
 * Places and breaks pieces. Both ways end in a new state with a raised revision, an audit entry
 * and a cue, or in a refusal that leaves the state as it was. They share refusalToBreak, because
 * placing a piece under an id in use removes the old one. A chest is kept twice under one id, as a
 * piece and as a container, and breaking removes both.
 */
import { roundToHundredths } from '../../sim/rounding.ts'
import type { WorldCommandOf } from '../commands.ts'
import type { WorldChest, WorldPiece, WorldRole, WorldState } from '../model.ts'
import { isWorldManager } from '../roles.ts'
import { sampleTerrainHeight } from '../terrain.ts'
import { refusalOfClaim } from './claims.ts'
import { accepted, bumped, type CommandResult, protectedBy, refused, withEntry, withoutEntry } from './verdict.ts'

type PlacePiece = WorldCommandOf<'PlacePiece'>

/** The piece that a command makes, and the chest in it. Pages show them before the server has answered. */
export function pieceOfCommand({ manifest }: WorldState, command: PlacePiece) {
  // The time and the owner come from the command, so a page that runs this ahead of the server
  // gets the same piece from the same manifest.
  const { pieceId, pieceKind: kind, x, z, rotY = 0, actorId, actorName, wallTimeMs } = command
  const y = command.y ?? sampleTerrainHeight(manifest.seed, x, z, manifest.generatorVersion)
  const owner = { ownerActorId: actorId, ownerName: actorName }
  const place = { x: roundToHundredths(x), y: roundToHundredths(y), z: roundToHundredths(z), rotY }
  const piece: WorldPiece = { id: pieceId, kind, ...place, ...owner, createdAtMs: wallTimeMs }
  const label = command.chestLabel ?? `${actorName}'s Chest`
  // A wish in the command wins, even false. Without one, chests are locked in worlds where pieces
  // are protected.
  const locked = command.lockedChest ?? manifest.autoOwnership
  const chest: WorldChest | undefined = kind === 'chest' ? { pieceId, label, ...owner, locked, items: [] } : undefined
  // The position before rounding. Placing checks zones against this one, while breaking checks
  // them against the rounded one in the piece.
  return { piece, chest, at: { x, y, z } }
}

export function placePiece(state: WorldState, role: WorldRole, command: PlacePiece): CommandResult {
  if (role === 'visitor') return refused(state, 'Visitors cannot build in this world.', 'protected_buzz')
  // Nothing is stored yet: the piece is made first because the zone check needs its height, which
  // the command may lack.
  const { piece, chest, at } = pieceOfCommand(state, command)
  const refusal = refusalOfClaim(state, command.actorId, at, 'noPlace')
  if (refusal) return refusal
  // A piece with the id of another one takes its place. Who may not break that one can't remove it like this either.
  const replaced = state.pieces.get(piece.id)
  // Undefined when the id is new, which is the usual case and lets the placing go on.
  const protection = replaced && refusalToBreak(state, role, command.actorId, replaced)
  if (protection) return protection

  const next = {
    ...state,
    manifest: bumped(state, command),
    pieces: withEntry(state.pieces, piece.id, piece),
    chests: chest ? withEntry(state.chests, piece.id, chest) : state.chests,
  }
  const summary = `${command.actorName} placed ${piece.kind}`
  return accepted(
    next,
    { action: 'PlacePiece', by: command, targetId: piece.id, at: piece, summary, after: piece },
    'place',
  )
}

export function breakPiece(state: WorldState, role: WorldRole, command: WorldCommandOf<'BreakPiece'>): CommandResult {
  const piece = state.pieces.get(command.pieceId)
  if (!piece) return refused(state, 'Piece not found.')
  const protection = refusalToBreak(state, role, command.actorId, piece)
  if (protection) return protection

  // Both maps lose the id, whatever the kind of piece.
  const next = {
    ...state,
    manifest: bumped(state, command),
    pieces: withoutEntry(state.pieces, piece.id),
    chests: withoutEntry(state.chests, piece.id),
  }
  // Read from the old state, as the next one no longer has them. For a chest this records its
  // contents at the moment it was broken; for other pieces chest is undefined and drops out of the
  // JSON.
  const before = { piece, chest: state.chests.get(piece.id) }
  const summary = `${command.actorName} broke ${piece.kind}`
  return accepted(next, { action: 'BreakPiece', by: command, targetId: piece.id, at: piece, summary, before }, 'break')
}

function refusalToBreak(state: WorldState, role: WorldRole, actorId: string, piece: WorldPiece) {
  // Ownership counts just while the world has autoOwnership on. With it off, anybody gets past
  // this line.
  if (state.manifest.autoOwnership && piece.ownerActorId !== actorId && !isWorldManager(role)) {
    return protectedBy(state, piece.ownerName)
  }
  // Zones are asked in either case, so they also stop the piece's own owner: bob cannot break his
  // wall in a noBreak zone of ada's unless he is on its list.
  return refusalOfClaim(state, actorId, piece, 'noBreak')
}
