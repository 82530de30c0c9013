/*
 * Feeds file suggestions to its children while a mention is being written. The draft is checked
 * for a trigger, the resulting query keys a subscription that asks the host, and `Found` puts the
 * answer into the model that the view hands to `children`.
 */
import { Effect } from 'effect'
import type { ComponentChildren } from 'preact'
import { component, subscription, tagged } from '#platform/page/index.ts'
import type { WorkspaceFileEntry } from '#shared/contracts/composer-payload.ts'
import { listOf, textOf } from '#shared/json/fields.ts'
import { fileNameOf } from '../../base/file-names.ts'
import { detectComposerTrigger } from '../../composer/suggest/trigger.ts'
import { askHost } from '../../host-bridge/ask-host.ts'

interface FileMentionsShape {
  props: {
    /** What is being written. */
    readonly draft: string
    readonly folder: string
    readonly children: (files: readonly WorkspaceFileEntry[]) => ComponentChildren
  }
  model: { readonly files: readonly WorkspaceFileEntry[] }
  messages: { Found: { files: readonly WorkspaceFileEntry[] } }
  events: {}
}
const Msg = tagged<FileMentionsShape['messages']>()

/** Looks for the files of the working folder that a word behind `@` may mean. */
export const FileMentions = component<FileMentionsShape>('FileMentions', {
  init: () => ({ files: [] }),
  subscriptions: (_, { draft, folder }) => {
    const trigger = detectComposerTrigger(draft)
    const query = trigger?.kind === 'mention' ? trigger.query.replace(/^file:/i, '') : null
    return [query !== null && folder !== '' && filesLike({ query, folder }).as((files) => Msg.Found({ files }))]
  },
  update: { Found: (_, { files }) => ({ files }) },
  view: ({ model, props }) => props.children(model.files),
})

const typingPause = '80 millis'
/** Before anything is typed, chats and models want to be seen, too. */
const [firstFiles, mostFiles] = [6, 40]

const filesLike = subscription<readonly WorkspaceFileEntry[], { query: string; folder: string }>(
  'chat/FilesLike',
  (emit, { query }) =>
    Effect.gen(function* () {
      // Comes before the question to the host, so a search that is ended within the pause costs no
      // request.
      yield* Effect.sleep(typingPause)
      // An empty query asks for at most 6 files, any other for at most 40.
      const { files } = yield* askHost('ideSearchFiles', { query, limit: query ? mostFiles : firstFiles })
      emit(listOf(files, (path) => textOf(path) ?? null).map(entryOf))
    }),
)

/**
 * Every path is entered as a file, since the host's answer is read as plain strings.
 */
const entryOf = (path: string): WorkspaceFileEntry => ({ path, name: fileNameOf(path), kind: 'file' })
