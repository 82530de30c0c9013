/*
 * Hands what a person does in a chat to the engine, after reading ids and texts from loosely typed
 * params. Undoing a turn, undoing its unclear files and putting a turn back all pass through
 * `lookingAfter`, which has git's state read again once they succeed. The rest deals with
 * transcripts, side questions, tool servers and the config file.
 */
import type { SessionCalls } from '#shared/ipc/calls/sessions.ts'
import { listOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { count } from '#shared/json/readers.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { desktopShell } from '../../base/shell.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'

/** What a person does with the session that the window shows, and with the tool servers of all sessions. */
export const sessionInvokes = invokeFamily<SessionCalls, DesktopRuntime>({
  ideCompactSession: ({ engine }, { conversationId }) => engine.compactSession(trimmedTextOf(conversationId)),
  ideForkSession: ({ engine }, { conversationId, originalId, promptsBelow }) =>
    engine.forkSession({
      conversationId: trimmedTextOf(conversationId),
      originalId: trimmedTextOf(originalId),
      promptsBelow: count(promptsBelow),
    }),
  ideRevertSession({ engine, windowBus }, { conversationId, files, prompt }) {
    // `files` is on unless the page sends `false` itself: a missing value, null or 0 leaves it on.
    const undoing = { conversationId: trimmedTextOf(conversationId), files: files !== false, prompt: textOf(prompt) }
    return lookingAfter(windowBus, engine.revertLastTurn(undoing))
  },
  ideRevertUnclear: ({ engine, windowBus }, { conversationId, except }) =>
    lookingAfter(
      windowBus,
      engine.revertUnclear({ conversationId: trimmedTextOf(conversationId), except: listOf(except, textOf) }),
    ),
  idePutBackTurn: ({ engine, windowBus }, { conversationId }) =>
    lookingAfter(windowBus, engine.putBackTurn(trimmedTextOf(conversationId))),
  async ideExportTranscript({ engine }) {
    const result = await engine.exportSessionMarkdown()
    // A failed export leaves the clipboard as it was.
    if (result.ok) desktopShell.clipboard.writeText(result.markdown)
    return result
  },
  ideAskBtw: ({ engine }, { question }) => engine.askSideQuestion(textOf(question) ?? ''),

  async ideMcpStatus({ engine }) {
    const [servers, configPath] = await Promise.all([engine.listMcpServers(), engine.getConfigFilePath()])
    return { ok: true, servers, configPath }
  },
  async ideMcpToggle({ engine }, { name, connect }) {
    // Anything but a literal `true` is passed on as `false`, a missing `connect` included.
    const result = await engine.toggleMcpServer(textOf(name) ?? '', connect === true)
    // Listed after the toggle, even one that failed, so the page can show how the servers stand
    // now.
    return { ...result, servers: await engine.listMcpServers() }
  },
  async ideOpenConfig({ engine }) {
    const path = await engine.getConfigFilePath()
    // A failure to open comes back as text and not as an exception. The path is in both answers,
    // so that the page can still name the file.
    const error = await desktopShell.files.openPath(path)
    return error ? { ok: false, error, path } : { ok: true, path }
  },
})

/** Without a look at git right after it, the next "Undo" takes what has changed now for the agent's work. */
async function lookingAfter<Result extends { readonly ok: boolean }>(
  windowBus: DesktopRuntime['windowBus'],
  change: Promise<Result>,
): Promise<Result> {
  // If the change itself rejects, the caller gets that error and git isn't looked at.
  const result = await change
  // Not awaited: the answer needn't wait for git, and a look that fails is logged without turning
  // a finished undo into a failure.
  if (result.ok) windowBus.refreshGitStatusAndPush({ fresh: true }).catch(report('revert-refresh-git'))
  return result
}

const report = (context: string) => (error: unknown) => logNonFatalError('desktop/ipc-session', error, context)
