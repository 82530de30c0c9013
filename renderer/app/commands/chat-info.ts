/*
 * Loads what the panel shows of a file and reveals files through the host. A preview asks for the
 * patch first and reads the file only if the patch alone won't do; failures of reading become part
 * of the message.
 */
import { Effect, Layer } from 'effect'
import { textOf } from '#shared/json/fields.ts'
import { askHost } from '../../host-bridge/ask-host.ts'
import { fetchIdeGitPatch } from '../../session/git-changes.ts'
import { readIdeWorkspaceFile } from '../../session/workspace-file.ts'
import { LoadAppChatInfoFile, RevealAppFile } from '../model/commands/chat-info.ts'
import { AppMsg } from '../model/messages.ts'

/** All that git says of a letter or a photo that has changed. */
const onlyDiffers = /^Binary files .*(?<!\/dev\/null) differ$/m

/** Files that the panel beside the conversation shows. */
export const chatInfoCommands = Layer.mergeAll(
  LoadAppChatInfoFile.layer(
    Effect.fnUntraced(function* ({ path, mode, hasChanges }) {
      const changes = hasChanges ? yield* fetchIdeGitPatch(path) : ''
      // A line such as `Binary files a/x and b/x differ` shows nothing useful, so the file is read
      // instead. One that ends in `/dev/null differ` is kept, because the file is gone.
      const patch = onlyDiffers.test(changes) ? '' : changes
      const told = { path, ok: true, content: null, truncated: false, error: null, ...(patch && { patch }) }
      if (mode === 'diff' && patch) return AppMsg.ChatInfoFilePreviewLoaded(told)
      return yield* Effect.match(readIdeWorkspaceFile(path), {
        onSuccess: ({ content, truncated }) => AppMsg.ChatInfoFilePreviewLoaded({ ...told, content, truncated }),
        onFailure({ answer, message }) {
          const error = message || "Couldn't load file preview."
          // A failed answer that still names an absolute path means the file exists, so it can be
          // revealed though not shown.
          const isThere = Boolean(textOf(answer?.absPath))
          return AppMsg.ChatInfoFilePreviewLoaded({ ...told, ok: false, error, ...(isThere && { canReveal: true }) })
        },
      })
    }),
  ),
  RevealAppFile.layer(({ path }) =>
    Effect.map(askHost('ideRevealPath', { relPath: path }), ({ ok, error }) =>
      AppMsg.ChatInfoRevealSettled({ error: ok ? null : (textOf(error) ?? null) }),
    ),
  ),
)
