import { hostCommand } from '#platform/page/index.ts'
import type { AppMsg } from '../messages.ts'

/**
 * A file of the working folder, for the preview, with its patch if it has changes. In the mode `diff` the file itself is
 * read only where there is no patch.
 */
export const LoadAppChatInfoFile = hostCommand<
  { path: string; mode: 'diff' | 'file'; hasChanges: boolean },
  AppMsg<'ChatInfoFilePreviewLoaded'>
>('vantrel/LoadAppChatInfoFile', { mode: 'switch' })

/** Shows a file or folder of the working folder in the file manager. */
export const RevealAppFile = hostCommand<{ path: string }, AppMsg<'ChatInfoRevealSettled'>>('vantrel/RevealAppFile')
