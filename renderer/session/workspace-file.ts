/*
 * Reads one file through the desktop host and fills what the reply leaves out: the path that was
 * asked for, an empty text, the length of the text as its size. The language is judged by the path
 * asked for, not by the one in the reply.
 */
import { Effect } from 'effect'
import { numberOf, textOf } from '#shared/json/fields.ts'
import { DesktopBridgeError, invokeDesktopIde } from '../host-bridge/desktop-calls.ts'
import { languageForPath } from '../ui/code/tokenize.ts'
import type { WorkspaceFileContent } from './workspace.ts'

/** A text file of the working folder, or its beginning. */
export const readIdeWorkspaceFile = Effect.fnUntraced(function* (
  path: string,
): Effect.fn.Return<WorkspaceFileContent, DesktopBridgeError> {
  const method = 'ideReadFile'
  const file = yield* invokeDesktopIde(method, { relPath: path })
  // A binary file is a failure, not an empty text, so that a reader can tell the two apart.
  if (file.binary === true) {
    return yield* new DesktopBridgeError({ method, message: 'This file is not text.', answer: file })
  }
  const content = textOf(file.content) ?? ''
  return {
    path: textOf(file.relPath) || path,
    content,
    truncated: file.truncated === true,
    bytes: numberOf(file.size) || content.length,
    language: languageForPath(path),
  }
})
