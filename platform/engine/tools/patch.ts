/*
 * Carries out a patch over several files so that either all of it is written or, when a write
 * fails, what was touched is put back. The patch is parsed, the paths it names are opened
 * together, and `draftFiles` works out in memory what each file is to hold. That happens once for
 * the diff that `openPaths` gets and again just before writing, inside `needs.files.around`.
 * `writeDrafts` is the one step that changes files, and it gets its drafts only after every change
 * has fitted.
 */
import { rmSync, statSync } from 'node:fs'
import { Effect, Schema } from 'effect'
import type { ToolContext, ToolDefinition } from '../contract/plugin.ts'
import { type FileChanges, fileError, openPaths, withFile } from './file-access.ts'
import { diffAfter, diffOf, peekText, ShownFiles } from './file-diff.ts'
import { applyHunks, type FileChange, parsePatch } from './patch-format.ts'
import { refusal } from './refusal.ts'
import { keepFile, readText, replaceFile } from './text-file.ts'
import type { ChangedFile } from './unified-diff.ts'

const Input = Schema.Struct({
  patchText: Schema.String.annotate({
    description: `*** Begin Patch
*** Add File: <path>
+<line>
*** Update File: <path>
*** Move to: <path>   (only to move it)
@@ <a line before the change, such as the head of its function>
 <line that stays>
-<line that goes>
+<line that comes>
*** Delete File: <path>
*** End Patch`,
  }),
})

export const patchTool = (needs: FileChanges): ToolDefinition => ({
  name: 'patch',
  description: 'Changes several files at once. Nothing is written unless everything fits.',
  input: Input,
  execute: Effect.fnUntraced(function* ({ patchText }: typeof Input.Type, context: ToolContext) {
    const changes = yield* withFile('The patch', () => parsePatch(patchText))
    // `openPaths` gets these, and its paths are looked up by the index of the name, so each name
    // may stand here just once.
    const names = [...new Set(changes.flatMap(namesIn))]
    // Rules that protect folders look at `edit`.
    const placeIn = (paths: readonly string[]) => (name: string) => paths[names.indexOf(name)]!
    const draftAt = (paths: readonly string[]) => draftFiles(changes, placeIn(paths))
    const shown = new ShownFiles()
    const diffAt = (paths: readonly string[]) => {
      const { changed } = draftAt(paths)
      // A deletion brings no old lines that would have to fit, so what the diff showed of the file
      // is noted here and handed to `check` before writing.
      for (const file of changed.filter(isDeleted)) shown.note(placeIn(paths)(file.path), file)
      return diffOf(changed)
    }
    const paths = yield* openPaths(needs, context, ['patch', 'edit'], names, diffAt)
    // Drafts are worked out from the disk anew, since files may have changed after the diff was
    // made. Hunks that no longer fit throw here, before the first write.
    const change = () => {
      const { drafts, changed } = draftAt(paths)
      for (const file of changed.filter(isDeleted)) shown.check(placeIn(paths)(file.path), file)
      writeDrafts(drafts)
      return changed
    }
    const changed = yield* withFile('The patch', () => needs.files.around(context, paths, change))
    return { content: changes.map(describe).join('\n'), metadata: { files: paths, diff: yield* diffAfter(changed) } }
  }),
})

const isDeleted = ({ after }: ChangedFile) => after === null

/**
 * An empty text is a file that stays, and only a missing one stands for removal; so tests must
 * compare with undefined.
 */
interface Draft {
  /** Left out when the file goes. */
  readonly text?: string
  /** The file whose mode it gets. */
  readonly like: string
}

/** What the touched files are to hold, by path. A later change of the patch goes on from an earlier one. */
function draftFiles(changes: readonly FileChange[], placeOf: (name: string) => string) {
  // Keyed by opened path, while `changed` below has one entry for each change. Two updates of one
  // file give one draft but two entries, the second beginning with the text that the first left.
  const drafts = new Map<string, Draft>()
  const changed: ChangedFile[] = []
  // A draft goes before the disk: a file deleted earlier in the patch counts as gone, and one
  // added earlier counts as there, though neither is written yet.
  const exists = (path: string) =>
    drafts.has(path) ? drafts.get(path)?.text !== undefined : statSync(path, { throwIfNoEntry: false }) !== undefined

  // Never overwrites, but a path that the patch itself has emptied may be filled again.
  const create = (name: string, draft: Required<Draft>) => {
    if (exists(placeOf(name))) throw refusal(`${name} exists already.`)
    drafts.set(placeOf(name), draft)
  }
  const draft = (change: FileChange) => {
    const path = placeOf(change.path)
    if (change.type === 'add') {
      create(change.path, { text: change.text, like: path })
      changed.push({ path: change.path, before: null, after: change.text })
      return
    }
    if (!exists(path)) throw refusal(`File not found: ${change.path}`)
    if (change.type === 'delete') {
      // `??` lets an empty draft stand instead of reading the old file again.
      changed.push({ path: change.path, before: drafts.get(path)?.text ?? peekText(path), after: null })
      drafts.set(path, { like: path })
      return
    }
    const before = drafts.get(path)?.text ?? readText(path)
    const text = applyHunks(change.path, before, change.hunks)
    changed.push({ path: change.moveTo ?? change.path, movedFrom: change.path, before, after: text })
    if (change.moveTo) {
      // Marked as gone before the new place is checked, so a move to its own path isn't refused as
      // existing.
      drafts.set(path, { like: path })
      create(change.moveTo, { text, like: path })
    } else drafts.set(path, { text, like: path })
  }
  for (const change of changes) atFile(change.path, () => draft(change))
  return { drafts, changed }
}

/** When the disk fails in the middle, the files become what they were. */
function writeDrafts(drafts: ReadonlyMap<string, Draft>): void {
  // What moves takes its mode from the old file, so that goes last.
  const inOrder = [...drafts].sort(([, a], [, b]) => Number(a.text === undefined) - Number(b.text === undefined))
  // Holds a way back for each file begun, in the order of writing.
  const undo: (() => void)[] = []
  try {
    for (const [path, { text, like }] of inOrder) {
      atFile(path, () => {
        // Stored before the file is touched, so that a write which fails halfway is undone as
        // well.
        undo.push(keepFile(path))
        if (text === undefined) rmSync(path, { force: true })
        else replaceFile(path, text, like)
      })
    }
  } catch (error) {
    // Last change first. Each has its own `try`, so one file that can't be put back doesn't keep
    // the others from it.
    for (const putBack of undo.reverse()) {
      try {
        putBack()
      } catch {
        // The journal has what it held, for a revert.
      }
    }
    // The first failure is what the caller gets, even when putting back failed, too.
    throw error
  }
}

/** Of several files, an error must name its own. */
function atFile(name: string, act: () => void): void {
  try {
    act()
  } catch (error) {
    throw fileError(name, error)
  }
}

/**
 * A move touches two places, so both have to be opened.
 */
const namesIn = (change: FileChange) =>
  change.type === 'update' && change.moveTo ? [change.path, change.moveTo] : [change.path]

function describe(change: FileChange): string {
  if (change.type === 'add') return `Added ${change.path}`
  if (change.type === 'delete') return `Deleted ${change.path}`
  return change.moveTo ? `Moved ${change.path} to ${change.moveTo}` : `Updated ${change.path}`
}
