import { PieceKind } from '../world/model.ts'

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

/** "hab_wall" becomes "hab wall", in names of kinds only: players choose their own. */
export const inWords = (summary: string) =>
  PieceKind.literals.reduce((text, kind) => text.replaceAll(kind, kind.replaceAll('_', ' ')), summary)

/** Worlds often have the same name. */
export const dayOf = (timeMs: number) =>
  new Date(timeMs).toLocaleDateString('en-US', { month: 'short', day: 'numeric' })
