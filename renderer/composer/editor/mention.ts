import type { ContextChip, ContextChipKind } from '#shared/contracts/composer-payload.ts'
import type { InlineChipSpec } from './handle.ts'

/** What is mentioned by name. All other chips stand above the text alone. */
const mentioned: readonly ContextChipKind[] = ['file', 'pr', 'thread', 'session', 'model']

/** The chip in the text for one above it; null for those that have none. */
export function mentionOf(chip: ContextChip): InlineChipSpec | null {
  const { id, kind, label, detail, refId } = chip
  if (!mentioned.includes(kind)) return null
  const renderedText = kind === 'session' ? `@session:${refId}` : undefined
  return { nodeKind: 'mentionChip', id, label, chipKind: kind, refId, detail, renderedText, chip }
}
