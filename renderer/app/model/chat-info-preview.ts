import type { ChatInfoDiffFile, ChatInfoPreviewState } from './chat-info.ts'

/** How the preview of a file changes. While the next one is `loading`, the file has to be read. */

export interface ChosenFile {
  readonly path: string
  readonly name: string
  readonly source: 'diff' | 'message'
}

/** Opens a file: its changes, when there are any to show. Chosen once more, it closes. */
export function choosePreview(
  open: ChatInfoPreviewState | null,
  { path, name, source }: ChosenFile,
  changed: Partial<ChatInfoDiffFile> = {},
): ChatInfoPreviewState | null {
  if (open?.path === path) return null
  const { additions, deletions, patch = null } = changed
  const preview = { path, name, error: null, additions, deletions, patch, content: null, truncated: false }
  return source === 'diff' && patch
    ? { ...preview, mode: 'diff', loading: false }
    : { ...preview, mode: 'file', loading: true }
}

export const switchPreview = (
  open: ChatInfoPreviewState,
  mode: ChatInfoPreviewState['mode'],
): ChatInfoPreviewState => ({ ...open, mode, loading: mode === 'file' && open.content === null, error: null })

export interface LoadedFile {
  readonly path: string
  readonly ok: boolean
  readonly content: string | null
  readonly truncated: boolean
  readonly error: string | null
}

/** An answer that was meant for another file changes nothing. */
export function fillPreview(
  open: ChatInfoPreviewState | null,
  { path, ok, content, truncated, error }: LoadedFile,
): ChatInfoPreviewState | null {
  if (open?.path !== path) return open
  return { ...open, loading: false, content: ok ? content : null, truncated, error: ok ? null : error }
}
