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
  changed?: Partial<ChatInfoDiffFile>,
): ChatInfoPreviewState | null {
  if (open?.path === path) return null
  const { additions, deletions, patch = null } = changed ?? {}
  const mode = source === 'diff' && changed ? 'diff' : 'file'
  const loading = mode === 'file' || !patch
  return { path, name, mode, loading, error: null, additions, deletions, patch, content: null, truncated: false }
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
  readonly patch?: string
  readonly canReveal?: true
}

/** An answer that was meant for another file changes nothing. */
export function fillPreview(
  open: ChatInfoPreviewState | null,
  { path, ok, content, truncated, error, patch: told, canReveal }: LoadedFile,
): ChatInfoPreviewState | null {
  if (open?.path !== path) return open
  const patch = told ?? open.patch
  const mode = patch ? open.mode : 'file'
  const read = { content: ok ? content : null, truncated, error: ok ? null : error, canReveal }
  return { ...open, mode, loading: false, patch, ...read }
}

/** Agents also name files by their whole path; the host wants it seen from the working folder. */
export function pathWithin(folder: string, path: string): string {
  const isWithin = folder !== '' && slashed(path).startsWith(`${slashed(folder)}/`)
  return isWithin ? path.slice(folder.length + 1) : path
}

const slashed = (path: string) => path.replaceAll('\\', '/')
