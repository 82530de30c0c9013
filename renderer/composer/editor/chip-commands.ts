import { Effect } from 'effect'
import { command } from '#platform/page/index.ts'
import { getEditorHandle, type InlineChipSpec } from './handle.ts'

/** Changes to the chips in the text. The editor tells the composer the new text. */

/** Puts a chip in the place of `[from, to)` in the prompt. `editor` is the test id. */
export const InsertInlineChip = command(
  'vx-composer/InsertInlineChip',
  ({ editor, chip, from, to }: { editor: string; chip: InlineChipSpec; from: number; to: number }) =>
    Effect.sync(() => getEditorHandle(editor)?.insertChip(chip, from, to)),
)

export const RemoveInlineChip = command(
  'vx-composer/RemoveInlineChip',
  ({ editor, id }: { editor: string; id: string }) => Effect.sync(() => getEditorHandle(editor)?.removeChip(id)),
)
