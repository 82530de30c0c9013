import { Effect } from 'effect'
import { command } from '#platform/page/index.ts'
import { getEditorHandle } from './handle.ts'

/** Lets the person write on. `editor` is the test id. */
export const FocusEditor = command('vx-composer/FocusEditor', ({ editor }: { editor: string }) =>
  Effect.sync(() => getEditorHandle(editor)?.focus()),
)
