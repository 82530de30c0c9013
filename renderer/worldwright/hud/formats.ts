import { AccessGate, PieceKind, WorldRole } from '../world/model.ts'

const MINUTE_MS = 60_000

/** "5m ago" */
export function formatRelativeAge(atMs: number, nowMs: number): string {
  const minutes = Math.floor(Math.max(0, nowMs - atMs) / MINUTE_MS)
  if (minutes < 1) return 'Just now'
  if (minutes < 60) return `${minutes}m ago`
  const hours = Math.floor(minutes / 60)
  return hours < 24 ? `${hours}h ago` : `${Math.floor(hours / 24)}d ago`
}

/** "2 KB" */
export const formatByteSize = (bytes: number) => (bytes < 1024 ? `${bytes} B` : `${Math.round(bytes / 1024)} KB`)

const gameWords = [...PieceKind.literals, ...WorldRole.literals, ...AccessGate.fields.mode.literals]

/** "hab_wall" becomes "hab wall", in the game's own names only: players choose theirs. */
export const inWords = (summary: string) =>
  gameWords.reduce((text, word) => text.replaceAll(word, word.replaceAll('_', ' ')), summary)

/** Worlds often have the same name. */
export const dayOf = (timeMs: number) =>
  new Date(timeMs).toLocaleDateString('en-US', { month: 'short', day: 'numeric' })
