import type { ContextChip, ContextChipKind } from '#shared/contracts/composer-payload.ts'
import type { InlineChipSpec } from './handle.ts'

/** What is mentioned by name. All other chips stand above the text alone. */
const mentioned: readonly ContextChipKind[] = ['file', 'pr', 'thread', 'session', 'model']

/** The chip in the text for one above it; null for those that have none. */
export const mentionOf = ({ id, kind, label, detail, refId }: ContextChip): InlineChipSpec | null =>
  mentioned.includes(kind)
    ? {
        nodeKind: 'mentionChip',
        id,
        label,
        chipKind: kind,
        refId,
        detail,
        renderedText: kind === 'session' ? `@session:${refId}` : undefined,
      }
    : null
